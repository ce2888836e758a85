#include "engine/message/qx_zendo.h"

#include <algorithm>

#include "engine/base/log.h"
#include "engine/base/text.h"
#include "engine/zendo/html_grammar.h"
#include "engine/zendo/statistics.h"
#include "engine/zendo/zendo.h"

namespace Quellex {
namespace {

// Fills the record of one message. The kit's callbacks lead here.
class RecordWriter {
 public:
  explicit RecordWriter(MessageRecord& record) : record_(record) {}

  void field(bool start, std::string_view text) {
    if (!inHeader_) return;  // the header of a part or of an attached message
    if (start) {
      record_.headers.push_back({std::string(text), {}});
    } else if (!record_.headers.empty()) {
      record_.headers.back().value += text;
    }
  }

  void text(std::string_view utf8) { part().text += utf8; }

  void body(std::string_view data, const zendo_part_info& info) {
    MessagePart& current = part();
    current.size += data.size();
    if (!data.empty()) return;
    current.kind = info.kind;
    current.charset = info.charset;
    current.name = info.filename.empty() ? info.name : info.filename;
    partOpen_ = false;
  }

  void tag(int tag, bool end) {
    if (!end) record_.tags.push_back(static_cast<uint8_t>(tag));
  }

  void token(const zendo_token& token) {
    switch (token.code) {
      case ZENDO_MULTIPART_START:
      case ZENDO_BODY_START:
      case ZENDO_ATTACHED_MESSAGE_START:
        inHeader_ = false;
        place_ = MessageRecord::Place::body;
        return;
      case ZENDO_SUBJECT_START:
        if (inHeader_) place_ = MessageRecord::Place::subject;
        return;
      case ZENDO_SUBJECT_END:
        if (inHeader_) place_ = MessageRecord::Place::headerField;
        return;
      case ZENDO_SENDER_IP:
      case ZENDO_SENDER_IP6:
        record_.senderAddress = token.text;
        return;
      case ZENDO_SENDER_TIME:
        record_.received = zendo_token_time(token.text);
        return;
      case ZENDO_DATE:
        if (inHeader_) record_.date = zendo_token_time(token.text);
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
    record_.addToken(token.code, place_, token.link != nullptr, token.text);
  }

 private:
  MessagePart& part() {
    if (!partOpen_) record_.parts.emplace_back();
    partOpen_ = true;
    return record_.parts.back();
  }

  void charset(std::string_view name) {
    std::string lower(name);
    toLower(lower);
    if (std::ranges::find(record_.charsets, lower) == record_.charsets.end()) {
      record_.charsets.push_back(std::move(lower));
    }
  }

  MessageRecord& record_;
  MessageRecord::Place place_ = MessageRecord::Place::headerField;
  bool inHeader_ = true;
  bool partOpen_ = false;
};

RecordWriter& writer(void* user) { return *static_cast<RecordWriter*>(user); }

}  // namespace

QXZendo::QXZendo(int scannerCount, QXLog& log) : context_(zendo_init(std::max(scannerCount, 1))), log_(log) {
  if (!context_) {
    debugLog(log_, 1, "zendo_init failed\n");
    return;
  }
  zendo_set_default_no_words(context_, false);
  zendo_set_lowercase(context_, true);
  zendo_set_line_shape(context_, false);
  zendo_set_stat_table_size(context_, 0);
  zendo_set_token_callback_ext(context_, [](scanninfo*, void* user, const zendo_token& token, zendo_action&) {
    writer(user).token(token);
    return 0;
  });
  zendo_set_field_chunk_callback(context_, [](scanninfo*, void* user, bool start, std::string_view text) {
    writer(user).field(start, text);
    return 0;
  });
  zendo_set_text_callback(context_, [](scanninfo*, void* user, std::string_view utf8) {
    writer(user).text(utf8);
    return 0;
  });
  zendo_set_body_chunk_callback(context_, [](scanninfo*, void* user, std::string_view data,
                                             const zendo_part_info& part, zendo_action&) {
    writer(user).body(data, part);
    return 0;
  });
  zendo_set_html_tag_callback(context_,
                              [](scanninfo*, void* user, int tag, std::string_view, size_t, bool endTag) {
                                writer(user).tag(tag, endTag);
                                return 0;
                              });
  if (zendo_prepare(context_) != ZENDO_OK) {
    debugLog(log_, 1, "Could not prepare zendo..\n");
    zendo_free(context_);
    context_ = nullptr;
  }
}

QXZendo::~QXZendo() { zendo_free(context_); }

MessageRecord QXZendo::read(const Source& source) const {
  MessageRecord record;
  record.brokeOff = true;
  if (!context_) return record;

  RecordWriter fill(record);
  const auto mode = source.envelope.empty() ? ZENDO_SCAN_MESSAGE : ZENDO_SCAN_ENVELOPE;
  scanninfo* scanner = zendo_start_process_message(context_, &fill, mode);
  if (!scanner) {
    debugLog(log_, 1, "zendo_start_process_message failed\n");
    return record;
  }
  if (!source.clientAddress.empty()) zendo_stat_post_token(scanner, ZENDO_SENDER_IP, source.clientAddress);
  int result = ZENDO_OK;
  if (!source.envelope.empty()) result = zendo_process_chunk(scanner, source.envelope);
  if (result == ZENDO_OK && !source.text.empty()) result = zendo_process_chunk(scanner, source.text);
  if (result == ZENDO_OK) result = zendo_process_chunk(scanner, {});
  zendo_end_process_message(scanner, true);
  record.brokeOff = result != ZENDO_OK;
  return record;
}

}  // namespace Quellex
