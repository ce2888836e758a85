// What the files of a lexeme database have in common: results, versions and the way they store numbers.
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <iosfwd>
#include <string>
#include <string_view>

#include "engine/kit/kit_log.h"

namespace Quellex {

// Look-ups answer 1 for found and 0 for not found. The reason for a failure is in the kit's log.
enum lex_result : int {
  LEX_OK = 0,
  LEX_FAILED = -1,  // also for damaged or contradicting data
  LEX_NO_MEMORY = -2,
  LEX_FILE_ERROR = -3,
  LEX_INVALID = -4,
  LEX_CDB_ERROR = -5,
  LEX_WRONG_USE = -6,
};
// Null for a number that is no result.
const char* lex_strerror(int code);

// Logs a failure and is its result.
#define LEX_FAIL(result, ...) (ZENDO_LOG_ERROR(result, __VA_ARGS__), int{result})

// What a database holds. Kinds may be joined with "|".
enum lex_kind : int { LEX_LEXEME = 1, LEX_IP = 2, LEX_PHRASE = 4, LEX_ALL = -1 };
const char* lex_kind_name(int kind);          // null for none
int lex_kind_by_name(std::string_view name);  // 0 for none

// Of the files that are written. Those of the old version are still read.
constexpr uint32_t lex_version() { return 0x03010000; }
constexpr int lex_build() { return 10883; }
inline constexpr uint32_t LEX_OLD_VERSION = 0x02000000;
constexpr bool lex_is_old(uint32_t version) { return version >> 24 < 3; }

inline constexpr size_t MAX_LEX = 1024;  // bytes of a lexeme, or of one word of a phrase
inline constexpr size_t LEX_MAX_DATA = 0x3FFFFFFF;
inline constexpr size_t LEX_MAX_DATA_TEXT = 2048;  // in a line of an import

// Turns the data text of an import line into the bytes to store; false when it is no good.
using lex_converter = std::function<bool(std::string_view text, std::string& data)>;
// Gets each record of an export; false when it could make nothing of the data.
using lex_visitor = std::function<bool(std::string_view key, std::string_view data)>;
// Turns stored bytes into the data text of a line; false when it can make nothing of them.
using lex_printer = std::function<bool(std::string_view data, std::string& text)>;

// ---- Where the files are

struct lex_paths {
  std::string cdb, phi, ips;
};
// "NAME.cdb" and so on; without a name "cdb", "phi" and "ips".
lex_paths lex_make_paths(const std::string& folder, const std::string& name = {});
bool lex_is_folder(const std::string& path);

// ---- Lines of a key, a comma and a data text

// Hands on each line until `take` answers with a failure. A line of another form ends the reading, with a
// warning. A byte order mark in front of line 1 belongs to no key.
using lex_line_taker = std::function<int(std::string_view key, std::string_view text, int line)>;
int lex_read_lines(std::istream& lines, int first_line, const lex_line_taker& take);
// Writes such lines. Where the first key begins with a byte order mark, another one is put in front of it.
class lex_line_writer {
 public:
  explicit lex_line_writer(std::ostream& lines) : lines_(lines) {}
  void write(std::string_view key, std::string_view text);

 private:
  std::ostream& lines_;
  bool isFirst_ = true;
};
// Writes a line for each record that `walk` visits and the printer has a text for.
int lex_write_lines(std::ostream& lines, const lex_printer& print,
                    const std::function<int(const lex_visitor&)>& walk);

// ---- Numbers in files. Who reads one has made sure that its bytes are there.

inline uint32_t readBigEndian(std::string_view bytes, size_t at, size_t length = 4) {
  uint32_t number = 0;
  for (size_t i = 0; i < length; ++i) number = number << 8 | static_cast<uint8_t>(bytes[at + i]);
  return number;
}
inline uint32_t readLittleEndian(std::string_view bytes, size_t at, size_t length = 4) {
  uint32_t number = 0;
  for (size_t i = length; i-- > 0;) number = number << 8 | static_cast<uint8_t>(bytes[at + i]);
  return number;
}
inline void appendBigEndian(std::string& bytes, size_t number, size_t length = 4) {
  while (length-- > 0) bytes += static_cast<char>(number >> 8 * length);
}
inline bool holdsBytes(std::string_view bytes, uint64_t at, uint64_t length) {
  return at + length <= bytes.size();
}

// Up to LEX_MAX_DATA bytes behind their length, whose two highest bits count its further bytes.
void appendCounted(std::string& bytes, std::string_view data);
// Returns the length of both; 0 when they are cut short.
size_t readCounted(std::string_view bytes, std::string_view& data);

}  // namespace Quellex
