#include "engine/message/reading/mail_reader.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "engine/base/limit.h"
#include "engine/base/log.h"
#include "engine/base/text.h"
#include "engine/message/reading/origin_writer.h"
#include "engine/message/reading/qx_fuzzy.h"
#include "engine/zendo/html/html_grammar.h"
#include "engine/zendo/statistics.h"
#include "engine/zendo/text/backward_text.h"
#include "engine/zendo/text/byte_stops.h"
#include "engine/zendo/text/disguised_words.h"
#include "engine/zendo/text/look_alike.h"
#include "engine/zendo/text/mail_date.h"
#include "engine/zendo/text/shown_text.h"
#include "engine/zendo/zendo.h"

namespace Quellex {
namespace {

bool namesRecipients(std::string_view fieldName) {
  return equalNoCase(fieldName, "To") || equalNoCase(fieldName, "Cc") || equalNoCase(fieldName, "Bcc");
}

// What the header of a message or of one of its parts says about the body.
class BodyLabel {
 public:
  void field(std::string_view name) {
    value_ = nullptr;
    if (equalNoCase(name, "Content-Type")) {
      ++types_;
      value_ = &type_;
    } else if (equalNoCase(name, "Content-Disposition")) {
      value_ = &disposition_;
    }
  }
  void value(std::string_view text) {
    if (value_) *value_ += text;
  }

  bool isAlternative() const { return isPlainly("multipart/alternative"); }
  bool isHtml() const { return isPlainly("text/html"); }
  // Mail programs look for HTML only in multiparts that they know.
  bool isKnownMultipart() const {
    return isAlternative() || isPlainly("multipart/mixed") || isPlainly("multipart/related") ||
           isPlainly("multipart/signed");
  }
  bool isAttached() const { return startsWithNoCase(trimmed(disposition_), "attachment"); }

 private:
  // Whether the type is surely this one: with two types, or something behind the name, mail programs differ.
  bool isPlainly(std::string_view wanted) const {
    const std::string_view type = trimmed(type_);
    return types_ == 1 && startsWithNoCase(type, wanted) &&
           (type.size() == wanted.size() || type[wanted.size()] == ';');
  }

  int types_ = 0;
  std::string type_;
  std::string disposition_;
  std::string* value_ = nullptr;  // of the field being read
};

// Fills the record of one message. The kit's callbacks lead here.
class RecordWriter {
  using Place = MessageRecord::Place;

 public:
  RecordWriter(MessageRecord& record, QXFuzzy* fuzzy) : record_(record), fuzzy_(fuzzy), origin_(record) {}

  void field(bool start, std::string_view text) {
    start ? label_.field(text) : label_.value(text);
    if (!inHeader_) return;  // the header of a part or of an attached message
    if (start) {
      record_.headers.push_back({std::string(text), {}});
    } else if (!record_.headers.empty()) {
      record_.headers.back().value += text;
      if (text.empty()) show(record_.headers.back());
    }
  }

  void text(std::string_view utf8, std::string_view written) {
    MessagePart& current = part();
    const bool isSame = utf8 == written;
    if (!isSame && current.written.empty()) current.written = current.text;  // the same up to here
    if (!isSame || !current.written.empty()) current.written += written;
    current.text += utf8;
  }
  void hiddenText(size_t letters) { record_.hiddenText += letters; }

  void body(std::string_view data, const zendo_part_info& info) {
    MessagePart& current = part();
    current.size += data.size();
    if (!data.empty()) return;
    current.kind = info.kind;
    current.charset = info.charset;
    current.name = info.filename.empty() ? info.name : info.filename;
    show(current);
    partOpen_ = false;
  }

  void tag(int tag, std::string_view name, bool end) {
    if (fuzzy_) fuzzy_->tag(name, end);
    if (!end) record_.tags.push_back(static_cast<uint8_t>(tag));
    inLinkTag_ = tag == HTML_LINK;
  }

