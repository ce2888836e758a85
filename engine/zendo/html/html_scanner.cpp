#include "engine/zendo/html/html_scanner.h"

#include <algorithm>
#include <cstring>
#include <string>
#include <utility>
#include <vector>

#include "engine/base/text.h"
#include "engine/kit/character_set.h"
#include "engine/zendo/html/browser_page.h"
#include "engine/zendo/html/html_output.h"
#include "engine/zendo/html/html_page.h"
#include "engine/zendo/html/html_reference.h"
#include "engine/zendo/html/withheld_text.h"
#include "engine/zendo/mime/decode.h"
#include "engine/zendo/text/feature_types.h"

namespace Quellex {
namespace {

constexpr size_t kInput = 8192;
constexpr size_t kLongestValue = 16 * kInput;  // of an attribute that is read whole
constexpr size_t kLeastFetch = 16;

// ---- Kinds of characters

constexpr CharacterSet kInTagName = CharacterSet(":").addLetters().addDigits();
constexpr CharacterSet kInAttributeName = CharacterSet(":-_.").addLetters().addDigits();
constexpr CharacterSet kEndsWord(" \t\r\n&<");
constexpr CharacterSet kEndsCommentText("<-");
// What ends a value: by its quote, and a ">" where that is missing.
constexpr CharacterSet kEndsValue(" \t\r\n\f>");
constexpr CharacterSet kEndsDoubleQuotedLink("\">");
constexpr CharacterSet kEndsSingleQuotedLink("'>");
// To browsers nearly everything belongs to a name.
constexpr CharacterSet kBrowserBlank(" \t\r\n\f");
constexpr CharacterSet kEndsBrowserTagName(" \t\r\n\f/>");
constexpr CharacterSet kEndsBrowserAttributeName(" \t\r\n\f/>=");

// What browsers read as text alone, up to its end.
struct RawText {
  enum Use { SHOWN, STYLE, SCRIPT, HIDDEN, REPLACED };

  std::string_view name;
  Use use = HIDDEN;
  std::string_view end = "</";  // what the end tag begins with
};
constexpr RawText kRawTexts[] = {{"iframe", RawText::REPLACED},
                                 {"noembed", RawText::REPLACED},
                                 {"noframes"},
                                 {"plaintext", RawText::SHOWN, {}},
                                 {"script", RawText::SCRIPT},
                                 {"style", RawText::STYLE},
                                 {"textarea", RawText::SHOWN},
                                 {"title"},
                                 {"xmp", RawText::SHOWN}};
constexpr RawText kCharacters = {{}, RawText::SHOWN, "]]>"};  // in SVG and MathML

}  // namespace

struct html_scanner {
  html_scanner(zendo_charsets& sets, zendo_text_client& listener) : charsets(sets), client(listener) {}

  // What is being read. CONTENT is all outside of tags, read according to the page's mode.
  enum class State { CONTENT, DECLARATION, TAG_OPEN, TAG_NAME, ATTRIBUTES, SLASH, VALUE, SKIP_VALUE };
  enum class Step { GO_ON, NEED_INPUT, EVENT, FAILED };

  // ---- Input

  std::string_view rest() const { return {input.data() + begin, inputEnd - begin}; }
  void skip(size_t length) { begin += length; }

  // Asks for more of the page, unless there is no more or no room for it; then
  // what is there has to do.
  bool canGrow() const { return !lastInput && rest().size() + kLeastFetch <= kLongestValue; }

  int fetch() {
    memmove(input.data(), input.data() + begin, inputEnd - begin);
    inputEnd -= std::exchange(begin, 0);
    if (inputEnd > input.size() / 2) input.resize(2 * input.size());  // a long value
    const size_t before = inputEnd;
    int result = ZENDO_DECODE_OK;
    while (result == ZENDO_DECODE_OK && input.size() - inputEnd >= kLeastFetch) {
      size_t length = 0;
      result =
          zendo_decode_next_utf8_chunk(*decoder, input.data() + inputEnd, input.size() - inputEnd, length);
      inputEnd += length;
    }
    lastInput = result == ZENDO_DECODE_END;
    return inputEnd > before || lastInput ? ZENDO_DECODE_OK : result;
  }

  // ---- Output

  size_t putText(std::string_view text, bool complete) {
    output.setTag(innermost());
    return output.putText(text, converter, complete);
  }

