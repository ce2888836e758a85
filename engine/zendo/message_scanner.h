// Reads one message after the other: walks its headers and parts, and has its
// text taken apart into tokens. The decoder and the HTML scanner do the reading,
// the word lexer finds what stands in the text, the sink passes it on.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "engine/zendo/context.h"
#include "engine/zendo/decode.h"
#include "engine/zendo/entity.h"
#include "engine/zendo/header_fields.h"
#include "engine/zendo/html_scanner.h"
#include "engine/zendo/received.h"
#include "engine/zendo/scanner.h"
#include "engine/zendo/token_sink.h"
#include "engine/zendo/word_lexer.h"

namespace Quellex {

struct scanninfo final : private zendo_text_client {
 public:
  explicit scanninfo(zendo_context& context);
  scanninfo(const scanninfo&) = delete;
  scanninfo& operator=(const scanninfo&) = delete;

  zendo_context& context() const { return context_; }
  TokenSink& sink() { return sink_; }
  const TokenSink& sink() const { return sink_; }

  int start(void* user, zendo_scan_mode mode);
  int feed(std::string_view data);
  int finish(bool abort);

  int setSender(std::string_view address, int64_t time, std::string_view name1, std::string_view name2);
  std::string_view fieldName() const { return fieldName_; }

  bool noWords = true;
  int userValue = -1;

 private:
  enum class State { envelope, headers, field, body, html, over };

  // Each takes one step and answers whether there may be more to do now; false
  // when more of the message is needed.
  bool readEnvelopeLine();
  bool readHeaderLine();
  bool readField();
  bool readBody();
  bool readHtml();
  int run(std::string_view data);
  bool needsMore(int decoderResult);
  void failDecoder(int result);

  void startField(std::string_view name, size_t position);
  void endField();
  void takeFieldText(bool last);
  void takeMailboxes(std::string_view value, bool last);
  void takeMailbox(std::string_view mailbox);
  void takeAddresses(std::string_view value);
  void takeLinks(std::string_view value);
  void takeAddress(int code, std::string_view text);
  void takeIpAddress(int code, std::string_view text);
  void takeReceived(std::string_view value);
  void postClauses();
  void postSender();
  int postSenderAddress(std::string_view address);
  void postTime(int code, std::string_view date);

  void startBody(size_t position);
  void endBody();
  void endLeaf();
  void closeParts(bool closingBoundary);
  void startEntity();

  // The text being read stands in text_[1] up to textEnd_, with the character
  // before it in text_[0] and a NUL behind it.
  char* textRoom(size_t& room);
  void clearText();
  void addText(size_t length);
  void takeText(bool last);
  void takeWords(std::string_view text);
  bool skipSignature(bool last);
  void take(const WordLexer::Match& match);
  void takeWord(int code, std::string_view text);
  void takeDomain(const WordLexer::Match& match);
  void takeEmail(const WordLexer::Match& match);
  void takeIpText(const WordLexer::Match& match);
  void takePhone(std::string_view text);
  void takeLink(std::string_view text, int emailCode, int urlCode);
  void takeHtmlLink();
  void postAddress(int code, std::string_view address, std::string_view raw);
  void postHost(int code, const zendo_url& url);

  int bodyChunk(std::string_view data) override;
  int fieldChunk(std::string_view text) override;
  int fieldCharset(std::string_view charset) override;
  void decodedFieldText() override { lexer_.setScripts(!noWords); }
  void decoderError(std::string_view charset, int encoding, int code) override;
  int htmlTag(int tag, std::string_view name, size_t matchLength, bool endTag) override;
  int htmlAttribute(int attribute, std::string_view name) override;
  void utf8Body() override { lexer_.setScripts(!noWords); }
  int registeredDomain(std::string_view host, size_t& offset) override;

  zendo_context& context_;
  TokenSink sink_;
  zendo_decoder_ptr decoder_;
  html_scanner_ptr html_;
  WordLexer lexer_;

  State state_ = State::over;
  bool inputEnded_ = false;
  bool failed_ = false;  // the decoder can't go on
  size_t consumed_ = 0;  // bytes of the message, up to the scan limit

  bool lineStart_ = true;
  bool entityOpen_ = false;  // headers of an entity were read, its body did not start
  Entity entity_;
  bool skipped_ = false;  // nothing of the body is read
  std::vector<uint8_t> openKinds_;
  int signedMessages_ = 0;
  bool inSignature_ = false;

  const HeaderField* field_ = nullptr;
  std::string fieldName_;
  bool fieldStarted_ = false;  // something of the value was passed on
  bool searchReceived_ = true;
  bool senderFixed_ = false;
  ReceivedField received_;

  std::unique_ptr<char[]> text_;
  size_t textBegin_ = 1;
  size_t textEnd_ = 1;
  std::string words_;    // text of a field that is read for words
  std::string rebuilt_;  // a token whose text is not as written
  zendo_url url_;
};

}  // namespace Quellex
