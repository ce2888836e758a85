#include "engine/zendo/mime/charset.h"

#include <iconv.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstring>
#include <utility>
#include <vector>

#include "engine/base/limit.h"
#include "engine/base/mutex.h"
#include "engine/kit/kit_log.h"
#include "engine/kit/result.h"
#include "engine/zendo/mime/charset_labels.h"

namespace Quellex {

// Most mail that is not UTF-8 is in a charset of single bytes. Those are read
// with a table, several times as fast as by iconv; iconv only fills the table.
struct zendo_converter {
  struct Form {
    char bytes[3];
    uint8_t length;
  };

  zendo_converter(const std::string& charset, bool asMailPrograms)
      : isShiftedJapanese(charset == "ISO-2022-JP"),
        showsControls(!asMailPrograms),
        descriptor(iconv_open("UTF-8", isShiftedJapanese ? "CP932" : charset.c_str())) {
    if (!isOpen() || isShiftedJapanese) return;
    asciiIsAscii = true;
    for (int byte = 0; byte < 0x80 && asciiIsAscii; ++byte) {
      Form form;
      asciiIsAscii = convertByte(byte, form) && form.length == 1 && form.bytes[0] == byte;
    }
    singleBytes = asciiIsAscii;
    for (int byte = 0x80; byte < 0x100 && singleBytes; ++byte) {
      singleBytes = convertByte(byte, high[byte - 0x80]);
    }
    reset();
  }
  ~zendo_converter() {
    if (isOpen()) iconv_close(descriptor);
  }
  zendo_converter(const zendo_converter&) = delete;
  zendo_converter& operator=(const zendo_converter&) = delete;

  bool isOpen() const { return descriptor != reinterpret_cast<iconv_t>(-1); }
  void reset() {
    iconv(descriptor, nullptr, nullptr, nullptr, nullptr);
    japanese = zendo_shift::ASCII;
  }

  const bool isShiftedJapanese;
  zendo_shift japanese = zendo_shift::ASCII;  // the set of characters that the text is in by now
  // Whether bytes from 0x80 to 0x9F without a meaning become blanks. Mail programs take them for control
  // characters, which nobody sees.
  const bool showsControls;
  iconv_t descriptor;
  bool asciiIsAscii = false;  // bytes below 0x80 stand for themselves, whatever came before
  bool singleBytes = false;   // each byte is a character: `high` has those from 0x80 on
  std::array<Form, 128> high;

 private:
  // False when the byte alone makes no character; one without a meaning makes a blank.
  bool convertByte(int byte, Form& form) {
    reset();
    char in = static_cast<char>(byte);
    char *from = &in, *to = form.bytes;
    size_t left = 1, room = sizeof form.bytes;
    if (iconv(descriptor, &from, &left, &to, &room) == static_cast<size_t>(-1)) {
      if (errno != EILSEQ) return false;
      if (byte < 0xA0 && !showsControls)
        form = {{'\xC2', in}, 2};  // the control character of that number
      else
        form = {{' '}, 1};
      return true;
    }
    form.length = static_cast<uint8_t>(sizeof form.bytes - room);
    return form.length > 0;
  }
};

// Keeps converters open between parts and messages.
class zendo_converter_cache {
 public:
  // Null when the charset has no idle converter.
  std::unique_ptr<zendo_converter> take(std::string_view charset) {
    auto entries = entries_.write();
    Entry* entry = find(*entries, charset);
    if (!entry || entry->idle.empty()) return nullptr;
    ++entry->lent;
    auto converter = std::move(entry->idle.back());
    entry->idle.pop_back();
    return converter;
  }

  // Counts a converter that the caller has opened, for take() had none.
  void countOpened(std::string_view charset) {
    auto entries = entries_.write();
    Entry* entry = find(*entries, charset);
    ++(entry ? *entry : add(*entries, charset)).lent;
  }

  void giveBack(std::string_view charset, std::unique_ptr<zendo_converter> converter) {
    auto entries = entries_.write();
    Entry* entry = find(*entries, charset);
    if (!entry) return;  // the charset has lost its place here, so the converter closes
    if (entry->lent > 0) --entry->lent;
    entry->idle.push_back(std::move(converter));
  }

 private:
  static constexpr size_t kMostCharsets = usualOrSmall(32, 3);

  struct Entry {
    std::string charset;
    size_t lent = 0;
    std::vector<std::unique_ptr<zendo_converter>> idle;
  };

  static Entry* find(std::vector<Entry>& entries, std::string_view charset) {
    auto found =
        std::find_if(entries.begin(), entries.end(), [&](const Entry& e) { return e.charset == charset; });
    return found == entries.end() ? nullptr : &*found;
  }

