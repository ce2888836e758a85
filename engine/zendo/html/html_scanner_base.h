// What both ways of reading HTML share: the page that comes in, the text that goes out, comments, tags
// with their attributes, links, and the charset that a page names itself.
#pragma once

#include <algorithm>
#include <cstddef>
#include <string>
#include <string_view>
#include <vector>

#include "engine/kit/character_set.h"
#include "engine/zendo/html/html_output.h"
#include "engine/zendo/html/html_page.h"
#include "engine/zendo/html/html_reference.h"
#include "engine/zendo/html/html_scanner.h"

namespace Quellex {

struct html_scanner {
  html_scanner(zendo_charsets& sets, zendo_text_client& listener, HtmlReading way)
      : charsets(sets), client(listener), reading(way) {}
  virtual ~html_scanner() = default;
  html_scanner(const html_scanner&) = delete;
  html_scanner& operator=(const html_scanner&) = delete;

  // The calls of html_scanner.h.
  void start(zendo_decoder& partDecoder);
  void stop();
  int next();

  // What is being read. CONTENT is all outside of tags.
  enum class State { CONTENT, DECLARATION, TAG_OPEN, TAG_NAME, ATTRIBUTES, SLASH, VALUE, SKIP_VALUE };
  enum class Step { GO_ON, NEED_INPUT, EVENT, FAILED };

  // ---- What each way of reading has for itself

  virtual void forgetPages() = 0;
  // Reads on outside of comments and tags, where there is something to read.
  virtual Step readPage() = 0;
  virtual Step endPage() { return event(HTML_TOK_END); }
  virtual void noteText() = 0;
  // The innermost open tag that HTML 4.01 lists, 0 without one.
  virtual int innermost() const = 0;
  // Whether a script or its like is being read. Its tags are no part of the page.
  virtual bool isCode() const = 0;

  virtual size_t tagNameLength() const = 0;
  virtual size_t attributeNameLength() const = 0;
  // Whether the name behind a "<", maybe with blanks between them, is that of a tag. Else it is text.
  virtual bool isTagName() = 0;
  // Called where the page ends inside of the name of a tag.
  virtual Step endInTagName() = 0;
  // Called for each attribute, also for one without a value.
  virtual void noteAttribute(std::string_view /*name*/) {}
  virtual html_attribute attributeNamed(std::string_view name) { return html_attribute_by_name(name); }
  // Reads the value of an attribute that is neither a link nor says something about the page.
  virtual Step readOtherValue(size_t start, char opening) = 0;
  // Turns a link as it is written into the address that it leads to.
  virtual void completeLink(std::string& /*link*/) {}
  // Whether the tag that is being read counts for the page. Most tags in comments and scripts don't.
  virtual bool changesPage() const = 0;
  // Called at the end of such a tag, when there is room for a line feed.
  virtual void changePage() = 0;

  // ---- Input

  std::string_view rest() const { return {input.data() + begin, inputEnd - begin}; }
  void skip(size_t length) { begin += length; }
  // Moves behind what was found at this place or, when nothing was (npos), to the end of the input.
  Step skipTo(size_t found, size_t length);
  // Whether more of the page may come and there is room for it. Else what is there has to do.
  bool canGrow() const;
  int fetch();

  // ---- Output

  Step event(html_token kind, std::string_view text = {});
  Step report(int result);
  size_t putText(std::string_view text) {
    output.setTag(innermost());
    return output.putText(text, converter);
  }
  // Reads the next `length` bytes as text.
  Step readText(size_t length);
  bool readTextReference();
  void countHidden(std::string_view text);

  // ---- Markup

  // What stands in comments and scripts is no part of the page. Its tags are read for their links, but
  // nothing in them may hide the end of the comment or script: they end at the first ">", in quotes or not.
  bool isOutsidePage() const { return inComment || isCode(); }

  int readOn();
  Step read();
  Step readContent();
  Step readComment();
  Step endComment(std::string_view end);
  Step readMarkup();
  Step readDeclaration();

  Step startTag();
  // Leaves the tag, at its end or because it proves to be none. What follows is read as the page again.
  Step abandonTag();
  Step readTagOpen();
  Step readTagName();
  Step readAttributes();
  Step readSlash();
  Step finishTag();

  Step readValue();
  size_t valueLength(std::string_view text, char opening, bool isWhole) const;
  Step endValue(size_t length, char opening);
  Step readSkippedValue();
  void cleanValue(std::string_view value);
  void readMeta(std::string_view value);
  Step readLink(std::string_view value);

  bool readMetaCharset();
  bool mayBePageCharset();
  void useCharset();

  zendo_charsets& charsets;
  zendo_text_client& client;
  const HtmlReading reading;

  zendo_decoder* decoder = nullptr;

  int token = HTML_TOK_NONE;
  std::string_view tokenText;
  bool wordEnds = false;  // the text before the event ends a word

  HtmlTag tag;  // that is being read
  int attribute = HTML_ATTR_NONE;
  zendo_url url;
  std::string rawValue;
  HtmlOutput output;

  bool undeclared = false;           // the part's header names no charset
  zendo_converter_handle converter;  // used only for such a part

  State state = State::CONTENT;
  int failure = 0;
  std::vector<char> input;
  size_t begin = 0, inputEnd = 0;
  bool lastInput = false;

  bool uncertainTag = false;  // what is read as a tag may be text behind a stray "<"
  bool isCharset = false;     // the attribute names the charset of the page
  char quote = '\0';
  bool isContentType = false;
  bool charsetNamed = false;  // the page has just named its charset, in metaContent
  std::string metaContent;
  std::string clean;  // the value of an attribute as it is meant
  bool inComment = false;
};

html_scanner_ptr makeStrictScanner(zendo_charsets& charsets, zendo_text_client& client);
html_scanner_ptr makeBrowserScanner(zendo_charsets& charsets, zendo_text_client& client);

}  // namespace Quellex
