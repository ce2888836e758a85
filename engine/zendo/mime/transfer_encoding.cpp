#include "engine/zendo/mime/transfer_encoding.h"

#include <algorithm>
#include <array>
#include <cstring>

#include "engine/base/limit.h"
#include "engine/base/text.h"

namespace Quellex {
namespace {

// What a byte is in Base64: below 64 its value.
enum : uint8_t { PADDING = 64, BLANK = 128, FOREIGN = 192 };

constexpr std::array<uint8_t, 256> kBase64 = [] {
  std::array<uint8_t, 256> table{};
  table.fill(FOREIGN);
  constexpr std::string_view alphabet = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
  for (size_t i = 0; i < alphabet.size(); ++i)
    table[static_cast<uint8_t>(alphabet[i])] = static_cast<uint8_t>(i);
  table['='] = PADDING;
  for (char c : {' ', '\t', '\r', '\n'}) table[static_cast<uint8_t>(c)] = BLANK;
  return table;
}();

uint32_t valueOf(char c) { return kBase64[static_cast<uint8_t>(c)]; }

}  // namespace

TransferStep Base64Reader::read(std::string_view input, Reading reading, TextRoom& output) {
  const char* from = input.data();
  const char* const end = from + input.size();
  auto stop = [&](int result) { return TransferStep{result, static_cast<size_t>(from - input.data())}; };

  while (from != end) {
    char* to = output.end();
    const char* const lastGroup = to + output.room() / 3 * 3;
    while (characters_ == 0 && end - from >= 4 && to != lastGroup) {  // whole groups, nearly always
      const uint32_t a = valueOf(from[0]), b = valueOf(from[1]), c = valueOf(from[2]), d = valueOf(from[3]);
      if ((a | b | c | d) >= 64) break;
      const uint32_t bits = a << 18 | b << 12 | c << 6 | d;
      to[0] = static_cast<char>(bits >> 16);
      to[1] = static_cast<char>(bits >> 8);
      to[2] = static_cast<char>(bits);
      to += 3;
      from += 4;
    }
    output.grow(static_cast<size_t>(to - output.end()));
    if (from == end) break;

    const uint32_t value = valueOf(*from++);
    if (value == BLANK) continue;
    if (reading == Reading::AS_MAIL_PROGRAMS && value >= 64) {
      if (value == PADDING) writeGroup(output);
      continue;
    }
    if (value == FOREIGN) {
      if (characters_ == 0 && reading == Reading::LENIENT) continue;
      return stop(ZENDO_DECODE_BAD_BASE64);
    }
    if (value == PADDING) {
      ++padding_;
    } else if (padding_ > 0) {
      return stop(ZENDO_DECODE_BAD_BASE64);
    }
    bits_ = bits_ << 6 | (value & 63);
    if (++characters_ < 4) continue;

    const bool ended = padding_ > 0;
    writeGroup(output);
    if (ended) return stop(ZENDO_DECODE_PADDING);
  }
  return stop(ZENDO_DECODE_OK);
}

// Writes the bytes of the group: one less than it has characters.
void Base64Reader::writeGroup(TextRoom& output) {
  const int bytes = std::max(characters_ - padding_ - 1, 0);
  const uint32_t bits = bits_ << 6 * (4 - characters_);
  for (int i = 0; i < bytes; ++i) output.append(static_cast<char>(bits >> (16 - 8 * i)));
  *this = Base64Reader();
}

TransferStep readQuotedPrintable(std::string_view input, bool lastInput, QuotedText kind, Reading reading,
                                 TextRoom& output) {
  const bool asMailPrograms = reading == Reading::AS_MAIL_PROGRAMS;
  size_t at = 0;
  auto stop = [&](int result) { return TransferStep{result, at}; };

  while (at < input.size()) {
    const size_t escape = std::min(input.find('=', at), input.size());
    char* const plain = output.end();
    output.append(input.substr(at, escape - at));
    if (kind == QuotedText::HEADER) std::replace(plain, output.end(), '_', ' ');
    at = escape;
    if (at == input.size()) break;

    const std::string_view code = input.substr(at + 1, 2);
    if (code.starts_with('\n')) {  // a line break that is no part of the text
      at += 2;
    } else if (code.size() < 2 && !lastInput) {
      return stop(ZENDO_DECODE_NEED_INPUT);
    } else if (code == "\r\n") {
      at += 3;
    } else if (asMailPrograms && code.starts_with('\r')) {  // the same with any number of CRs
      const size_t end = std::min(input.find_first_not_of('\r', at + 1), input.size());
      if (end == input.size() && !lastInput) return stop(ZENDO_DECODE_NEED_INPUT);
      at = input.substr(end).starts_with('\n') ? end + 1 : end;
    } else if (code.empty()) {
      at += 1;
    } else if (code.size() == 2 && hexDigitValue(code[0]) >= 0 && hexDigitValue(code[1]) >= 0) {
      const char byte = static_cast<char>(hexDigitValue(code[0]) * 16 + hexDigitValue(code[1]));
      output.append(byte == '\0' && asMailPrograms && kind == QuotedText::BODY ? ' ' : byte);
      at += 3;
    } else if (reading != Reading::STRICT) {
      // Never past a line feed: a boundary may follow it.
      const size_t length = 1 + std::min(code.find('\n'), code.size());
      output.append(input.substr(at, length));
      at += length;
    } else {
      return stop(ZENDO_DECODE_BAD_QUOTED);
    }
  }
  return stop(ZENDO_DECODE_OK);
}

TransferStep UuReader::read(std::string_view input, bool lastInput, TextRoom& output) {
  constexpr size_t kLongestLine = usualOrSmall(1000, 70);
  TransferStep step;
  while (step.consumed < input.size()) {
    const std::string_view rest = input.substr(step.consumed, kLongestLine);
    const size_t end = rest.find('\n');
    if (end == rest.npos && rest.size() < kLongestLine && !lastInput) {
      step.result = ZENDO_DECODE_NEED_INPUT;
      return step;
    }
    const std::string_view line = rest.substr(0, end);
    decodeLine(line, output);
    step.consumed += line.size() + (end != rest.npos);
  }
  return step;
}

void UuReader::decodeLine(std::string_view line, TextRoom& output) {
  if (!begun_ || line.starts_with("end")) {
    begun_ = line.starts_with("begin ");
    return;
  }
  const auto valueAt = [&](size_t i) {
    return i < line.size() ? static_cast<uint32_t>(line[i] - ' ') & 63 : 0;
  };
  const size_t length = std::min<size_t>(valueAt(0), line.size());
  for (size_t i = 0; i < length; ++i) {
    const size_t group = 1 + i / 3 * 4;
    const uint32_t bits =
        valueAt(group) << 18 | valueAt(group + 1) << 12 | valueAt(group + 2) << 6 | valueAt(group + 3);
    output.append(static_cast<char>(bits >> (16 - i % 3 * 8)));
  }
}

}  // namespace Quellex