  void token(const zendo_token& token) {
    origin_.see(token, inHeader_, partNumber_);
    take(token);
    if (token.code < ZENDO_FEATURE_BASE) mark(token.code);
    // A word that is written downwards, a letter a line, is added as people read it.
    if (token.code == ZENDO_COLUMN) part().text.append(" ").append(token.text);
    if (fuzzy_ && token.code != ZENDO_MULTIPART_END) fuzzy_->token(token.code, token.text);
  }

  void take(const zendo_token& token) {
    switch (token.code) {
      case ZENDO_MULTIPART_START:
        inHeader_ = false;
        place_ = Place::body;
        startMultipart();
        return;
      case ZENDO_MULTIPART_END:
        endMultipart();
        return;
      case ZENDO_BODY_START:
      case ZENDO_ATTACHED_MESSAGE_START:
        inHeader_ = false;
        place_ = Place::body;
        isAttached_ = label_.isAttached() && !multiparts_.empty();
        isSurelyHtml_ = label_.isHtml() && std::ranges::all_of(multiparts_, &Multipart::isKnown);
        label_ = {};
        ++partNumber_;
        return;
      case ZENDO_FIELD_START:
        if (inHeader_) place_ = namesRecipients(token.text) ? Place::recipientField : Place::headerField;
        return;
      case ZENDO_SUBJECT_START:
        if (inHeader_) place_ = Place::subject;
        return;
      case ZENDO_SENDER_IP:
      case ZENDO_SENDER_IP6:
        record_.senderAddress = token.text;
        return;
      case ZENDO_CHARSET:
      case ZENDO_HTMLCHARSET:
      case ZENDO_FIELDCHARSET:
        charset(token.text);
        return;
      case ZENDO_RECEIVED_BY_HOST:
        break;
      default:
        if (token.code <= ZENDO_FEATURE_BASE) return;
    }
    const bool isAnchor = token.link && token.link->attribute == HTML_ATTR_HREF && !inLinkTag_;
    record_.addToken(token.code, place_, isAnchor, partNumber_, token.text);
    MessageRecord::Token& kept = record_.tokens.back();
    kept.isDisguised = token.disguise != nullptr;
    if (!token.link) return;
    kept.linkKind = static_cast<uint8_t>(token.link->kind);
    kept.linkSide = static_cast<int8_t>(token.link->side);
  }

  void finish() {
    origin_.finish();
    record_.date = timeOf("Date");
    record_.received = timeOf("Received");
    if (fuzzy_) record_.digests = fuzzy_->finish();
    if (deepest_ > kDeepest) record_.scan = MessageRecord::Scan::brokeOff;
    // Where the end of some multipart is missing, nobody knows which parts belong to it, so all count as
    // shown.
    if (multiparts_.empty()) return;
    for (auto& part : record_.parts) part.isReplaced = false;
  }

 private:
  // More parts inside of parts than anyone needs; the kit reads about 100.
  static constexpr size_t kDeepest = usualOrSmall(50, 3);

  // Makes the value of a field what people read, and keeps what was written where that differs. In nearly all
  // fields it doesn't.
  static void show(HeaderField& field) {
    static constexpr ByteStops kOdd = ByteStops().addRange(0, 0x1F).addRange(0x7F, 0xFF);
    std::string& value = field.value;
    if (kOdd.lengthBefore(value) == value.size()) return;
    field.written = value;
    BackwardText backward;
    value = backward.read(value);
    value += backward.end();
    value.resize(zendo_show_text(value.data(), value.size(), zendo_shown::LETTERS));
    // Odd letters are read as Latin ones in the subject and in the sender's name. An address stays as it is:
    // another letter makes it another one.
    const size_t shown = equalNoCase(field.name, "Subject") ? value.size()
                         : equalNoCase(field.name, "From")  ? value.rfind('<')
                                                            : 0;
    if (shown > 0 && shown != value.npos) {
      std::string text = value.substr(0, shown);
      zendo_unmix_words(text);
      value.replace(0, shown, text);
    }
    if (field.written == value) field.written.clear();
  }

