#include "tools/qxfolders/envelope_reader.h"

#include "apps/qxrelay/header_fields.h"
#include "engine/base/sender_name.h"
#include "engine/base/text.h"
#include "engine/zendo/statistics.h"
#include "engine/zendo/text/mail_date.h"
#include "engine/zendo/text/shown_text.h"

namespace Quellex {
namespace {

struct Header {
  std::string field;  // that is being read, in lower case
  std::vector<std::string> recipients;
  std::string date;  // the values of all such fields; the first counts
};

int onToken(scanninfo*, void* user, const zendo_token& token, zendo_action& action) {
  Header& header = *static_cast<Header*>(user);
  if (token.code == ZENDO_RCPTTOEMAIL && (header.field == "to" || header.field == "cc")) {
    header.recipients.emplace_back(token.text);
  }
  action = ZENDO_SKIP;
  return 0;
}

int onFieldChunk(scanninfo*, void* user, bool start, std::string_view text) {
  Header& header = *static_cast<Header*>(user);
  if (start) {
    header.field = text;
    toLower(header.field);
  } else if (header.field == "date") {
    header.date += text.empty() ? " " : text;
  }
  return 0;
}

// The first author's address. The kit would also give an address that a spammer takes as his name.
std::string senderOf(std::string_view header) {
  HeaderFields fields;
  LineSplitter lines;
  while (const auto line = lines.next(header)) fields.add(*line, 0);
  const std::string sender = fields.first_author();
  return sender.find(';') == sender.npos ? senderName(sender) : "";  // it would count as several
}

}  // namespace

EnvelopeReader::EnvelopeReader() : kit_(zendo_init(1), zendo_free) {
  if (kit_) {
    zendo_set_stat_table_size(kit_.get(), 0);
    zendo_set_as_mail_programs(kit_.get(), true);
    zendo_set_token_callback_ext(kit_.get(), onToken);
    zendo_set_field_chunk_callback(kit_.get(), onFieldChunk);
  }
  if (!kit_ || zendo_prepare(kit_.get()) != ZENDO_OK)
    throw std::runtime_error("the mail reader can't be set up");
}

StoreWriter::Envelope EnvelopeReader::read(std::string_view message, int64_t fileTime) const {
  const std::string text = std::string(message.substr(0, headerLength(message))) + "\n\n";
  Header header;
  zendo_process_message(kit_.get(), &header, text, {});

  StoreWriter::Envelope envelope;
  envelope.senders = senderOf(text);
  joinStrings(envelope.recipients, header.recipients, ";");
  header.date.resize(zendo_show_text(header.date.data(), header.date.size(), zendo_shown::LETTERS));
  const int64_t date = mail_time(header.date);
  envelope.date = date < 0 ? fileTime : date;
  return envelope;
}

}  // namespace Quellex
