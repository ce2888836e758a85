/*
 * Converts fields of five types between an unpacked form, a packed one and text. Pack and print
 * start from the unpacked bytes, while unpack and parse rebuild them and report in `used` how far
 * they read. The parsers share a cursor over the text, and the two kinds of weight lists also
 * share their text format. The table at the end makes the functions reachable by field number;
 * nothing here keeps state between calls.
 */
#include "engine/kalto/lexemes/field_types.h"

#include <algorithm>
#include <bitset>
#include <cstring>
#include <optional>

#include "engine/base/text.h"

namespace Quellex {
namespace {

// An expression, so that it can stand behind return and as one branch of a conditional.
#define REFUSE(...) LEX_FAIL(LEX_INVALID, __VA_ARGS__)

constexpr std::string_view kBlanks = " \t";
constexpr std::string_view kSpaces = " \t\r\n";
constexpr std::string_view kSeparators = " \t\r\n,";

// Reads a text from left to right. `at_` never passes the end of the text, which the substr in
// number() relies on.
class FieldText {
 public:
  explicit FieldText(std::string_view text) : text_(text) {}

  size_t used() const { return at_; }
  bool atEnd() const { return at_ == text_.size(); }
  bool nextIsIn(std::string_view set) const { return !atEnd() && set.find(text_[at_]) != set.npos; }
  bool skipOne(std::string_view set) { return nextIsIn(set) && ++at_; }
  // When only characters of the set are left the search gives npos, which min turns into the end
  // of the text.
  void skip(std::string_view set) { at_ = std::min(text_.find_first_not_of(set, at_), text_.size()); }

  // Base 0: "0x" and a leading 0 tell. Nothing without digits.
  std::optional<uint32_t> number(int base, int mostDigits) {
    // Prefixes don't count towards mostDigits, and "0x" switches to base 16 whatever the caller
    // asked for. A lone "0" is a number because the octal branch sets the value before the loop:
    // "010" gives 8, and "08" gives 0 with the 8 left unread.
    skip(kBlanks);
    std::optional<uint32_t> value;
    if (startsWithNoCase(text_.substr(at_), "0x")) {
      at_ += 2;
      base = 16;
    } else if (base == 0 && skipOne("0")) {
      value = 0;
      base = 8;
    } else if (base == 0) {
      base = 10;
    }
    // Callers ask for at most eight digits, and eight hexadecimal ones just fill 32 bits, so the
    // value can't overflow.
    for (; mostDigits > 0 && !atEnd(); --mostDigits, ++at_) {
      const int digit = hexDigitValue(text_[at_]);
      if (digit < 0 || digit >= base) break;
      value = value.value_or(0) * base + digit;
    }
    return value;
  }

