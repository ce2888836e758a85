// Reads one message after the other: walks over its headers and parts and hands
// their text on. The decoder and the HTML scanner do the reading, TextTokens and
// FieldTokens make tokens of what they read, the sink passes those on.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "engine/zendo/context.h"
#include "engine/zendo/disguise/obfuscation_scanner.h"
#include "engine/zendo/html/html_scanner.h"
#include "engine/zendo/load_control.h"
#include "engine/zendo/mime/decode.h"
#include "engine/zendo/mime/flowed_text.h"
#include "engine/zendo/mime/header_fields.h"
#include "engine/zendo/mime/mime_entity.h"
#include "engine/zendo/mime/text_client.h"
#include "engine/zendo/text/backward_text.h"
#include "engine/zendo/text/shown_text.h"
#include "engine/zendo/tokens/field_tokens.h"
#include "engine/zendo/tokens/text_tokens.h"
#include "engine/zendo/tokens/token_sink.h"

namespace Quellex {

struct scanninfo final : private zendo_text_client {
 public:
  explicit scanninfo(zendo_context& context);
  ~scanninfo();
  scanninfo(const scanninfo&) = delete;
  scanninfo& operator=(const scanninfo&) = delete;

  // The calls of zendo.h, without the pool.
  void start(void* user, zendo_scan_mode mode);
  int feed(std::string_view data);
  int finish(bool abort);
  // How much was scanned since the last call, and how fast.
  zendo_timing takeTiming();

  zendo_context& context() const { return context_; }
  TokenSink& sink() { return sink_; }
  TextTokens& text() { return text_; }
  const TextTokens& text() const { return text_; }
  FieldTokens& fields() { return fields_; }
  zendo_decoder& decoder() { return *decoder_; }
  std::string_view fieldName() const { return fieldName_; }

  void* user = nullptr;
  int userValue = -1;

 private:
  enum class State { envelope, headers, field, body, html, over };

  // Reads as much of the message as the decoder has.
  void run();
  // Each takes one step. False when it needs more of the message.
  bool readEnvelopeLine();
  bool readHeaderLine();
  bool readField();
  bool readBody();
  bool readHtml();
  // Deals with a result of the decoder that is neither text nor the end: more of the message is needed, or it
  // can't be read. Returns false, as a step does then.
  bool waitOrFail(int decoderResult);

  bool readLineWithoutField();
  void startField(std::string_view name, size_t position);
  bool tellsHowToRead() const;
  // Takes a piece that was read into the room of text_, and changes it in place to what people see.
  void takeFieldText(TextRoom text);
  void takeFieldText(std::string_view rest);
  void keepValue(std::string_view text);
  void endField();
  void takeEntityField();

  void startBody(size_t position);
  bool mayReadMultipart();
  void readPreamble();
  void endText();
  void endLeaf();
  void readDecodedPart(const zendo_part_info& info);
  // Takes a piece of a body that was read into the room of text_. shown: people see it.
  void takeText(const TextRoom& text, bool shown = true);
  // The same for a text of any length that people see and that stands in the order in which they read it.
  void takeWhole(std::string_view text);
  // The same for one piece in the room of text_, which may be hidden.
  void takeShown(TextRoom text, bool shown);
  // Takes what still waits when the text of a body is over.
  void endRunningText();
  zendo_shown howShown() const;
  void passText(std::string_view utf8, std::string_view written);
  void takeHtmlLink();

  int bodyChunk(std::string_view data) override;
  int fieldChunk(std::string_view text) override;
  bool decodesWord() override;
  int fieldCharset(std::string_view charset) override;
  void decodedFieldText() override { text_.setScripts(true); }
  void decoderError(std::string_view charset, int encoding, int code) override;
  void hiddenText(size_t letters) override {
    if (context_.hidden_text_callback) context_.hidden_text_callback(this, user, letters);
  }
  int htmlTag(int tag, std::string_view name, size_t matchLength, bool endTag) override;
  int htmlAttribute(int attribute, std::string_view name) override;
  void utf8Body() override { text_.setScripts(true); }
  int registeredDomain(std::string_view host, size_t& offset) override;

  zendo_context& context_;
  TokenSink sink_;
  obf_scanner disguises_;
  TextTokens text_;
  FieldTokens fields_;
  zendo_decoder_ptr decoder_;
  html_scanner_ptr html_;

  LoadControl load_;
  int64_t startTime_ = 0;
  zendo_timing timing_;

  State state_ = State::over;
  bool inputEnded_ = false;
  bool isFinished_ = false;
  size_t consumed_ = 0;  // bytes of the message, counted up to the scan limit

  MimeEntity entity_;              // the one whose headers were read last
  bool lineStart_ = true;          // a line of a header block begins here
  bool headersOpen_ = false;       // an entity has headers, but no body yet
  bool inLeaf_ = false;            // a body is open that holds no other parts
  bool blankLineFollows_ = false;  // the header block is known to have an end
  struct OpenPart {
    int kind;
    bool isDigest = false;
  };
  std::vector<OpenPart> openParts_;
  FlowedText flowed_;
  BackwardText backward_;      // what is written backwards in the field or the body
  std::string written_;        // the piece of text that is being read, as it was written
  std::string preamble_;       // text in front of the first part, until it is known whether one follows
  void* partState_ = nullptr;  // of the caller's own decoder of documents

  const KnownField* field_ = nullptr;
  std::string fieldName_;
  std::string value_;
  size_t seenValue_ = 0;  // how much of the value decodesWord has looked at
  bool inName_ = false;   // the value has come to the name of a file, not to a boundary
};

}  // namespace Quellex
