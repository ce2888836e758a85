#include "engine/zendo/html/html_scanner.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "engine/base/text.h"
#include "engine/kit/character_set.h"
#include "engine/zendo/html/html_style.h"
#include "engine/zendo/mime/decode.h"
#include "engine/zendo/text/feature_types.h"
#include "engine/zendo/text/text.h"
#include "engine/zendo/text/utf8.h"

namespace Quellex {
namespace {

constexpr size_t kInput = 8192;  // also the longest value of an attribute that is read whole
constexpr size_t kLeastFetch = 16;
constexpr size_t kOutput = 4096;
constexpr size_t kLongestReference = 32;
constexpr size_t kMostOpenTags = 500;

// ---- Kinds of characters

constexpr CharacterSet kBlank(" \t\r\n");
constexpr CharacterSet kDigits = CharacterSet("").addDigits();
constexpr CharacterSet kHexDigits = CharacterSet("abcdefABCDEF").addDigits();
constexpr CharacterSet kInReference = CharacterSet("").addLetters().addDigits();
constexpr CharacterSet kInTagName = CharacterSet(":").addLetters().addDigits();
constexpr CharacterSet kInAttributeName = CharacterSet(":-_.").addLetters().addDigits();
constexpr CharacterSet kEndsWord(" \t\r\n&<");
constexpr CharacterSet kEndsHiddenText("<");
constexpr CharacterSet kEndsCommentText("<-");
// What ends a link: by its quote, and a ">" where that is missing.
constexpr CharacterSet kEndsLink(" \t\r\n>");
constexpr CharacterSet kEndsDoubleQuotedLink("\">");
constexpr CharacterSet kEndsSingleQuotedLink("'>");

// ---- Character references

struct Reference {
  size_t length = 0;       // 0: the "&" starts none
  char32_t character = 0;  // 0: unknown
};

// text starts with "&". loose: as browsers do, take numbers without a semicolon too.
Reference readReference(std::string_view text, bool loose) {
  if (!text.starts_with("&#")) {
    const size_t end = text.substr(0, kLongestReference).find(';');
    if (end == text.npos || end < 2) return {};
    const std::string_view name = text.substr(1, end - 1);
    if (kInReference.countIn(name) != name.size()) return {};
    return {end + 1, entity_lookup(name)};
  }
  const bool isHex = text.size() > 2 && lowerCase(text[2]) == 'x';
  const size_t start = isHex ? 3 : 2;
  const std::string_view number = text.substr(start, kLongestReference - start);
  const size_t digits = (isHex ? kHexDigits : kDigits).countIn(number);
  const bool isClosed = digits < number.size() && number[digits] == ';';
  if (digits == 0 || !(isClosed || loose)) return {};
  uint64_t character = 0;
  zendo_strtoull_n(isHex ? 16 : 10, number.substr(0, digits), character);
  return {start + digits + isClosed, character <= 0x10FFFF ? static_cast<char32_t>(character) : 0};
}

// A value as it is meant: trimmed, without line breaks, its references resolved.
// Never longer than what is written.
size_t cleanValue(std::string_view value, bool loose, char* output) {
  value = trimmed(value);
  char* to = output;
  while (!value.empty()) {
    if (value[0] == '&') {
      const Reference reference = readReference(value, loose);
      if (reference.character != 0) {
        to += zendo_unichar_to_utf8(reference.character, to, 4);
        value.remove_prefix(reference.length);
        continue;
      }
    }
    if (value[0] != '\n') *to++ = kBlank(value[0]) ? ' ' : value[0];
    value.remove_prefix(1);
  }
  return static_cast<size_t>(to - output);
}

}  // namespace

struct html_scanner {
  html_scanner(zendo_charsets& sets, zendo_text_client& listener) : charsets(sets), client(listener) {}

  // What is being read. CONTENT is all outside of tags, read according to `mode`.
  enum class State { CONTENT, DECLARATION, TAG_OPEN, TAG_NAME, ATTRIBUTES, SLASH, VALUE, SKIP_VALUE };
  enum class Mode { HEAD, TEXT, HIDDEN };
  enum class Section { OUTSIDE, HEAD, BODY };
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

  // ---- Text output

  enum class Put { NOTHING, TEXT, SPACE, LINE_FEED };

  size_t room() const { return kOutput - outputEnd; }
  bool textPending() const { return outputBegin < outputEnd; }