  static void show(MessagePart& part) {
    part.disguisedWords = zendo_disguised_words(part.written.empty() ? part.text : part.written);
    std::string mixed = zendo_unmix_words(part.text);
    if (part.written.empty()) part.written = std::move(mixed);
    std::erase(part.written, ZENDO_TAG_IN_WORD);  // these marks were there to count disguised words
    if (part.written == part.text) part.written.clear();
  }

  struct Multipart {
    bool isAlternative;
    bool isKnown;
    size_t firstPart;
  };

  struct PartPlace {
    size_t level;  // in how many multiparts it stands
    bool isSurelyHtml;
  };

  int64_t timeOf(std::string_view field) const {
    const std::string* value = record_.header(field);
    return value ? mail_time(*value) : -1;
  }

  MessagePart& part() {
    if (!partOpen_) {
      MessagePart& opened = record_.parts.emplace_back();
      opened.number = partNumber_;
      opened.isAttached = isAttached_;
      places_.push_back({multiparts_.size(), isSurelyHtml_});
    }
    partOpen_ = true;
    return record_.parts.back();
  }

  void mark(int code) {
    // The first part begins with its header or, when it has none, with its body.
    const bool beginsPart =
        code == ZENDO_FIELD_START || code == ZENDO_BODY_START || code == ZENDO_ATTACHED_MESSAGE_START;
    if (beginsPart && std::exchange(inPreamble_, false)) {
      record_.addMark(ZENDO_MULTIPART_END, place_, partNumber_);
      if (fuzzy_) fuzzy_->token(ZENDO_MULTIPART_END, {});
    }
    switch (code) {
      case ZENDO_BODY_START:
        inPreamble_ = !record_.marks.empty() && record_.marks.back().code == ZENDO_MULTIPART_START;
        [[fallthrough]];
      case ZENDO_PART_END:
      case ZENDO_SUBJECT_START:
      case ZENDO_SUBJECT_END:
      case ZENDO_MULTIPART_START:
      case ZENDO_ATTACHED_MESSAGE_START:
      case ZENDO_ATTACHED_MESSAGE_END:
      case ZENDO_LIMIT_REACHED:
      case ZENDO_MESSAGE_END:
        record_.addMark(code, place_, partNumber_);
    }
  }

  void startMultipart() {
    multiparts_.push_back({label_.isAlternative(), label_.isKnownMultipart(), record_.parts.size()});
    deepest_ = std::max(deepest_, multiparts_.size());
  }

  void endMultipart() {
    if (multiparts_.empty()) return;
    const size_t level = multiparts_.size();
    const Multipart ended = multiparts_.back();
    multiparts_.pop_back();
    if (!ended.isAlternative) return;
    bool htmlFollows = false;
    for (size_t i = record_.parts.size(); i-- > ended.firstPart;) {
      MessagePart& part = record_.parts[i];
      if (places_[i].isSurelyHtml && !part.isAttached && part.name.empty()) htmlFollows = true;
      if (part.kind == ZENDO_KIND_PLAIN && places_[i].level == level) part.isReplaced = htmlFollows;
    }
  }

  void charset(std::string_view name) {
    std::string lower(name);
    toLower(lower);
    if (std::ranges::find(record_.charsets, lower) == record_.charsets.end()) {
      record_.charsets.push_back(std::move(lower));
    }
  }

