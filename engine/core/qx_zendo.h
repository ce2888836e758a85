#pragma once

#include <array>
#include <bitset>
#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

#include "engine/message/record/message_record.h"
#include "engine/zendo/statistics/stat_types.h"

namespace Quellex {

class QXLog;
struct zendo_context;

// A table of features: counts messages by what was found in them, and events. Any thread
// may call anything. What can't be counted is only logged.
class QXZendo {
 public:
  struct Options {
    int threads = 1;                      // that count messages at once
    std::string_view fileName = "mstat";  // what the names of its files start with
    int32_t records = 0;                  // the table's size in units of 1,024; 0: the kit's choice
    bool raw = false;                     // takes no events
  };

  QXZendo(QXLog& log, const Options& options);
  ~QXZendo();
  QXZendo(const QXZendo&) = delete;
  QXZendo& operator=(const QXZendo&) = delete;

  using Types = std::bitset<256>;  // of features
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

  zendo_context* context_ = nullptr;  // null when the kit could not be made ready
  QXLog& log_;
  const std::string fileName_;
  const bool raw_;
};

}  // namespace Quellex
