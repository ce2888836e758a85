#pragma once

#include <array>
#include <bitset>
#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

#include "engine/message/record/message_record.h"
#include "engine/zendo/text/token.h"

namespace Quellex {

class QXFuzzy;
class QXLog;
struct EngineSettings;
struct zendo_context;

// The engine's reader of mail: owns one zendo context, turns raw messages into
// records, and counts messages and events in a statistics table. Any number of
// threads may call it at once; beyond the scanner count readers wait for each other.
class QXZendo {
 public:
  struct Statistics {
    std::string_view fileName = "mstat";  // what the names of its files start with
    int32_t records = 0;                  // the table's size in units of 1,024; 0: the kit's choice
    bool raw = false;                     // takes no events
  };

  QXZendo(int scannerCount, QXLog& log, const Statistics& statistics);
  QXZendo(int scannerCount, QXLog& log) : QXZendo(scannerCount, log, Statistics()) {}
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
  // in the record. With `fuzzy` it gets its digests.
  MessageRecord read(const Source& source, QXFuzzy* fuzzy = nullptr) const;

  // ---- Statistics. An event that can't be counted is only logged.

  using Types = std::bitset<256>;  // of features
  // Those that the options keep out of the statistics.
  static Types uncountedTypes(const EngineSettings& settings);
  void countMessage(const MessageRecord& message, const zendo_message_class& kind,
                    const Types& uncounted = {}) const;
  // One run of a rule. Its hits stand in the column of spam.
  void countRule(int32_t id, bool hit, uint32_t micros) const;

  // Calls of the engine's interface, by the column of their result.
  static constexpr size_t apiColumns = 20;
  void api2mstat(std::string_view key, size_t column, uint32_t count) const;
  void error2mstat(std::string_view key, uint32_t first, uint32_t second) const;
  void feedback2mstat(std::string_view text) const;
  void server2mstat(std::string_view name, uint32_t milliseconds, uint32_t timeouts, uint32_t queries) const;

  // Writes what was counted into a new file of the folder, if there is anything. Its
  // counts start again at 0, with `purge` also those of all messages. The limit of records, 0: none,
  // is shared out to the parts of the table and rounded up. False when it failed; then
  // there is no file, and the counts are kept.
  bool saveStatistics(const std::string& folder, bool purge, int32_t recordLimit) const;

 private:
  using Numbers = std::array<uint32_t, apiColumns>;
  // The caller is for the log.
  void post(const char* caller, std::string_view name, const Numbers& numbers) const;

  zendo_context* context_ = nullptr;
  QXLog& log_;
  const std::string fileName_;
  const bool raw_;
};

}  // namespace Quellex
