#pragma once

#include <string_view>

#include "engine/message/message_record.h"

namespace Quellex {

class QXLog;
struct zendo_context;

// The engine's reader of mail: owns one zendo context and turns raw messages into
// records. Any number of threads may read at once; beyond the scanner count they
// wait for each other.
class QXZendo {
 public:
  QXZendo(int scannerCount, QXLog& log);
  ~QXZendo();  // no reading may be in progress
  QXZendo(const QXZendo&) = delete;
  QXZendo& operator=(const QXZendo&) = delete;

  // False when the kit could not be made ready; nothing can be read then.
  explicit operator bool() const { return context_ != nullptr; }

  struct Source {
    std::string_view text;           // the raw message, headers first
    std::string_view envelope;       // SMTP lines before it, may be empty
    std::string_view clientAddress;  // the host that delivers it, may be empty
  };

  // Reads one message. A scan that breaks off leaves what was read so far and says so
  // in the record.
  MessageRecord read(const Source& source) const;

 private:
  zendo_context* context_ = nullptr;
  QXLog& log_;
};

}  // namespace Quellex
