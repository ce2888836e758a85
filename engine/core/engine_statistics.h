#pragma once

#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/published.h"
#include "engine/core/qx_zendo.h"
#include "engine/message/checks/engine_services.h"

namespace Quellex {

class QXOverride;

// The two tables that the engine fills for the statistics server: features of mail that
// the user sorted, and how often named conditions were met and API calls ended how. Any
// thread may call anything.
class EngineStatistics {
 public:
  // The product id names the installation in the records.
  EngineStatistics(QXLog& log, std::string_view productId);

  // Starts a new table of messages after the old one was saved.
  void prepareMstat(const EngineSettings& settings);
  std::shared_ptr<const QXZendo> messages() const { return messages_.get(); }

  // Leave out what the options keep out of the statistics.
  void countMessage(const EngineSettings& settings, const MessageRecord& message,
                    const zendo_message_class& kind) const;
  void countRule(const EngineSettings& settings, int32_t id, bool hit, uint32_t micros) const;
  void recordAssertion(Assertion what, bool met);
  // What is switched on, and what is left at its default.
  void recordSetUp(const EngineSettings& settings, const QXOverride& options);
  void recordApiStat(std::string_view call, int result, uint32_t count);

  // Write what was counted since the last time into new files of the temporary folder,
  // when the options want it.
  void saveMessages(const EngineSettings& settings);
  void saveAssertions(const EngineSettings& settings);
  // Saves messages and assertions when the engine ends, with room for more records: there is no next time.
  void saveAtEnd(const EngineSettings& settings);

 private:
  void buildAssertionKeys();
  const QXZendo& prepareAssertStat();  // made at the first record
  void saveMessages(const EngineSettings& settings, int32_t recordLimit);
  void saveAssertions(const EngineSettings& settings, int32_t recordLimit);
  void save(const QXZendo& table, const EngineSettings& settings, int32_t recordLimit);

  QXLog& log_;
  const std::string keySuffix_;
  std::vector<std::string> assertionKeys_;  // by Assertion
  Published<QXZendo> messages_{nullptr};
  std::once_flag assertionsMade_;
  std::unique_ptr<const QXZendo> assertions_;
};

// The column that counts this result of a call. Unknown results share the last one.
size_t apiStatColumn(int result);

}  // namespace Quellex
