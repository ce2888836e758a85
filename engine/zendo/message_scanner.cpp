/*
 * Runs a state machine over one message at a time. start() resets it, feed() gives the decoder a
 * piece and lets run() take steps until the input is used up or the sink halts, and finish()
 * closes the message and reports its time to load_. Header lines lead to a field or to
 * startBody(); the end of a body leads to endText(), which goes back to headers for the next part
 * or ends the scan. Text is read into the room of text_, changed there to its shown form and then
 * either added to text_ or gathered in value_.
 */
#include "engine/zendo/message_scanner.h"

#include <algorithm>
#include <utility>

#include "engine/base/limit.h"
#include "engine/base/text.h"
#include "engine/kit/kit_log.h"
#include "engine/zendo/text/shown_text.h"
#include "platform/clock.h"

namespace Quellex {
namespace {

constexpr size_t kLongestFieldName = usualOrSmall(511, 20);
// Values of fields are read whole: else a long parameter would hide the boundary behind it. Only lists of
// addresses that are longer than the first length come in pieces.
constexpr size_t kLongestList = usualOrSmall(16384, 80);
constexpr size_t kLongestValue = 8 * kLongestList;
constexpr size_t kLongestPreamble = usualOrSmall(1 << 20, 200);

// Length of the field name that a line starts with, 0 when it is no field.
size_t fieldNameLength(std::string_view line) {
  size_t colon = line.find(':');
  if (colon == std::string_view::npos) return 0;
  bool valid = std::all_of(line.begin(), line.begin() + static_cast<ptrdiff_t>(colon),
                           [](char c) { return c > ' ' && c < 127; });
  // With blanks between its name and the colon a line is a field, too.
  size_t name = colon;
  while (name > 0 && isBlankOrTab(line[name - 1])) --name;
  // "Subject : x" passes here: without the blank the name is "Subject", which has none inside, and
  // 8 is returned, the place of the colon. "two words: x" fails both tests. A line that begins
  // with its colon gives 0 as well.
  valid |= name > 0 && name < colon && line.substr(0, name).find_first_of(" \t") == std::string_view::npos;
  return valid ? colon : 0;
}

}  // namespace

// Members are built in the order of their declaration, and some take references to earlier ones:
// disguises_ to sink_, text_ to both, fields_ to sink_ and text_. Keep that order in the class.
// The seed comes from the address of the object, so that scanners side by side usually draw
// different numbers.
scanninfo::scanninfo(zendo_context& context)
    : context_(context),
      sink_(context.tokens, context.statistics, this),
      disguises_(context.tokens, sink_),
      text_(context.tokens, sink_, disguises_),
      fields_(context.tokens, sink_, text_),
      decoder_(zendo_decode_init(context.charsets, *this)),
      html_(html_scanner_new(context.charsets, *this, context.as_mail_programs)),
      load_(static_cast<uint32_t>(reinterpret_cast<uintptr_t>(this) >> 4)) {
  value_.reserve(kLongestList);
}

scanninfo::~scanninfo() {
  // partState_ lives longer than a message: start() leaves it alone and readDecodedPart() hands it
  // to the decode hook again for the next document.
  if (partState_ && context_.hooks.release) context_.hooks.release(partState_);
}

// One scanner reads many messages, so whatever a message leaves behind is put back here; a new
// member with such state has to be reset here, too.
void scanninfo::start(void* newUser, zendo_scan_mode mode) {
  user = newUser;
  userValue = -1;
  sink_.start(user);
  text_.setNoWords(context_.default_no_words);
  text_.setFindsMixed(context_.as_mail_programs);
  text_.startMessage();
  fields_.startMessage();

  zendo_decode_options options;
  options.field_chunks = context_.field_chunk_callback != nullptr;
  options.body_chunks = context_.body_chunk_callback != nullptr;
  options.as_mail_programs = context_.as_mail_programs;
  // The decode hook needs the body as well, as readDecodedPart() takes it from the decoder. The
  // body_callback gets it only under context_.keep_body.
  options.keep_body = (context_.keep_body && context_.body_callback) || context_.hooks.decode;
  options.body_hard_limit = context_.body_hard_limit;
  options.body_soft_limit = context_.body_soft_limit;
  zendo_decode_start_message(*decoder_, options);

  inputEnded_ = isFinished_ = false;
  consumed_ = 0;
  entity_ = MimeEntity(context_.as_mail_programs);
  lineStart_ = true;
  headersOpen_ = inLeaf_ = blankLineFollows_ = false;
  preamble_.clear();
  backward_ = BackwardText();
  openParts_.clear();
  field_ = nullptr;
  fieldName_.clear();
  state_ = mode == ZENDO_SCAN_ENVELOPE ? State::envelope : State::headers;
  startTime_ = context_.target_rate ? platform::monotonicMicroseconds() : 0;
  // This comes after the whole setup, so that feed() and finish() can be called as for other
  // messages. The short time of a message left out goes to load_, too, and so raises the measured
  // rate.
  if (load_.skipMessage()) {
    sink_.abort();
    sink_.stop();
  } else if (mode == ZENDO_SCAN_HTML) {
    // In this mode there are no headers to tell the kind, so it is set by hand and the body is
    // opened before any input has come.
    entity_.kind = ZENDO_KIND_HTML;
    startBody(0);
  }
}

int scanninfo::feed(std::string_view data) {
  // An empty piece marks the end of the message. After it, more empty ones do no harm, but data is
  // refused.
  if (inputEnded_) return data.empty() ? ZENDO_OK : ZENDO_WRONG_SEQUENCE;
  inputEnded_ = data.empty();
  if (sink_.halted()) return ZENDO_OK;
  // Up to the limit the text is read as if no more came, then the limit is
  // reported: all that the first bytes hold stands before it.
  size_t limit = context_.limit;
  // With a limit of 100, 90 bytes consumed and a piece of 30, the first 10 are run,
  // ZENDO_LIMIT_REACHED is put in, and the other 20 are run below. consumed_ then stays at 100, so
  // the limit is reported once. The first test also keeps the subtraction from wrapping, and a
  // limit of 0 is never reported.
  if (consumed_ < limit && data.size() >= limit - consumed_) {
    std::string_view first = data.substr(0, limit - consumed_);
    zendo_decode_set_input(*decoder_, first);
    run();
    consumed_ = limit;
    data.remove_prefix(first.size());
    sink_.insert({ZENDO_LIMIT_REACHED, {}, {}});
    // An empty rest must not go on to the decoder, where it would look like the end of the
    // message.
    if (data.empty()) return sink_.error();
  }
  if (consumed_ < limit) consumed_ += data.size();
  zendo_decode_set_input(*decoder_, data);
  run();
  if (inputEnded_) sink_.endPhrase();
  return sink_.error();
}

int scanninfo::finish(bool abort) {
  // A second call changes nothing and returns only the error of the sink. The first one feeds the
  // missing end, unless it aborts, so that open parts are closed before postEnd(). Its result is
  // an error if there was one, otherwise the count of the sink.
  if (isFinished_) return sink_.error();
  isFinished_ = true;
  int result = sink_.error();
  if (abort)
    sink_.abort();
  else if (!inputEnded_)
    result = feed({});
  sink_.postEnd();
  const int counted = sink_.count();
  if (result == ZENDO_OK) result = counted;
  // A scan may stop in the middle of an HTML body. The HTML scanner was started on the decoder, so
  // it is stopped before the decoder ends its message.
  if (html_is_active(*html_)) html_stop(*html_);
  zendo_decode_end_message(*decoder_);
  state_ = State::over;
  ++timing_.messages;
  timing_.aborted += sink_.aborted();
  if (context_.target_rate) {
    // This is all the time since start(), including the pauses in which the caller fetched the
    // next piece.
    const int64_t time = platform::monotonicMicroseconds() - startTime_;
    timing_.microseconds += time;
    load_.messageDone(context_.target_rate, time);
  }
  return result;
}

zendo_timing scanninfo::takeTiming() {
  // The two rates cover the whole life of load_, while the counts begin at zero again after each
  // call.
  timing_.lowest_rate = load_.lowestRate();
  timing_.highest_rate = load_.highestRate();
  return std::exchange(timing_, {});
}

void scanninfo::run() {
  bool goesOn = true;
  // A step that lacks input leaves state_ as it is, so the next feed() goes on with the same step.
  while (goesOn && !sink_.halted()) {
    switch (state_) {
      case State::envelope:
        goesOn = readEnvelopeLine();
        break;
      case State::headers:
        goesOn = readHeaderLine();
        break;
      case State::field:
        goesOn = readField();
        break;
      case State::body:
        goesOn = readBody();
        break;
      case State::html:
        goesOn = readHtml();
        break;
      case State::over:
        return;
    }
  }
}

bool scanninfo::waitOrFail(int result) {
  if (result == ZENDO_DECODE_NEED_INPUT) return false;
  // Where a callback has failed, its own code stays: the sink keeps the first.
  ZENDO_LOG_ERROR(result, "Decoder: %s", zendo_decoder_result_text(result));
  sink_.fail(result == ZENDO_DECODE_NO_MEMORY ? ZENDO_NO_MEMORY : ZENDO_FAILED);
  return false;
}

// ---- Headers ---------------------------------------------------------------

bool scanninfo::readEnvelopeLine() {
  TextRoom line = text_.room();
  int result = zendo_decode_next_utf8_chunk(*decoder_, line);
  if (result == ZENDO_DECODE_END) {
    // No part is open within the envelope, so there is nothing for endText() to close.
    state_ = State::over;
    return false;
  }
  if (result != ZENDO_DECODE_OK) return waitOrFail(result);
  if (fields_.takeEnvelopeLine(line.text())) state_ = State::headers;
  return true;
}

bool scanninfo::readHeaderLine() {
  TextRoom text = text_.room();
  int result = zendo_decode_next_utf8_chunk(*decoder_, text);
  if (result == ZENDO_DECODE_END) {
    endText();
    return true;
  }
  if (result != ZENDO_DECODE_OK) return waitOrFail(result);

  const std::string_view line = text.text();
  bool starts = lineStart_;
  // A long line comes in several pieces, and only the one that begins it is looked at. back()
  // relies on ZENDO_DECODE_OK coming with at least one character.
  lineStart_ = line.back() == '\n';
  if (!starts) return true;  // the rest of a long line
  const bool isFirst = !std::exchange(headersOpen_, true);
  if (line == "\n" || line == "\r\n") {
    startBody(line.size());
  } else if (size_t name = fieldNameLength(line)) {
    // In "Subject:  hi" the name is 7 long and the value is found at 10, past the colon and both
    // blanks. The decoder starts the field from that position.
    size_t value = name + 1;
    while (value < line.size() && isBlankOrTab(line[value])) ++value;
    const std::string_view written = line.substr(0, name);
    // Only when reading as mail programs do is the blank of "Subject :" cut off; otherwise it
    // belongs to the name that is looked up.
    startField(context_.as_mail_programs ? trimmed(written) : written, value);
  } else if (context_.as_mail_programs && !(isFirst && line.starts_with("From "))) {  // mailboxes begin so
    return readLineWithoutField();
  }
  return true;
}

// Passes over a line that is no field. But where no blank line follows, it is the first of the body.
bool scanninfo::readLineWithoutField() {
  // The answer holds for the rest of the header block; startBody() and endText() clear it. If the
  // decoder can't tell yet, the step returns false to wait for more input, and lineStart_ is set
  // so that the next piece is looked at as the start of a line.
  if (blankLineFollows_) return true;
  const std::optional<bool> follows = zendo_decode_blank_line_follows(*decoder_);
  blankLineFollows_ = follows.value_or(false);
  if (blankLineFollows_) return true;
  lineStart_ = true;
  if (follows.has_value()) startBody(0);
  return follows.has_value();
}

void scanninfo::startField(std::string_view name, size_t position) {
  // The name points into the room of text_, so it is copied before text_.start(). One that is too
  // long is cut, and is looked up and reported in its cut form.
  fieldName_.assign(name.substr(0, kLongestFieldName));
  field_ = &zendo_find_field(fieldName_);
  value_.clear();
  seenValue_ = 0;
  inName_ = false;
  text_.start(false, false);
  lineStart_ = true;
  state_ = State::field;
  zendo_decode_start_field(*decoder_, position);
  if (context_.field_chunk_callback)
    if (int error = context_.field_chunk_callback(this, user, true, fieldName_)) return sink_.fail(error);
  sink_.postPlace(ZENDO_FIELD_START, fieldName_);
  if (field_->value == FieldValue::text) sink_.postPlace(ZENDO_SUBJECT_START);
  if (field_->value == FieldValue::received && field_->code == 0) sink_.postPlace(ZENDO_RECEIVED_START);
}

bool scanninfo::readField() {
  TextRoom text = text_.room();
  int result = zendo_decode_next_utf8_chunk(*decoder_, text);
  if (result == ZENDO_DECODE_END) {
    endField();
    return true;
  }
  if (result != ZENDO_DECODE_OK) return waitOrFail(result);
  // A value that tells how to read a body is kept as written. Text that runs backwards comes back
  // from backward_ as a string of its own and is cut to the room again; the rest is changed where
  // it stands.
  if (tellsHowToRead())
    keepValue(text.text());
  else if (context_.as_mail_programs && backward_.concerns(text.text()))
    takeFieldText(backward_.read(text.text()));
  else
    takeFieldText(text);
  return true;
}

// Whether the field tells how to read a body. Mail programs compare its value byte by byte: so it keeps its
// unseen characters, and a boundary that has some is found.
bool scanninfo::tellsHowToRead() const {
  const FieldValue value = field_->value;
  return context_.as_mail_programs && (value == FieldValue::contentType || value == FieldValue::encoding);
}

void scanninfo::takeFieldText(TextRoom text) {
  if (field_->value == FieldValue::ignored) return;
  text.cut(zendo_show_text(text.begin(), text.size(), howShown()));
  // Only free text is made into words while it is being read. Other values gather in value_ until
  // endField(), or until keepValue() finds them too long.
  if (field_->value == FieldValue::text)
    text_.add(text.size());
  else
    keepValue(text.text());
}

void scanninfo::takeFieldText(std::string_view rest) {
  // Each round has to take at least one character, since rest shrinks only by what
  // appendCharacters() returns.
  while (!rest.empty() && !sink_.halted()) {
    TextRoom text = text_.room();
    rest.remove_prefix(text.appendCharacters(rest));
    takeFieldText(text);
  }
}

void scanninfo::keepValue(std::string_view text) {
  const size_t length = value_.size() + text.size();
  // With 16384 as kLongestList, 16000 characters held and 500 new ones, the quotient goes from 0
  // to 1, and what take() reports as used is erased from the front. Asking only at such steps
  // keeps a value from being searched again with each small piece.
  if (length / kLongestList > value_.size() / kLongestList)
    value_.erase(0, fields_.take(*field_, value_, false));
  // Beyond kLongestValue the text is dropped. The inner min() keeps the subtraction from wrapping
  // when value_ is full.
  value_ += text.substr(0, kLongestValue - std::min(value_.size(), kLongestValue));
}

void scanninfo::endField() {
  // The order counts: what backward_ still holds completes the value, then the tokens are made of
  // it, and then takeEntityField() reads the same value_.
  takeFieldText(backward_.end());
  if (value_.ends_with('\n')) value_.pop_back();
  if (field_->value == FieldValue::text)
    text_.endWord();
  else if (field_->value != FieldValue::ignored)
    fields_.take(*field_, value_);
  takeEntityField();
  if (context_.field_chunk_callback && !sink_.halted())
    if (int error = context_.field_chunk_callback(this, user, false, {})) sink_.fail(error);
  if (field_->value == FieldValue::received) fields_.postSender(*field_);
  // The decoder has reported the end of this field and must be moved on before the next header
  // line can be read.
  zendo_decode_next_part(*decoder_);
  state_ = State::headers;
  sink_.postPlace(ZENDO_FIELD_END);
  if (field_->value == FieldValue::text) sink_.postPlace(ZENDO_SUBJECT_END);
  fieldName_.clear();
}

// Notes what the field tells of how to read the body.
void scanninfo::takeEntityField() {
  if (field_->value == FieldValue::contentType) {
    std::string charset;
    if (int result = entity_.setContentType(value_, charset)) return sink_.fail(result);
    if (!charset.empty()) sink_.post(ZENDO_CHARSET, charset);
  } else if (field_->value == FieldValue::disposition) {
    entity_.setDisposition(value_);
  } else if (field_->value == FieldValue::encoding) {
    entity_.setEncoding(value_);
  }
}

// ---- Bodies ----------------------------------------------------------------

void scanninfo::startBody(size_t position) {
  headersOpen_ = blankLineFollows_ = false;
  // Only the outermost header block ends while no part is open, so this is done for the message
  // itself and not for its parts or attached messages.
  if (openParts_.empty()) {
    fields_.fixSender();
    fields_.searchReceived(false);
  } else if (context_.as_mail_programs && openParts_.back().isDigest && entity_.kind == ZENDO_KIND_NONE &&
             entity_.encoding == ZENDO_ENCODING_NONE && position > 0) {
    entity_.kind = ZENDO_KIND_MESSAGE;  // as a digest's parts are, unless they say otherwise (RFC 2046)
  }
  // A multipart that the caller skips counts as one part that is not read.
  if (entity_.isMultipart() && !mayReadMultipart()) entity_.kind = ZENDO_KIND_OTHER;
  if (sink_.halted()) return;

  // openParts_ and the parts of the decoder grow together. endText() compares their depths to see
  // how many levels a boundary has ended.
  openParts_.push_back({entity_.kind, entity_.isDigest()});
  zendo_decode_push_part(*decoder_, entity_.kind, entity_.encoding, entity_.charset, entity_.boundary);
  if (entity_.kind == ZENDO_KIND_MESSAGE) {
    zendo_decode_start_headers(*decoder_, position);
    // The headers of the attached message come next and start from a clean entity. The kind of the
    // part around it lives on in openParts_, from which endText() later posts the end.
    entity_ = MimeEntity(context_.as_mail_programs);
    lineStart_ = true;
    fields_.searchReceived(context_.received_in_attachments);
    state_ = State::headers;
    sink_.postPlace(ZENDO_ATTACHED_MESSAGE_START);
    return;
  }
  inLeaf_ = !entity_.isMultipart();
  zendo_decode_start_body(*decoder_, position);
  text_.start(true, zendo_decode_is_utf8(*decoder_));
  flowed_ = FlowedText();
  state_ = State::body;
  // A multipart is never left out by chance, as its parts are drawn for one by one. No random
  // number is drawn for a leaf that would not be read anyway.
  const bool isRead = entity_.isRead() && !(inLeaf_ && load_.skipPart());
  ++(isRead ? timing_.parts : timing_.skipped_parts);
  if (!isRead) {
    // The state stays body: readBody() still has to meet the end of the part and call endText().
    zendo_decode_discard(*decoder_);
  } else if (entity_.kind == ZENDO_KIND_HTML) {
    html_start(*html_, *decoder_);
    state_ = State::html;
  }
  sink_.postPlace(ZENDO_BODY_START);
}

// Posting the start is what asks the caller. If the answer is to skip, startBody() changes the
// kind, so that endText() posts ZENDO_PART_END for it but no ZENDO_MULTIPART_END.
bool scanninfo::mayReadMultipart() { return sink_.postPlace(ZENDO_MULTIPART_START) != ZENDO_SKIP; }

bool scanninfo::readBody() {
  TextRoom text = text_.room();
  int result = zendo_decode_next_utf8_chunk(*decoder_, text);
  if (result == ZENDO_DECODE_END) {
    // This has to come first: readPreamble() looks at the boundary that endText() leaves behind,
    // and its text needs endRunningText() after it.
    if (!preamble_.empty()) readPreamble();
    endRunningText();
    endText();
    return true;
  }
  if (result != ZENDO_DECODE_OK) return waitOrFail(result);
  // What stands before the first part of a multipart is not shown to people.
  if (entity_.joinsLines) {
    const std::string joined = flowed_.join(text.text());
    takeWhole(backward_.concerns(joined) ? backward_.read(joined) : joined);
  } else if (inLeaf_ || !context_.as_mail_programs) {
    // In front of the first part inLeaf_ is false: the text still goes to text_, but not to
    // text_callback.
    takeText(text, inLeaf_);
  } else if (preamble_.size() < kLongestPreamble) {
    preamble_.append(text.text().substr(0, kLongestPreamble - preamble_.size()));
  }
  return true;
}

// Reads what stands in a multipart without any part: mail programs show that as plain text.
void scanninfo::readPreamble() {
  const std::string preamble = std::exchange(preamble_, {});
  // A boundary of this very multipart that does not close it brings a part, and the held text is
  // dropped. At a closing boundary or one of an outer multipart there was no part at all, and the
  // text is read as a leaf.
  const bool partFollows = zendo_decode_boundary_part(*decoder_) == zendo_decode_top_part(*decoder_) &&
                           !zendo_decode_at_closing_boundary(*decoder_);
  if (partFollows) return;
  entity_.kind = ZENDO_KIND_NONE;
  // The decoder knows nothing of this part. openParts_ is one level deeper than the decoder until
  // endText() closes the part along with its multipart.
  openParts_.push_back({entity_.kind});
  inLeaf_ = true;
  sink_.postPlace(ZENDO_BODY_START);
  // bodyChunk() turns data away while inLeaf_ is false, so the preamble is handed over only now,
  // in one piece.
  if (context_.body_chunk_callback) bodyChunk(preamble);
  takeWhole(preamble);
}

void scanninfo::takeWhole(std::string_view rest) {
  while (!rest.empty() && !sink_.halted()) {
    TextRoom text = text_.room();
    rest.remove_prefix(text.appendCharacters(rest));
    takeShown(text, true);
  }
}

void scanninfo::takeText(const TextRoom& text, bool shown) {
  if (!context_.as_mail_programs || !backward_.concerns(text.text())) return takeShown(text, shown);
  takeWhole(backward_.read(text.text()));
}

void scanninfo::endRunningText() {
  takeWhole(backward_.end());
  text_.endWord();
}

void scanninfo::takeShown(TextRoom text, bool shown) {
  // zendo_show_text() overwrites the room, so the written form is copied before it, for
  // text_callback to get both.
  written_ = text.text();
  text.cut(zendo_show_text(text.begin(), text.size(), howShown()));
  if (shown) passText(text.text(), written_);
  text_.add(text.size());
}

zendo_shown scanninfo::howShown() const {
  if (context_.as_mail_programs) return zendo_shown::LETTERS;
  return text_.scripts() ? zendo_shown::CHARACTERS : zendo_shown::BYTES;
}

void scanninfo::passText(std::string_view utf8, std::string_view written) {
  // A piece of which nothing is shown still reaches the callback, with an empty utf8, because only
  // the written form is tested.
  if (!context_.text_callback || written.empty() || sink_.halted()) return;
  if (int error = context_.text_callback(this, user, utf8, written)) sink_.fail(error);
}

bool scanninfo::readHtml() {
  if (int result = html_next_token(*html_)) {
    // A positive result is an error for the sink, a negative one a result of the decoder. The step
    // returns false for both, as waitOrFail() does nothing else.
    if (result > 0) sink_.fail(result);
    return result < 0 && waitOrFail(result);
  }
  int result;
  for (;;) {
    TextRoom text = text_.room();
    result = html_read(*html_, text);
    if (result != ZENDO_DECODE_OK) break;
    text_.setSide(html_text_tag(*html_));
    takeText(text);
  }
  // If only input is missing, the word stays open, as it may go on in the next piece.
  if (result != ZENDO_DECODE_NEED_INPUT) text_.endWord();

  const int token = html_token_kind(*html_);
  if (token == HTML_TOK_CHARSET) sink_.post(ZENDO_HTMLCHARSET, html_token_text(*html_));
  if (token == HTML_TOK_URL) takeHtmlLink();
  if (token == HTML_TOK_END) {
    // The last text is taken before the line end that closes it for text_callback, and the HTML
    // scanner is stopped before endText() moves the decoder to the next part.
    endRunningText();
    passText("\n", "\n");
    html_stop(*html_);
    endText();
    return true;
  }
  html_token_consume(*html_);
  return token != HTML_TOK_MORE;
}

void scanninfo::takeHtmlLink() {
  // The kinds of links in the order of their numbers, each by the id of its attribute: href, src, background,
  // usemap, classid, codebase, data, archive, cite, action, profile, longdesc.
  constexpr std::string_view kLinkKinds = "rvlwnoqkmiut";
  zendo_link_info link{.kind = 255, .side = html_tag_id(*html_), .attribute = html_attr_id(*html_)};
  // The id 'l' stands at place 2 and gives kind 3, background. An attribute that is not in the
  // list keeps 255.
  size_t kind = kLinkKinds.find(static_cast<char>(link.attribute));
  if (kind != std::string_view::npos) link.kind = static_cast<int>(kind) + 1;
  text_.postHtmlLink(html_url_record(*html_), html_token_text(*html_), html_attr_value(*html_), link);
}

// A body, or a header block without one, ended: at a boundary, which may close
// several levels at once, or with the message.
void scanninfo::endText() {
  // This must be asked while the decoder is still at the boundary, but the depth only after it has
  // moved on.
  const bool closed = zendo_decode_at_closing_boundary(*decoder_);
  const bool goesOn = zendo_decode_next_part(*decoder_) == ZENDO_OK;
  const size_t open = goesOn ? zendo_decode_depth(*decoder_) : 0;
  // An entity without a body never got into openParts_, so the loop below would not post its end.
  if (headersOpen_) sink_.postPlace(ZENDO_PART_END);
  headersOpen_ = blankLineFollows_ = false;
  // The callbacks for the leaf run before its end is posted and while entity_ still describes it.
  // The decoder has moved on by now, so they rely on it still having the body.
  if (inLeaf_) endLeaf();
  // Say a text is open in multipart B, itself in multipart A. The closing boundary of B leaves a
  // depth of 1: the text gets its ZENDO_PART_END, then B gets both ends. If a plain boundary of A
  // comes instead, B is taken off without any post.
  while (openParts_.size() > open && !sink_.halted()) {
    const int kind = openParts_.back().kind;
    openParts_.pop_back();
    if (kind == ZENDO_KIND_MESSAGE) {
      sink_.postPlace(ZENDO_ATTACHED_MESSAGE_END);
    } else if (kind != ZENDO_KIND_MULTIPART) {
      sink_.postPlace(ZENDO_PART_END);
    } else if (closed && openParts_.size() == open) {
      sink_.postPlace(ZENDO_MULTIPART_END);
      sink_.postPlace(ZENDO_PART_END);
    }
  }
  entity_ = MimeEntity(context_.as_mail_programs);
  lineStart_ = true;
  state_ = goesOn ? State::headers : State::over;
}

void scanninfo::endLeaf() {
  inLeaf_ = false;
  zendo_part_info info = entity_.info();
  zendo_action action = ZENDO_CONTINUE;
  if (context_.body_callback && !sink_.halted()) {
    bool truncated = false;
    std::string_view body;
    if (context_.keep_body) body = zendo_decode_get_body(*decoder_, truncated);
    if (int error = context_.body_callback(this, user, body, truncated, info, action))
      return sink_.fail(error);
    sink_.apply(action);
  }
  if (context_.body_chunk_callback && !sink_.halted()) {
    // body_callback may have changed the action, so it is set back. The empty chunk that follows
    // tells the caller that the body is over.
    action = ZENDO_CONTINUE;
    if (int error = context_.body_chunk_callback(this, user, {}, info, action)) return sink_.fail(error);
    sink_.apply(action);
  }
  readDecodedPart(info);
}

// Reads the text of a document by the caller's own decoder.
void scanninfo::readDecodedPart(const zendo_part_info& info) {
  const zendo_extension_hooks& hooks = context_.hooks;
  if (!hooks.claims || !hooks.decode || sink_.halted() || !hooks.claims(info)) return;
  bool truncated = false;
  std::string_view body = zendo_decode_get_body(*decoder_, truncated);
  // When decode declines, neither read nor end is called.
  if (!hooks.decode(&context_, user, info, body, partState_)) return;
  text_.start(true, true);
  while (hooks.read && partState_ && !sink_.halted()) {
    TextRoom text = text_.room();
    // The hook writes straight into the room, at most as much as fits, and ends the document by
    // returning 0.
    if (text.grow(hooks.read(partState_, text.end(), text.room())) == 0) break;
    takeText(text);
  }
  text_.endWord();
  if (hooks.end) hooks.end(partState_);
}

// ---- What the decoder and the HTML scanner tell ------------------------------

int scanninfo::bodyChunk(std::string_view data) {
  if (!inLeaf_ || sink_.halted()) return sink_.error();
  zendo_action action = ZENDO_CONTINUE;
  // The callback is not tested for null: start() asks the decoder for chunks only if there is one,
  // and readPreamble() looks for itself.
  if (int error = context_.body_chunk_callback(this, user, data, entity_.info(), action)) {
    ZENDO_LOG_INFO("body_chunk_callback() returned an error, code: %d", error);
    sink_.fail(error);
    return error;
  }
  sink_.apply(action);
  return ZENDO_OK;
}

int scanninfo::fieldChunk(std::string_view text) {
  // To the caller an empty text means the end of the field, which endField() sends, so an empty
  // piece must not get through.
  if (text.empty()) return ZENDO_OK;
  int error = context_.field_chunk_callback(this, user, false, text);
  if (error) {
    ZENDO_LOG_INFO("field_chunk_callback() returned an error, code: %d", error);
    sink_.fail(error);
  }
  return error;
}

// Whether an encoded word of this field is decoded. In fields that tell how to read a body only the names of
// files may be encoded.
bool scanninfo::decodesWord() {
  if (field_->value == FieldValue::encoding) return false;
  if (field_->value != FieldValue::contentType) return true;
  constexpr std::string_view kBoundary = "boundary", kName = "name";
  std::string unseen = value_.substr(seenValue_);
  toLower(unseen);
  // The later of the two words decides. If value_ is 'text/plain; name="', name is 13 and boundary
  // 0, so words are decoded. If neither is in the new text, inName_ stays, and a second encoded
  // word of the same file name is decoded, too.
  const size_t boundary = unseen.rfind(kBoundary) + 1, name = unseen.rfind(kName) + 1;  // 0: none
  if (boundary != name) inName_ = name > boundary;
  // The last 7 characters are looked at again next time, so that a "boundary" split between two
  // looks is found: of 18 characters 11 count as seen. startField() resets this along with value_,
  // as substr() throws for a start beyond the end.
  seenValue_ = value_.size() - std::min(value_.size(), kBoundary.size() - 1);
  return inName_;
}

int scanninfo::fieldCharset(std::string_view charset) {
  sink_.insert({ZENDO_FIELDCHARSET, charset, charset});
  return sink_.error();
}

void scanninfo::decoderError(std::string_view charset, int encoding, int code) {
  if (context_.decoder_error_callback) context_.decoder_error_callback(this, user, charset, encoding, code);
}

int scanninfo::htmlTag(int tag, std::string_view name, size_t matchLength, bool endTag) {
  return context_.html_tag_callback ? context_.html_tag_callback(this, user, tag, name, matchLength, endTag)
                                    : 0;
}

int scanninfo::htmlAttribute(int attribute, std::string_view name) {
  return context_.html_attr_callback ? context_.html_attr_callback(this, user, attribute, name) : 0;
}

int scanninfo::registeredDomain(std::string_view host, size_t& offset) {
  return zendo_registered_domain(context_.tokens, host, offset);
}

}  // namespace Quellex
