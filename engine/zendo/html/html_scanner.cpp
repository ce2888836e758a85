#include "engine/zendo/html/html_scanner.h"

#include <algorithm>
#include <cstring>
#include <string>
#include <utility>

#include "engine/base/text.h"
#include "engine/kit/character_set.h"
#include "engine/zendo/html/html_output.h"
#include "engine/zendo/html/html_page.h"
#include "engine/zendo/html/html_reference.h"
#include "engine/zendo/mime/decode.h"
#include "engine/zendo/text/feature_types.h"

namespace Quellex {
namespace {

constexpr size_t kInput = 8192;  // also the longest value of an attribute that is read whole
constexpr size_t kLeastFetch = 16;

// ---- Kinds of characters

constexpr CharacterSet kInTagName = CharacterSet(":").addLetters().addDigits();
constexpr CharacterSet kInAttributeName = CharacterSet(":-_.").addLetters().addDigits();
constexpr CharacterSet kEndsWord(" \t\r\n&<");
constexpr CharacterSet kEndsHiddenText("<");
constexpr CharacterSet kEndsCommentText("<-");
// What ends a link: by its quote, and a ">" where that is missing.
constexpr CharacterSet kEndsLink(" \t\r\n>");
constexpr CharacterSet kEndsDoubleQuotedLink("\">");
constexpr CharacterSet kEndsSingleQuotedLink("'>");

}  // namespace

struct html_scanner {
  html_scanner(zendo_charsets& sets, zendo_text_client& listener) : charsets(sets), client(listener) {}

  // What is being read. CONTENT is all outside of tags, read according to the page's mode.
  enum class State { CONTENT, DECLARATION, TAG_OPEN, TAG_NAME, ATTRIBUTES, SLASH, VALUE, SKIP_VALUE };
  enum class Step { GO_ON, NEED_INPUT, EVENT, FAILED };

  // ---- Input

  std::string_view rest() const { return {input + begin, inputEnd - begin}; }
  void skip(size_t length) { begin += length; }

  // Asks for more of the page, unless there is no more or no room for it; then
  // what is there has to do.
  bool canGrow() const { return !lastInput && rest().size() + kLeastFetch <= kInput; }

  int fetch() {
    memmove(input, input + begin, inputEnd - begin);
    inputEnd -= std::exchange(begin, 0);
    const size_t before = inputEnd;
    int result = ZENDO_DECODE_OK;
    while (result == ZENDO_DECODE_OK && kInput - inputEnd >= kLeastFetch) {
      size_t length = 0;
      result = zendo_decode_next_utf8_chunk(*decoder, input + inputEnd, kInput - inputEnd, length);
      inputEnd += length;
    }
    lastInput = result == ZENDO_DECODE_END;
    return inputEnd > before || lastInput ? ZENDO_DECODE_OK : result;
  }

  // ---- Output

  size_t putText(std::string_view text, bool complete) {
    output.setTag(page.innermost());
    return output.putText(text, converter, complete);
  }

  Step event(html_token kind, std::string_view text = {}) {
    token = kind;
    tokenText = text.substr(0, ZENDO_LONGEST_TOKEN);
    return Step::EVENT;
  }

  // ---- Outside of tags

  Step readContent() {
    if (begin == inputEnd) return lastInput ? event(HTML_TOK_END) : Step::NEED_INPUT;
    if (inComment) return readComment();
    if (input[begin] == '<') return readMarkup();
    using Mode = HtmlPage::Mode;
    if (page.mode() == Mode::TEXT && page.isHiding()) {
      skipHidden(kEndsHiddenText.countOut(rest()));
      return Step::GO_ON;
    }
    switch (page.mode()) {
      case Mode::HIDDEN:
        skip(std::min(rest().find('<'), rest().size()));
        return Step::GO_ON;
      case Mode::HEAD:
        skip(kHtmlBlank.countIn(rest()));
        if (begin < inputEnd && input[begin] != '<') page.startBody();
        return Step::GO_ON;
      case Mode::TEXT:
        break;
    }
    return readText();
  }

  // Blanks and character references don't count: they often fill a line that introduces the text.
  void skipHidden(size_t length) {
    if (asBrowsers) {
      const std::string_view text = rest().substr(0, length);
      size_t letters = 0;
      for (size_t i = 0; i < text.size(); ++i) {
        if (text[i] == '&')
          i += std::max<size_t>(html_read_reference(text.substr(i), true).length, 1) - 1;
        else if (!kHtmlBlank(text[i]))
          ++letters;
      }
      if (letters > 0) client.hiddenText(letters);
    }
    skip(length);
  }

