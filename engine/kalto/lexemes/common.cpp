/*
 * Holds what the lexeme files share: texts for results and kinds, file paths, the line format of
 * imports and exports, and byte strings stored behind their length. Reading and writing lines
 * mirror each other, as do appendCounted and readCounted, so a change to one side needs the same
 * change to the other.
 */
#include "engine/kalto/lexemes/common.h"

#include <istream>
#include <iterator>
#include <ostream>
#include <utility>

#include "engine/base/text.h"
#include "platform/file.h"

namespace Quellex {
namespace {

constexpr struct {
  int kind;
  const char* name;
} kKinds[] = {{LEX_LEXEME, "LEXEME"}, {LEX_IP, "IP"}, {LEX_PHRASE, "PHRASE"}, {LEX_ALL, "ALL"}};

}  // namespace

const char* lex_strerror(int code) {
  constexpr const char* kTexts[] = {
      "Lexemes call is finished with success",
      "Lexemes call is failed with unspecified reason",
      "Lexemes call is failed because of not enough memory",
      "Lexemes failed because of file operation error",
      "Lexemes failed because one of parameters is invalid",
      "Lexemes failed because of CDB operation error",
      "Lexemes failed because of wrong API usage",
  };
  // Results run downwards from 0, so -4 reads kTexts[4]; the texts must keep the order of
  // lex_result.
  return code <= 0 && code > -std::ssize(kTexts) ? kTexts[-code] : nullptr;
}

const char* lex_kind_name(int kind) {
  for (const auto& known : kKinds) {
    // Matches single kinds exactly; a joined value such as LEX_LEXEME | LEX_IP gives null.
    if (known.kind == kind) return known.name;
  }
  return nullptr;
}

int lex_kind_by_name(std::string_view name) {
  for (const auto& known : kKinds) {
    if (known.name == name) return known.kind;
  }
  return 0;
}

lex_paths lex_make_paths(const std::string& folder, const std::string& name) {
  const std::string stem = folder + '/' + (name.empty() ? name : name + '.');
  return {stem + "cdb", stem + "phi", stem + "ips"};
}

bool lex_is_folder(const std::string& path) {
  const auto status = platform::fileStatus(path);
  return status && status->folder;
}

int lex_read_lines(std::istream& lines, int first_line, const lex_line_taker& take) {
  std::string whole;
  for (int number = first_line; std::getline(lines, whole); ++number) {
    std::string_view line = whole;
    if (number == 1) line = withoutByteOrderMark(line);
    if (line.empty() || line == "\r") continue;
    line = line.substr(0, line.find('\r'));
    // The first comma divides the line, so the data may contain commas and a key can't.
    const size_t comma = line.find(',');
    if (comma == line.npos || comma + 1 == line.size() || trimmed(line.substr(0, comma)).empty()) {
      ZENDO_LOG_WARNING("Line %d is not of the form key,data: it and all behind it are left out", number);
      // Still a success: the lines already handed to `take` stay taken.
      return LEX_OK;
    }
    if (const int failure = take(line.substr(0, comma), line.substr(comma + 1), number)) return failure;
  }
  // Reaching the end isn't an error; bad() reports a failed read.
  return lines.bad() ? LEX_FAIL(LEX_FILE_ERROR, "Unable to read the import text") : LEX_OK;
}

void lex_line_writer::write(std::string_view key, std::string_view text) {
  if (std::exchange(isFirst_, false) && withoutByteOrderMark(key) != key) lines_ << "\uFEFF";
  lines_ << key << ',' << text << '\n';
}

int lex_write_lines(std::ostream& lines, const lex_printer& print,
                    const std::function<int(const lex_visitor&)>& walk) {
  lex_line_writer writer(lines);
  const int failure = walk([&](std::string_view key, std::string_view data) {
    std::string text;
    if (!print(data, text) || text.size() > LEX_MAX_DATA_TEXT) return false;
    writer.write(key, text);
    return true;
  });
  // A failure of the walk is returned first, without a flush; otherwise the flush decides.
  return failure || lines.flush() ? failure : LEX_FAIL(LEX_FILE_ERROR, "Output error");
}

void appendCounted(std::string& bytes, std::string_view data) {
  size_t further = 0;
  while (data.size() >> (6 + 8 * further)) ++further;
  // 63 bytes fit the one-byte form, 0x3F. 64 bytes need one further byte and are stored as 0x40
  // 0x40. More than LEX_MAX_DATA would spill into the two count bits.
  appendBigEndian(bytes, further << (6 + 8 * further) | data.size(), 1 + further);
  bytes += data;
}

size_t readCounted(std::string_view bytes, std::string_view& data) {
  if (bytes.empty()) return 0;
  const size_t prefix = 1 + (static_cast<uint8_t>(bytes[0]) >> 6);
  if (prefix > bytes.size()) return 0;
  // The mask removes the count: 0x4040 with a prefix of 2 leaves 64, and the function returns 66.
  // Empty data returns 1, so 0 is free to mean failure.
  const size_t length = readBigEndian(bytes, 0, prefix) & ((1u << (8 * prefix - 2)) - 1);
  if (!holdsBytes(bytes, prefix, length)) return 0;
  data = bytes.substr(prefix, length);
  return prefix + length;
}

}  // namespace Quellex
