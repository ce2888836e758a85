#pragma once

#include <filesystem>
#include <functional>
#include <mutex>
#include <optional>
#include <string>

#include "engine/core/engine_statistics.h"
#include "engine/core/rule_keeper.h"
#include "engine/update/xml_rpc.h"

namespace Quellex {

// Brings the rule files of a folder up to date with the rule server; putting them in force is the
// keeper's work. Any thread may call; one retrieval runs at a time and others wait for it.
class RuleRetriever {
 public:
  // The first address of a DNS name as a number; nothing without one.
  using AddressLookUp = std::function<std::optional<uint32_t>(const std::string& name)>;
  using UpdateCallback = void (*)(void* userData);

  // All must outlive it. Without a look-up no published versions are asked for.
  RuleRetriever(QXXmlRpc& client, RuleKeeper& keeper, EngineStatistics& statistics,
                const Published<EngineSettings>& settings, const SiteSettings& site, QXLog& log,
                AddressLookUp lookUp);

  // Called at the end of every retrieval, on its thread, whatever it brought.
  void setUpdateCallback(Callback<UpdateCallback> callback) { callback_.set(callback); }

  // Asks for all files that the options want; else for the first two only, and only when the last
  // retrieval was more than `ruleupdate` ago. 0; 10018 when nothing was newer; after a failure
  // 10016, or its own code with `enable_winsock_error_code`.
  int retrieveRules(const std::filesystem::path& folder, bool allFiles);

 private:
  struct Run {
    const std::filesystem::path& folder;
    std::optional<std::string> server{};  // chosen before the first request
    int error = 0;
    bool news = false;
  };

  void retrieveAll(Run& run);
  void retrieveFirstTwo(Run& run);
  int retrieveRuleFile(Run& run, int number);
  void refreshPlainFile(const std::filesystem::path& folder, int set);
  std::filesystem::path stampFile() const;
  int resultOf(const Run& run);

  QXXmlRpc& client_;
  RuleKeeper& keeper_;
  EngineStatistics& statistics_;
  const Published<EngineSettings>& settings_;
  const SiteSettings& site_;
  QXLog& log_;
  const AddressLookUp lookUp_;
  Published<Callback<UpdateCallback>> callback_;
  std::mutex retrieving_;
};

}  // namespace Quellex
