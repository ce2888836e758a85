#include "engine/zendo/mime/decode.h"

#include <algorithm>
#include <cstring>
#include <deque>
#include <utility>
#include <vector>

#include "engine/base/limit.h"
#include "engine/base/text.h"
#include "engine/kit/character_set.h"
#include "engine/zendo/mime/content_kind.h"
#include "engine/zendo/mime/transfer_encoding.h"
#include "engine/zendo/text/utf8.h"

namespace Quellex {
namespace {

// Raw bytes come into a window, and texts are read from there. It is larger than
// what has to be seen at once: a boundary line, an encoded word.
constexpr size_t kWindow = usualOrSmall(16384, 512);
constexpr size_t kSmallestRoom = 16;
constexpr size_t kLongestForm = 6;  // of a character: UCS-4 has some that Unicode does not know
constexpr size_t kMostParts = usualOrSmall(100, 5);

bool isTextKind(int kind) {
  return kind == ZENDO_KIND_HTML || (kind >= ZENDO_KIND_PLAIN && kind <= ZENDO_KIND_DISPOSITION_NOTIFICATION);
}

// Drops every CR that stands before a LF.
void joinLineEnds(TextRoom& text) {
  char* const end = text.end();
  char* to = static_cast<char*>(memchr(text.begin(), '\r', text.size()));
  if (!to) return;
  for (const char* from = to; from != end;) {  // at a CR
    const char* next = static_cast<const char*>(memchr(from + 1, '\r', static_cast<size_t>(end - from - 1)));
    if (!next) next = end;
    if (from + 1 != end && from[1] == '\n') ++from;
    memmove(to, from, static_cast<size_t>(next - from));
    to += next - from;
    from = next;
  }
  text.cut(static_cast<size_t>(to - text.begin()));
}

}  // namespace

// What is read at a time is a section of the raw input: a header block, the value
// of a field or a body. It reaches from `position` to `sectionEnd`, which moves on
// until `end` says what closed it.
struct zendo_decoder {
  enum class Mode { HEADERS, FIELD, BODY, SKIPPED, ENCODED_MESSAGE };
  enum class End { NOT_YET, FIELD, BOUNDARY, INPUT };
  enum class Line { TEXT, BOUNDARY, UNKNOWN };

  zendo_decoder(zendo_charsets& sets, zendo_text_client& listener) : charsets(sets), client(listener) {}

  // ---- Sections

  void startSection(Mode newMode) {
    mode = newMode;
    end = End::NOT_YET;
    sectionEnd = position;
    discard = rawCharset = endsWithLineFeed = false;
    lineLength = carryLength = decodedBegin = noWordEndBefore = 0;
    decoded.cut(0);
  }

  // What comes into the window next.
  std::string_view& source() { return inserted.empty() ? chunk : inserted.back().rest; }
  bool allInputSeen() { return inputEnded && source().empty(); }
  std::string_view unread() const { return window.text().substr(position); }
  std::string_view section() const { return window.text().substr(position, sectionEnd - position); }

  // Moves what is unread to the front of the window and fills it up.
  bool refill() {
    std::string_view& next = source();
    if (next.empty() || unread().size() == kWindow) return false;
    window.erase(0, position);
    sectionEnd -= position;
    noWordEndBefore -= std::min(noWordEndBefore, position);
    position = 0;
    next.remove_prefix(window.append(next));
    if (next.empty() && !inserted.empty()) inserted.pop_back();
    return true;
  }

  // Takes more into the section, or finds its end. False when that needs more
  // input, and when the section fills the window.
  bool growSection() {
    const size_t before = sectionEnd - position;
    do {
      mode == Mode::FIELD ? growField() : growBody();
      if (end != End::NOT_YET || sectionEnd - position > before) return true;
    } while (refill());
    return false;
  }

  // A field goes on behind a line feed when a blank follows.
  void growField() {
    for (;;) {
      sectionEnd = std::min(window.text().find('\n', sectionEnd), window.size());
      const bool nextSeen = sectionEnd + 1 < window.size();
      if (!nextSeen && !allInputSeen()) return;
      if (!nextSeen || !isBlankOrTab(window.text()[sectionEnd + 1])) {
        nextPosition = std::min(sectionEnd + 1, window.size());
        end = End::FIELD;
        return;
      }
      ++sectionEnd;
    }
  }

