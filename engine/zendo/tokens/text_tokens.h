// Makes tokens of running text: what the word lexer finds is checked, brought
// into its canonical form and posted, with the tokens that follow from it.
#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "engine/base/limit.h"
#include "engine/zendo/text/text_room.h"
#include "engine/zendo/text/url.h"
#include "engine/zendo/tokens/line_shape.h"
#include "engine/zendo/tokens/token_options.h"
#include "engine/zendo/tokens/token_sink.h"
#include "engine/zendo/tokens/word_lexer.h"

namespace Quellex {

// Reads the lines of running text, for what is longer than a token.
class LineReader {
 public:
  // Gets a line when its tokens were posted. A link of an HTML page ends a line, and so do 4 KB.
  virtual void readLine(std::string_view line) = 0;

 protected:
  ~LineReader() = default;
};

class TextTokens {
 public:
  TextTokens(const zendo_token_options& options, TokenSink& sink, LineReader& lines);

  void startMessage();
  // Leave out words and numbers, for this message.
  void setNoWords(bool on) {
    noWords_ = on;
    setScripts(scripts_);
  }
  bool noWords() const { return noWords_; }
  void setFindsMixed(bool on) { lexer_.setFindsMixed(on); }
  bool scripts() const { return scripts_; }

  // A body or a field starts. scripts: its text is UTF-8 for sure, so that words
  // can be told apart by script.
  void start(bool body, bool scripts);
  void setScripts(bool on) {
    scripts_ = on;
    lexer_.setScripts(on && !noWords_);
  }

  // The text that is added next stands in this tag, see zendo_link_info.
  void setSide(int tag) { side_ = tag; }
  // Where the link stands that was posted last.
  const zendo_link_info& link() const { return link_; }

  // Room for the next piece of text, which then is added. A word may go on from
  // one piece to the next.
  TextRoom room();
  void add(size_t length);
  // Ends the word and the line at the end of the text, for nothing more belongs to them.
  void endWord() {
    take(true);
    endLine({});
    if (body_ && options_.line_shape) seeShape("end");  // any line of text ends the columns above it
  }

  // Makes tokens of a whole text that stands apart from the running one.
  void takeWhole(std::string_view text);

  // Posts an address, and then its user and its domain.
  void postEmail(int code, std::string_view address, std::string_view raw,
                 const zendo_link_info* link = nullptr);
  // Posts a URL as written, or the address of a mailto URL. A code of 0 leaves that kind out.
  void postLink(std::string_view text, int emailCode, int urlCode, const zendo_link_info* link = nullptr);
  // Posts a link of an HTML page: its record, its canonical text and what is written there.
  void postHtmlLink(const zendo_url& url, std::string_view text, std::string_view raw,
                    const zendo_link_info& link);

 private:
  static constexpr size_t kRoom = usualOrSmall(4096, 512);
  static constexpr size_t kCapacity = 4 * kRoom;

  // Posts the host of a URL. The code of the URL decides that of the host.
  void postHost(int code, const zendo_url& url);
  void take(bool last);
  // Ends a line: what `line_` has of it, and this rest.
  void endLine(std::string_view rest);
  void seeShape(std::string_view line);
  // Makes a token of what the lexer has just found.
  void takeMatch(int code);
  void takeWord(int code, std::string_view text);
  void takeMixedWord(std::string_view text);
  void takeDomain(int code, std::string_view raw);
  void takeEmail(std::string_view raw);
  void takeIpText(std::string_view text);
  void takePhone(std::string_view text);
  // Passes over the signatures of signed messages. True when the text at the lexer's position may belong to
  // one: then the lexer stands behind it, or waits for its rest.
  bool skipSignature(const char* end, bool last);

  const zendo_token_options& options_;
  TokenSink& sink_;
  LineReader& lines_;
  WordLexer lexer_;
  bool noWords_ = true;
  bool scripts_ = false;
  bool body_ = false;
  int signedMessages_ = 0;
  bool inSignature_ = false;
  bool signatureHeaders_ = false;  // lines such as "Version: 1" may come, then a blank line

  // The text begins at begin_, with the character before it in front and a NUL behind it.
  const std::unique_ptr<char[]> place_{new char[kCapacity + 1]};
  TextRoom text_{place_.get(), kCapacity};
  size_t begin_ = 1;
  // A word may begin in one tag and be complete only in the next.
  const char* piece_ = nullptr;  // the text added last
  int side_ = -1;                // the tag in which that stands
  int heldSide_ = -1;            // the tag of the text that waits in front of it
  zendo_link_info link_;
  std::string line_;  // the start of a line that comes in pieces
  LineShape shape_;
  std::string whole_;
  std::string rebuilt_;  // a token whose text is not as written
  zendo_url url_;
};

// Whether an address has one of the two forms, and which: 4, 6 or 0.
int zendo_ip_version(std::string_view text);

}  // namespace Quellex
