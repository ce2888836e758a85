/*
 * Runs one retrieval at a time, for all the files the options want or for files 1 and 2 alone once
 * the stamp file is old enough. A file number becomes a wish, which goes to the client unless it
 * is already met, and the outcomes gather in a Run that resultOf turns into one return code.
 * Clean-up still happens under the lock. The statistics, the callback and the result follow after
 * it, so a callback that retrieves again doesn't wait for its own thread's lock.
 */
#include "engine/core/rule_retriever.h"

#include <ctime>

#include "engine/base/files.h"
#include "engine/base/log.h"
#include "engine/base/result.h"
#include "engine/base/site_settings.h"
#include "engine/base/text.h"
#include "engine/update/rule_files.h"
#include "engine/update/wanted_rule_files.h"

namespace Quellex {
namespace {

constexpr int kOptionFile = 21;
constexpr int kByPublishedVersion = 2;  // of `retrieverules_method`

}  // namespace

RuleRetriever::RuleRetriever(QXXmlRpc& client, RuleKeeper& keeper, EngineStatistics& statistics,
                             const Published<EngineSettings>& settings, const SiteSettings& site, QXLog& log,
                             AddressLookUp lookUp)
    : client_(client),
      keeper_(keeper),
      statistics_(statistics),
      settings_(settings),
      site_(site),
      log_(log),
      lookUp_(std::move(lookUp)) {}

int RuleRetriever::retrieveRules(const std::filesystem::path& folder, bool allFiles) {
  Run run{folder};
  {
    const std::lock_guard lock(retrieving_);
    allFiles ? retrieveAll(run) : retrieveFirstTwo(run);
    keeper_.cleanUp(folder);
  }
  statistics_.recordAssertion(Assertion::rulesRetrieved,
                              has_recent_rule_file(settings_.get()->folders.confdir));
  // Both parts are copied from one published value, so the function gets the user data it was set
  // with.
  if (const auto [function, userData] = *callback_.get(); function) function(userData);
  return resultOf(run);
}

void RuleRetriever::retrieveAll(Run& run) {
  refreshPlainFile(run.folder, 1);
  refreshPlainFile(run.folder, 2);
  const std::set<int> listed = listedRuleFiles(*settings_.get());
  // Only a list of just 0 counts as downloads turned off; an empty one doesn't.
  statistics_.recordAssertion(Assertion::ruleDownloadEnabled, listed != std::set{0});
  // The options in this file have a say in what other files are wanted.
  if (listed.contains(kOptionFile)) {
    retrieveRuleFile(run, kOptionFile);
    keeper_.loadOverrides(run.folder);
  }

  // The settings are fetched anew, so the overrides just loaded take part in the choice.
  for (const int number : wantedRuleFiles(*settings_.get())) {
    // Stamped before the request, so even a failed attempt starts a new interval for
    // retrieveFirstTwo.
    if (number == 1) writeStringToFile("", stampFile());
    const int result = retrieveRuleFile(run, number);
    if (result == QX_UP_TO_DATE) continue;
    run.news = true;
    // A stop counts as news and not as an error, so the run gives QX_OK unless an earlier file
    // failed.
    if (result == kRetrievalStopped) break;
    if (result != QX_OK) run.error = result;
  }
}

void RuleRetriever::retrieveFirstTwo(Run& run) {
  const int64_t age = std::time(nullptr) - fileModTime(stampFile());  // below 0 when the clock was set back
  // With a ruleupdate of 7200 an age of 7200 still waits and 7201 doesn't.
  if (age >= 0 && age <= settings_.get()->server.ruleupdate) return;
  for (const int number : {1, 2}) {
    if (const int result = retrieveRuleFile(run, number); result != QX_UP_TO_DATE) run.error = result;
  }
  writeStringToFile("", stampFile());
}

int RuleRetriever::retrieveRuleFile(Run& run, int number) {
  const auto settings = settings_.get();
  const auto& rules = settings->rules;
  RuleFileWish wish{run.folder, number, rules.retrieve_incr_only, wantedRuleFileSize(number, *settings),
                    rules.retrieverules_method > 0};
  if (rules.retrieverules_method == kByPublishedVersion && lookUp_) {
    const std::string name = "qx" + intToString(number) + ".rules." + site_.ruleVersionZone;
    wish.publishedVersion = lookUp_(name).value_or(RuleFileWish::kUnpublished);
    // Asked before the wish is checked, so a stop is heard even when no request would follow.
    if (!client_.tellProgress(number, {100, 100, 100, 100})) return kRetrievalStopped;
  }
  if (wish.isMet()) return QX_UP_TO_DATE;

  if (settings->server.snhost.empty() && !settings->server.use_https) {
    // Chosen at the first file that needs a request and kept for the run.
    if (!run.server) run.server = client_.findFastestServer();
    client_.setServer(*run.server);  // each time, for new options take the choice back
  }
  return client_.getCacheFile(wish);
}

// The plain file stands in when the full files are lost. It may be the user's own work, so nothing
// but a good full file takes its place.
void RuleRetriever::refreshPlainFile(const std::filesystem::path& folder, int set) {
  const std::string base = rule_file_base(set);
  const std::string full = find_rule_file_set(folder, base).full;
  const auto content = full.empty() ? std::nullopt : readFile(folder / full);
  // A missing plain file differs from any content and is written; an equal one stays untouched.
  if (!content || content == readFile(folder / base)) return;
  if (verify_rule_content(full, *content, site_, log_)) writeStringToFile(*content, folder / base);
}

// The file whose age tells when the last retrieval was.
std::filesystem::path RuleRetriever::stampFile() const {
  return std::filesystem::path(settings_.get()->folders.temporary) / "qx1.bin.tmp";
}

int RuleRetriever::resultOf(const Run& run) {
  // One failure outranks whatever the other files brought.
  if (run.error != 0) {
    debugLog(log_, 5, "QXEngine::retrieveRules network error code %d\n", run.error);
    statistics_.recordAssertion(Assertion::ruleDownloadFailures, false);
    return settings_.get()->rules.enable_winsock_error_code ? run.error : QX_ERR_NETWORK;
  }
  if (!run.news) {
    debugLog(log_, 8, "QXEngine::retrieveRules rules are up to date rc %d\n", QX_UP_TO_DATE);
    return QX_UP_TO_DATE;
  }
  debugLog(log_, 8, "QXEngine::retrieveRules rc %d\n", QX_OK);
  statistics_.recordAssertion(Assertion::ruleDownloadFailures, true);
  return QX_OK;
}

}  // namespace Quellex