  // A body goes on up to the line of a boundary.
  void growBody() {
    for (;;) {
      if (atLineStart && multipartOpen) {
        const Line line = examineLine(sectionEnd);
        if (line == Line::UNKNOWN) return;
        if (line == Line::BOUNDARY) {
          end = End::BOUNDARY;
          return;
        }
      }
      atLineStart = false;
      const size_t lineFeed = multipartOpen ? window.text().find('\n', sectionEnd) : std::string_view::npos;
      if (lineFeed == std::string_view::npos) {
        sectionEnd = window.size();
        if (allInputSeen()) end = End::INPUT;
        return;
      }
      sectionEnd = lineFeed + 1;
      atLineStart = true;
    }
  }

  // Whether a boundary stands in this line. UNKNOWN: too little of it is there.
  Line examineLine(size_t start) {
    constexpr size_t kLongestLine = kWindow / 2;  // there may be blanks behind the boundary
    const std::string_view text = window.text().substr(start, kLongestLine);
    if (!text.starts_with(std::string_view("--").substr(0, text.size()))) return Line::TEXT;
    const size_t lineEnd = std::min(text.find('\n'), text.size());
    if (lineEnd == text.size() && lineEnd < kLongestLine && !allInputSeen()) return Line::UNKNOWN;
    if (!findBoundary(text.substr(0, lineEnd))) return Line::TEXT;
    nextPosition = std::min(start + lineEnd + 1, window.size());
    return Line::BOUNDARY;
  }

  // Whether the line is a boundary of an open multipart, and of which.
  bool findBoundary(std::string_view line) {
    if (!line.starts_with("--")) return false;
    line.remove_prefix(2);
    if (options.as_mail_programs) {
      constexpr std::string_view kBlanks(" \t\r\v\f\0", 6);
      line = line.substr(0, line.find_last_not_of(kBlanks) + 1);
    } else if (line.ends_with('\r')) {
      line.remove_suffix(1);
    }
    for (size_t i = parts.size(); i-- > 0;) {
      if (parts[i].kind != ZENDO_KIND_MULTIPART || !line.starts_with(parts[i].boundary)) continue;
      const std::string_view rest = line.substr(parts[i].boundary.size());
      if (!rest.empty() && rest != "--") continue;
      boundaryPart = i;
      closingBoundary = !rest.empty();
      return true;
    }
    return false;
  }

  void partsChanged() {
    multipartOpen = std::any_of(parts.begin(), parts.end(),
                                [](const zendo_part& part) { return part.kind == ZENDO_KIND_MULTIPART; });
  }

  // ---- Header blocks

  int nextHeaderLine(TextRoom& output) {
    position += lineLength;  // the last one is done with
    lineLength = 0;
    sectionEnd = position;
    size_t lineFeed = std::string_view::npos;
    for (;;) {
      lineFeed = unread().find('\n');
      if (lineFeed != std::string_view::npos || allInputSeen() || unread().size() == kWindow) break;
      if (!refill()) return ZENDO_DECODE_NEED_INPUT;
    }
    if (unread().empty()) end = End::INPUT;
    if (atLineStart && multipartOpen && examineLine(position) == Line::BOUNDARY) end = End::BOUNDARY;
    if (end != End::NOT_YET) return ZENDO_DECODE_END;

    lineLength = output.append(unread().substr(0, std::max(lineFeed, lineFeed + 1)));
    atLineStart = output.text().ends_with('\n');
    return ZENDO_DECODE_OK;
  }

  // Looks for a blank line in what the window holds. One in front of a boundary is only the end of a text.
  std::optional<bool> findBlankLine() {
    bool behindBlank = false;
    for (size_t start = position; start < window.size();) {
      const Line line = multipartOpen ? examineLine(start) : Line::TEXT;
      if (line == Line::UNKNOWN) return {};
      if (line == Line::BOUNDARY || behindBlank) return line == Line::TEXT;
      const std::string_view text = window.text().substr(start);
      const size_t length = text.find('\n');
      if (length == text.npos) break;
      behindBlank = length == 0 || text.starts_with("\r\n");
      start += length + 1;
    }
    return allInputSeen() ? std::optional(behindBlank) : std::nullopt;
  }