  Step event(html_token kind, std::string_view text = {}) {
    token = kind;
    tokenText = text.substr(0, ZENDO_LONGEST_TOKEN);
    return Step::EVENT;
  }

  // ---- Outside of tags

  Step readContent() {
    if (begin == inputEnd) return lastInput ? endPage() : Step::NEED_INPUT;
    if (inComment) return readComment();
    if (asBrowsers) return readShown();
    if (input[begin] == '<') return readMarkup();
    using Mode = HtmlPage::Mode;
    const size_t length = std::min(rest().find('<'), rest().size());
    switch (page.mode()) {
      case Mode::HIDDEN:
        skip(length);
        return Step::GO_ON;
      case Mode::HEAD:
        skip(kHtmlBlank.countIn(rest()));
        if (begin < inputEnd && input[begin] != '<') page.startBody();
        return Step::GO_ON;
      case Mode::TEXT:
        break;
    }
    return readText(length);
  }

  // So much of what is there is text.
  Step readText(size_t length) {
    for (const size_t end = begin + length; begin < end;) {
      if (output.room() < 8) return event(HTML_TOK_FULL);
      const char c = input[begin];
      if (kHtmlBlank(c)) {
        if (c != '\r') output.putSpace();
        skip(1);
      } else if (c == '&') {
        if (!readTextReference()) return Step::NEED_INPUT;
      } else if (c == '<') {
        output.setTag(innermost());
        output.putCharacter(U'<');
        skip(1);
      } else {
        const size_t word = kEndsWord.countOut(rest().substr(0, end - begin));
        const size_t taken = putText(rest().substr(0, word), word < rest().size() || !canGrow());
        skip(taken);
        asBrowsers ? browserPage.noteText() : page.noteText();
        if (taken == 0) return Step::NEED_INPUT;  // the start of a character
      }
    }
    return Step::GO_ON;
  }

  bool readTextReference() {
    const html_reference reference =
        html_read_reference(rest(), asBrowsers ? HtmlReading::BROWSERS : HtmlReading::STRICT);
    // More letters or digits, or a semicolon, may follow.
    const bool isCut = rest().size() < html_reference::LONGEST && rest().find(';') == rest().npos;
    if ((isCut || reference.length == rest().size()) && canGrow()) return false;
    output.setTag(innermost());
    if (reference.length == 0) {
      output.putCharacter('&');
      skip(1);
      return true;
    }
    skip(reference.length);
    for (const char32_t character : {reference.character, reference.second}) {
      if (character == 0) continue;
      if (character < 0x80 && kHtmlBlank(static_cast<char>(character))) {
        output.putSpace();
      } else {
        output.putCharacter(character);
      }
    }
    return true;
  }

  int innermost() const { return asBrowsers ? browserPage.innermost() : page.innermost(); }

  // ---- The same as browsers show it

  Step readShown() {
    if (isGivenBack) return readText(rest().size());
    if (rawText) return rawText->end.starts_with('<') ? readRawText() : readUnmarked();
    if (input[begin] != '<') return readRun(std::min(rest().find('<'), rest().size()));
    if (rest().size() < 9 && canGrow()) return Step::NEED_INPUT;
    const std::string_view behind = rest().substr(1);
    const bool isEnd = behind.size() > 1 && behind[0] == '/';
    const char first = behind.empty() ? ' ' : behind[isEnd];
    if (isLetter(first)) return startShownTag(isEnd);
    if (browserPage.isForeign() && behind.starts_with("![CDATA[")) {
      rawText = &kCharacters;
      skip(9);
      return Step::GO_ON;
    }
    if (!isEnd && (first == '!' || first == '?')) return readMarkup();
    if (isEnd) {
      skip(2);
      state = State::DECLARATION;
      return Step::GO_ON;
    }
    return readRun(1 + std::min(behind.find('<'), behind.size()));
  }

  Step startShownTag(bool isEnd) {
    tag.isEnd = isEnd;
    skip(isEnd ? 2 : 1);
    state = State::TAG_NAME;
    return Step::GO_ON;
  }

  // So much of what is there is text, unless a style hides it.
  Step readRun(size_t length) {
    if (browserPage.isForeignStyle()) {
      cleanValue(rest().substr(0, length));
      withheld.addSheet(clean);
    } else if (const uint8_t reasons = hidingReasons()) {
      withheld.add(rest().substr(0, length), reasons);
    } else {
      return readText(length);
    }
    skip(length);
    return Step::GO_ON;
  }

  uint8_t hidingReasons() const { return withheld.believed(browserPage.hiding()); }