  // Adds an entry for a charset. When there are too many, it takes the place of the one that the fewest use.
  static Entry& add(std::vector<Entry>& entries, std::string_view charset) {
    if (entries.size() < kMostCharsets) {
      entries.emplace_back();
    } else {
      auto least = std::min_element(entries.begin(), entries.end(),
                                    [](const Entry& a, const Entry& b) { return a.lent < b.lent; });
      entries.erase(least);
      entries.emplace_back();
    }
    entries.back().charset = charset;
    return entries.back();
  }

  Guarded<std::vector<Entry>> entries_;
};

namespace {

int createList(zendo_charsets& charsets, std::string_view names, zendo_charsets::ListMode mode) {
  const bool allows = mode == zendo_charsets::ALLOWED;
  const char* const kind = allows ? "allowed" : "denied";
  if (!charsets.list.empty() ||
      (charsets.list_mode != mode && charsets.list_mode != zendo_charsets::NO_LIST)) {
    ZENDO_LOG_ERROR(ZENDO_FAILED, "Error: trying to set %s charset list, but %s list already set", kind,
                    allows ? "denied" : "allowed");
    return ZENDO_FAILED;
  }
  if (names.empty()) {
    ZENDO_LOG_ERROR(ZENDO_BAD_PARAMETER, "Error: empty set of charsets received for %s table creation", kind);
    return ZENDO_BAD_PARAMETER;
  }
  charsets.list_mode = mode;
  for (std::string_view name : splitViews(names, ",")) {
    if (name.empty()) continue;
    std::string upper(name);
    toUpper(upper);
    charsets.list.insert(std::move(upper));
  }
  return 0;
}

// The name by which the converter knows a charset. Some names in mail are unknown to it, and others stand for
// another charset there.
std::string_view converterName(std::string_view name, std::string& buffer) {
  static constexpr std::pair<std::string_view, std::string_view> kAliases[] = {
      {"UNICODE-1-1-UTF-7", "UTF-7"}, {"CSUNICODE11UTF7", "UTF-7"}, {"UNICODE-2-0-UTF-7", "UTF-7"},
      {"UTF-7-OPTIONAL", "UTF-7"},    {"UTF-7O", "UTF-7"},          {"UTF-7-O", "UTF-7"},
      {"US-ASCII", "ISO-8859-1"},     {"CHINESEBIG5", "BIG5"},      {"KS_C_5601-1987", "CP949"},
      {"WINDOWS-874", "CP874"},       {"X-SJIS", "CP932"},
  };
  for (const auto& [alias, known] : kAliases) {
    if (name == alias) return known;
  }
  if (const size_t suffix = name.find("_CHARSET"); suffix != name.npos) return name.substr(0, suffix);
  constexpr std::string_view kWindows = "WINDOWS-125";
  if (name.starts_with(kWindows) && name.size() > kWindows.size()) {
    const char digit = name[kWindows.size()];
    if (digit >= '0' && digit <= '8') return buffer = std::string("CP125") + digit;
  }
  // Hebrew and Arabic may say how their lines are ordered: ISO-8859-8-I.
  if (name.starts_with("ISO-8859-") && (name.ends_with("-I") || name.ends_with("-E"))) name.remove_suffix(2);
  if (name.starts_with("X-")) name.remove_prefix(2);  // X-GBK, X-EUC-JP, X-CP1251
  return name;
}

size_t asciiPrefix(std::string_view text) {
  size_t i = 0;
  for (; i + 8 <= text.size(); i += 8) {
    uint64_t word;
    memcpy(&word, text.data() + i, 8);
    if (word & 0x8080808080808080u) break;
  }
  while (i < text.size() && static_cast<uint8_t>(text[i]) < 0x80) ++i;
  return i;
}

// Where the next piece comes from and goes to.
struct Flow {
  const char* from;
  const char* fromEnd;
  TextRoom& to;