  MessageRecord& record_;
  QXFuzzy* const fuzzy_;
  OriginWriter origin_;
  Place place_ = Place::headerField;
  bool inHeader_ = true;
  bool inPreamble_ = false;
  BodyLabel label_;
  bool isAttached_ = false;
  bool isSurelyHtml_ = false;
  uint16_t partNumber_ = 0;
  bool partOpen_ = false;
  bool inLinkTag_ = false;             // nobody clicks on the address of a style sheet
  std::vector<Multipart> multiparts_;  // that are open
  std::vector<PartPlace> places_;      // of each part
  size_t deepest_ = 0;
};

// The envelope with a DATA line at its end: else the whole message would pass for more of the envelope.
std::string closedEnvelope(std::string_view envelope) {
  std::string lines(trimmed(envelope));
  if (!equalNoCase(trimmed(std::string_view(lines).substr(lines.rfind('\n') + 1)), "DATA"))
    lines += "\r\nDATA";
  return lines + "\r\n";
}

RecordWriter& writer(void* user) { return *static_cast<RecordWriter*>(user); }

}  // namespace

MailReader::MailReader(int scannerCount, QXLog& log)
    : context_(zendo_init(std::max(scannerCount, 1))), log_(log) {
  if (!context_) {
    debugLog(log_, 1, "zendo_init failed\n");
    return;
  }
  zendo_set_default_no_words(context_, false);
  zendo_set_lowercase(context_, true);
  zendo_set_skipped_bytes(context_, false);
  zendo_set_limit(context_, QXFuzzy::kLimit);
  zendo_set_stat_table_size(context_, 0);  // nothing is counted here
  zendo_set_token_callback_ext(context_, [](scanninfo*, void* user, const zendo_token& token, zendo_action&) {
    writer(user).token(token);
    return 0;
  });
  zendo_set_field_chunk_callback(context_, [](scanninfo*, void* user, bool start, std::string_view text) {
    writer(user).field(start, text);
    return 0;
  });
  zendo_set_text_callback(context_,
                          [](scanninfo*, void* user, std::string_view utf8, std::string_view written) {
                            writer(user).text(utf8, written);
                            return 0;
                          });
  zendo_set_as_mail_programs(context_, true);
  zendo_set_hidden_text_callback(
      context_, [](scanninfo*, void* user, size_t letters) { writer(user).hiddenText(letters); });
  zendo_set_body_chunk_callback(context_, [](scanninfo*, void* user, std::string_view data,
                                             const zendo_part_info& part, zendo_action&) {
    writer(user).body(data, part);
    return 0;
  });
  zendo_set_html_tag_callback(
      context_, [](scanninfo*, void* user, int tag, std::string_view name, size_t, bool endTag) {
        writer(user).tag(tag, name, endTag);
        return 0;
      });
  if (zendo_prepare(context_) != ZENDO_OK) {
    debugLog(log_, 1, "Could not prepare zendo..\n");
    zendo_free(context_);
    context_ = nullptr;
  }
}

MailReader::~MailReader() { zendo_free(context_); }

MessageRecord MailReader::read(const Source& source, QXFuzzy* fuzzy) const {
  MessageRecord record;
  record.scan = MessageRecord::Scan::failed;
  if (!context_) return record;

  record.reserveFor(source.text.size());
  RecordWriter fill(record, fuzzy);
  const auto mode = source.envelope.empty() ? ZENDO_SCAN_MESSAGE : ZENDO_SCAN_ENVELOPE;
  scanninfo* scanner = zendo_start_process_message(context_, &fill, mode);
  if (!scanner) {
    debugLog(log_, 1, "zendo_start_process_message failed\n");
    return record;
  }
  if (!source.clientAddress.empty()) zendo_stat_post_token(scanner, ZENDO_SENDER_IP, source.clientAddress);
  int result = ZENDO_OK;
  if (!source.envelope.empty()) result = zendo_process_chunk(scanner, closedEnvelope(source.envelope));
  if (result == ZENDO_OK && !source.text.empty()) result = zendo_process_chunk(scanner, source.text);
  if (result == ZENDO_OK) result = zendo_process_chunk(scanner, {});
  zendo_end_process_message(scanner, true);
  record.scan = result == ZENDO_OK          ? MessageRecord::Scan::complete
                : result == ZENDO_NO_MEMORY ? MessageRecord::Scan::failed
                                            : MessageRecord::Scan::brokeOff;
  fill.finish();
  return record;
}

}  // namespace Quellex
