// The types of the fields in a value pack. Each has three forms: unpacked for programs, packed for
// files, and text. All operations are pure; they answer 0, or LEX_INVALID for input that is none of the type.
#pragma once

#include <array>
#include <string>
#include <string_view>

#include "engine/kalto/lexemes/common.h"

namespace Quellex {

// The unpacked forms; numbers of two bytes are in the machine's order.
enum lexpk_field : int {
  LEXPK_RAW,         // any bytes
  LEXPK_SDK,         // rule id (2), trust class, score, case flag, a spare byte
  LEXPK_BOUNCE,      // a bounce type
  LEXPK_NCLASS,      // a list of: class id (2), weight, a spare byte
  LEXPK_LANGDETECT,  // a list of: language id, weight
  LEXPK_NO_FIELD,
};

// Outputs are replaced. `used` is how much of the input belonged to the field.
struct lexpk_field_info {
  const char* caption;
  int (*pack)(std::string_view unpacked, std::string& packed);
  // Without an output it only measures.
  int (*unpack)(std::string_view packed, std::string* unpacked, size_t& used);
  int (*parse)(std::string_view text, std::string& unpacked, size_t& used);
  int (*print)(std::string_view unpacked, std::string& text);
  // Only some types have these.
  int (*merge)(std::string_view first, std::string_view second, std::string& both) = nullptr;
  int (*get)(std::string_view packed, std::string_view& bytes, size_t& used) = nullptr;
};
extern const std::array<lexpk_field_info, LEXPK_NO_FIELD> LEXPK_FIELD_INFO;

const char* lexpk_field_caption(int field);    // null for none
int lexpk_field_id(std::string_view caption);  // LEXPK_NO_FIELD for none

}  // namespace Quellex