  // Passes over all up to the next boundary. OK when that ends no part: the header
  // block of the next one follows.
  int skipToPart() {
    while (end == End::NOT_YET) {
      if (!growSection()) return ZENDO_DECODE_NEED_INPUT;
      position = sectionEnd;
    }
    const bool partFollows = end == End::BOUNDARY && !closingBoundary && boundaryPart + 1 == parts.size();
    if (!partFollows) return ZENDO_DECODE_END;
    zendo_decode_next_part(*this);
    return ZENDO_DECODE_OK;
  }

  // ---- Attached messages that are encoded as a whole

  // Puts the decoded message in place of the encoded one: it is read as if it had come without an encoding.
  // False when it needs more input.
  bool decodeMessage() {
    if (!settleEncoding()) return false;
    while (end == End::NOT_YET || position < sectionEnd) {
      const size_t before = position;
      if (position < sectionEnd) decodeBody(false);
      messageText += decoded.text();
      decoded.cut(0);
      if (position == before && !growSection()) return false;
    }
    base64.finish(decoded);
    messageText += decoded.text();
    std::string text;
    text.reserve(messageText.size() + unread().size() + 1);
    for (std::string_view rest = messageText; !rest.empty();) {
      const std::string_view line = rest.substr(0, rest.find('\n'));
      // No boundary of the parts around the message can stand in it. A line that looks like one gets a blank
      // in front.
      if (findBoundary(line)) text += ' ';
      text.append(line) += '\n';
      rest.remove_prefix(std::min(line.size() + 1, rest.size()));
    }
    messageText = std::string();
    text += unread();
    if (!text.empty()) inserted.emplace_back(std::move(text));
    position = 0;
    window.cut(0);
    atLineStart = true;
    startSection(Mode::HEADERS);
    return true;
  }

  // ---- Text on its way out

  // Bytes freed of their encoding wait in `decoded`; here they become UTF-8.
  // NEED_INPUT when a character is cut off at their end.
  int convert(zendo_converter_handle& handle, TextRoom& output) {
    const std::string_view waiting = decoded.text().substr(decodedBegin);
    size_t consumed = 0;
    int result = ZENDO_DECODE_OK;
    if (rawCharset)
      consumed = output.append(waiting);
    else
      result = zendo_iconv_decode(handle, waiting, consumed, output);
    decodedBegin += consumed;
    return result;
  }

  // What one call holds back stands in front of the text of the next.
  void takeCarry(TextRoom& output) { output.append({carry, std::exchange(carryLength, 0)}); }
  // Holds back a CR, which a LF may follow, and the start of a character.
  void holdBack(TextRoom& output) {
    const std::string_view text = output.text();
    const size_t length = text.ends_with('\r') ? 1 : zendo_utf8_unfinished(text);
    output.cut(text.size() - length);
    carryLength = text.copy(carry, sizeof carry, output.size());
  }

  // Every text ends with a line feed.
  int finishSection(TextRoom& output) {
    if (endsWithLineFeed && carryLength == 0) return ZENDO_DECODE_END;
    takeCarry(output);
    if (mode == Mode::BODY) zendo_iconv_finish(bodyConverter, output);
    if (output.text().ends_with('\r')) output.cut(output.size() - 1);
    output.append('\n');
    endsWithLineFeed = true;
    return ZENDO_DECODE_OK;
  }

  // ---- Bodies

  int nextBodyText(TextRoom& output) {
    if (!settleEncoding()) return ZENDO_DECODE_NEED_INPUT;
    const bool silent = discard || parts.size() > kMostParts;
    for (;;) {
      if (decodedBegin < decoded.size()) deliverBody(output);
      if (output.size() > 0) return ZENDO_DECODE_OK;
      const size_t before = position;
      if (position < sectionEnd) {
        if (const int result = decodeBody(silent); result != ZENDO_DECODE_OK) return result;
      }
      if (position > before) continue;
      if (end == End::NOT_YET) {
        if (!growSection()) return ZENDO_DECODE_NEED_INPUT;
        continue;
      }
      const size_t waiting = dropDelivered();
      if (!skipRest) base64.finish(decoded);
      if (decoded.size() == waiting) return silent ? ZENDO_DECODE_END : finishSection(output);
      if (const int result = takeDecoded(waiting, silent); result != ZENDO_DECODE_OK) return result;
    }
  }