  Step readText() {
    while (begin < inputEnd && input[begin] != '<') {
      if (output.room() < 8) return event(HTML_TOK_FULL);
      const char c = input[begin];
      if (kHtmlBlank(c)) {
        if (c != '\r') output.putSpace();
        skip(1);
      } else if (c == '&') {
        if (!readTextReference()) return Step::NEED_INPUT;
      } else {
        const size_t length = kEndsWord.countOut(rest());
        const size_t taken = putText(rest().substr(0, length), length < rest().size() || !canGrow());
        skip(taken);
        page.noteText();
        if (taken == 0) return Step::NEED_INPUT;  // the start of a character
      }
    }
    return Step::GO_ON;
  }

  bool readTextReference() {
    if (rest().size() < html_reference::LONGEST && rest().find(';') == rest().npos && canGrow()) return false;
    const html_reference reference = html_read_reference(rest(), asBrowsers);
    output.setTag(page.innermost());
    if (reference.length == 0) {
      output.putCharacter('&');
      skip(1);
      return true;
    }
    skip(reference.length);
    const char32_t character = reference.character;
    if (character == 0) return true;
    if (character < 0x80 && kHtmlBlank(static_cast<char>(character))) {
      output.putSpace();
    } else {
      output.putCharacter(character);
    }
    return true;
  }

  // Tags inside a comment are read for their links.
  Step readComment() {
    skipHidden(kEndsCommentText.countOut(rest()));
    if (begin == inputEnd) return Step::GO_ON;
    if (input[begin] == '<') return startTag();
    if (rest().size() < 4 && canGrow()) return Step::NEED_INPUT;
    for (std::string_view end : {"-->", "--!>"})
      if (rest().starts_with(end)) return endComment(end);
    skip(1);
    return Step::GO_ON;
  }

  Step endComment(std::string_view end) {
    const std::string_view mark = rest().substr(0, end.size());
    skip(end.size());
    inComment = false;
    return report(client.htmlTag(HTML_COMMENT, mark, mark.size(), true));
  }

