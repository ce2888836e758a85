#pragma once

#include <cstdarg>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <unordered_set>
#include <vector>

// Work on byte strings. They may hold any byte, 0 included. Only ASCII letters have
// a case and only ASCII blanks are blank, whatever the locale. Nothing here keeps
// state; any thread may call it.
namespace Quellex {

// Sets and maps by text that are searched with a string_view, without a copy.
struct TextHash {
  using is_transparent = void;
  size_t operator()(std::string_view text) const { return std::hash<std::string_view>()(text); }
};
using TextSet = std::unordered_set<std::string, TextHash, std::equal_to<>>;
template <class Value>
using TextMap = std::unordered_map<std::string, Value, TextHash, std::equal_to<>>;

// ---- Case and blanks

constexpr char lowerCase(char c) { return c >= 'A' && c <= 'Z' ? static_cast<char>(c + ('a' - 'A')) : c; }
constexpr char upperCase(char c) { return c >= 'a' && c <= 'z' ? static_cast<char>(c - ('a' - 'A')) : c; }
constexpr bool isSpace(char c) { return c == ' ' || (c >= '\t' && c <= '\r'); }
constexpr bool isBlankOrTab(char c) { return c == ' ' || c == '\t'; }
constexpr bool isDigit(char c) { return c >= '0' && c <= '9'; }
constexpr bool isLetter(char c) { return lowerCase(c) >= 'a' && lowerCase(c) <= 'z'; }
// The digit's value, -1 for any other character.
constexpr int hexDigitValue(char c) {
  if (isDigit(c)) return c - '0';
  const char lower = lowerCase(c);
  return lower >= 'a' && lower <= 'f' ? lower - 'a' + 10 : -1;
}

void toLower(std::string& text);
std::string lowered(std::string_view text);
void toUpper(std::string& text);
bool isBlank(std::string_view text);  // true also when empty

// Without blanks, tabs, carriage returns and line feeds at both ends.
std::string_view trimmed(std::string_view text);
// Without the byte order mark that some editors put in front of a UTF-8 file.
std::string_view withoutByteOrderMark(std::string_view text);
void trimWhitespace(std::string& text);
void removeSpacesAndTabs(std::string& text);

// ---- What people write into files

// A value without the quotes that may stand around it.
std::string_view withoutQuotes(std::string_view value);
// Decided by the first letter, y or n in either case. Nothing for any other text: the default holds.
std::optional<bool> yesOrNo(std::string_view value);
// How much of a mail stands before the blank line that ends its header; all of it without one.
size_t headerLength(std::string_view mail);

// ---- Searching without regard to case

bool equalNoCase(std::string_view a, std::string_view b);
bool startsWithNoCase(std::string_view text, std::string_view start);
// The position just after the first occurrence; npos when there is none and in an
// empty haystack. An empty needle gives 0.
size_t findNoCase(std::string_view haystack, std::string_view needle);

// ---- Numbers

// What strtol reads, with a `long` of 32 bits.
struct ParsedLong {
  int32_t value = 0;      // clamped to the range
  size_t end = 0;         // behind the last digit; 0 without a digit
  bool overflow = false;  // the value was clamped
};
// Leading white space and a sign are accepted; base 16 also accepts "0x".
ParsedLong parseLong(std::string_view text, int base = 10);

// 0 when the whole text is a number; 1 on overflow, without digits or with anything
// behind them; 2 when a zero byte follows them. `out` gets the value in every case.
int stringToLong(std::string_view text, int32_t& out);
// atoi: the number that the text begins with, clamped to 32 bits, else 0.
inline int32_t leadingInt(std::string_view text) { return parseLong(text).value; }
// The same for a setting: nothing for a text that begins with none, for then the default holds.
std::optional<int32_t> leadingNumber(std::string_view value);
std::string intToString(int32_t number);

// "6.5.2" gives 6005002; missing pieces count 0, more than three give 0.
int32_t versionToInt(std::string_view version);

// strtod with "." as the decimal point whatever the locale. `end` gets the position
// behind the number, 0 when there is none. Hexadecimal numbers are refused: -1.
double parseDouble(std::string_view text, size_t* end = nullptr);
inline double stringToDouble(std::string_view text) { return parseDouble(text); }
// `format` is one conversion by e, f or g such as "%.3f". Writes "." whatever the
// locale. Empty when the format is another.
std::string formatDouble(const char* format, double number);

std::string byteToHex(uint8_t byte);  // two lower-case digits
std::string hexFromBytes(std::string_view bytes);
std::optional<std::string> bytesFromHex(
    std::string_view digits);  // either case; nothing unless all are pairs of digits

// ---- Formatting

// printf into a string of the length it needs.
std::string formatString(const char* format, ...) __attribute__((format(printf, 1, 2)));
std::string formatStringV(const char* format, va_list arguments) __attribute__((format(printf, 1, 0)));

// Copies what fits and ends it with a zero byte, for buffers of callers outside.
void copyStringTruncate(char* buffer, size_t size, std::string_view text);

// ---- Fields and lists

// Splits at every byte that occurs in `delimiters`. With `keepDelimiter` a piece ends
// with its delimiter. With `trimAndSkipEmpty` pieces are trimmed and empty ones left
// out, but for the last: the rest of the text is always there as it is, even empty.
std::vector<std::string> splitString(std::string_view text, std::string_view delimiters,
                                     bool keepDelimiter = false, bool trimAndSkipEmpty = false);
// The same as parts of `text`, which must outlive them.
std::vector<std::string_view> splitViews(std::string_view text, std::string_view delimiters,
                                         bool keepDelimiter = false, bool trimAndSkipEmpty = false);

// Splits a line of escaped fields into `out`, whose strings are reused. `chars` holds
// the escape first and the delimiters behind it, as in "\\,\n"; with escape 0 they are
// all delimiters. An escape before a byte is dropped and the byte belongs to the field;
// with `escapeOnlyBeforeDelimiter` it stays as written before any other byte. False,
// with `out` empty, when the escape is also a delimiter.
bool splitEscaped(std::vector<std::string>& out, std::string_view text, std::string_view chars, char escape,
                  bool escapeOnlyBeforeDelimiter = false);
// Puts a backslash before every backslash and comma; splitEscaped gives the field back.
std::string escapeField(std::string_view field);

// Appends to `out`.
void joinStrings(std::string& out, const std::vector<std::string>& list, std::string_view separator);
// Appends the name's labels in reverse order: "a.b.c" gives "c.b.a".
void reverseLabels(std::string& out, std::string_view name);

// ---- Decoding

// References by number below 256 and lt, gt, quot, nbsp, amp; others stay.
void decodeHtmlEntities(std::string& text);
// "%41" gives "A"; "%00" and what is no number stay.
void decodePercentEscapes(std::string& text);

// The parts of a URL as written, views of its text; absent ones are empty. Without
// "://" all are. The path keeps its first "/".
struct UrlParts {
  std::string_view scheme, user, pass, host, port, path, query, fragment;
};
UrlParts parseUrl(std::string_view url);
// Without "user@", which doesn't change where the URL leads.
std::string urlWithoutUser(std::string_view url);

// ---- Addresses and host names

// The first part stands in the highest byte. 0 unless the text is four numbers.
uint32_t ipFromString(std::string_view text);
std::string ipToString(uint32_t ip);
// "[1.2.3.4]" without its brackets.
std::string_view stripBrackets(std::string_view text);
// An IPv4 or IPv6 address, with or without brackets.
bool isIpAddress(std::string_view text);

// The part of a lower-case host name under which it is registered: two labels under a
// general top-level domain or a country code, three under a top-level domain of
// `threeLabelDomains`, an IPv4 address as it is, else empty. A view of `host`.
std::string_view registeredDomain(std::string_view host, const TextSet& threeLabelDomains = {},
                                  const TextSet& countryCodes = {});

// ---- Paths and stored text

// Between the folders of a path.
constexpr char pathSeparator() { return '/'; }

// Stored single-byte text (Windows-1252) to wide characters and back; the result ends
// at the first zero character.
std::u16string toWide(std::string_view text);
std::string toNarrow(std::u16string_view text);

}  // namespace Quellex