  void prepareConverter() {
    if (std::exchange(converterReady, true)) return;
    zendo_iconv_lock_utf8(charsets, zendo_decode_top_charset(*this), bodyConverter);
  }

  void deliverBody(TextRoom& output) {
    if (!rawCharset) prepareConverter();
    takeCarry(output);
    const int result = convert(bodyConverter, output);
    if (result == ZENDO_DECODE_OUTSIDE) {
      reportBodyError(result);
      skipRest = true;
      decodedBegin = decoded.size();
    }
    joinLineEnds(output);
    holdBack(output);
    if (output.size() > 0) endsWithLineFeed = output.text().ends_with('\n');
  }

  void startDecoding() {
    skipRest = false;
    base64 = Base64Reader();
    uuencoded = UuReader();
  }

  // Finds out from the body whether it is Base64, where its header leaves that in doubt. False when that
  // needs more input.
  bool settleEncoding() {
    if (bodyEncoding() != ZENDO_ENCODING_PERHAPS_BASE64) return true;
    static constexpr CharacterSet kBase64 = CharacterSet("+/=\r\n").addLetters().addDigits();
    constexpr size_t kEnough = kWindow / 4;
    while (end == End::NOT_YET && sectionEnd - position < kEnough)
      if (!growSection()) return false;
    const std::string_view start = section().substr(0, kEnough);
    parts.back().encoding =
        kBase64.countIn(start) == start.size() ? ZENDO_ENCODING_BASE64 : ZENDO_ENCODING_NONE;
    return true;
  }

  // Makes room in `decoded`. Returns how much still waits there: the start of a character may be left.
  size_t dropDelivered() {
    decoded.erase(0, std::exchange(decodedBegin, 0));
    return decoded.size();
  }

  // Undoes the transfer encoding of the next raw bytes.
  int decodeBody(bool silent) {
    if (skipRest || (silent && !options.body_chunks && !options.keep_body)) {
      position = sectionEnd;
      return ZENDO_DECODE_OK;
    }
    const size_t waiting = dropDelivered();
    const std::string_view input = section().substr(0, decoded.room());

    const bool isLast = end != End::NOT_YET && position + input.size() == sectionEnd;
    TransferStep step;
    switch (bodyEncoding()) {
      case ZENDO_ENCODING_NONE:
        step.consumed = decoded.append(input);
        break;
      case ZENDO_ENCODING_QUOTED_PRINTABLE:
        step = readQuotedPrintable(input, isLast, QuotedText::BODY, reading(), decoded);
        break;
      case ZENDO_ENCODING_UUENCODE:
        step = uuencoded.read(input, isLast, decoded);
        break;
      default:
        step = base64.read(input, reading(), decoded);
    }
    position += step.consumed;
    if (step.result != ZENDO_DECODE_OK && step.result != ZENDO_DECODE_NEED_INPUT) {
      reportBodyError(step.result);
      skipRest = true;
    }
    return takeDecoded(waiting, silent);
  }

  // Passes on the bytes that were decoded behind those that wait.
  int takeDecoded(size_t waiting, bool silent) {
    const std::string_view bytes = decoded.text().substr(waiting);
    if (silent) decoded.cut(waiting);
    return passOn(bytes);
  }

  Reading reading() const {
    if (!lenient) return Reading::STRICT;
    return options.as_mail_programs ? Reading::AS_MAIL_PROGRAMS : Reading::LENIENT;
  }

  int bodyEncoding() const {
    return parts.empty() || parts.back().kind == ZENDO_KIND_MULTIPART ? ZENDO_ENCODING_NONE
                                                                      : parts.back().encoding;
  }

  int passOn(std::string_view bytes) {
    if (bytes.empty()) return ZENDO_DECODE_OK;
    if (options.keep_body) keep(bytes);
    if (!options.body_chunks || client.bodyChunk(bytes) == 0) return ZENDO_DECODE_OK;
    reportBodyError(ZENDO_DECODE_OUTSIDE);
    return ZENDO_DECODE_OUTSIDE;
  }

  void keep(std::string_view bytes) {
    if (const size_t limit = options.body_hard_limit; limit != 0) {
      // Two bytes of the limit are the reserve that callers count on.
      const size_t left = limit > body.size() + 2 ? limit - body.size() - 2 : 0;
      bodyTruncated = bodyTruncated || bytes.size() > left;
      bytes = bytes.substr(0, left);
    }
    body.append(bytes);
  }