  size_t left() const { return static_cast<size_t>(fromEnd - from); }
  void copyAscii() { from += to.append({from, asciiPrefix({from, std::min(left(), to.room())})}); }
};

// Runs iconv. Without input that writes what still waits in the converter. When it fails, errno tells why.
bool runIconv(iconv_t descriptor, TextRoom& to, char** from = nullptr, size_t* left = nullptr) {
  char* end = to.end();
  size_t room = to.room();
  const size_t result = iconv(descriptor, from, left, &end, &room);
  to.grow(static_cast<size_t>(end - to.end()));
  return result != static_cast<size_t>(-1);
}

int decodeSingleBytes(const zendo_converter& converter, Flow& flow) {
  while (flow.left() > 0) {
    flow.copyAscii();
    while (flow.left() > 0 && static_cast<uint8_t>(*flow.from) >= 0x80) {
      const zendo_converter::Form& form = converter.high[static_cast<uint8_t>(*flow.from) - 0x80];
      if (form.length > flow.to.room()) return ZENDO_DECODE_FULL;
      flow.to.append({form.bytes, form.length});
      ++flow.from;
    }
    if (flow.left() > 0 && flow.to.room() == 0) return ZENDO_DECODE_FULL;
  }
  return ZENDO_DECODE_OK;
}

// Converts text with iconv. A character that means nothing becomes a blank, and `unknownLength` bytes are
// passed over.
int decodeWithIconv(zendo_converter& converter, Flow& flow, size_t unknownLength = 1) {
  if (converter.asciiIsAscii && static_cast<uint8_t>(*flow.from) < 0x80) {
    // A character may wait inside the converter for an accent; it comes first.
    if (!runIconv(converter.descriptor, flow.to)) return ZENDO_DECODE_FULL;
    flow.copyAscii();
  }
  while (flow.left() > 0) {
    char* from = const_cast<char*>(flow.from);  // iconv does not write there
    size_t left = flow.left();
    const size_t before = flow.to.size();
    const bool isDone = runIconv(converter.descriptor, flow.to, &from, &left);
    const bool repeats = from == flow.from && flow.to.size() > before + ZENDO_LONGEST_REST;
    flow.from = from;
    if (isDone) break;
    if (errno == E2BIG && !repeats) return ZENDO_DECODE_FULL;
    if (errno == E2BIG) {
      // In JIS X 0213 one character may become two. Once the second had no room, the C library writes it
      // again and again and reads no further, unless it is asked for what waits.
      flow.to.cut(before);
      runIconv(converter.descriptor, flow.to);
      continue;
    }
    if (errno == EINVAL) return ZENDO_DECODE_NEED_INPUT;
    if (errno != EILSEQ) return ZENDO_DECODE_OUTSIDE;
    if (flow.to.room() == 0) return ZENDO_DECODE_FULL;
    flow.to.append(' ');
    flow.from += std::min(unknownLength, flow.left());
  }
  return ZENDO_DECODE_OK;
}

// ISO-2022-JP shifts between ASCII, half-width katakana and kanji with escape sequences. The same characters,
// without them, are Shift_JIS, and there the converter also knows those that only Windows has. As mail
// programs have it, each line starts in ASCII: nobody can leave a line open to hide the next ones.
int decodeShiftedJapanese(zendo_converter& converter, Flow& flow) {
  constexpr size_t kMostAtOnce = usualOrSmall(128, 8), kLongestForm = 3;
  const auto isShifted = [&](char c) {
    return c > ' ' && c <= (converter.japanese == zendo_shift::KATAKANA ? 0x5F : 0x7E);
  };
  while (flow.left() > 0) {
    const char c = *flow.from;
    const zendo_shift shift = zendo_shift_at({flow.from, flow.left()});
    if (shift == zendo_shift::CUT) return ZENDO_DECODE_NEED_INPUT;
    if (shift != zendo_shift::NONE) {
      converter.japanese = shift;
      flow.from += ZENDO_SHIFT_LENGTH;
      continue;
    }
    if (flow.to.room() < kLongestForm) return ZENDO_DECODE_FULL;
    if (c == '\n') converter.japanese = zendo_shift::ASCII;
    if (converter.japanese == zendo_shift::ASCII || !isShifted(c)) {
      const char last = converter.japanese == zendo_shift::ASCII ? 127 : ' ';
      flow.to.append(c >= 0 && c <= last ? c : ' ');
      ++flow.from;
      continue;
    }

    char shiftJis[2 * kMostAtOnce];
    size_t length = 0;
    const size_t most = std::min(kMostAtOnce, flow.to.room() / kLongestForm);
    const bool isKanji = converter.japanese == zendo_shift::KANJI;
    if (isKanji && flow.left() < 2) return ZENDO_DECODE_NEED_INPUT;
    if (isKanji && !isShifted(flow.from[1])) {  // half a character
      flow.to.append(' ');
      ++flow.from;
      continue;
    }
    for (size_t i = 0;
         i < most && flow.left() > isKanji && isShifted(flow.from[0]) && isShifted(flow.from[isKanji]); ++i) {
      const int row = *flow.from++;
      if (!isKanji) {
        shiftJis[length++] = static_cast<char>(row | 0x80);
        continue;
      }
      const int cell = *flow.from++;
      shiftJis[length++] = static_cast<char>((row + 1) / 2 + (row < 0x5F ? 0x70 : 0xB0));
      shiftJis[length++] = static_cast<char>(cell + (row % 2 == 0 ? 0x7E : cell < 0x60 ? 0x1F : 0x20));
    }
    Flow characters = {shiftJis, shiftJis + length, flow.to};
    decodeWithIconv(converter, characters, isKanji ? 2 : 1);
  }
  return ZENDO_DECODE_OK;
}

}  // namespace

zendo_shift zendo_shift_at(std::string_view text) {
  static constexpr std::pair<std::string_view, zendo_shift> kShifts[] = {
      {"\x1B(B", zendo_shift::ASCII}, {"\x1B(J", zendo_shift::ASCII},    {"\x1B$@", zendo_shift::KANJI},
      {"\x1B$B", zendo_shift::KANJI}, {"\x1B(I", zendo_shift::KATAKANA},
  };
  if (!text.empty() && text[0] != '\x1B') return zendo_shift::NONE;
  for (const auto& [escape, set] : kShifts) {
    if (text.starts_with(escape)) return set;
    if (escape.starts_with(text)) return zendo_shift::CUT;
  }
  return zendo_shift::NONE;
}

zendo_charsets::zendo_charsets() : cache(std::make_unique<zendo_converter_cache>()) {}
zendo_charsets::~zendo_charsets() = default;

int zendo_create_allowed_charset_list(zendo_charsets& charsets, std::string_view names) {
  return createList(charsets, names, zendo_charsets::ALLOWED);
}

int zendo_create_denied_charset_list(zendo_charsets& charsets, std::string_view names) {
  return createList(charsets, names, zendo_charsets::DENIED);
}

void zendo_clean_charset_list(zendo_charsets& charsets) {
  charsets.list_mode = zendo_charsets::NO_LIST;
  charsets.list.clear();
}

bool zendo_check_charset(const zendo_charsets& charsets, std::string_view name) {
  if (charsets.list_mode == zendo_charsets::NO_LIST) return true;
  return charsets.list.contains(name) == (charsets.list_mode == zendo_charsets::ALLOWED);
}

zendo_converter_handle::zendo_converter_handle() = default;
zendo_converter_handle::~zendo_converter_handle() { zendo_iconv_unlock_utf8(*this); }

int zendo_iconv_lock_utf8(zendo_charsets& charsets, std::string_view name, zendo_converter_handle& handle) {
  std::string upper(name.substr(0, ZENDO_LONGEST_CHARSET + 1));
  toUpper(upper);
  std::string buffer;
  const std::string_view known =
      charsets.as_mail_programs ? zendo_shown_charset(upper) : converterName(upper, buffer);
  if (!known.empty() && known == handle.charset_) {
    if (handle.converter_) handle.converter_->reset();
    return ZENDO_DECODE_OK;
  }

  zendo_iconv_unlock_utf8(handle);
  if (name.empty()) return ZENDO_DECODE_NEED_INPUT;
  if (name.size() > ZENDO_LONGEST_CHARSET) return ZENDO_DECODE_BAD_ARGUMENT;
  // Behind a "/" the name would tell the converter how to treat errors.
  if (known.empty() || known.find('/') != known.npos) return ZENDO_DECODE_BAD_CHARSET;
  if (!zendo_check_charset(charsets, known)) return ZENDO_DECODE_BAD_CHARSET;

  if (known != "UTF-8") {
    auto converter = charsets.cache->take(known);
    if (!converter) {
      converter = std::make_unique<zendo_converter>(std::string(known), charsets.as_mail_programs);
      if (!converter->isOpen()) return ZENDO_DECODE_BAD_CHARSET;
      charsets.cache->countOpened(known);
    }
    handle.cache_ = charsets.cache.get();
    handle.converter_ = std::move(converter);
  }
  handle.charset_ = known;
  return ZENDO_DECODE_OK;
}

void zendo_iconv_unlock_utf8(zendo_converter_handle& handle) {
  if (handle.converter_) {
    handle.converter_->reset();
    handle.cache_->giveBack(handle.charset_, std::move(handle.converter_));
  }
  handle.charset_.clear();
}

int zendo_iconv_decode(zendo_converter_handle& handle, std::string_view input, size_t& consumed,
                       TextRoom& output) {
  consumed = 0;
  if (input.empty()) return ZENDO_DECODE_NEED_INPUT;
  if (output.room() == 0) return ZENDO_DECODE_FULL;
  if (!handle.converter_) {
    consumed = output.append(input);
    return consumed == input.size() ? ZENDO_DECODE_OK : ZENDO_DECODE_FULL;
  }
  Flow flow = {input.data(), input.data() + input.size(), output};
  zendo_converter& converter = *handle.converter_;
  const int result = converter.singleBytes         ? decodeSingleBytes(converter, flow)
                     : converter.isShiftedJapanese ? decodeShiftedJapanese(converter, flow)
                                                   : decodeWithIconv(converter, flow);
  consumed = input.size() - flow.left();
  return result;
}

void zendo_iconv_finish(zendo_converter_handle& handle, TextRoom& output) {
  if (handle.converter_) runIconv(handle.converter_->descriptor, output);
}

}  // namespace Quellex