  // The output that waits, as far as it stands in one tag.
  std::string_view pendingRun() {
    while (nextRun < runs.size() && runs[nextRun].begin == outputBegin) textTag = runs[nextRun++].tag;
    return {output + outputBegin, (nextRun < runs.size() ? runs[nextRun].begin : outputEnd) - outputBegin};
  }
  // What is put next stands in the innermost open tag.
  void markRun() {
    const int around = openTags.empty() ? 0 : openTags.back().tag;
    if (around != (runs.empty() ? textTag : runs.back().tag)) runs.push_back({outputEnd, around});
  }

  void append(std::string_view text, Put kind) {
    memcpy(output + outputEnd, text.data(), text.size());
    outputEnd += text.size();
    lastPut = kind;
  }
  // Blanks join to one.
  void putSpace() {
    if (lastPut != Put::SPACE) append(" ", Put::SPACE);
  }
  void putLineFeed() {
    if (lastPut != Put::LINE_FEED) append("\n", Put::LINE_FEED);
  }
  // Returns how much of the text was taken. `complete`: no more of it follows.
  size_t putText(std::string_view text, bool complete) {
    markRun();
    if (!converter.converts()) {
      if (text.size() > room()) {
        text = text.substr(0, room());
        text.remove_suffix(zendo_utf8_unfinished(text));
      }
      append(text, Put::TEXT);
      return text.size();
    }
    size_t consumed = 0, written = 0;
    const int result = zendo_iconv_decode(converter, text, output + outputEnd, room(), consumed, written);
    outputEnd += written;
    lastPut = Put::TEXT;
    return result == ZENDO_DECODE_NEED_INPUT && complete ? text.size() : consumed;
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
    if (mode == Mode::TEXT && hiding() != HTML_SEEN) {
      skipHidden(kEndsHiddenText.countOut(rest()));
      return Step::GO_ON;
    }
    switch (mode) {
      case Mode::HIDDEN:
        skip(std::min(rest().find('<'), rest().size()));
        return Step::GO_ON;
      case Mode::HEAD:
        skip(kBlank.countIn(rest()));
        if (begin < inputEnd && input[begin] != '<') startBody();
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
          i += std::max<size_t>(readReference(text.substr(i), true).length, 1) - 1;
        else if (!kBlank(text[i]))
          ++letters;
      }
      if (letters > 0) client.hiddenText(letters);
    }
    skip(length);
  }

  Step readText() {
    while (begin < inputEnd && input[begin] != '<') {
      if (room() < 8) return event(HTML_TOK_FULL);
      const char c = input[begin];
      if (kBlank(c)) {
        if (c != '\r') putSpace();
        skip(1);
      } else if (c == '&') {
        if (!readTextReference()) return Step::NEED_INPUT;
      } else {
        const size_t length = kEndsWord.countOut(rest());
        const size_t taken = putText(rest().substr(0, length), length < rest().size() || !canGrow());
        skip(taken);
        textSeen |= section != Section::HEAD;
        if (taken == 0) return Step::NEED_INPUT;  // the start of a character
      }
    }
    return Step::GO_ON;
  }