  void reportBodyError(int code) {
    client.decoderError(zendo_decode_top_charset(*this), bodyEncoding(), code);
  }

  // ---- Field values: text with encoded words in it (RFC 2047)

  int nextFieldText(TextRoom& output) {
    takeCarry(output);
    int result = ZENDO_DECODE_OK;
    bool atEnd = false;
    while (result == ZENDO_DECODE_OK && !atEnd && output.room() > kLongestForm + ZENDO_LONGEST_REST) {
      if (decodedBegin < decoded.size()) {
        deliverWord(output);
      } else if (position < sectionEnd) {
        // The client hears of an encoded word only when it has read all text in front of it.
        const bool textWaits = output.size() > zendo_utf8_unfinished(output.text());
        if (textWaits && section().starts_with("=?")) break;
        result = readField(output);
      } else if (end == End::NOT_YET) {
        if (!growSection()) result = ZENDO_DECODE_NEED_INPUT;
      } else {
        atEnd = true;
      }
    }
    if (result == ZENDO_DECODE_OUTSIDE) return result;
    if (atEnd) {
      if (std::exchange(blankPending, false)) output.append(' ');
      if (output.size() == 0) return finishSection(output);
    } else {
      holdBack(output);
      if (output.size() == 0) return result;
    }
    endsWithLineFeed = false;
    const bool refused = options.field_chunks && client.fieldChunk(output.text()) != 0;
    return refused ? ZENDO_DECODE_OUTSIDE : ZENDO_DECODE_OK;
  }

  // Reads plain text up to an encoded word, or the word.
  int readField(TextRoom& output) {
    std::string_view text = section();
    const size_t word = text.find("=?");
    if (word == 0) {
      if (client.decodesWord()) return readWord(text, output);
      copyPlain(text.substr(0, 2), output);
      return ZENDO_DECODE_OK;
    }
    const bool mayStartWord = word == text.npos && text.ends_with('=') && end == End::NOT_YET;
    text = text.substr(0, mayStartWord ? text.size() - 1 : word);
    if (text.empty()) return growSection() ? ZENDO_DECODE_OK : ZENDO_DECODE_NEED_INPUT;
    copyPlain(text, output);
    return ZENDO_DECODE_OK;
  }

  // Line breaks go, and blanks join to one that is written before the next word.
  void copyPlain(std::string_view text, TextRoom& output) {
    static constexpr CharacterSet kEndsWord(" \t\r\n");
    while (!text.empty() && output.room() >= 2) {
      size_t length = kEndsWord.countOut(text);
      if (length > 0) {
        if (blankPending) output.append(' ');
        blankPending = afterWord = false;
        length = output.append(text.substr(0, length));
      } else {
        blankPending |= isBlankOrTab(text[0]);
        length = 1;
      }
      position += length;
      text.remove_prefix(length);
    }
  }

  // text starts with "=?": =?charset?encoding?content?=
  int readWord(std::string_view text, TextRoom& output) {
    const size_t charsetEnd = std::min(text.find('?', 2), text.size());
    const size_t content = std::min(charsetEnd + 3, text.size());
    const size_t contentEnd = findWordEnd(text, content);
    if (contentEnd == text.npos && end == End::NOT_YET) {
      if (growSection()) return ZENDO_DECODE_OK;
      if (source().empty()) return ZENDO_DECODE_NEED_INPUT;
      // The word fills the window: read what is there.
    }

    const std::string_view charset = text.substr(2, charsetEnd - 2);
    const std::string_view letter = text.substr(charsetEnd, content - charsetEnd);
    int encoding = ZENDO_ENCODING_NONE;
    if (equalNoCase(letter, "?b?")) encoding = ZENDO_ENCODING_BASE64;
    if (equalNoCase(letter, "?q?")) encoding = ZENDO_ENCODING_QUOTED_PRINTABLE;
    const bool charsetFits = !charset.empty() && charset.size() <= ZENDO_LONGEST_CHARSET;
    if (encoding == ZENDO_ENCODING_NONE || !charsetFits) {
      if (contentEnd == text.npos) {  // no word at all
        copyPlain(text.substr(0, 2), output);
        return ZENDO_DECODE_OK;
      }
      position += contentEnd + 2;
      client.decoderError(charsetFits ? charset : std::string_view(), encoding,
                          !charsetFits            ? ZENDO_DECODE_BAD_CHARSET
                          : letter.ends_with('?') ? ZENDO_DECODE_BAD_ENCODING
                                                  : ZENDO_DECODE_BAD_WORD);
      return ZENDO_DECODE_OK;
    }

    if (!startWordCharset(charset, encoding)) return ZENDO_DECODE_OUTSIDE;
    const std::string_view encoded = text.substr(content, contentEnd - content);
    decodedBegin = 0;
    decoded.cut(0);
    if (encoding == ZENDO_ENCODING_BASE64) {
      Base64Reader reader;
      if (reader.read(encoded, reading(), decoded).result == ZENDO_DECODE_OK) reader.finish(decoded);
    } else {
      readQuotedPrintable(encoded, true, QuotedText::HEADER, reading(), decoded);
    }
    position += contentEnd == text.npos ? text.size() : contentEnd + 2;
    // White space between two encoded words only separates them.
    if (afterWord) blankPending = false;
    afterWord = true;
    return ZENDO_DECODE_OK;
  }

