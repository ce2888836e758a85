/*
 * Packs typed fields into sections and walks such a value again through views into it. The packer
 * is a sorted map, so the order of adding doesn't show in the result. Unpacking rests on
 * enterSection, which measures the fields of one section and leaves what follows in rest. Going
 * forward enters rest, and going back starts again from the stored value.
 */
#include "engine/kalto/lexemes/value_pack.h"

namespace Quellex {
namespace {

// Field 0 has the highest bit, and field 2 has 0x80 >> 2 = 0x20.
constexpr uint8_t bitOf(int field) { return 0x80 >> field; }
constexpr bool isField(int field) { return field >= 0 && field < LEXPK_NO_FIELD; }

// Fields have no common length: each type measures its own.
int enterSection(lexpk_unpacker& unpacker, std::string_view bytes) {
  // Comes first, so that a failure below leaves the walk on no field.
  unpacker.field = LEXPK_NO_FIELD;
  // The mask covers the bits below that of the last field: were that 0x08, it would be 0x07. A set
  // bit there belongs to no field, so the length of its data couldn't be told.
  if (bytes.size() < LEXPK_SEC_MIN || bytes[2] & (bitOf(LEXPK_NO_FIELD - 1) - 1)) {
    return LEX_FAIL(LEX_FAILED, "Failed to read section header");
  }
  const auto present = static_cast<uint8_t>(bytes[2]);
  if (present == 0) return LEX_FAIL(LEX_INVALID, "No fields in first section");
  unpacker.section = {static_cast<uint8_t>(bytes[0]), static_cast<uint8_t>(bytes[1])};
  bytes.remove_prefix(LEXPK_SEC_MIN);
  if (bytes.empty()) return LEX_FAIL(LEX_FAILED, "No data in first field");

  for (int field = 0; field < LEXPK_NO_FIELD; ++field) {
    size_t length = 0;
    if (present & bitOf(field)) {
      // Without a place for the result, the call serves only to check the field and get its
      // length.
      if (const int failure = LEXPK_FIELD_INFO[field].unpack(bytes, nullptr, length)) return failure;
    }
    unpacker.fields[field] = bytes.substr(0, length);
    bytes.remove_prefix(length);
  }
  unpacker.rest = bytes;
  lexpk_unpacker_section_rewind(unpacker);
  return LEX_OK;
}

int goToFieldFrom(lexpk_unpacker& unpacker, int field) {
  while (isField(field) && unpacker.fields[field].empty()) ++field;
  return unpacker.field = isField(field) ? field : LEXPK_NO_FIELD;
}

}  // namespace

int lexpk_packer_add(lexpk_packer& packer, lexpk_section section, int field, std::string_view unpacked) {
  if (!isField(field)) return LEX_INVALID;
  // Packs before it touches the map, because packer[section] would create the section even for
  // data that is then refused.
  std::string packed;
  if (const int failure = LEXPK_FIELD_INFO[field].pack(unpacked, packed)) return failure;
  std::string& place = packer[section][field];
  if (!place.empty()) return LEX_FAILED;
  place = std::move(packed);
  return LEX_OK;
}

std::string lexpk_packer_pack(const lexpk_packer& packer) {
  std::string value;
  for (const auto& [section, fields] : packer) {
    value += {static_cast<char>(section.section_class), static_cast<char>(section.id), 0};
    // An index and not a pointer, since value may move as the fields are appended. The bits are
    // filled in as they are met.
    const size_t present = value.size() - 1;
    for (int field = 0; field < LEXPK_NO_FIELD; ++field) {
      if (!fields[field].empty()) value[present] |= static_cast<char>(bitOf(field));
      value += fields[field];
    }
  }
  return value;
}

int lexpk_unpacker_set_data(lexpk_unpacker& unpacker, std::string_view value) {
  if (value.size() < LEXPK_SEC_MIN) return LEX_INVALID;
  unpacker.value = value;
  return enterSection(unpacker, value);
}

int lexpk_unpacker_set_section(lexpk_unpacker& unpacker, lexpk_section section) {
  if (unpacker.value.empty()) return LEX_WRONG_USE;
  // Sections ascend and the walk only goes forward, so a lower one needs a fresh start.
  if (section < unpacker.section) {
    if (const int failure = enterSection(unpacker, unpacker.value)) return failure;
  }
  lexpk_unpacker_section_rewind(unpacker);
  while (unpacker.section < section) {
    if (const int moved = lexpk_unpacker_next_section(unpacker); moved <= 0) return moved;
  }
  // With sections (0, 0) and (2, 5), a search for (1, 0) stops on (2, 5) and answers 0.
  return unpacker.section == section;
}

int lexpk_unpacker_next_section(lexpk_unpacker& unpacker) {
  if (unpacker.rest.empty()) return 0;
  const int failure = enterSection(unpacker, unpacker.rest);
  return failure ? failure : 1;
}

int lexpk_unpacker_set_field(lexpk_unpacker& unpacker, int field) {
  if (!isField(field)) return LEX_INVALID;
  if (unpacker.fields[field].empty()) return 0;
  unpacker.field = field;
  return 1;
}

int lexpk_unpacker_next_field(lexpk_unpacker& unpacker) {
  // From LEXPK_NO_FIELD the next number is no field either, so further calls stay behind the last.
  return goToFieldFrom(unpacker, unpacker.field + 1);
}

int lexpk_unpacker_section_rewind(lexpk_unpacker& unpacker) { return goToFieldFrom(unpacker, 0); }

int lexpk_unpacker_unpack(const lexpk_unpacker& unpacker, std::string& unpacked) {
  if (!isField(unpacker.field)) return LEX_WRONG_USE;
  size_t used;
  return LEXPK_FIELD_INFO[unpacker.field].unpack(unpacker.fields[unpacker.field], &unpacked, used);
}

int lexpk_unpacker_get(const lexpk_unpacker& unpacker, std::string_view& bytes) {
  if (!isField(unpacker.field) || !LEXPK_FIELD_INFO[unpacker.field].get) {
    return LEX_FAIL(LEX_WRONG_USE, "Only unpacker_get() call supported for RAW data field type only.");
  }
  size_t used;
  return LEXPK_FIELD_INFO[unpacker.field].get(unpacker.fields[unpacker.field], bytes, used);
}

int lexpk_unpacker_find(lexpk_unpacker& unpacker, std::string_view value, int field) {
  if (const int failure = lexpk_unpacker_set_data(unpacker, value)) return failure;
  // No section is below (0, 0), so this never moves on: it only tells whether the first section is
  // that one.
  const int found = lexpk_unpacker_set_section(unpacker, {});
  return found <= 0 ? found : lexpk_unpacker_set_field(unpacker, field);
}

}  // namespace Quellex
