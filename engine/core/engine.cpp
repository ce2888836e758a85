/*
 * Sets an engine up, answers its public calls and takes it down, mostly by handing the work to the
 * members that own each capability. Construction reads the options, and initialiseAll() loads
 * stores and rules, either through initialize() or on the first scoring. The flag ready_ tells the
 * other calls and the background loops that set-up has run, even if the folder proved unusable.
 * Set-ups queue on initialising_, rule loads on choosingRules_. Settings are read as snapshots, so
 * one call can work with a consistent set while options change.
 */
#include "engine/core/engine.h"

#include <unistd.h>

#include <functional>

#include "engine/base/caller_buffer.h"
#include "engine/base/files.h"
#include "engine/base/result.h"
#include "engine/base/text.h"
#include "engine/base/version.h"
#include "engine/core/product_id.h"
#include "engine/message/checks/bulk_check.h"
#include "engine/message/message.h"
#include "engine/message/reading/mail_reader.h"
#include "engine/rules/rule_history.h"
#include "engine/rules/word_history.h"
#include "engine/update/engine_update.h"

namespace Quellex {

// ---- Life

QXEngine::QXEngine(const std::string& configDirectory)
    : site_(readSiteSettings(std::filesystem::path(configDirectory) / "site.conf")),
      productId_(getProductId(configDirectory)),
      options_(configDirectory, site_.settings, log_, settings_, *this),
      statistics_(log_, productId_),
      rules_(options_, settings_, site_.settings, log_),
      learning_(*this, options_.overrides()),
      background_(settings_, log_) {
  // Runs in the body, not in the initialiser list, because reading an option may call back into
  // refresh(), which uses ruleServer_ and statistics_, and both are declared after options_.
  options_.readOptions();
  if (!site_.error.empty()) debugLog(log_, 0, "%s\n", site_.error.c_str());
  if (!site_.warning.empty()) debugLog(log_, 1, "%s\n", site_.warning.c_str());
  prepareReader(*settings_.get());
  statistics_.prepareMstat(*settings_.get());
}

QXEngine::~QXEngine() {
  // Requests and DNS waits are ended first, so that the transfer loop isn't stuck in one when it
  // is asked to stop. Saving comes after both loops have stopped, since their tasks save the same
  // statistics, histories and sender data.
  stopTransfers();
  transfers_.stop();
  background_.stop();

  const auto settings = settings_.get();
  statistics_.saveAtEnd(*settings);
  learning_.saveHistories();
  ready_ = false;
  debugLog(log_, 8, "Deleting baObj\n");
  debugLog(log_, 8, "Deleting options\n");
  senders_.save(*settings);
  debugLog(log_, 8, "Finished QXEngine Cleanup\n");
}

int QXEngine::initialize() {
  const std::lock_guard lock(initialising_);
  return initialiseAll();
}

// The first look at ready_ spares every later scoring the lock. The second is needed because
// several first scorings may wait here together: one sets the engine up, and the others then find
// it ready and leave.
void QXEngine::initialiseOnce() {
  if (ready_) return;
  const std::lock_guard lock(initialising_);
  if (!ready_) initialiseAll();
}

int QXEngine::initialiseAll() {
  debugLog(log_, 5, "QXEngine::initialize engine %p\n", static_cast<void*>(this));
  options_.initialise();
  options_.change([this](EngineSettings& settings) { settings.server.productid = productId_; });
  if (!validateConfigDir(folder())) {
    // Ready in spite of the failure, so that later scorings don't repeat the whole attempt. Only
    // another initialize() tries again.
    ready_ = true;
    debugLog(log_, 5, "QXEngine::initialize returning with rc %d\n", QX_ERR_DIRECTORY);
    return QX_ERR_DIRECTORY;
  }

  rules_.loadOverrides(folder());  // they have a say in all that is made below
  // Taken only now, because a snapshot doesn't follow later changes: one from before the product
  // id was set would lack it.
  const auto settings = settings_.get();
  debugLog(log_, 7, "dbg_bayesian_knobs=%s\n", settings->learning.dbg_bayesian_knobs.c_str());
  dns_.client().ensureInit(settings->folders.temporary);
  prepareReader(*settings);
  statistics_.prepareMstat(*settings);
  prepareStores(*settings);
  learning_.publishTotals();
  // Takes choosingRules_ while initialising_ is held. Code that needs both locks must keep this
  // order, or two threads can block each other.
  reloadRules(folder());
  if (!settings->sender.email_alert_address.text.empty()) {
    statistics_.messages()->feedback2mstat(settings->sender.email_alert_address.text);
    debugLog(log_, 7, "Logging FEEDBACK token\n");
  }
  // Set after stores and rules are loaded, so a first scoring can't get past initialiseOnce()
  // earlier. On a repeated initialize() it is true throughout, which is why scorings go on
  // meanwhile.
  ready_ = true;

  // After everything that the thread looks after exists.
  if (!settings->updates.delay_bg_thread) startBackgroundThread(false);
  statistics_.recordSetUp(*settings, options_.overrides());
  debugLog(log_, 5, "QXEngine::initialize returning with rc %d\n", QX_OK);
  return QX_OK;
}

bool QXEngine::validateConfigDir(const std::filesystem::path& folder) {
  // Under a wrong key every rule file looks damaged and would be removed.
  if (!site_.error.empty()) return false;
  // The error code overload makes a missing or unreadable path count as unusable instead of
  // throwing. The folder must be listed, entered and written to, hence all three access rights.
  std::error_code ignored;
  const bool usable =
      std::filesystem::is_directory(folder, ignored) && access(folder.c_str(), R_OK | W_OK | X_OK) == 0;
  recordAssertion(Assertion::directoryPermission, usable);
  return usable;
}

// ---- Options and what hangs on them

void QXEngine::refresh(Service service, const EngineSettings& settings) {
  if (service == Service::ruleServerHost) setRuleServer(0, settings.server.hostInUse);
  if (service == Service::newMessageStatistics) statistics_.prepareMstat(settings);
}

// Until the engine is ready only the senders are configured here, as initialiseAll() prepares the
// stores itself and gets the countries through reloadRules().
void QXEngine::applyDerivedSettings(const EngineSettings& settings) {
  senders_.configure(settings);
  if (!ready_) return;
  prepareStores(settings);
  loadCountries(settings.folders.confdir);
}

void QXEngine::loadCountries(const std::filesystem::path& folder) {
  if (!senders_.lacksCountries(*settings())) return;
  const std::string base = rule_file_base(5);
  std::vector<std::string> names = list_rule_files(folder, base);
  // Highest name first, then those that is_rule_file_ahead() picks go behind the others, with the
  // order inside both groups kept. From D, C, B, A with D ahead comes C, B, A, D, and the plain
  // base name is tried last of all. The first that loads ends the search.
  std::ranges::sort(names, std::greater());
  std::ranges::stable_partition(names, std::not_fn(is_rule_file_ahead));
  names.push_back(base);
  // An older one serves while the newest is damaged.
  for (const std::string& name : names) {
    if (senders_.loadCountries(folder / name)) return;
  }
}

// Who still reads with the old one keeps it until done.
void QXEngine::prepareReader(const EngineSettings& settings) {
  reader_.set(std::make_shared<const MailReader>(settings.kits.zendo_scanner_count, log_));
}

void QXEngine::prepareStores(const EngineSettings& settings) {
  // The address lists lie in the configuration folder too, so they are read again only when the
  // stores report a move.
  const bool moved = learning_.prepareStores(settings);
  if (moved) addressLists_.load(settings.folders.confdir);
}

// ---- Scoring

int QXEngine::computeScore(const char* text, unsigned length, unsigned* score, bool autoTrain) {
  debugLog(log_, 5, "Reliability : Inside QXEngine::computeScore\n");
  // A disabled engine reports success without touching *score, and without being initialised by
  // the call.
  if (settings()->analysis.dbg_engine_disable) return QX_OK;
  initialiseOnce();
  return QXMessage(*this).computeScore(text, length, score, autoTrain);
}

// ---- Reputation

int QXEngine::getReputeIP(const char* address, unsigned* value) {
  debugLog(log_, 5, "Reliability : Inside QXEngine::getReputeIP\n");
  // The snapshot from rules() lives until the statement ends, so a reload meanwhile can't take the
  // rules away from the lookup.
  if (ready_) *value = rules()->senders.getReputeIP(address);
  return ready_ ? QX_OK : QX_ERR_NULL_HANDLE;
}

int QXEngine::getReputeDomain(const char* url, unsigned* value) {
  debugLog(log_, 5, "Reliability : Inside QXEngine::getReputeDomain\n");
  if (ready_) *value = rules()->senders.getReputeDomain(url);
  return ready_ ? QX_OK : QX_ERR_NULL_HANDLE;
}

// ---- Rules and versions

int QXEngine::reloadRules(const std::filesystem::path& folder) {
  const std::lock_guard lock(choosingRules_);
  return loadRules(folder);
}

// The caller holds choosingRules_.
int QXEngine::loadRules(const std::filesystem::path& folder) {
  // updateRules() calls this directly, since it holds the lock already and std::mutex can't be
  // taken twice by one thread.
  debugLog(log_, 5, "Reliability : Inside QXEngine::reloadRules rules_dir %s\n", folder.c_str());
  if (!validateConfigDir(folder)) {
    debugLog(log_, 5, "Could not reload rules, invalid config dir %s\n", folder.c_str());
    return QX_ERR_DIRECTORY;
  }
  loadCountries(folder);
  return rules_.reload(folder, ruleHistory().get());
}

int QXEngine::retrieveRules(const std::filesystem::path& folder, bool allFiles) {
  debugLog(log_, 5, "Reliability : Inside QXEngine::retrieveRules\n");
  if (validateConfigDir(folder)) return retriever_.retrieveRules(folder, allFiles);
  debugLog(log_, 8, "QXEngine::retrieveRules validate config dir returning with rc %d\n", QX_ERR_DIRECTORY);
  return QX_ERR_DIRECTORY;
}

int QXEngine::setRuleUpdateCallback(RuleRetriever::UpdateCallback function, void* userData) {
  debugLog(log_, 5, "Reliability : Inside QXEngine::setRuleUpdateCallback\n");
  retriever_.setUpdateCallback({function, userData});
  return QX_OK;
}

int QXEngine::setRetrieveRuleProgressCallback(RetrieveRuleProgressCallback function, void* userData) {
  debugLog(log_, 5, "Reliability : Inside QXEngine::setRetrieveRuleProgressCallback\n");
  ruleServer_.setProgressCallback({function, userData});
  return QX_OK;
}

int QXEngine::getVersion(char* buffer, unsigned* length) {
  return length ? copyToCaller(kEngineVersion, buffer, *length) : QX_ERR_INVALID_VALUE;
}

int QXEngine::getRuleVersion(int ruleFile, char* version) {
  debugLog(log_, 5, "Reliability : Inside QXEngine::getRuleVersion\n");
  debugLog(log_, 5, "Reliability : QXEngine::getRuleVersion Argument %d\n", ruleFile);
  if (!version) return QX_ERR_NULL_HANDLE;
  // Emptied before the range check, so a number outside 1 to kRuleFileSets leaves an empty string
  // along with the error code.
  version[0] = 0;
  if (ruleFile < 1 || ruleFile > kRuleFileSets) return QX_ERR_NULL_HANDLE;
  copyStringTruncate(version, 20, find_rule_file_set(folder(), rule_file_base(ruleFile)).version());
  return QX_OK;
}

int64_t QXEngine::getLastRuleUpdateTime() {
  debugLog(log_, 5, "Reliability : Inside QXEngine::getLastRuleUpdateTime\n");
  // Asks the files in the configuration folder, not the rules in force, so a file that was fetched
  // but not yet loaded can count already.
  return newest_rule_file_time(folder());
}

// ---- The rule server and the server of newer engines

int QXEngine::addReportSender(int action, const char* sender, const char* text, unsigned length) {
  if (!sender || !text || (action != 0 && action != 1)) return QX_ERR_NULL_HANDLE;
  QXMessage message(*this);
  // A statement of its own, because the order in which arguments are evaluated is open, and
  // getUrlFingerprint() and record() get no text themselves: they rely on the message having been
  // read here.
  const std::string fingerprint = message.getFingerprint(text, length);
  reports_.push(action, reportOf(sender, fingerprint, message.getUrlFingerprint(), message.record()));
  return QX_OK;
}

int QXEngine::reportSenders() {
  reports_.flush(0);
  reports_.flush(1);
  return QX_OK;
}

int QXEngine::setNetworkCallback(void* function, void* userData) {
  if (!function) return QX_ERR_NULL_HANDLE;
  networkCallback_.set({function, userData});
  return QX_OK;
}

int QXEngine::retrieveEngineUpdate() {
  // The qualifier is needed: the member of the same name hides the free function inside the class.
  return Quellex::retrieveEngineUpdate(ruleServer_, *settings(), productId_, site(), log_);
}

}  // namespace Quellex