 private:
  std::string_view text_;
  size_t at_ = 0;
};

uint8_t byteAt(std::string_view bytes, size_t at) { return static_cast<uint8_t>(bytes[at]); }

uint16_t idAt(std::string_view unpacked, size_t at) {
  uint16_t id;
  // The bytes may lie at any alignment, so they are copied instead of read through a pointer.
  std::memcpy(&id, unpacked.data() + at, sizeof id);
  return id;
}

// Cuts the id to two bytes and each other number to its low byte. lexpkf_nclass_parse relies on
// this when it passes a whole entry as the weight.
void appendEntry(std::string& unpacked, uint32_t id, std::initializer_list<uint32_t> bytes) {
  const auto twoBytes = static_cast<uint16_t>(id);
  unpacked.append(reinterpret_cast<const char*>(&twoBytes), sizeof twoBytes);
  for (const uint32_t byte : bytes) unpacked += static_cast<char>(byte);
}

// ---- RAW

bool isRaw(std::string_view unpacked) { return !unpacked.empty() && unpacked.size() <= LEX_MAX_DATA; }

int lexpkf_raw_pack(std::string_view unpacked, std::string& packed) {
  if (!isRaw(unpacked)) return REFUSE("No field to pack or invalid field size");
  packed.clear();
  appendCounted(packed, unpacked);
  return LEX_OK;
}

int lexpkf_raw_get(std::string_view packed, std::string_view& bytes, size_t& used) {
  // The smallest field is a count and one byte. A `used` of 0 stands for failure.
  used = packed.size() < 2 ? 0 : readCounted(packed, bytes);
  return used ? LEX_OK : REFUSE("No data to unpack or size of data is invalid");
}

int lexpkf_raw_unpack(std::string_view packed, std::string* unpacked, size_t& used) {
  std::string_view bytes;
  const int result = lexpkf_raw_get(packed, bytes, used);
  if (unpacked) *unpacked = bytes;
  return result;
}

// Separators are optional after two digits: "0A0B" and "a,b" both give the bytes 0A 0B. When a
// later value is refused, the earlier bytes stay in the output.
int lexpkf_raw_parse(std::string_view text, std::string& unpacked, size_t& used) {
  if (text.empty()) return REFUSE("No CSV to parse");
  unpacked.clear();
  FieldText input(text);
  input.skip(kSeparators);
  // The first pass runs even at the end of the text, so a text of separators alone is refused.
  do {
    const auto byte = input.number(16, 2);
    if (!byte) return REFUSE("Invalid value");
    unpacked += static_cast<char>(*byte);
    input.skip(kSeparators);
  } while (!input.atEnd());
  used = input.used();
  return LEX_OK;
}

int lexpkf_raw_print(std::string_view unpacked, std::string& text) {
  if (!isRaw(unpacked)) return REFUSE("No data to print or size of data is invalid");
  text = hexFromBytes(unpacked);
  return LEX_OK;
}

// ---- SDK

enum SdkByte { kSdkClass = 2, kSdkScore, kSdkCase, kSdkSize = 6 };
// Seven bits, since the eighth of the packed byte holds the case flag.
constexpr uint32_t kHighestScore = 127;

// Packs to four bytes: class, rule id with its high byte first, then score and case flag together.
// Score 100 with the flag set becomes 0x64 | 0x80 = 0xE4, which unpacking splits into 100 and 1
// again.
int lexpkf_sdk_pack(std::string_view unpacked, std::string& packed) {
  if (unpacked.size() != kSdkSize) return REFUSE("No data to pack or data size is invalid");
  if (byteAt(unpacked, kSdkScore) > kHighestScore) return REFUSE("Score is invalid");
  packed = unpacked[kSdkClass];
  appendBigEndian(packed, idAt(unpacked, 0), 2);
  packed += static_cast<char>(unpacked[kSdkScore] | (unpacked[kSdkCase] ? 0x80 : 0));
  return LEX_OK;
}

int lexpkf_sdk_unpack(std::string_view packed, std::string* unpacked, size_t& used) {
  used = 4;
  if (packed.size() < used) return REFUSE("No data to unpack or data size is invalid");
  if (!unpacked) return LEX_OK;
  const uint32_t last = byteAt(packed, 3);
  unpacked->clear();
  appendEntry(*unpacked, readBigEndian(packed, 1, 2),
              {byteAt(packed, 0), last & kHighestScore, last >> 7, 0});
  return LEX_OK;
}

// The columns have another order than the unpacked bytes, where the rule id comes first.
// "1,100,0x1F4,1" and a line break give class 1, score 100, rule 500 and case flag 1.
int lexpkf_sdk_parse(std::string_view text, std::string& unpacked, size_t& used) {
  constexpr struct {
    const char* name;
    uint32_t highest;
    std::string_view followers;
  } kColumns[] = {{"type", 0xFF, " \t,"},
                  {"score", kHighestScore, " \t,"},
                  {"rule id", 0xFFFF, " \t,"},
                  {"case sensitivity", 0xFFFFFFFF, kSpaces}};
  if (text.empty()) return REFUSE("No CSV to parse");
  FieldText input(text);
  uint32_t values[std::size(kColumns)];
  for (size_t i = 0; i < std::size(kColumns); ++i) {
    input.skip(kBlanks);
    // A comma may stand before the first column and must stand before the others.
    if (!input.skipOne(",") && i > 0) return REFUSE("Invalid input format");
    const auto value = input.number(0, 8);
    // nextIsIn is false at the end of the text, so even the last column needs a space or line
    // break after it. The check also catches digits that number() left unread, as in "08".
    if (!value || *value > kColumns[i].highest || !input.nextIsIn(kColumns[i].followers)) {
      return REFUSE("Invalid %s value", kColumns[i].name);
    }
    values[i] = *value;
  }
  input.skip(kSpaces);
  used = input.used();
  const auto [type, score, rule, caseFlag] = values;
  unpacked.clear();
  appendEntry(unpacked, rule, {type, score, caseFlag != 0, 0});
  return LEX_OK;
}

int lexpkf_sdk_print(std::string_view unpacked, std::string& text) {
  if (unpacked.size() != kSdkSize) return REFUSE("No data to print or data size is invalid");
  if (byteAt(unpacked, kSdkScore) > kHighestScore) return REFUSE("Invalid score value");
  text = formatString("%d,%d,%d,%d", byteAt(unpacked, kSdkClass), byteAt(unpacked, kSdkScore),
                      idAt(unpacked, 0), unpacked[kSdkCase] != 0);
  return LEX_OK;
}

// ---- BOUNCE

int lexpkf_bounce_pack(std::string_view unpacked, std::string& packed) {
  if (unpacked.size() != 1) return REFUSE("No data to pack or size of data is invalid");
  packed = unpacked[0];
  return LEX_OK;
}

int lexpkf_bounce_unpack(std::string_view packed, std::string* unpacked, size_t& used) {
  if (packed.empty()) return REFUSE("No data to unpack or size of data is invalid");
  used = 1;
  if (unpacked) *unpacked = packed[0];
  return LEX_OK;
}

int lexpkf_bounce_parse(std::string_view text, std::string& unpacked, size_t& used) {
  if (text.empty()) return REFUSE("No CSV string provided");
  FieldText input(text);
  // The type may come after up to two empty columns: "5" and ",,5" read the same.
  for (int comma = 0; comma < 2; ++comma) {
    input.skip(kBlanks);
    input.skipOne(",");
  }
  const auto type = input.number(0, 8);
  if (!type || *type > 0xFF) return REFUSE("Invalid bounce type");
  if (!input.atEnd() && !input.nextIsIn(kSpaces)) return REFUSE("Invalid bounce format");
  input.skip(kSpaces);
  used = input.used();
  unpacked = static_cast<char>(*type);
  return LEX_OK;
}

int lexpkf_bounce_print(std::string_view unpacked, std::string& text) {
  if (unpacked.size() != 1) return REFUSE("No data to print or data size is invalid");
  text = intToString(byteAt(unpacked, 0));
  return LEX_OK;
}

// ---- Lists of ids with weights. As text each entry is one hexadecimal number, the weight its last byte.

template <class Take>
int parseWeights(std::string_view text, size_t& used, uint32_t highest, const char* what, Take take) {
  // Hands over each entry as soon as it is checked, so a refusal further on leaves the earlier
  // ones in the caller's output.
  if (text.empty()) return REFUSE("No CSV to parse");
  FieldText input(text);
  while (!input.atEnd()) {
    input.skip(",");
    const auto entry = input.number(16, 8);
    // The limit keeps an id from losing high bits when the entry is split. Asking for the end or a
    // separator keeps a ninth digit from starting a new entry.
    if (!entry || *entry > highest || !(input.atEnd() || input.skipOne(kSeparators))) {
      return REFUSE("Invalid %s id or weight", what);
    }
    take(*entry);
  }
  used = input.used();
  return LEX_OK;
}

// Pads to whole bytes: id 1 with weight 0x50 is 0x0150. The comma depends on the text so far, so
// callers clear it before the first entry.
void printWeight(std::string& text, uint32_t entry) {
  const int digits = entry > 0xFFFF ? 6 : entry > 0xFF ? 4 : 2;
  text += formatString("%s0x%0*x", text.empty() ? "" : ",", digits, entry);
}

// ---- NCLASS

constexpr size_t kClassEntry = 4;
constexpr size_t kHighestShort = 0x7FFF;  // of class ids, and of the length of their list

bool isClassList(std::string_view list) {
  return !list.empty() && list.size() % kClassEntry == 0 && list.size() <= kClassEntry * kHighestShort;
}

// Numbers from 64 up take two bytes with the top bit as a mark: 5 is 05, 300 is 81 2C. One above
// kHighestShort would run into the mark, so the caller must rule it out.
void appendShort(std::string& packed, size_t number) {
  number < 64 ? appendBigEndian(packed, number, 1) : appendBigEndian(packed, 0x8000 | number, 2);
}

// Of at least two bytes.
uint32_t takeShort(std::string_view& packed) {
  // The top bit tells the length and the mask takes it off again: 0x812C & 0x7FFF is 300.
  const size_t length = byteAt(packed, 0) & 0x80 ? 2 : 1;
  const uint32_t number = readBigEndian(packed, 0, length) & kHighestShort;
  packed.remove_prefix(length);
  return number;
}

int lexpkf_nclass_pack(std::string_view unpacked, std::string& packed) {
  // The nodes are built first because their size in bytes goes before them, in one or two bytes.
  std::string nodes;
  for (size_t at = 0; at + kClassEntry <= unpacked.size(); at += kClassEntry) {
    if (idAt(unpacked, at) > kHighestShort) return REFUSE("Class id is invalid");
    appendShort(nodes, idAt(unpacked, at));
    nodes += unpacked[at + 2];
  }
  // The nodes need a limit of their own: with ids from 64 up an entry takes three bytes, so 10922
  // entries fit, while 10923 make 32769 bytes.
  if (!isClassList(unpacked) || nodes.size() > kHighestShort) {
    return REFUSE("No data to pack or size of data is invalid");
  }
  packed.clear();
  appendShort(packed, nodes.size());
  packed += nodes;
  return LEX_OK;
}

int lexpkf_nclass_unpack(std::string_view packed, std::string* unpacked, size_t& used) {
  if (packed.size() < 3) return REFUSE("No data to unpack or size of data is invalid");
  std::string_view nodes = packed;
  const size_t length = takeShort(nodes);
  if (length > nodes.size()) return REFUSE("No nodes present");
  // The bytes of the length plus the nodes it announces: 02 05 50 gives 1 + 2 = 3. Without an
  // output the nodes themselves are not looked at.
  used = packed.size() - nodes.size() + length;
  if (!unpacked) return LEX_OK;

  unpacked->clear();
  // takeShort needs two bytes. An id of two bytes can use up the rest and leave no weight to read;
  // a single byte left over fails the check after the loop.
  for (nodes = nodes.substr(0, length); nodes.size() >= 2; nodes.remove_prefix(1)) {
    const uint32_t id = takeShort(nodes);
    if (nodes.empty()) return REFUSE("Broken node");
    appendEntry(*unpacked, id, {byteAt(nodes, 0), 0});
  }
  return nodes.empty() ? LEX_OK : REFUSE("Data size check failed");
}

int lexpkf_nclass_parse(std::string_view text, std::string& unpacked, size_t& used) {
  unpacked.clear();
  return parseWeights(text, used, 0xFFFFFF, "class", [&](uint32_t entry) {
    appendEntry(unpacked, entry >> 8, {entry, 0});
  });
}

int lexpkf_nclass_print(std::string_view unpacked, std::string& text) {
  if (!isClassList(unpacked)) return REFUSE("No data to print or size of data is invalid");
  text.clear();
  for (size_t at = 0; at < unpacked.size(); at += kClassEntry) {
    printWeight(text, idAt(unpacked, at) << 8 | byteAt(unpacked, at + 2));
  }
  return LEX_OK;
}

int lexpkf_nclass_merge(std::string_view first, std::string_view second, std::string& both) {
  if (!isClassList(first) || !isClassList(second)) return REFUSE("No field1 or size of field is invalid");
  // One bit for each possible id, so each list is walked once. A class in both lists is a conflict
  // even when the weights agree.
  std::bitset<0x10000> inSecond;
  for (size_t at = 0; at < second.size(); at += kClassEntry) inSecond.set(idAt(second, at));
  for (size_t at = 0; at < first.size(); at += kClassEntry) {
    const unsigned id = idAt(first, at);
    if (inSecond[id]) return REFUSE("Can`t merge two fields because of data conflict for class: %u", id);
  }
  // The result is complete before it is assigned, so `both` may own the bytes of either input.
  both = std::string(first).append(second);
  return LEX_OK;
}

// ---- LANGDETECT

bool isLanguageList(std::string_view list) {
  // The packed count is one byte, and 255 entries of two bytes make 510.
  return !list.empty() && list.size() % 2 == 0 && list.size() <= 510;
}

int lexpkf_lang_pack(std::string_view unpacked, std::string& packed) {
  if (!isLanguageList(unpacked)) return REFUSE("No data to pack or size of data is invalid");
  packed = static_cast<char>(unpacked.size() / 2);
  packed += unpacked;
  return LEX_OK;
}

int lexpkf_lang_unpack(std::string_view packed, std::string* unpacked, size_t& used) {
  if (packed.size() < 3) return REFUSE("No data to unpack or size of data is invalid");
  // Two entries give 1 + 2 * 2 = 5. A count of 0 leaves 1, which is refused.
  used = 1 + 2 * size_t{byteAt(packed, 0)};
  if (used == 1 || used > packed.size()) return REFUSE("Data to unpack is invalid");
  if (unpacked) *unpacked = packed.substr(1, used - 1);
  return LEX_OK;
}

int lexpkf_lang_parse(std::string_view text, std::string& unpacked, size_t& used) {
  unpacked.clear();
  // Puts the id before the weight whatever the machine's order: 0x0150 becomes 01 50.
  return parseWeights(text, used, 0xFFFF, "language",
                      [&](uint32_t entry) { appendBigEndian(unpacked, entry, 2); });
}

int lexpkf_lang_print(std::string_view unpacked, std::string& text) {
  if (!isLanguageList(unpacked)) return REFUSE("No data to pack or size of data is invalid");
  text.clear();
  for (size_t at = 0; at < unpacked.size(); at += 2) printWeight(text, readBigEndian(unpacked, at, 2));
  return LEX_OK;
}

}  // namespace

// The rows must keep the order of lexpk_field, since a field's number is its index. Rows that stop
// early leave merge and get null, so callers must test these.
const std::array<lexpk_field_info, LEXPK_NO_FIELD> LEXPK_FIELD_INFO = {{
    {"RAW", lexpkf_raw_pack, lexpkf_raw_unpack, lexpkf_raw_parse, lexpkf_raw_print, nullptr, lexpkf_raw_get},
    {"SDK", lexpkf_sdk_pack, lexpkf_sdk_unpack, lexpkf_sdk_parse, lexpkf_sdk_print},
    {"BOUNCE", lexpkf_bounce_pack, lexpkf_bounce_unpack, lexpkf_bounce_parse, lexpkf_bounce_print},
    {"NCLASS", lexpkf_nclass_pack, lexpkf_nclass_unpack, lexpkf_nclass_parse, lexpkf_nclass_print,
     lexpkf_nclass_merge},
    {"LANGDETECT", lexpkf_lang_pack, lexpkf_lang_unpack, lexpkf_lang_parse, lexpkf_lang_print},
}};

const char* lexpk_field_caption(int field) {
  return field >= 0 && field < LEXPK_NO_FIELD ? LEXPK_FIELD_INFO[field].caption : nullptr;
}

int lexpk_field_id(std::string_view caption) {
  int field = 0;
  while (field < LEXPK_NO_FIELD && LEXPK_FIELD_INFO[field].caption != caption) ++field;
  return field;
}

}  // namespace Quellex
