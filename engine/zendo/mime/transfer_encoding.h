// The transfer encodings of mail, read piece by piece. Decoding makes no text longer.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

#include "engine/zendo/mime/decode_result.h"
#include "engine/zendo/text/text_room.h"

namespace Quellex {

struct TransferStep {
  int result = ZENDO_DECODE_OK;
  size_t consumed = 0;
};

// What is done about text that is not encoded as it should be. Mail programs read on
// wherever they can.
enum class Reading { STRICT, LENIENT, AS_MAIL_PROGRAMS };

// Base64 as mail has it: with line breaks and blanks anywhere. engine/base has
// the decoder for texts that are whole.
class Base64Reader {
 public:
  // OK when all is read; PADDING behind the padding that ends the data; BAD_BASE64 at data behind padding and
  // at a foreign character. A lenient reader passes over such characters between groups; mail programs do so
  // anywhere, and go on behind padding.
  TransferStep read(std::string_view input, Reading reading, TextRoom& output);
  // Behind the last input: writes the last bytes, up to 2, of data that lacks its padding.
  void finish(TextRoom& output) { writeGroup(output); }

 private:
  void writeGroup(TextRoom& output);

  // The group of four being read.
  uint32_t bits_ = 0;
  int characters_ = 0;
  int padding_ = 0;
};

enum class QuotedText { BODY, HEADER };  // in a header "_" is a blank

// Reads quoted-printable text. OK when all is read; NEED_INPUT before an escape that the
// input cuts off, unless it is the last input; BAD_QUOTED at a "=" that starts none, unless
// that is tolerated: then it and the two bytes behind it, but no line feed, are text.
TransferStep readQuotedPrintable(std::string_view input, bool lastInput, QuotedText kind, Reading reading,
                                 TextRoom& output);

// Lines between "begin" and "end", each of which starts with its length.
class UuReader {
 public:
  // NEED_INPUT before a line that the input cuts off, unless it is the last input.
  TransferStep read(std::string_view input, bool lastInput, TextRoom& output);

 private:
  void decodeLine(std::string_view line, TextRoom& output);

  bool begun_ = false;
};

}  // namespace Quellex