  // What was hidden and may be seen after all is read last.
  Step endPage() {
    if (isGivenBack || !asBrowsers) return event(HTML_TOK_END);
    isGivenBack = true;
    rawText = nullptr;
    inComment = false;
    abandonTag();
    std::string seen, hidden;
    withheld.divide(seen, hidden);
    countHidden(hidden);
    begin = 0;
    inputEnd = seen.size();
    input.resize(std::max(input.size(), inputEnd));
    std::ranges::copy(seen, input.begin());
    return Step::GO_ON;
  }

  // Blanks and character references don't count: they often fill a line that introduces the text.
  void countHidden(std::string_view text) {
    if (!asBrowsers) return;
    size_t letters = 0;
    for (size_t i = 0; i < text.size(); ++i) {
      if (text[i] == '&')
        i += std::max<size_t>(html_read_reference(text.substr(i), HtmlReading::BROWSERS).length, 1) - 1;
      else if (!kHtmlBlank(text[i]))
        ++letters;
    }
    if (letters > 0) client.hiddenText(letters);
  }

  // ---- Text alone

  // Without a tag that ends it.
  Step readUnmarked() {
    const size_t end = rawText->end.empty() ? rest().npos : rest().find(rawText->end);
    if (end == 0) {
      skip(rawText->end.size());
      rawText = nullptr;
      return Step::GO_ON;
    }
    if (end != rest().npos || !canGrow()) return readRun(std::min(end, rest().size()));
    const size_t length = rest().find_last_not_of(']') + 1;  // the end may have begun
    return length > 0 ? readRun(length) : Step::NEED_INPUT;
  }

  Step readRawText() {
    if (rest().size() < 12 && canGrow()) return Step::NEED_INPUT;
    const bool atMark = input[begin] == '<';
    if (atMark && isTag("</", rawText->name) && scriptDepth < 2) {
      rawText = nullptr;
      return startShownTag(true);
    }
    const size_t length = atMark + std::min(rest().substr(atMark).find('<'), rest().size() - atMark);
    if (rawText->use == RawText::STYLE) withheld.addSheet(rest().substr(0, length));
    if (rawText->use == RawText::SCRIPT) noteScript(rest().substr(0, length));
    if (isRawShown) return readRun(length);
    if (atMark && rawText->use != RawText::STYLE) return startTag();  // for its links
    skip(length);
    return Step::GO_ON;
  }

  bool isTag(std::string_view opening, std::string_view name) const {
    const size_t length = opening.size() + name.size();
    return rest().size() > length && rest().starts_with(opening) &&
           startsWithNoCase(rest().substr(opening.size()), name) && kEndsBrowserTagName(rest()[length]);
  }

  // Behind "<!--" a script may hold another one with its end tag.
  void noteScript(std::string_view run) {
    if (scriptDepth == 0 && run.starts_with("<!--")) scriptDepth = 1;
    if (scriptDepth == 1 && isTag("<", "script"))
      scriptDepth = 2;
    else if (scriptDepth == 2 && isTag("</", "script"))
      scriptDepth = 1;
    if (run.find("-->", run.starts_with('<') ? 2 : 0) != run.npos) scriptDepth = 0;
  }