  // Each stretch of a field is searched once, or a field full of "=?" would take a
  // second.
  size_t findWordEnd(std::string_view text, size_t from) {
    from = std::max(from, noWordEndBefore - std::min(noWordEndBefore, position));
    const size_t found = text.find("?=", from);
    if (found == text.npos) noWordEndBefore = std::max(noWordEndBefore, sectionEnd - 1);
    return found;
  }

  bool startWordCharset(std::string_view name, int encoding) {
    char upper[ZENDO_LONGEST_CHARSET];
    name = name.substr(0, name.find('*'));  // a language may follow
    std::transform(name.begin(), name.end(), upper, upperCase);
    name = {upper, name.size()};
    if (client.fieldCharset(name) != 0) {
      client.decoderError(name, encoding, ZENDO_DECODE_OUTSIDE);
      return false;
    }
    // Text in an unknown or refused charset stays as it is.
    if (zendo_iconv_lock_utf8(charsets, name, wordConverter) == ZENDO_DECODE_OK) client.decodedFieldText();
    return true;
  }

  void deliverWord(TextRoom& output) {
    if (std::exchange(blankPending, false)) output.append(' ');
    TextRoom text = output.rest(ZENDO_LONGEST_REST);
    const int result = convert(wordConverter, text);
    output.grow(text.size());
    if (decodedBegin == decoded.size()) zendo_iconv_finish(wordConverter, output);
    std::replace_if(
        text.begin(), output.end(), [](char c) { return c == '\r' || c == '\n'; }, ' ');
    const bool stuck = result == ZENDO_DECODE_NEED_INPUT || result == ZENDO_DECODE_OUTSIDE;
    if (stuck) decodedBegin = decoded.size();
  }

  // ---- State

  zendo_charsets& charsets;
  zendo_text_client& client;
  zendo_decode_options options;
  bool lenient = true;

  std::string_view chunk;  // handed in, but not in the window yet
  // Decoded messages, each with what stood in the window behind it. They come before the chunk, the last one
  // first: one may lie inside of another. A deque leaves them in their place, as `rest` needs it.
  struct Inserted {
    explicit Inserted(std::string decoded) : text(std::move(decoded)) {}
    std::string text;
    std::string_view rest = text;  // not in the window yet
  };
  std::deque<Inserted> inserted;
  std::string messageText;  // of an encoded message, as far as it is decoded
  bool inputEnded = false;
  size_t position = 0;  // in the window, as are all positions

  Mode mode = Mode::HEADERS;
  size_t sectionEnd = 0;
  End end = End::NOT_YET;
  size_t nextPosition = 0;  // behind the field, or behind the boundary line
  bool atLineStart = true;  // at sectionEnd
  size_t lineLength = 0;    // of the header line delivered last

  std::vector<zendo_part> parts;
  bool multipartOpen = false;
  size_t boundaryPart = 0;
  bool closingBoundary = false;
  std::string defaultCharset;

  bool discard = false;
  bool rawCharset = false;
  bool endsWithLineFeed = false;

