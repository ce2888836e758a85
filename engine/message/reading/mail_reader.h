#pragma once

#include <string_view>

#include "engine/message/record/message_record.h"

namespace Quellex {

class QXFuzzy;
class QXLog;
struct zendo_context;

// Turns raw messages into records. Any number of threads may read at once; beyond the
// scanner count they wait for each other.
class MailReader {
 public:
  MailReader(int scannerCount, QXLog& log);
  ~MailReader();  // no reading may be in progress
  MailReader(const MailReader&) = delete;
  MailReader& operator=(const MailReader&) = delete;

  struct Source {
    std::string_view text;           // the raw message, headers first
    std::string_view envelope;       // SMTP lines before it, may be empty
    std::string_view clientAddress;  // the host that delivers it, may be empty
  };

  // Reads one message. A scan that breaks off leaves what was read so far and says so
  // in the record, as does one that could not begin. With `fuzzy` it gets its digests.
  MessageRecord read(const Source& source, QXFuzzy* fuzzy = nullptr) const;

 private:
  zendo_context* context_ = nullptr;  // null when the kit could not be made ready
  QXLog& log_;
};

}  // namespace Quellex