  // Tags inside a comment are read for their links.
  Step readComment() {
    const std::string_view text = rest().substr(0, kEndsCommentText.countOut(rest()));
    countHidden(text);
    skip(text.size());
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
  bool isOutsidePage() const { return inComment || rawText || page.isCode(); }

  Step startTag() {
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
    return lastInput ? endPage() : Step::NEED_INPUT;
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
    const size_t length = asBrowsers ? kEndsBrowserTagName.countOut(rest()) : kInTagName.countIn(rest());
    if (length == rest().size()) {
      if (canGrow()) return Step::NEED_INPUT;
      return asBrowsers ? skipTo(std::string_view::npos, 0) : abandonTag();
    }
    const char delimiter = input[begin + length];
    if (length == 0 || !kEndsBrowserTagName(delimiter)) return abandonTag();

    const std::string_view name = rest().substr(0, length);
    tag.id = html_tag_by_name(name);
    if (tag.id == HTML_UNLISTED && !asBrowsers && std::exchange(uncertainTag, true))
      return abandonTag();  // a < word
    tag.name = name;
    toLower(tag.name);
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
    skip(kBrowserBlank.countIn(rest()));
    if (begin == inputEnd) return skipTo(std::string_view::npos, 0);
    const char c = input[begin];
    if (c == '>') return finishTag();
    if (c == '/') {
      tag.isEmpty = !tag.isEnd;
      state = State::SLASH;
      skip(1);
      return Step::GO_ON;
    }
    const size_t length = asBrowsers ? 1 + kEndsBrowserAttributeName.countOut(rest().substr(1))
                                     : kInAttributeName.countIn(rest());
    const size_t next = length + kBrowserBlank.countIn(rest().substr(length));
    if (next == rest().size() && canGrow()) return Step::NEED_INPUT;
    const char follower = next < rest().size() ? rest()[next] : '\0';
    const std::string_view name = rest().substr(0, length);

    const auto is = [name](std::string_view known) {
      return name.size() == known.size() && equalNoCase(name, known);
    };
    tag.isHidden |= is("hidden");
    tag.hasFont |= is("size") || is("color") || is("face");
    if (length > 0 && follower == '=') {
      attribute = html_attribute_by_name(name);
      if (asBrowsers && is("formaction")) attribute = HTML_ATTR_ACTION;
      if (asBrowsers && is("xlink:href")) attribute = HTML_ATTR_HREF;
      inStyle = asBrowsers && is("style");
      isCharset = tag.id == HTML_META && is("charset");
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
    skip(kBrowserBlank.countIn(rest()));
    if (begin == inputEnd) return skipTo(std::string_view::npos, 0);
    if (input[begin] == '>') return finishTag();
    if (uncertainTag) return abandonTag();
    tag.isEmpty = false;
    state = State::ATTRIBUTES;
    return Step::GO_ON;
  }

  // ---- Values

  Step readValue() {
    skip(kBrowserBlank.countIn(rest()));
    if (begin == inputEnd) return skipTo(std::string_view::npos, 0);
    const char first = input[begin];
    const char opening = first == '"' || first == '\'' ? first : '\0';
    const size_t start = opening ? 1 : 0;
    if (inStyle) return readStyle(start, opening);
    if (attribute == HTML_ATTR_OTHER && !isCharset) return endValue(start, opening);

    const bool isLink = !isCharset && attribute != HTML_ATTR_ALT && attribute != HTML_ATTR_CONTENT &&
                        attribute != HTML_ATTR_HTTP_EQUIV;
    const bool describesPage = tag.id == HTML_META && !isLink && attribute != HTML_ATTR_ALT;
    const bool isShown = !isLink && !describesPage && !isOutsidePage();
    const size_t length = valueLength(rest().substr(start), opening, isShown);
    if (start + length == rest().size() && canGrow()) return Step::NEED_INPUT;
    const std::string_view value = rest().substr(start, length);
    const bool isLost = asBrowsers && opening && start + length == rest().size();  // its quote is missing
    if (isShown && !isLost) {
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
    if (!tag.style)
      html_read_value(rest().substr(start, length), HtmlReading::BROWSERS_VALUE, tag.style.emplace());
    return endValue(start + length, opening);
  }

  Step endValue(size_t length, char opening) {
    skip(length);
    quote = isOutsidePage() ? '\0' : opening;
    state = State::SKIP_VALUE;
    return Step::GO_ON;
  }

  size_t valueLength(std::string_view text, char opening, bool isShown) const {
    if (opening && (isShown || (asBrowsers && !isOutsidePage())))
      return std::min(text.find(opening), text.size());
    const CharacterSet& ends = opening == '"'    ? kEndsDoubleQuotedLink
                               : opening == '\'' ? kEndsSingleQuotedLink
                                                 : kEndsValue;
    return ends.countOut(text);
  }

  // Text that people may see, set off from what stands around it.
  void putValue(std::string_view value) {
    if (const uint8_t reasons = asBrowsers ? hidingReasons() : 0)
      return withheld.add(" " + std::string(value) + " ", reasons);
    cleanValue(value);
    std::ranges::replace_if(clean, kHtmlBlank, ' ');
    output.putSpace();
    putText(std::string_view(clean).substr(0, HtmlOutput::CAPACITY - 2), true);
    if (output.room() > 0) output.putSpace();
  }

  void cleanValue(std::string_view value) {
    html_read_value(value, asBrowsers ? HtmlReading::BROWSERS_VALUE : HtmlReading::STRICT, clean);
  }

  void readMeta(std::string_view value) {
    if (isCharset) {  // <meta charset=utf-8> says the same in short
      isContentType = true;
      metaContent = "charset=" + std::string(value);
    } else if (attribute == HTML_ATTR_HTTP_EQUIV) {
      isContentType = startsWithNoCase(value, "content-type");
    } else {
      cleanValue(value);
      metaContent = clean;
    }
  }

  Step readLink(std::string_view value) {
    cleanValue(value);
    if (asBrowsers) makeAddress(clean);
    if (tag.id == HTML_LINK) withheld.addSheet("@import " + clean);
    const auto lookUp = [](void* listener, std::string_view host, size_t& offset) {
      return static_cast<zendo_text_client*>(listener)->registeredDomain(host, offset);
    };
    const int result = zendo_url_parse(url, clean, lookUp, &client);
    const bool isCut = result == ZENDO_URL_TOO_LONG && asBrowsers && !url.part(zendo_url::HOST).empty();
    if ((result != 0 && !isCut) || url.total == 0) return Step::GO_ON;
    zendo_url_finish(url);
    rawValue.assign(value.size() <= ZENDO_LONGEST_TOKEN ? value : std::string_view());
    wordEnds = true;
    return event(HTML_TOK_URL, url.text());
  }

  // What browsers don't see in an address, and the scheme that it leaves to the page.
  static void makeAddress(std::string& link) {
    std::erase_if(link, [](char c) { return c == '\t' || c == '\n' || c == '\r'; });
    const auto isSeen = [](char c) { return static_cast<uint8_t>(c) > ' '; };
    link.erase(std::find_if(link.rbegin(), link.rend(), isSeen).base(), link.end());
    link.erase(link.begin(), std::ranges::find_if(link, isSeen));
    if (link.find_first_not_of("/\\") > 1 && link.size() > 1) link.insert(0, "http:");
  }

  // The rest of a value up to its closing quote.
  Step readSkippedValue() {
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

  // ---- The end of a tag

  // In a comment nothing changes the page, in a script only its own end tag.
  bool changesPage() const {
    if (asBrowsers) return !isOutsidePage();
    return page.isCode() ? tag.isEnd && tag.id == page.innermost() : !inComment;
  }

  // At the ">" of a tag.
  Step finishTag() {
    if (tag.id == HTML_META && isContentType && !metaContent.empty() && (changesPage() || !asBrowsers)) {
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
    if (asBrowsers) {
      changeShownPage();
    } else {
      inComment = false;  // one that a script left open
      tag.isEnd ? page.close(tag.id) : page.open(tag);
    }
    return abandonTag();
  }

  void changeShownPage() {
    withheld.endSheet();
    if (const uint8_t reasons = breaksText ? hidingReasons() : 0) withheld.add("\n", reasons);
    if (tag.isEnd) return browserPage.close(tag);
    const auto found = std::ranges::find(kRawTexts, tag.name, &RawText::name);
    if (found != std::end(kRawTexts) && !browserPage.isForeign()) {
      rawText = found;
      scriptDepth = 0;
      isRawShown = found->use == RawText::SHOWN || (found->use != RawText::REPLACED && isShownByStyle());
      if (!isRawShown) return;
    }
    browserPage.open(tag);
  }

  // In the body a style of its own shows even the text of a title or script.
  bool isShownByStyle() const {
    return tag.style && !browserPage.isInHead() && html_effect_of(*tag.style, true).adds == HTML_SEEN;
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

  // The tag that names it was read as ASCII, so browsers don't believe UTF-16 and its like, nor UTF-7.
  bool mayBePageCharset() {
    if (!zendo_decode_as_mail_programs(*decoder) || !converter.converts()) return true;
    constexpr std::string_view kProbe = "meta+AGE-";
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
      undeclared = !asBrowsers;  // they believe the first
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
    if (input.size() > kInput) input = std::vector<char>(kInput);
    output.reset();
    browserPage = {};
    rawText = nullptr;
    withheld = {};
    isGivenBack = lastInput = undeclared = wordEnds = charsetNamed = isContentType = inComment = false;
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
  std::string clean;  // the value as it is meant

  bool inComment = false;
  HtmlPage page;

  // As browsers show it:
  BrowserPage browserPage;
  const RawText* rawText = nullptr;  // that is being read
  bool isRawShown = false;
  int scriptDepth = 0;  // see noteScript
  WithheldText withheld;
  bool isGivenBack = false;  // the page is over, and what is read now was withheld

  std::vector<char> input = std::vector<char>(kInput);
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
  scanner.page.start();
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