  bool skipRest = false;  // of the body; it can't be decoded
  Base64Reader base64;
  UuReader uuencoded;
  zendo_converter_handle bodyConverter;
  bool converterReady = false;
  std::string body;
  bool bodyTruncated = false;

  zendo_converter_handle wordConverter;
  bool blankPending = false;
  bool afterWord = false;  // the last thing in the field was an encoded word
  size_t noWordEndBefore = 0;

  size_t decodedBegin = 0;  // what stands in front of it was delivered
  size_t carryLength = 0;
  char carry[4];
  const std::unique_ptr<char[]> windowPlace{new char[kWindow]}, decodedPlace{new char[kWindow]};
  TextRoom window{windowPlace.get(), kWindow}, decoded{decodedPlace.get(), kWindow};
};

// ---- The interface

zendo_decoder_ptr zendo_decode_init(zendo_charsets& charsets, zendo_text_client& client) {
  return zendo_decoder_ptr(new zendo_decoder(charsets, client));
}

void zendo_decode_free(zendo_decoder* decoder) { delete decoder; }

void zendo_decode_start_message(zendo_decoder& decoder, const zendo_decode_options& options) {
  zendo_decode_end_message(decoder);
  decoder.options = options;
  decoder.defaultCharset.clear();
  decoder.chunk = {};
  decoder.inserted.clear();
  decoder.messageText.clear();
  decoder.inputEnded = false;
  decoder.position = 0;
  decoder.window.cut(0);
  decoder.atLineStart = true;
  decoder.body.clear();
  decoder.bodyTruncated = false;
  decoder.startSection(zendo_decoder::Mode::HEADERS);
}

void zendo_decode_end_message(zendo_decoder& decoder) {
  decoder.parts.clear();
  decoder.partsChanged();
}

void zendo_decode_set_input(zendo_decoder& decoder, std::string_view chunk) {
  decoder.inputEnded = decoder.inputEnded || chunk.empty();
  decoder.chunk = chunk;
}

int zendo_decode_next_utf8_chunk(zendo_decoder& decoder, TextRoom& output) {
  using Mode = zendo_decoder::Mode;
  if (output.room() < kSmallestRoom) return ZENDO_DECODE_FULL;
  if (decoder.mode == Mode::SKIPPED) {
    if (const int result = decoder.skipToPart(); result != ZENDO_DECODE_OK) return result;
  }
  if (decoder.mode == Mode::ENCODED_MESSAGE && !decoder.decodeMessage()) return ZENDO_DECODE_NEED_INPUT;
  if (decoder.mode == Mode::FIELD) return decoder.nextFieldText(output);
  if (decoder.mode == Mode::BODY) return decoder.nextBodyText(output);
  return decoder.nextHeaderLine(output);
}

std::optional<bool> zendo_decode_blank_line_follows(zendo_decoder& decoder) {
  do {
    if (const auto follows = decoder.findBlankLine()) return follows;
  } while (decoder.refill());
  if (decoder.unread().size() == kWindow) return false;
  decoder.lineLength = 0;
  decoder.atLineStart = true;
  return {};
}

namespace {

int startBehindLine(zendo_decoder& decoder, zendo_decoder::Mode mode, size_t used) {
  if (used > decoder.lineLength) return 7;
  decoder.position += used;
  decoder.atLineStart = used == 0 || (decoder.atLineStart && used == decoder.lineLength);
  decoder.startSection(mode);
  return 0;
}

}  // namespace

int zendo_decode_start_field(zendo_decoder& decoder, size_t position) {
  decoder.blankPending = decoder.afterWord = false;
  return startBehindLine(decoder, zendo_decoder::Mode::FIELD, position);
}

int zendo_decode_start_body(zendo_decoder& decoder, size_t position) {
  const size_t softLimit = decoder.options.body_soft_limit;
  if (softLimit != 0 && decoder.body.capacity() > softLimit) decoder.body = std::string();
  decoder.body.clear();
  decoder.bodyTruncated = decoder.converterReady = false;
  decoder.startDecoding();
  return startBehindLine(decoder, zendo_decoder::Mode::BODY, position);
}

int zendo_decode_start_headers(zendo_decoder& decoder, size_t position) {
  using Mode = zendo_decoder::Mode;
  const bool tooDeep = decoder.parts.size() > kMostParts;
  const bool isEncoded = decoder.options.as_mail_programs && decoder.bodyEncoding() != ZENDO_ENCODING_NONE;
  decoder.startDecoding();
  return startBehindLine(decoder,
                         tooDeep     ? Mode::SKIPPED
                         : isEncoded ? Mode::ENCODED_MESSAGE
                                     : Mode::HEADERS,
                         position);
}

int zendo_decode_next_part(zendo_decoder& decoder) {
  using End = zendo_decoder::End;
  const End end = decoder.end;
  if (end == End::NOT_YET || end == End::INPUT) return 15;
  const bool epilogue = end == End::BOUNDARY && decoder.closingBoundary;
  if (end == End::BOUNDARY) {
    const size_t open = decoder.boundaryPart + (epilogue ? 0 : 1);
    decoder.parts.resize(std::min(open, decoder.parts.size()));
    decoder.partsChanged();
  }
  decoder.position = decoder.nextPosition;
  decoder.atLineStart = true;
  decoder.startSection(epilogue ? zendo_decoder::Mode::SKIPPED : zendo_decoder::Mode::HEADERS);
  return epilogue && decoder.parts.empty() ? 15 : 0;
}

int zendo_decode_push_part(zendo_decoder& decoder, int kind, int encoding, std::string_view charset,
                           std::string_view boundary) {
  if (boundary.size() > ZENDO_LONGEST_BOUNDARY || decoder.parts.size() > kMostParts)
    return ZENDO_DECODE_BAD_ARGUMENT;
  zendo_part part;
  part.kind = kind;
  part.encoding = encoding;
  part.charset = charset;
  part.boundary = boundary;
  toUpper(part.charset);
  if (charset.empty() && isTextKind(kind)) {
    part.charset = decoder.defaultCharset;
    for (size_t i = decoder.parts.size(); i-- > 0 && decoder.parts[i].kind != ZENDO_KIND_MESSAGE;) {
      if (decoder.parts[i].charset.empty()) continue;
      part.charset = decoder.parts[i].charset;
      break;
    }
    part.charset_inherited = !part.charset.empty();
  }
  decoder.parts.push_back(std::move(part));
  decoder.partsChanged();
  return ZENDO_DECODE_OK;
}

void zendo_decode_pop_part(zendo_decoder& decoder) {
  if (!decoder.parts.empty()) decoder.parts.pop_back();
  decoder.partsChanged();
}

const zendo_part* zendo_decode_top_part(const zendo_decoder& decoder) {
  return decoder.parts.empty() ? nullptr : &decoder.parts.back();
}

const zendo_part* zendo_decode_boundary_part(const zendo_decoder& decoder) {
  const bool found =
      decoder.end == zendo_decoder::End::BOUNDARY && decoder.boundaryPart < decoder.parts.size();
  return found ? &decoder.parts[decoder.boundaryPart] : nullptr;
}

std::string_view zendo_decode_top_charset(const zendo_decoder& decoder) {
  return decoder.parts.empty() ? std::string_view() : decoder.parts.back().charset;
}

bool zendo_decode_is_utf8(zendo_decoder& decoder) {
  decoder.prepareConverter();
  return !decoder.bodyConverter.charset().empty();
}

bool zendo_decode_as_mail_programs(const zendo_decoder& decoder) { return decoder.options.as_mail_programs; }

size_t zendo_decode_depth(const zendo_decoder& decoder) { return decoder.parts.size(); }

bool zendo_decode_at_closing_boundary(const zendo_decoder& decoder) {
  return decoder.end == zendo_decoder::End::BOUNDARY && decoder.closingBoundary;
}

void zendo_decode_discard(zendo_decoder& decoder) { decoder.discard = true; }
void zendo_decode_no_conversion(zendo_decoder& decoder) { decoder.rawCharset = true; }

void zendo_decode_set_lenient(zendo_decoder& decoder, bool on) { decoder.lenient = on; }

int zendo_decode_set_default_charset(zendo_decoder& decoder, std::string_view name) {
  if (name.size() >= ZENDO_LONGEST_CHARSET) return 7;
  decoder.defaultCharset = name;
  toUpper(decoder.defaultCharset);
  return 0;
}

std::string_view zendo_decode_get_body(const zendo_decoder& decoder, bool& truncated) {
  truncated = decoder.bodyTruncated;
  return decoder.body;
}

}  // namespace Quellex