  Step readMarkup() {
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

  // What stands in comments and scripts is no part of the page. Its tags are read for
  // their links, but nothing in them may hide the end of the comment or script: they
  // end at the first ">", in quotes or not.
  bool isOutsidePage() const { return inComment || page.isCode(); }

  Step startTag() {
    if (isOutsidePage()) {
      const size_t end = rest().find('>');
      if (end == std::string_view::npos && canGrow()) return Step::NEED_INPUT;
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

  Step readDeclaration() {
    const size_t end = rest().find('>');
    if (end != std::string_view::npos) state = State::CONTENT;
    return skipTo(end, 1);
  }

  // Moves behind what was found, or to the end of what is there.
  Step skipTo(size_t found, size_t length) {
    if (found != std::string_view::npos) {
      skip(found + length);
      return Step::GO_ON;
    }
    begin = inputEnd;
    return lastInput ? event(HTML_TOK_END) : Step::NEED_INPUT;
  }

  Step report(int result) {
    if (result == 0) return Step::GO_ON;
    failure = result;
    return Step::FAILED;
  }

  // ---- Tags

  // What looked like a tag is none: what follows is read as text.
  Step abandonTag() {
    tag = {};
    uncertainTag = false;
    state = State::CONTENT;
    return Step::GO_ON;
  }

  Step readTagOpen() {
    if (begin < inputEnd && kHtmlBlank(input[begin])) uncertainTag = true;
    skip(kHtmlBlank.countIn(rest()));
    if (begin == inputEnd) return skipTo(std::string_view::npos, 0);
    if (input[begin] == '/') {
      tag.isEnd = true;
      skip(1);
    } else if (tag.isEnd && !isLetter(input[begin]) && input[begin] != '>') {
      // No tag, and nothing in it is one: browsers pass over it.
      abandonTag();
      state = State::DECLARATION;
    } else {
      state = State::TAG_NAME;
    }
    return Step::GO_ON;
  }

  Step readTagName() {
    const size_t length = (asBrowsers ? kInAttributeName : kInTagName).countIn(rest());
    if (length == rest().size()) {
      if (canGrow()) return Step::NEED_INPUT;
      return abandonTag();
    }
    const char delimiter = input[begin + length];
    if (length == 0 || !(kHtmlBlank(delimiter) || delimiter == '/' || delimiter == '>')) return abandonTag();

    const std::string_view name = rest().substr(0, length);
    tag.id = html_tag_by_name(name);
    if (tag.id == HTML_UNLISTED && std::exchange(uncertainTag, true)) return abandonTag();  // a < word
    breaksText =
        tag.id == HTML_UNLISTED && asBrowsers ? html_browsers_break_text(name) : html_breaks_text(tag.id);
    skip(length);
    if (tag.id == HTML_META) {
      isContentType = false;
      metaContent.clear();
    }
    state = State::ATTRIBUTES;
    return report(client.htmlTag(tag.id, name, length + 1, tag.isEnd));
  }

  Step readAttributes() {
    skip(kHtmlBlank.countIn(rest()));
    if (begin == inputEnd) return skipTo(std::string_view::npos, 0);
    const char c = input[begin];
    if (c == '>') return finishTag();
    if (c == '/') {
      tag.isEmpty = !tag.isEnd;
      state = State::SLASH;
      skip(1);
      return Step::GO_ON;
    }
    const size_t length = kInAttributeName.countIn(rest());
    const size_t next = length + kHtmlBlank.countIn(rest().substr(length));
    if (next == rest().size() && canGrow()) return Step::NEED_INPUT;
    const char follower = next < rest().size() ? rest()[next] : '\0';
    const std::string_view name = rest().substr(0, length);

    if (length > 0 && equalNoCase(name, "hidden")) tag.isHidden = asBrowsers;
    if (length > 0 && follower == '=') {
      attribute = html_attribute_by_name(name);
      inStyle = asBrowsers && equalNoCase(name, "style");
      isCharset = tag.id == HTML_META && equalNoCase(name, "charset");
      const int result = client.htmlAttribute(attribute, name);
      skip(next + 1);
      state = State::VALUE;
      return report(result);
    }
    // Without a value. Behind a stray "<" in running text stand other words, and
    // not the end of a tag.
    const bool mayBeText =
        follower != '>' && follower != '/' && !(next > length && html_known_attribute(name));
    if (uncertainTag && (length == 0 || mayBeText)) return abandonTag();
    skip(std::max<size_t>(length, 1));
    return Step::GO_ON;
  }

  Step readSlash() {
    skip(kHtmlBlank.countIn(rest()));
    if (begin == inputEnd) return skipTo(std::string_view::npos, 0);
    if (input[begin] == '>') return finishTag();
    if (uncertainTag) return abandonTag();
    tag.isEmpty = false;
    state = State::ATTRIBUTES;
    return Step::GO_ON;
  }

  // ---- Values

  Step readValue() {
    skip(kHtmlBlank.countIn(rest()));
    if (begin == inputEnd) return skipTo(std::string_view::npos, 0);
    const char first = input[begin];
    const char opening = first == '"' || first == '\'' ? first : '\0';
    const size_t start = opening ? 1 : 0;
    if (inStyle) return readStyle(start, opening);
    if (attribute == HTML_ATTR_OTHER && !isCharset) return endValue(start, opening);

    const bool isLink = !isCharset && attribute != HTML_ATTR_ALT && attribute != HTML_ATTR_CONTENT &&
                        attribute != HTML_ATTR_HTTP_EQUIV;
    const bool describesPage = tag.id == HTML_META && !isLink && attribute != HTML_ATTR_ALT;
    const bool isShown = !isLink && !describesPage && !isOutsidePage() && !page.isHiding();
    const size_t length = valueLength(rest().substr(start), opening, isShown);
    if (start + length == rest().size() && canGrow()) return Step::NEED_INPUT;
    const std::string_view value = rest().substr(start, length);
    if (isShown) {
      if (output.isPending() && output.room() < 3 * length + 2) return event(HTML_TOK_FULL);
      putValue(value);
    }
    endValue(start + length, opening);
    if (describesPage) readMeta(value);
    return isLink ? readLink(value) : Step::GO_ON;
  }

  // Of several styles the first counts.
  Step readStyle(size_t start, char opening) {
    const size_t length = valueLength(rest().substr(start), opening, true);
    if (start + length == rest().size() && canGrow()) return Step::NEED_INPUT;
    if (!tag.style) {
      tag.style.emplace(length, '\0');
      tag.style->resize(html_clean_value(rest().substr(start, length), asBrowsers, tag.style->data()));
    }
    return endValue(start + length, opening);
  }

  Step endValue(size_t length, char opening) {
    skip(length);
    quote = isOutsidePage() ? '\0' : opening;
    state = State::SKIP_VALUE;
    return Step::GO_ON;
  }

  static size_t valueLength(std::string_view text, char opening, bool isShown) {
    if (opening && isShown) return std::min(text.find(opening), text.size());
    const CharacterSet& ends = opening == '"'    ? kEndsDoubleQuotedLink
                               : opening == '\'' ? kEndsSingleQuotedLink
                                                 : kEndsLink;
    return ends.countOut(text);
  }

  // Text that people may see, set off from what stands around it.
  void putValue(std::string_view value) {
    char clean[kInput];
    const size_t length = html_clean_value(value, asBrowsers, clean);
    output.putSpace();
    putText({clean, std::min(length, HtmlOutput::CAPACITY - 2)}, true);
    if (output.room() > 0) output.putSpace();
  }

  void readMeta(std::string_view value) {
    if (isCharset) {  // <meta charset=utf-8> says the same in short
      isContentType = true;
      metaContent = "charset=" + std::string(value);
    } else if (attribute == HTML_ATTR_HTTP_EQUIV) {
      isContentType = startsWithNoCase(value, "content-type");
    } else {
      metaContent.resize(value.size());
      metaContent.resize(html_clean_value(value, asBrowsers, metaContent.data()));
    }
  }

  Step readLink(std::string_view value) {
    char clean[kInput];
    const size_t length = html_clean_value(value, asBrowsers, clean);
    const auto lookUp = [](void* listener, std::string_view host, size_t& offset) {
      return static_cast<zendo_text_client*>(listener)->registeredDomain(host, offset);
    };
    if (zendo_url_parse(url, {clean, length}, lookUp, &client) != 0 || url.total == 0) return Step::GO_ON;
    zendo_url_finish(url);
    rawValue.assign(value.size() <= ZENDO_LONGEST_TOKEN ? value : std::string_view());
    wordEnds = true;
    return event(HTML_TOK_URL, url.text());
  }

  // The rest of a value up to its closing quote.
  Step readSkippedValue() {
    if (quote) {
      const size_t end = rest().find(quote);
      if (end != std::string_view::npos) state = State::ATTRIBUTES;
      return skipTo(end, 1);
    }
    skip(kEndsLink.countOut(rest()));
    if (begin == inputEnd) return skipTo(std::string_view::npos, 0);
    state = State::ATTRIBUTES;
    return Step::GO_ON;
  }

  // ---- The end of a tag

  // In a comment nothing changes the page, in a script only its own end tag.
  bool changesPage() const { return page.isCode() ? tag.isEnd && tag.id == page.innermost() : !inComment; }

  // At the ">" of a tag.
  Step finishTag() {
    if (tag.id == HTML_META && isContentType && !metaContent.empty()) {
      isContentType = false;
      if (readMetaCharset()) {
        charsetNamed = wordEnds = true;
        return event(HTML_TOK_CHARSET, metaContent);
      }
    }
    if (!changesPage()) {
      skip(1);
      return abandonTag();
    }
    if (breaksText) {
      if (output.room() == 0) return event(HTML_TOK_FULL);
      output.putLineFeed();
    }
    skip(1);
    inComment = false;  // one that a script left open
    tag.isEnd ? page.close(tag.id) : page.open(tag);
    return abandonTag();
  }

  // ---- The charset that a page names itself

  // Leaves the name in metaContent.
  bool readMetaCharset() {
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
    metaContent = std::string(name);
    toUpper(metaContent);
    return true;
  }

  // The tag that names it was read as ASCII, so browsers don't believe UTF-16 and its like.
  bool mayBePageCharset() {
    if (!zendo_decode_as_mail_programs(*decoder) || !converter.converts()) return true;
    constexpr std::string_view kProbe = "meta";
    char read[4 * kProbe.size()];
    size_t consumed = 0, written = 0;
    zendo_iconv_decode(converter, kProbe, read, sizeof read, consumed, written);
    zendo_iconv_lock_utf8(charsets, metaContent, converter);  // it starts afresh
    return written > 0 && kProbe.starts_with(std::string_view(read, written));
  }

  // A charset that the part's header declares is final: the decoder has converted
  // the text already. Else the page knows better.
  void useCharset() {
    if (!undeclared || converter.charset() == "UTF-8") return;
    const std::string before(converter.charset());
    if (zendo_iconv_lock_utf8(charsets, metaContent, converter) == ZENDO_DECODE_OK && mayBePageCharset()) {
      client.utf8Body();
    } else {
      zendo_iconv_lock_utf8(charsets, before, converter);
    }
  }

  // ---- The loop

  Step read() {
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

  int next() {
    if (output.isPending()) {
      event(HTML_TOK_FULL);
      return 0;
    }
    output.rewind();
    wordEnds = false;
    // Only now is the text before the page's charset read.
    if (std::exchange(charsetNamed, false)) useCharset();
    for (;;) {
      switch (read()) {
        case Step::GO_ON:
          break;
        case Step::NEED_INPUT: {
          const int result = fetch();
          if (result == ZENDO_DECODE_OK) break;
          if (result != ZENDO_DECODE_NEED_INPUT) return result;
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

  void reset() {
    decoder = nullptr;
    zendo_iconv_unlock_utf8(converter);
    begin = inputEnd = 0;
    output.reset();
    lastInput = undeclared = wordEnds = charsetNamed = isContentType = inComment = false;
    event(HTML_TOK_NONE);
    abandonTag();
    attribute = HTML_ATTR_NONE;
  }

  zendo_charsets& charsets;
  zendo_text_client& client;
  zendo_decoder* decoder = nullptr;
  bool undeclared = false;           // the part's header names no charset
  zendo_converter_handle converter;  // in use only then

  State state = State::CONTENT;
  int failure = 0;
  size_t begin = 0, inputEnd = 0;
  bool lastInput = false;

  int token = HTML_TOK_NONE;
  std::string_view tokenText;
  bool wordEnds = false;  // the text before the event ends a word

  HtmlTag tag;                // that is being read
  bool breaksText = false;    // a line ends where the tag ends
  bool uncertainTag = false;  // it may be text behind a "<" that opens none
  int attribute = HTML_ATTR_NONE;
  bool isCharset = false;  // the attribute names the charset of the page
  char quote = '\0';
  bool asBrowsers = false;  // see zendo_hidden_text_callback
  bool inStyle = false;     // the attribute is a style
  bool isContentType = false;
  bool charsetNamed = false;  // in metaContent
  std::string metaContent;
  zendo_url url;
  std::string rawValue;

  bool inComment = false;
  HtmlPage page;

  char input[kInput];
  HtmlOutput output;
};

html_scanner_ptr html_scanner_new(zendo_charsets& charsets, zendo_text_client& client) {
  return html_scanner_ptr(new html_scanner(charsets, client));
}

void html_scanner_free(html_scanner* scanner) { delete scanner; }

int html_start(html_scanner& scanner, zendo_decoder& decoder) {
  scanner.reset();
  scanner.decoder = &decoder;
  scanner.asBrowsers = scanner.client.wantsWhatBrowsersShow();
  scanner.page.start(scanner.asBrowsers);
  const zendo_part* part = zendo_decode_top_part(decoder);
  scanner.undeclared = !part || part->charset_inherited || part->charset.empty();
  if (scanner.undeclared) {
    zendo_decode_no_conversion(decoder);
    zendo_iconv_lock_utf8(scanner.charsets, zendo_decode_top_charset(decoder), scanner.converter);
  }
  return 0;
}

int html_stop(html_scanner& scanner) {
  scanner.reset();
  return 0;
}

bool html_is_active(const html_scanner& scanner) { return scanner.decoder != nullptr; }

int html_next_token(html_scanner& scanner) { return scanner.decoder ? scanner.next() : 7; }

int html_token_kind(const html_scanner& scanner) { return scanner.token; }
std::string_view html_token_text(const html_scanner& scanner) { return scanner.tokenText; }
void html_token_consume(html_scanner& scanner) { scanner.event(HTML_TOK_NONE); }

int html_read(html_scanner& scanner, char* output, size_t room, size_t& written) {
  written = scanner.output.read(output, room);
  if (written > 0) return ZENDO_DECODE_OK;
  if (scanner.token == HTML_TOK_END) return ZENDO_DECODE_END;
  return std::exchange(scanner.wordEnds, false) ? ZENDO_DECODE_TEXT_BREAK : ZENDO_DECODE_NEED_INPUT;
}

const zendo_url& html_url_record(const html_scanner& scanner) { return scanner.url; }
int html_text_tag(const html_scanner& scanner) { return scanner.output.readTag(); }
int html_tag_id(const html_scanner& scanner) { return scanner.tag.id; }
int html_attr_id(const html_scanner& scanner) { return scanner.attribute; }
std::string_view html_attr_value(const html_scanner& scanner) { return scanner.rawValue; }

}  // namespace Quellex
