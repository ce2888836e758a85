/*
 * Cuts an HTML body into events, with the text in front of each one left in the output.
 * html_next_token runs readOn, which calls read() again and again; the state picks the step, and
 * each step moves begin towards inputEnd. A step that can't decide yet returns NEED_INPUT and runs
 * again in the same state after fetch, so what it did before that must bear repeating. An event
 * ends the loop, and the next call resumes where the step left begin and the state. The text has
 * to be read between two events, else the next one is only HTML_TOK_FULL.
 */
#include "engine/zendo/html/html_scanner.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "engine/base/limit.h"
#include "engine/base/text.h"
#include "engine/zendo/html/html_scanner_base.h"
#include "engine/zendo/mime/decode.h"
#include "engine/zendo/text/feature_types.h"

namespace Quellex {
namespace {

constexpr size_t kInput = usualOrSmall(8192, 128);
// With 8192 for kInput this is 131,072 bytes. From kLeastFetch below that, canGrow says no, and
// the steps take what they have as it stands instead of waiting for an end that may never come.
constexpr size_t kLongestValue = 16 * kInput;  // of an attribute that is read whole
// The decoder is called only while at least this much room is left in the input.
constexpr size_t kLeastFetch = 16;

constexpr CharacterSet kEndsWord(" \t\r\n&<");
constexpr CharacterSet kEndsCommentText("<-");
constexpr CharacterSet kTagBlank(" \t\r\n\f");
constexpr CharacterSet kEndsTagName(" \t\r\n\f/>");
// What ends a value without quotes, and a link in quotes: there a ">" does, too, for the closing quote may be
// missing.
constexpr CharacterSet kEndsValue(" \t\r\n\f>");
constexpr CharacterSet kEndsDoubleQuotedLink("\">");
constexpr CharacterSet kEndsSingleQuotedLink("'>");

// Counts the bytes above a blank. A page may hide a lot of text, so this takes eight bytes at a time.
size_t lettersIn(std::string_view text) {
  constexpr uint64_t kOnes = 0x0101010101010101, kHighs = kOnes << 7;
  size_t letters = 0;
  for (; text.size() >= 8; text.remove_prefix(8)) {
    uint64_t bytes;
    memcpy(&bytes, text.data(), 8);
    // Adding 0x5F to the low seven bits of a byte sets its high bit just when they are above 0x20:
    // "A" gives 0x41 + 0x5F = 0xA0, a blank gives 0x7F. The largest sum is 0xDE, so nothing
    // carries into the next byte. The "or" adds the bytes from 0x80 on, which count whatever their
    // low bits are.
    const uint64_t above = (((bytes & ~kHighs) + kOnes * (0x7F - ' ')) | bytes) & kHighs;
    // The shift leaves a 1 for each byte that counts, and the product adds them all up in the top
    // byte. That sum is 8 at most, so it can't overflow.
    letters += (above >> 7) * kOnes >> 56;
  }
  return letters + static_cast<size_t>(
                       std::ranges::count_if(text, [](char c) { return static_cast<uint8_t>(c) > ' '; }));
}

}  // namespace

// ---- Input

bool html_scanner::canGrow() const { return !lastInput && rest().size() + kLeastFetch <= kLongestValue; }

// Moves the unread bytes to the front and fills up the room behind them. Every view of the input
// is void after this, for the bytes move and the buffer may be replaced.
int html_scanner::fetch() {
  memmove(input.data(), input.data() + begin, inputEnd - begin);
  inputEnd -= std::exchange(begin, 0);
  // Doubling at more than half full leaves at least half of the buffer free, so a value that is
  // still incomplete can't stop the reading for lack of room.
  if (inputEnd > input.size() / 2) input.resize(2 * input.size());  // for a long value
  const size_t before = inputEnd;
  int result = ZENDO_DECODE_OK;
  while (result == ZENDO_DECODE_OK && input.size() - inputEnd >= kLeastFetch) {
    TextRoom text(input.data() + inputEnd, input.size() - inputEnd);
    result = zendo_decode_next_utf8_chunk(*decoder, text);
    inputEnd += text.size();
  }
  lastInput = result == ZENDO_DECODE_END;
  // Bytes that came together with a bad result are scanned first. The result counts only when a
  // fetch adds nothing.
  return inputEnd > before || lastInput ? ZENDO_DECODE_OK : result;
}

// The position is relative to rest(). Without one, all input is dropped and the caller's state
// goes on with the next piece, or the page ends. Steps that have merely run out of input call this
// with npos, too.
html_scanner::Step html_scanner::skipTo(size_t found, size_t length) {
  if (found != std::string_view::npos) {
    skip(found + length);
    return Step::GO_ON;
  }
  begin = inputEnd;
  return lastInput ? endPage() : Step::NEED_INPUT;
}

// ---- Output

html_scanner::Step html_scanner::event(html_token kind, std::string_view text) {
  token = kind;
  tokenText = text.substr(0, ZENDO_LONGEST_TOKEN);
  return Step::EVENT;
}

// Turns the code of a client's callback into a step. A code other than 0 is kept in failure, which
// readOn then returns.
html_scanner::Step html_scanner::report(int result) {
  if (result == 0) return Step::GO_ON;
  failure = result;
  return Step::FAILED;
}

html_scanner::Step html_scanner::readText(size_t length) {
  for (const size_t end = begin + length; begin < end;) {
    // Nothing of the current character is consumed yet, so the text goes on right here once the
    // client has made room.
    if (output.room() < 8) return event(HTML_TOK_FULL);
    const char c = input[begin];
    if (kHtmlBlank(c)) {
      // Strict reading passes over a carriage return without a blank, so CR LF puts one space and
      // not two.
      if (c != '\r' || reading != HtmlReading::STRICT) output.putSpace();
      skip(1);
    } else if (c == '&') {
      if (!readTextReference()) return Step::NEED_INPUT;
    } else if (c == '<') {
      output.setTag(innermost());
      output.putCharacter(U'<');
      skip(1);
    } else {
      const size_t word = kEndsWord.countOut(rest().substr(0, end - begin));
      // While the charset is converted here, a word that touches the end of the input waits for
      // its rest, since its last character may be cut in two.
      if (converter.converts() && word == rest().size() && canGrow()) return Step::NEED_INPUT;
      // putText tells how many bytes it took. What it leaves stays in the input for the next
      // round, which tests the room again.
      skip(putText(rest().substr(0, word)));
      noteText();
    }
  }
  return Step::GO_ON;
}

bool html_scanner::readTextReference() {
  const html_reference reference = html_read_reference(rest(), reading);
  // The reference may go on in the next piece of input, with more letters or digits or its semicolon.
  const bool isCut = rest().size() < html_reference::LONGEST && rest().find(';') == rest().npos;
  // The second test is for long numbers: loose reading sets no limit to digits, so a reference may
  // be longer than LONGEST and still go on. False leaves the input untouched, to read the whole
  // reference again with more behind it.
  if ((isCut || reference.length == rest().size()) && canGrow()) return false;
  output.setTag(innermost());
  if (reference.length == 0) {
    output.putCharacter('&');
    skip(1);
    return true;
  }
  skip(reference.length);
  for (const char32_t character : {reference.character, reference.second}) {
    // An unknown reference has a length but no character: it is passed over and leaves nothing in
    // the text.
    if (character == 0) continue;
    // The range is tested before the cast, for U+0120 cut down to a char would be 0x20, a blank.
    // "&#10;" becomes a space here, just like a line feed in the page.
    if (character < 0x80 && kHtmlBlank(static_cast<char>(character))) {
      output.putSpace();
    } else {
      output.putCharacter(character);
    }
  }
  return true;
}

// Tells the client how many letters of a hidden text there are. Blanks and character references don't count:
// they often fill up a hidden line that introduces the text.
void html_scanner::countHidden(std::string_view text) {
  // Bytes are counted, so a letter of two bytes in UTF-8 counts twice. "ab&nbsp;c" gives 2 + 1 =
  // 3.
  size_t letters = 0;
  while (!text.empty()) {
    const std::string_view plain = text.substr(0, text.find('&'));
    letters += lettersIn(plain);
    text.remove_prefix(plain.size());
    // At least one byte goes, or an "&" that starts no reference would keep the loop here forever.
    if (!text.empty()) text.remove_prefix(std::max<size_t>(html_read_reference(text, reading).length, 1));
  }
  if (letters > 0) client.hiddenText(letters);
}

// ---- Comments and declarations

html_scanner::Step html_scanner::readContent() {
  if (begin == inputEnd) return lastInput ? endPage() : Step::NEED_INPUT;
  return inComment ? readComment() : readPage();
}

// A comment isn't passed over as a whole: its text is counted piece by piece, and a "<" in it goes
// to startTag like any other. The client may therefore get several counts for one comment.
html_scanner::Step html_scanner::readComment() {
  const std::string_view text = rest().substr(0, kEndsCommentText.countOut(rest()));
  countHidden(text);
  skip(text.size());
  if (begin == inputEnd) return Step::GO_ON;
  if (input[begin] == '<') return startTag();
  // Four bytes are enough to tell "--!>", the longer of the two ends. A hyphen that starts neither
  // is passed over and not counted.
  if (rest().size() < 4 && canGrow()) return Step::NEED_INPUT;
  for (std::string_view end : {"-->", "--!>"})
    if (rest().starts_with(end)) return endComment(end);
  skip(1);
  return Step::GO_ON;
}

html_scanner::Step html_scanner::endComment(std::string_view end) {
  const std::string_view mark = rest().substr(0, end.size());
  skip(end.size());
  inComment = false;
  return report(client.htmlTag(HTML_COMMENT, mark, mark.size(), true));
}

html_scanner::Step html_scanner::readMarkup() {
  // Six bytes hold "<!--" and the "->" that may follow at once, the longest that is tested below.
  if (rest().size() < 6 && canGrow()) return Step::NEED_INPUT;
  if (rest().starts_with("<!--")) {
    skip(4);
    inComment = true;
    if (const int result = client.htmlTag(HTML_COMMENT, "<!--", 4, false)) return report(result);
    // <!--> and <!---> are whole comments: what follows them is seen.
    for (std::string_view end : {">", "->"})
      if (rest().starts_with(end)) return endComment(end);
    return Step::GO_ON;
  }
  if (!rest().starts_with("<!") && !rest().starts_with("<?")) return startTag();
  skip(2);
  state = State::DECLARATION;
  return Step::GO_ON;
}

// The first ">" ends a declaration, even one in quotes. The state changes only when it is found,
// so that otherwise this step goes on in the next piece of input.
html_scanner::Step html_scanner::readDeclaration() {
  const size_t end = rest().find('>');
  if (end != std::string_view::npos) state = State::CONTENT;
  return skipTo(end, 1);
}

// ---- Tags

html_scanner::Step html_scanner::startTag() {
  // Outside of the page a "<" opens a tag only if a ">" follows within kInput bytes and no other
  // "<" stands between them. In "<b -->" the ">" belongs to the end of a comment: only the "<" is
  // passed over, and the "-->" is still found.
  if (isOutsidePage()) {
    const size_t end = rest().substr(0, kInput).find('>');
    if (end == std::string_view::npos && rest().size() < kInput && canGrow()) return Step::NEED_INPUT;
    const std::string_view inside = rest().substr(1, end == std::string_view::npos ? 0 : end - 1);
    if (inside.empty() || inside.find('<') != inside.npos || inside.ends_with("--") ||
        inside.ends_with("--!")) {
      skip(1);
      return Step::GO_ON;
    }
  }
  skip(1);
  state = State::TAG_OPEN;
  return Step::GO_ON;
}

// Also the regular end of a tag, since finishTag returns through here: the next "<" needs an empty
// tag. The bytes read so far are not given back as text.
html_scanner::Step html_scanner::abandonTag() {
  tag = {};
  uncertainTag = false;
  state = State::CONTENT;
  return Step::GO_ON;
}

html_scanner::Step html_scanner::readTagOpen() {
  // A blank behind the "<" hints at running text such as "a < b". The tag is then dropped as soon
  // as its attributes don't look like any.
  if (begin < inputEnd && kHtmlBlank(input[begin])) uncertainTag = true;
  skip(kHtmlBlank.countIn(rest()));
  if (begin == inputEnd) return skipTo(std::string_view::npos, 0);
  if (input[begin] == '/') {
    tag.isEnd = true;
    skip(1);
  } else if (tag.isEnd && !isLetter(input[begin]) && input[begin] != '>') {
    // Without a letter behind the "</" this is no tag. Browsers pass over all of it up to the next ">", also
    // over what looks like another tag there.
    abandonTag();
    // This must follow abandonTag, which sets the state to CONTENT.
    state = State::DECLARATION;
  } else {
    state = State::TAG_NAME;
  }
  return Step::GO_ON;
}

html_scanner::Step html_scanner::readTagName() {
  const size_t length = tagNameLength();
  // A name that touches the end of the input may go on. Settling this first also keeps the look at
  // the byte behind the name, in the next line, inside of the input.
  if (length == rest().size()) return canGrow() ? Step::NEED_INPUT : endInTagName();
  if (length == 0 || !kEndsTagName(input[begin + length])) return abandonTag();

  const std::string_view name = rest().substr(0, length);
  tag.id = html_tag_by_name(name);
  if (!isTagName()) return abandonTag();
  // A copy, since the name is a view of the input and the client is to get it below as it is
  // written.
  tag.name = name;
  toLower(tag.name);
  skip(length);
  // What an earlier meta tag said must not mix with this one.
  if (tag.id == HTML_META) {
    isContentType = false;
    metaContent.clear();
  }
  state = State::ATTRIBUTES;
  return report(client.htmlTag(tag.id, name, length + 1, tag.isEnd));
}

html_scanner::Step html_scanner::readAttributes() {
  skip(kTagBlank.countIn(rest()));
  if (begin == inputEnd) return skipTo(std::string_view::npos, 0);
  const char c = input[begin];
  if (c == '>') return finishTag();
  if (c == '/') {
    // Only for now: readSlash takes it back unless the ">" follows, with or without blanks before
    // it.
    tag.isEmpty = !tag.isEnd;
    state = State::SLASH;
    skip(1);
    return Step::GO_ON;
  }
  const size_t length = attributeNameLength();
  const size_t next = length + kTagBlank.countIn(rest().substr(length));
  // The byte behind the name and its blanks decides what the name is, so it has to be in the
  // input. In "href = x" length is 4 and next is 5, the place of the "=".
  if (next == rest().size() && canGrow()) return Step::NEED_INPUT;
  const char follower = next < rest().size() ? rest()[next] : '\0';
  const std::string_view name = rest().substr(0, length);

  noteAttribute(name);
  if (length > 0 && follower == '=') {
    attribute = attributeNamed(name);
    isCharset = tag.id == HTML_META && equalNoCase(name, "charset");
    const int result = client.htmlAttribute(attribute, name);
    skip(next + 1);
    state = State::VALUE;
    return report(result);
  }
  // The attribute has no value. It may also be a word of running text behind a stray "<": then another word
  // follows, and not the end of a tag.
  const bool mayBeText = follower != '>' && follower != '/' && !(next > length && html_known_attribute(name));
  // In "a < b and c" the name "and" is followed by "c", so the tag is dropped. A known attribute
  // with a blank behind it may be followed by another one.
  if (uncertainTag && (length == 0 || mayBeText)) return abandonTag();
  // One byte at least, to get past a character that no name can start with, such as a lone "=".
  skip(std::max<size_t>(length, 1));
  return Step::GO_ON;
}

html_scanner::Step html_scanner::readSlash() {
  skip(kTagBlank.countIn(rest()));
  if (begin == inputEnd) return skipTo(std::string_view::npos, 0);
  if (input[begin] == '>') return finishTag();
  if (uncertainTag) return abandonTag();
  tag.isEmpty = false;
  state = State::ATTRIBUTES;
  return Step::GO_ON;
}

html_scanner::Step html_scanner::finishTag() {
  // The ">" stays unread when an event is returned from here or below, so this method runs again
  // for the same tag. Clearing isContentType first keeps the charset from being reported twice.
  if (tag.id == HTML_META && isContentType && !metaContent.empty() &&
      (changesPage() || reading == HtmlReading::STRICT)) {
    isContentType = false;
    if (readMetaCharset()) {
      charsetNamed = wordEnds = true;
      return event(HTML_TOK_CHARSET, metaContent);
    }
  }
  const bool isOfPage = changesPage();
  if (isOfPage && output.room() == 0) return event(HTML_TOK_FULL);
  skip(1);
  // The change needs the tag, which abandonTag empties.
  if (isOfPage) changePage();
  return abandonTag();
}

// ---- Values

html_scanner::Step html_scanner::readValue() {
  skip(kTagBlank.countIn(rest()));
  if (begin == inputEnd) return skipTo(std::string_view::npos, 0);
  const char first = input[begin];
  const char opening = first == '"' || first == '\'' ? first : '\0';
  const size_t start = opening ? 1 : 0;

  const bool isContent = attribute == HTML_ATTR_CONTENT || attribute == HTML_ATTR_HTTP_EQUIV;
  const bool describesPage = isCharset || (isContent && tag.id == HTML_META);
  // Everything that attributeNamed tells apart counts as a link, but for the alternative text and
  // the two attributes of a meta tag.
  const bool isLink = attribute != HTML_ATTR_OTHER && attribute != HTML_ATTR_ALT && !isContent;
  if (!describesPage && !isLink) return readOtherValue(start, opening);

  const size_t length = valueLength(rest().substr(start), opening, false);
  if (start + length == rest().size() && canGrow()) return Step::NEED_INPUT;
  const std::string_view value = rest().substr(start, length);
  // The state has to move on before the value is used, for readLink may return an event, and the
  // next call would read the same value again. The view stays good, as skipping moves only begin.
  endValue(start + length, opening);
  if (isLink) return readLink(value);
  readMeta(value);
  return Step::GO_ON;
}

html_scanner::Step html_scanner::endValue(size_t length, char opening) {
  skip(length);
  // Outside of the page a closing quote may never come. There the rest of the value ends at a
  // blank or ">", so that it can't swallow what follows.
  quote = isOutsidePage() ? '\0' : opening;
  state = State::SKIP_VALUE;
  return Step::GO_ON;
}

// Counts up to the end of the value, without its closing quote; a value without an end takes the
// whole text. In a page, "a>b" in quotes has length 3 for browsers and 1 in strict reading.
size_t html_scanner::valueLength(std::string_view text, char opening, bool isWhole) const {
  if (opening && (isWhole || (reading != HtmlReading::STRICT && !isOutsidePage())))
    return std::min(text.find(opening), text.size());
  const CharacterSet& ends = opening == '"'    ? kEndsDoubleQuotedLink
                             : opening == '\'' ? kEndsSingleQuotedLink
                                               : kEndsValue;
  return ends.countOut(text);
}

// Passes over the rest of a value, up to its closing quote.
html_scanner::Step html_scanner::readSkippedValue() {
  if (quote) {
    const size_t end = rest().find(quote);
    if (end != std::string_view::npos) state = State::ATTRIBUTES;
    return skipTo(end, 1);
  }
  skip(kEndsValue.countOut(rest()));
  if (begin == inputEnd) return skipTo(std::string_view::npos, 0);
  state = State::ATTRIBUTES;
  return Step::GO_ON;
}

void html_scanner::cleanValue(std::string_view value) {
  // The scanner's own reading is the one for text. With it, "?a=1&copy=2" would lose its parameter
  // to a reference.
  html_read_value(value, reading == HtmlReading::STRICT ? reading : HtmlReading::BROWSERS_VALUE, clean);
}

html_scanner::Step html_scanner::readLink(std::string_view value) {
  cleanValue(value);
  completeLink(clean);
  const auto lookUp = [](void* listener, std::string_view host, size_t& offset) {
    return static_cast<zendo_text_client*>(listener)->registeredDomain(host, offset);
  };
  const int result = zendo_url_parse(url, clean, lookUp, &client);
  // Browsers' reading keeps a link that is too long as long as its host was found. Strict reading
  // drops it.
  const bool isCut =
      result == ZENDO_URL_TOO_LONG && reading != HtmlReading::STRICT && !url.part(zendo_url::HOST).empty();
  if ((result != 0 && !isCut) || url.total == 0) return Step::GO_ON;
  zendo_url_finish(url);
  // A value that is too long is left out here and not cut, unlike the text of an event.
  rawValue.assign(value.size() <= ZENDO_LONGEST_TOKEN ? value : std::string_view());
  // In browsers' reading a link inside of a word doesn't split it: html_read reports a break only
  // if the output stands between two words.
  wordEnds = reading == HtmlReading::STRICT || output.isBetweenWords();
  return event(HTML_TOK_URL, url.text());
}

// ---- The charset that a page names itself

void html_scanner::readMeta(std::string_view value) {
  if (isCharset) {  // <meta charset=utf-8> is short for a content type with that charset
    isContentType = true;
    metaContent = "charset=" + std::string(value);
  } else if (attribute == HTML_ATTR_HTTP_EQUIV) {
    // The http-equiv and content attributes may come in either order: both are only kept here, and
    // finishTag puts them together at the ">".
    isContentType = startsWithNoCase(value, "content-type");
  } else {
    cleanValue(value);
    metaContent = clean;
  }
}

// Finds the name of the charset in metaContent and leaves only that there. False when there is none.
bool html_scanner::readMetaCharset() {
  const size_t found = findNoCase(metaContent, "charset=");
  if (found == metaContent.npos) return false;
  std::string_view name = std::string_view(metaContent).substr(found);
  name.remove_prefix(std::min(name.find_first_not_of(' '), name.size()));
  if (name.starts_with('"') || name.starts_with('\'')) {
    const size_t end = name.find(name[0], 1);
    if (end == name.npos) return false;
    name = name.substr(1, end - 1);
  } else {
    name = trimmed(name.substr(0, name.find(';')));
  }
  if (name.empty()) return false;
  // The name is a view of metaContent itself, so it is copied before that is overwritten.
  metaContent = std::string(name);
  toUpper(metaContent);
  return true;
}

// Whether a page can have the charset that it names. The tag with the name was read as ASCII, so browsers
// don't believe UTF-16 and its like, nor UTF-7.
bool html_scanner::mayBePageCharset() {
  if (!zendo_decode_as_mail_programs(*decoder) || !converter.converts()) return true;
  // In UTF-7 "+AGE-" is an "a", so the probe comes out as "metaa" and the charset is refused. One
  // that reads ASCII as it is gives back the probe or a beginning of it.
  constexpr std::string_view kProbe = "meta+AGE-";
  char place[4 * kProbe.size()];
  TextRoom read(place, sizeof place);
  size_t consumed = 0;
  zendo_iconv_decode(converter, kProbe, consumed, read);
  zendo_iconv_lock_utf8(charsets, metaContent, converter);  // the converter starts afresh
  return read.size() > 0 && kProbe.starts_with(read.text());
}

// Takes the charset that the page names, unless the part's header declares one. That is final, for the
// decoder has converted the text already.
void html_scanner::useCharset() {
  if (!undeclared || converter.charset() == "UTF-8") return;
  // A copy, for the converter is about to be switched and may have to go back to this charset.
  const std::string before(converter.charset());
  if (zendo_iconv_lock_utf8(charsets, metaContent, converter) == ZENDO_DECODE_OK && mayBePageCharset()) {
    client.utf8Body();
    // In strict reading a later meta tag may change the charset once more.
    undeclared = reading == HtmlReading::STRICT;  // browsers go by the first one that is named
  } else {
    zendo_iconv_lock_utf8(charsets, before, converter);
  }
}

// ---- The loop

html_scanner::Step html_scanner::read() {
  switch (state) {
    case State::CONTENT:
      return readContent();
    case State::DECLARATION:
      return readDeclaration();
    case State::TAG_OPEN:
      return readTagOpen();
    case State::TAG_NAME:
      return readTagName();
    case State::ATTRIBUTES:
      return readAttributes();
    case State::SLASH:
      return readSlash();
    case State::VALUE:
      return readValue();
    case State::SKIP_VALUE:
      return readSkippedValue();
  }
  return Step::FAILED;
}

int html_scanner::next() {
  const int result = readOn();
  output.release(reading == HtmlReading::STRICT || token == HTML_TOK_END);
  return result;
}

int html_scanner::readOn() {
  // Text that the client hasn't read yet would be lost by the rewind below, so it is offered again
  // before anything else is scanned.
  if (output.isPending()) {
    event(HTML_TOK_FULL);
    return 0;
  }
  output.rewind();
  wordEnds = false;
  // The charset that the page has named counts from here on: only now all text in front of it has been read.
  if (std::exchange(charsetNamed, false)) useCharset();
  for (;;) {
    switch (read()) {
      case Step::GO_ON:
        break;
      case Step::NEED_INPUT: {
        const int result = fetch();
        // This leaves only the switch: the step that asked for input runs again with more of it.
        if (result == ZENDO_DECODE_OK) break;
        if (result != ZENDO_DECODE_NEED_INPUT) return result;
        // The decoder waits for more of the message. State and input stay as they are, and the
        // next call goes on from there.
        event(HTML_TOK_MORE);
        return 0;
      }
      case Step::EVENT:
        return 0;
      case Step::FAILED:
        return failure;
    }
  }
}

void html_scanner::start(zendo_decoder& partDecoder) {
  stop();
  decoder = &partDecoder;
  const zendo_part* part = zendo_decode_top_part(partDecoder);
  undeclared = !part || part->charset_inherited || part->charset.empty();
  if (undeclared) {
    // The decoder then delivers the bytes as they are and the scanner's converter does the work,
    // so a charset that the page names later can still be applied.
    zendo_decode_no_conversion(partDecoder);
    zendo_iconv_lock_utf8(charsets, zendo_decode_top_charset(partDecoder), converter);
  }
}

void html_scanner::stop() {
  decoder = nullptr;
  zendo_iconv_unlock_utf8(converter);
  begin = inputEnd = 0;
  // A new vector and not a resize, which would keep the memory that a long value took.
  if (input.size() != kInput) input = std::vector<char>(kInput);
  output.reset();
  lastInput = undeclared = wordEnds = charsetNamed = isContentType = inComment = false;
  event(HTML_TOK_NONE);
  abandonTag();
  attribute = HTML_ATTR_NONE;
  forgetPages();
}

// ---- What the scanner's user calls

html_scanner_ptr html_scanner_new(zendo_charsets& charsets, zendo_text_client& client, bool asBrowsers) {
  return asBrowsers ? makeBrowserScanner(charsets, client) : makeStrictScanner(charsets, client);
}

void html_scanner_free(html_scanner* scanner) { delete scanner; }

int html_start(html_scanner& scanner, zendo_decoder& decoder) {
  scanner.start(decoder);
  return 0;
}

int html_stop(html_scanner& scanner) {
  scanner.stop();
  return 0;
}

bool html_is_active(const html_scanner& scanner) { return scanner.decoder != nullptr; }

// Without a started part this reads nothing and returns 7.
int html_next_token(html_scanner& scanner) { return scanner.decoder ? scanner.next() : 7; }

int html_token_kind(const html_scanner& scanner) { return scanner.token; }
std::string_view html_token_text(const html_scanner& scanner) { return scanner.tokenText; }
// Clears HTML_TOK_END as well, so html_read has to be called before this to report the end of the
// part.
void html_token_consume(html_scanner& scanner) { scanner.event(HTML_TOK_NONE); }

int html_read(html_scanner& scanner, TextRoom& output) {
  scanner.output.read(output);
  if (output.size() > 0) return ZENDO_DECODE_OK;
  if (scanner.token == HTML_TOK_END) return ZENDO_DECODE_END;
  // The break is reported once for an event. Reading again gives NEED_INPUT.
  return std::exchange(scanner.wordEnds, false) ? ZENDO_DECODE_TEXT_BREAK : ZENDO_DECODE_NEED_INPUT;
}

const zendo_url& html_url_record(const html_scanner& scanner) { return scanner.url; }
int html_text_tag(const html_scanner& scanner) { return scanner.output.readTag(); }
// The tag is emptied once its ">" is read, so ask for it before the next call of html_next_token.
int html_tag_id(const html_scanner& scanner) { return scanner.tag.id; }
int html_attr_id(const html_scanner& scanner) { return scanner.attribute; }
std::string_view html_attr_value(const html_scanner& scanner) { return scanner.rawValue; }

}  // namespace Quellex
