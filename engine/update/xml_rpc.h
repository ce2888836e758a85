#pragma once

#include <cstdint>
#include <filesystem>
#include <map>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/published.h"
#include "engine/base/rpc_value.h"
#include "engine/options/settings.h"
#include "platform/http.h"

namespace Quellex {

class QXLog;
struct SiteSettings;

// A function of the program that embeds the engine, and what it wants to be handed back.
template <class Function>
struct Callback {
  Function function = nullptr;
  void* userData = nullptr;
};

// Told the number of the rule file, then bytes expected, received, to send and sent. An answer
// other than 0 stops the transfer.
using RetrieveRuleProgressCallback = int (*)(void* userData, int ruleFile, int, int, int, int);

// The result of fetching a rule file when that callback, or the engine's end, stopped it.
inline constexpr int kRetrievalStopped = -2;

using DomainCounts = std::map<std::string, int32_t>;  // how often a message links to each

// A sender whom the user blocked or allowed, with what is known of the message.
struct SenderReport {
  std::string sender;
  std::string fingerprint{};
  std::string urlFingerprint{};
  DomainCounts domains{};
  std::vector<std::string> ips{};
};

// What the rule server is told of a message to say whether many got it.
struct BulkQuestion {
  SenderReport message;
  std::string fuzzyFingerprint{};
  std::string features{};
  double rulePoints = 0;
  int32_t score = 0;
  double learntProbability = 0.5;
  bool usesLearning = false;
  int32_t sequence = 0;
};

struct BulkAnswer {
  int32_t bulk = 0;
  int32_t score = 0;
  int32_t reputation = 0;
};

// A rule file that is to be brought up to date.
struct RuleFileWish {
  static constexpr uint32_t kUnpublished = 0xFFFFFFFF;

  std::filesystem::path folder;
  int number = 0;
  bool onlyIncremental = false;
  std::string size{};
  bool useUrls = false;
  uint32_t publishedVersion = kUnpublished;  // as seconds

  // True when the folder holds the published version, so that nobody need be asked.
  bool isMet() const;
};

// The engine's client of the rule server, and of any other web server.
//
// Every request takes the settings of its moment and a connection of its own, so any number of
// threads may call at once. Results are 0, 10016 for a reply that is empty, refused or of no use,
// or a code of QXHttpTransport. A reply may have 1 MiB and take `sntimeout`; those that carry
// files 64 MiB and ten minutes, as long as they are not too slow.
class QXXmlRpc {
 public:
  // All must outlive it.
  QXXmlRpc(const Published<EngineSettings>& settings, const SiteSettings& site, QXLog& log)
      : settings_(settings), site_(site), log_(log) {}

  // Names the server that takes the place of `rule_server`; it doesn't count beside `snhost` or
  // `use_https`. Empty: none.
  void setServer(std::string host) { chosenServer_.set(std::move(host)); }
  void setProgressCallback(Callback<RetrieveRuleProgressCallback> callback) { progress_.set(callback); }
  // Calls it; false when it wants the transfer stopped.
  bool tellProgress(int ruleFile, const platform::HttpProgress& progress) const;

  // Ends the requests under way and fails all later ones.
  void stopTransfers() { stop_.request_stop(); }
  std::stop_token stopToken() const { return stop_.get_token(); }

  // ---- Any server

  // With a path the reply replaces that file, and may be as large as a download.
  int httpGet(std::string& response, const std::string& path, const std::string& url) const;
  int download(std::string& response, const std::string& url) const;
  int httpPost(std::string_view body, const std::string& url, std::string& response,
               platform::Timeout limit) const;
  // Posts the statistics files of the folder whose names begin so. Those that were taken, or are
  // older than a day, are removed.
  void uploadFiles(const std::filesystem::path& folder, const std::string& url,
                   std::string_view prefix) const;

  // ---- The rule server's methods

  // Stores what the server has newer than the folder, each file only when it belongs to the set
  // and is whole; the first that is not ends the work. 0 also then. 10018 when there is nothing
  // newer, and when the server fails while the set is less than a week old and no proxy is named.
  int getCacheFile(const RuleFileWish& wish) const;
  bool reportBlockAllowSender(int action, const std::vector<SenderReport>& reports) const;
  // Waits no longer than the limit. Nothing without an answer that makes sense.
  std::optional<BulkAnswer> checkBulk(const BulkQuestion& question, platform::Timeout limit) const;
  bool bounceMessage(const std::string& bounceAddress, const std::string& headers) const;

  // Of the first ten servers that `rule_server` lists, the one that answers fastest. Empty when
  // none does.
  std::string findFastestServer() const;

 private:
  enum class Load { message, file };
  struct Call {
    std::string_view method;
    QXRpcValue parameter{};
    Load load = Load::message;
    platform::Timeout limit = platform::kForever;  // beside that of the settings
    int ruleFile = 0;                              // whose progress is told
    std::string plainServer{};                     // to be asked in place of ours, and without TLS
  };
  struct Reply {
    int result = 0;
    int errorCode = 0;  // the transport's
    uint32_t elapsed = 0;
    QXRpcValue value{};
  };

  platform::HttpRequest requestTo(std::string url, Load load, const EngineSettings& settings,
                                  int ruleFile = 0) const;
  int send(platform::HttpRequest request, const EngineSettings& settings, std::string& response) const;
  int ask(platform::HttpRequest request, const EngineSettings& settings, std::string& response) const;
  int fetch(std::string& response, const std::string& url, Load load, int ruleFile = 0) const;
  Reply execute(Call call) const;

  std::optional<uint32_t> ping(const std::string& server) const;
  std::vector<std::string> getserverlist() const;

  // 0, 10016 or kRetrievalStopped.
  int storeEntry(const RuleFileWish& wish, QXRpcValue& entry) const;
  int fetchCacheFileFromUrls(int ruleFile, const std::filesystem::path& target, QXRpcValue& urls) const;
  bool storeCacheFileData(const std::filesystem::path& target, const std::string& checksum,
                          std::string_view bytes) const;
  bool storeChecked(const std::filesystem::path& target, std::string_view bytes) const;

  const Published<EngineSettings>& settings_;
  const SiteSettings& site_;
  QXLog& log_;
  Published<std::string> chosenServer_;
  Published<Callback<RetrieveRuleProgressCallback>> progress_;
  std::stop_source stop_;
};

// How slow a server is: the microseconds that a reply took, for each of its bytes. Of long replies
// a byte in ten, a hundred or a thousand counts.
uint32_t elapsedValue(uint64_t microseconds, uint64_t replyBytes);

}  // namespace Quellex