  bool readTextReference() {
    if (rest().size() < kLongestReference && rest().find(';') == rest().npos && canGrow()) return false;
    const Reference reference = readReference(rest(), asBrowsers);
    markRun();
    if (reference.length == 0) {
      append("&", Put::TEXT);
      skip(1);
      return true;
    }
    skip(reference.length);
    const char32_t character = reference.character;
    if (character == 0) return true;
    if (character < 0x80 && kBlank(static_cast<char>(character))) {
      putSpace();
    } else {
      outputEnd += zendo_unichar_to_utf8(character, output + outputEnd, room());
      lastPut = Put::TEXT;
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
  bool isCode() const {
    return !openTags.empty() && (openTags.back() == HTML_SCRIPT || openTags.back() == HTML_STYLE);
  }
  bool isOutsidePage() const { return inComment || isCode(); }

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
    endTag = emptyTag = uncertainTag = hiddenTag = false;
    style.reset();
    tag = HTML_NO_TAG;
    state = State::CONTENT;
    return Step::GO_ON;
  }

  Step readTagOpen() {
    if (begin < inputEnd && kBlank(input[begin])) uncertainTag = true;
    skip(kBlank.countIn(rest()));
    if (begin == inputEnd) return skipTo(std::string_view::npos, 0);
    if (input[begin] == '/') {
      endTag = true;
      skip(1);
    } else if (endTag && !isLetter(input[begin]) && input[begin] != '>') {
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
    if (length == 0 || !(kBlank(delimiter) || delimiter == '/' || delimiter == '>')) return abandonTag();

    const std::string_view name = rest().substr(0, length);
    tag = html_tag_by_name(name);
    if (tag == HTML_UNLISTED && std::exchange(uncertainTag, true)) return abandonTag();  // a < word
    breaksText = tag == HTML_UNLISTED && asBrowsers ? html_browsers_break_text(name) : html_breaks_text(tag);
    skip(length);
    if (tag == HTML_META) {
      isContentType = false;
      metaContent.clear();
    }
    state = State::ATTRIBUTES;
    return report(client.htmlTag(tag, name, length + 1, endTag));
  }

  Step readAttributes() {
    skip(kBlank.countIn(rest()));
    if (begin == inputEnd) return skipTo(std::string_view::npos, 0);
    const char c = input[begin];
    if (c == '>') return finishTag();
    if (c == '/') {
      emptyTag = !endTag;
      state = State::SLASH;
      skip(1);
      return Step::GO_ON;
    }
    const size_t length = kInAttributeName.countIn(rest());
    const size_t next = length + kBlank.countIn(rest().substr(length));
    if (next == rest().size() && canGrow()) return Step::NEED_INPUT;
    const char follower = next < rest().size() ? rest()[next] : '\0';
    const std::string_view name = rest().substr(0, length);

    if (length > 0 && equalNoCase(name, "hidden")) hiddenTag = asBrowsers;
    if (length > 0 && follower == '=') {
      attribute = html_attribute_by_name(name);
      inStyle = asBrowsers && equalNoCase(name, "style");
      isCharset = tag == HTML_META && equalNoCase(name, "charset");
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
    skip(kBlank.countIn(rest()));
    if (begin == inputEnd) return skipTo(std::string_view::npos, 0);
    if (input[begin] == '>') return finishTag();
    if (uncertainTag) return abandonTag();
    emptyTag = false;
    state = State::ATTRIBUTES;
    return Step::GO_ON;
  }

  // ---- Values

  Step readValue() {
    skip(kBlank.countIn(rest()));
    if (begin == inputEnd) return skipTo(std::string_view::npos, 0);
    const char first = input[begin];
    const char opening = first == '"' || first == '\'' ? first : '\0';
    const size_t start = opening ? 1 : 0;
    if (inStyle) return readStyle(start, opening);
    if (attribute == HTML_ATTR_OTHER && !isCharset) return endValue(start, opening);

    const bool isLink = !isCharset && attribute != HTML_ATTR_ALT && attribute != HTML_ATTR_CONTENT &&
                        attribute != HTML_ATTR_HTTP_EQUIV;
    const bool describesPage = tag == HTML_META && !isLink && attribute != HTML_ATTR_ALT;
    const bool isShown = !isLink && !describesPage && !isOutsidePage() && hiding() == HTML_SEEN;
    const size_t length = valueLength(rest().substr(start), opening, isShown);
    if (start + length == rest().size() && canGrow()) return Step::NEED_INPUT;
    const std::string_view value = rest().substr(start, length);
    if (isShown) {
      if (textPending() && room() < 3 * length + 2) return event(HTML_TOK_FULL);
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
    if (!style) {
      style.emplace(length, '\0');
      style->resize(cleanValue(rest().substr(start, length), asBrowsers, style->data()));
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
    const size_t length = cleanValue(value, asBrowsers, clean);
    putSpace();
    putText({clean, std::min(length, kOutput - 2)}, true);
    if (room() > 0) putSpace();
  }

  void readMeta(std::string_view value) {
    if (isCharset) {  // <meta charset=utf-8> says the same in short
      isContentType = true;
      metaContent = "charset=" + std::string(value);
    } else if (attribute == HTML_ATTR_HTTP_EQUIV) {
      isContentType = startsWithNoCase(value, "content-type");
    } else {
      metaContent.resize(value.size());
      metaContent.resize(cleanValue(value, asBrowsers, metaContent.data()));
    }
  }

  Step readLink(std::string_view value) {
    char clean[kInput];
    const size_t length = cleanValue(value, asBrowsers, clean);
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
  bool changesPage() const { return isCode() ? endTag && tag == openTags.back() : !inComment; }

  // At the ">" of a tag.
  Step finishTag() {
    if (tag == HTML_META && isContentType && !metaContent.empty()) {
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
      if (room() == 0) return event(HTML_TOK_FULL);
      putLineFeed();
    }
    skip(1);
    inComment = false;  // one that a script left open
    if (!endTag) endImplied();
    if (!html_ignored(tag)) endTag ? closeTag() : openTag();
    return abandonTag();
  }

  // What hides the text here.
  uint8_t hiding() const { return openTags.empty() ? uint8_t{HTML_SEEN} : openTags.back().hiding; }

  void push(int opened) {
    if (openTags.size() < kMostOpenTags) openTags.push_back({static_cast<uint8_t>(opened), hidingIn(opened)});
  }

  uint8_t hidingIn(int opened) const {
    uint8_t outside = hiding();
    switch (opened) {
      case HTML_TABLE:
      case HTML_TBODY:
      case HTML_TFOOT:
      case HTML_THEAD:
      case HTML_TR:
        // Text directly in these is shown in front of the table, and in a size of its own.
        return outside & ~HTML_TINY;
      case HTML_BUTTON:
      case HTML_FONT:
      case HTML_TEXTAREA:
        outside &= ~HTML_TINY;  // they bring a size
        break;
      default:
        break;
    }
    if (style) return html_hiding_of(*style, outside);
    return hiddenTag ? outside | HTML_NOT_DISPLAYED : outside;
  }

  // Some tags end others that were left open. That matters where it ends what hides text.
  void endImplied() {
    const auto isEnded = [this](const OpenTag& open) {
      switch (open.tag) {
        case HTML_P:
          return html_breaks_text(tag) && tag != HTML_BR;
        case HTML_TD:
        case HTML_TH:
          return tag == HTML_TD || tag == HTML_TH || tag == HTML_TR;
        case HTML_DD:
        case HTML_DT:
          return tag == HTML_DD || tag == HTML_DT;
        case HTML_A:
        case HTML_BUTTON:
        case HTML_H:
        case HTML_LI:
        case HTML_OPTION:
        case HTML_TR:
          return open.tag == tag;
        default:
          return false;
      }
    };
    while (hiding() != HTML_SEEN) {
      const auto ended = std::find_if(openTags.begin(), openTags.end(), isEnded);
      if (ended == openTags.end()) return;
      openTags.erase(ended, openTags.end());
      mode = openTags.empty() || showsText(openTags.back().tag) ? Mode::TEXT : Mode::HIDDEN;
    }
  }

  bool showsText(int shown) const {
    return asBrowsers ? html_browsers_show_text(shown) : html_shows_text(shown);
  }
  bool isOpen(int sought) const {
    return std::find(openTags.begin(), openTags.end(), sought) != openTags.end();
  }
  // Closes all above the tag; everything when it is not open.
  void popDownTo(int sought) {
    while (!openTags.empty() && openTags.back() != sought) openTags.pop_back();
  }

  // Text or a body begins inside of an open head.
  void closeHead() {
    if (section != Section::HEAD || !headSeen) return;
    popDownTo(HTML_HEAD);
    if (!openTags.empty()) openTags.pop_back();
    ++extraHeads;
  }
  void startBody() {
    closeHead();
    mode = Mode::TEXT;
    section = Section::BODY;
  }

  void openTag() {
    switch (tag) {
      case HTML_BODY:
      case HTML_FRAMESET:
        // Frames that come behind text are not shown, the text around them is.
        if (bodySeen || (tag == HTML_FRAMESET && textSeen)) {
          ++extraBodies;
          return;
        }
        startBody();
        bodySeen = true;
        mode = tag == HTML_BODY ? Mode::TEXT : Mode::HIDDEN;
        break;
      case HTML_HEAD:
        if ((headSeen && section == Section::HEAD) || bodySeen) {
          ++extraHeads;
          return;
        }
        if (!headSeen) popDownTo(HTML_HTML);
        headSeen = true;
        section = Section::HEAD;
        mode = Mode::HEAD;
        break;
      case HTML_HTML:
        if (section != Section::OUTSIDE || htmlSeen) {
          ++extraHtmls;
          return;
        }
        htmlSeen = true;
        mode = Mode::HEAD;
        break;
      default:
        if (emptyTag && !asBrowsers) return;
        mode = showsText(tag) ? Mode::TEXT : Mode::HIDDEN;
    }
    push(tag);
  }

  // An end tag that belongs to a start tag which was only counted, or that stands
  // in the wrong place, does nothing.
  static bool isStray(int& extra, bool inPlace) {
    if (extra > 0) {
      --extra;
      return true;
    }
    return !inPlace;
  }

  void closeTag() {
    if (tag == HTML_HTML && isStray(extraHtmls, section == Section::OUTSIDE)) return;
    if (tag == HTML_HEAD && isStray(extraHeads, section == Section::HEAD)) return;
    if (tag == HTML_BODY && isStray(extraBodies, section == Section::BODY)) return;

    if (asBrowsers && !isOpen(tag)) return;
    popDownTo(tag);
    if (openTags.empty()) {  // it was not open: start afresh, with visible text
      forgetPage();
      mode = Mode::TEXT;
      return;
    }
    openTags.pop_back();
    if (openTags.empty()) {
      mode = Mode::TEXT;
      return;
    }
    const int top = openTags.back().tag;
    mode = showsText(top) ? Mode::TEXT : Mode::HIDDEN;
    if (top == HTML_BODY || top == HTML_FRAMESET) section = Section::BODY;
    if (top == HTML_HEAD) {
      section = Section::HEAD;
      mode = Mode::HEAD;
    }
    if (top == HTML_HTML) {
      section = Section::OUTSIDE;
      mode = Mode::TEXT;
    }
  }

  void forgetPage() {
    openTags.clear();
    mode = Mode::HEAD;
    section = Section::OUTSIDE;
    htmlSeen = headSeen = bodySeen = textSeen = false;
    extraHtmls = extraHeads = extraBodies = 0;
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
    if (textPending()) {
      event(HTML_TOK_FULL);
      return 0;
    }
    outputBegin = outputEnd = nextRun = 0;
    runs.clear();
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
    begin = inputEnd = outputBegin = outputEnd = nextRun = 0;
    runs.clear();
    textTag = 0;
    lastInput = undeclared = wordEnds = charsetNamed = isContentType = inComment = false;
    lastPut = Put::NOTHING;
    event(HTML_TOK_NONE);
    abandonTag();
    attribute = HTML_ATTR_NONE;
    forgetPage();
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
  size_t outputBegin = 0, outputEnd = 0;
  Put lastPut = Put::NOTHING;
  // The output is read in runs that stand in one tag each.
  struct Run {
    size_t begin;
    int tag;
  };
  std::vector<Run> runs;
  size_t nextRun = 0;
  int textTag = 0;  // of the run that is being read

  int tag = HTML_NO_TAG;
  bool endTag = false;
  bool breaksText = false;    // a line ends where the tag ends
  bool emptyTag = false;      // "/" stands before its ">"
  bool uncertainTag = false;  // it may be text behind a "<" that opens none
  int attribute = HTML_ATTR_NONE;
  bool isCharset = false;  // the attribute names the charset of the page
  char quote = '\0';
  bool asBrowsers = false;           // see zendo_hidden_text_callback
  bool inStyle = false;              // the attribute is one
  bool hiddenTag = false;            // its tag hides itself without one
  std::optional<std::string> style;  // of the tag
  bool isContentType = false;
  bool charsetNamed = false;  // in metaContent
  std::string metaContent;
  zendo_url url;
  std::string rawValue;

  // The page: which tags are open and what that makes of text. Start tags of
  // html, head and body that come again are counted, to pass over their end tags.
  bool inComment = false;
  Mode mode = Mode::HEAD;
  Section section = Section::OUTSIDE;
  struct OpenTag {
    uint8_t tag;
    uint8_t hiding;  // html_hiding, with what hides the tags around it
    bool operator==(int sought) const { return tag == sought; }
  };
  std::vector<OpenTag> openTags;
  bool htmlSeen = false, headSeen = false, bodySeen = false, textSeen = false;
  int extraHtmls = 0, extraHeads = 0, extraBodies = 0;

  char input[kInput];
  char output[kOutput];
};

html_scanner_ptr html_scanner_new(zendo_charsets& charsets, zendo_text_client& client) {
  return html_scanner_ptr(new html_scanner(charsets, client));
}

void html_scanner_free(html_scanner* scanner) { delete scanner; }

int html_start(html_scanner& scanner, zendo_decoder& decoder) {
  scanner.reset();
  scanner.decoder = &decoder;
  scanner.asBrowsers = scanner.client.wantsWhatBrowsersShow();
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
  const std::string_view pending = scanner.pendingRun();
  written = std::min(room, pending.size());
  if (written < pending.size()) written -= zendo_utf8_unfinished(pending.substr(0, written));
  if (written > 0) {
    memcpy(output, pending.data(), written);
    scanner.outputBegin += written;
    return ZENDO_DECODE_OK;
  }
  if (scanner.token == HTML_TOK_END) return ZENDO_DECODE_END;
  return std::exchange(scanner.wordEnds, false) ? ZENDO_DECODE_TEXT_BREAK : ZENDO_DECODE_NEED_INPUT;
}

const zendo_url& html_url_record(const html_scanner& scanner) { return scanner.url; }
int html_text_tag(const html_scanner& scanner) { return scanner.textTag; }
int html_tag_id(const html_scanner& scanner) { return scanner.tag; }
int html_attr_id(const html_scanner& scanner) { return scanner.attribute; }
std::string_view html_attr_value(const html_scanner& scanner) { return scanner.rawValue; }

}  // namespace Quellex
