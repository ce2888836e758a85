// The data of a lexeme, a phrase or an address range: sections in ascending order, each with its class,
// its id, a byte that tells which fields follow, and these fields.
#pragma once

#include <array>
#include <compare>
#include <map>
#include <string>
#include <string_view>

#include "engine/kalto/lexemes/field_types.h"

namespace Quellex {

inline constexpr size_t LEXPK_SEC_MIN = 3;

struct lexpk_section {
  uint8_t section_class = 0;
  uint8_t id = 0;
  auto operator<=>(const lexpk_section&) const = default;
};

// ---- Packing

// The packed fields of each section; an absent one is empty.
using lexpk_packer = std::map<lexpk_section, std::array<std::string, LEXPK_NO_FIELD>>;

// LEX_FAILED when the section has this field already, LEX_INVALID when the data is none of its type.
// A field that is refused changes nothing.
int lexpk_packer_add(lexpk_packer& packer, lexpk_section section, int field, std::string_view unpacked);
std::string lexpk_packer_pack(const lexpk_packer& packer);

// ---- Unpacking

// Walks a value that must outlive the walk. After a failure, which tells a damaged value, attach it again.
struct lexpk_unpacker {
  std::string_view value;
  std::string_view rest;                                // behind the section
  lexpk_section section;                                // where it stands
  int field = LEXPK_NO_FIELD;                           // within that
  std::array<std::string_view, LEXPK_NO_FIELD> fields;  // of the section; an absent one is empty
};

// Goes to the first field of the first section.
int lexpk_unpacker_set_data(lexpk_unpacker& unpacker, std::string_view value);
// These answer 1 when they got there and 0 when there is none. A search for a section that is missing
// ends on the next higher one.
int lexpk_unpacker_set_section(lexpk_unpacker& unpacker, lexpk_section section);
int lexpk_unpacker_next_section(lexpk_unpacker& unpacker);
int lexpk_unpacker_set_field(lexpk_unpacker& unpacker, int field);
// These answer with the field that they got to, LEXPK_NO_FIELD behind the last.
int lexpk_unpacker_next_field(lexpk_unpacker& unpacker);
int lexpk_unpacker_section_rewind(lexpk_unpacker& unpacker);

// The field where it stands. LEX_WRONG_USE on none, and for `get` on any but a RAW field.
int lexpk_unpacker_unpack(const lexpk_unpacker& unpacker, std::string& unpacked);
int lexpk_unpacker_get(const lexpk_unpacker& unpacker, std::string_view& bytes);

// Attaches the value and goes to a field of its section (0, 0), where the databases keep theirs.
int lexpk_unpacker_find(lexpk_unpacker& unpacker, std::string_view value, int field);

}  // namespace Quellex
