// What the rule server is asked, and what becomes of its answers.
#include <algorithm>
#include <ctime>

#include "engine/base/checksummed_text.h"
#include "engine/base/files.h"
#include "engine/base/result.h"
#include "engine/base/text.h"
#include "engine/update/http_transport.h"
#include "engine/update/rule_files.h"
#include "engine/update/xml_rpc.h"

namespace Quellex {
namespace {

constexpr int kTries = 3;
constexpr size_t kMostServers = 10;

// The files of which the server is told. Those from days ahead are left out: the server has none that is
// newer, and would send no more.
RuleFileSet filesFor(const RuleFileWish& wish) {
  std::vector<std::string> names = list_rule_files(wish.folder, rule_file_base(wish.number));
  std::erase_if(names, is_rule_file_ahead);
  return select_rule_file_set(std::move(names));
}

// Incremental files count only with a full file to change. 0 without a version.
uint32_t localVersion(const RuleFileSet& set) { return rule_version_to_time(set.version()); }

QXRpcValue indexData(const RuleFileWish& wish, const RuleFileSet& set) {
  QXRpcValue data;
  data.member("index") = wish.number - 1;
  data.member("full") = set.full;
  data.member("incr") = set.incremental;
  data.member("onlyincr") = int32_t{wish.onlyIncremental};
  data.member("useurls") = int32_t{wish.useUrls};
  if (!wish.size.empty()) data.member("size") = wish.size;
  if (!wish.onlyIncremental) data.member("optimalsize") = 1;
  return data;
}

QXRpcValue domainTexts(const DomainCounts& domains) {
  QXRpcValue texts;
  auto& elements = texts.asArray();
  for (const auto& [domain, count] : domains) elements.emplace_back(domain + ':' + intToString(count));
  return texts;
}

QXRpcValue ipTexts(const std::vector<std::string>& ips) {
  QXRpcValue texts;
  auto& elements = texts.asArray();
  std::ranges::copy_if(ips, std::back_inserter(elements), [](const auto& ip) { return !ip.empty(); });
  return texts;
}

}  // namespace

// ---- Rule files

bool RuleFileWish::isMet() const {
  const uint32_t local = localVersion(filesFor(*this));
  return local != 0 && publishedVersion != kUnpublished && uint64_t{local} + 1 >= publishedVersion;
}

int QXXmlRpc::getCacheFile(const RuleFileWish& wish) const {
  if (wish.isMet()) return QX_UP_TO_DATE;
  const RuleFileSet set = filesFor(wish);
  Call call{.method = "quellex.getCacheFile", .load = Load::file, .ruleFile = wish.number};
  call.parameter.member("indexdata") = indexData(wish, set);

  Reply reply;
  for (int i = 0; i < kTries; ++i) {
    reply = execute(call);
    if (reply.errorCode == kTransferStopped) return kRetrievalStopped;
    if (reply.result == QX_OK) break;
  }
  if (reply.result != QX_OK) {
    const bool recent = static_cast<uint32_t>(std::time(nullptr)) - localVersion(set) < kRecentRuleSeconds;
    if (recent && settings_.get()->server.proxy_host.empty()) return QX_UP_TO_DATE;
    return reply.errorCode != 0 ? reply.errorCode : reply.result;
  }

  if (reply.value.asArray().empty()) {
    debugLog(log_, 6, "Rule file qx%d.bin is already up to date\r\n", wish.number);
    return QX_UP_TO_DATE;
  }
  for (QXRpcValue& entry : reply.value.asArray()) {
    const int stored = storeEntry(wish, entry);
    if (stored == kRetrievalStopped) return stored;
    if (stored != QX_OK) break;
  }
  return QX_OK;
}

int QXXmlRpc::storeEntry(const RuleFileWish& wish, QXRpcValue& entry) const {
  if (stop_.stop_requested()) return kRetrievalStopped;
  if (!entry.hasMember("urls") && !entry.hasMember("data")) return QX_OK;
  const std::string& name = entry.member("fname").asString();
  if (!is_rule_file_name(name, rule_file_base(wish.number))) {
    debugLog(log_, 5, "The rule server offers a file that is none of qx%d.bin\n", wish.number);
    return QX_ERR_NETWORK;
  }
  if (is_rule_file_ahead(name)) {
    debugLog(log_, 1, "The rule server offers %s, from days ahead: is this computer's clock right?\n",
             name.c_str());
    return QX_ERR_NETWORK;
  }
  const std::filesystem::path target = wish.folder / name;
  if (entry.hasMember("urls")) return fetchCacheFileFromUrls(wish.number, target, entry.member("urls"));
  const QXRpcValue::Bytes& data = entry.member("data").asBytes();
  const std::string_view bytes(reinterpret_cast<const char*>(data.data()), data.size());
  return storeCacheFileData(target, entry.member("checksum").asString(), bytes) ? QX_OK : QX_ERR_NETWORK;
}

int QXXmlRpc::fetchCacheFileFromUrls(int ruleFile, const std::filesystem::path& target,
                                     QXRpcValue& urls) const {
  for (QXRpcValue& url : urls.asArray()) {
    std::string content;
    const int result = fetch(content, url.asString(), Load::file, ruleFile);
    if (result == kTransferStopped || stop_.stop_requested()) return kRetrievalStopped;
    if (result == QX_OK && storeChecked(target, content)) return QX_OK;
  }
  return QX_ERR_NETWORK;
}

bool QXXmlRpc::storeCacheFileData(const std::filesystem::path& target, const std::string& checksum,
                                  std::string_view bytes) const {
  const std::string computed = md5Hex(bytes);
  debugLog(log_, 6, "Cachefile fname is :%s: TX checksum :%s:, TX newsum is %s\r\n", target.c_str(),
           checksum.c_str(), computed.c_str());
  if (checksum == computed) return storeChecked(target, bytes);
  debugLog(log_, 6, "Cachefile TX Checksums do not match expected checksum :%s:  :%s:\r\n", checksum.c_str(),
           computed.c_str());
  return false;
}

bool QXXmlRpc::storeChecked(const std::filesystem::path& target, std::string_view bytes) const {
  if (!verify_rule_content(target.filename().native(), bytes, site_, log_)) {
    debugLog(log_, 6, "Cachefile Internal checksum for file %s did not validate\r\n", target.c_str());
    return false;
  }
  if (writeStringToFile(bytes, target)) return true;
  debugLog(log_, 1, "The rule file %s could not be written\n", target.c_str());
  return false;
}

// ---- Messages

bool QXXmlRpc::reportBlockAllowSender(int action, const std::vector<SenderReport>& reports) const {
  Call call{.method = "quellex.reportBlockAllowSender"};
  QXRpcValue& data = call.parameter.member("senderdata");
  for (size_t i = 0; i < reports.size(); ++i) {
    const SenderReport& report = reports[i];
    data.member("senders").element(i) = report.sender;
    data.member("qxfprints").element(i) = report.fingerprint;
    data.member("qxfprints2").element(i) = report.urlFingerprint;
    data.member("domains").element(i) = domainTexts(report.domains);
    data.member("ips").element(i) = ipTexts(report.ips);
  }
  data.member("action") = action;
  return execute(std::move(call)).result == QX_OK;
}

std::optional<BulkAnswer> QXXmlRpc::checkBulk(const BulkQuestion& question, platform::Timeout limit) const {
  const SenderReport& message = question.message;
  Call call{.method = "quellex.checkBulk", .limit = limit};
  QXRpcValue& data = call.parameter.member("messagedata").element(0);
  if (!message.ips.empty()) data.member("ipaddr") = ipTexts(message.ips);
  if (!message.domains.empty()) data.member("domain") = domainTexts(message.domains);
  data.member("qxfprint") = message.fingerprint;
  data.member("qxfprint2") = message.urlFingerprint;
  data.member("fshprint") = question.fuzzyFingerprint;
  data.member("msf") = question.features;
  data.member("regex") = question.rulePoints;
  data.member("currscore") = question.score;
  data.member("bayesprob") = question.learntProbability;
  data.member("usebayes") = int32_t{question.usesLearning};
  data.member("sender") = message.sender;
  data.member("seq") = question.sequence;

  Reply reply = execute(std::move(call));
  if (reply.result != QX_OK) return {};
  QXRpcValue& first = reply.value.element(0);
  const BulkAnswer answer{first.member("bulk").asInt(), first.member("qxscore").asInt(),
                          first.member("reputation").asInt()};
  return answer.score == QXRpcValue::mistypedInt ? std::nullopt : std::optional(answer);
}

bool QXXmlRpc::bounceMessage(const std::string& bounceAddress, const std::string& headers) const {
  Call call{.method = "quellex.bounceMessage"};
  QXRpcValue& data = call.parameter.member("senderdata");
  data.member("bounceAddress") = bounceAddress;
  data.member("headers") = headers;
  return execute(std::move(call)).result == QX_OK;
}

// ---- Servers

std::optional<uint32_t> QXXmlRpc::ping(const std::string& server) const {
  const Reply reply = execute({.method = "quellex.ping", .plainServer = server});
  return reply.result == QX_OK ? std::optional(reply.elapsed) : std::nullopt;
}

std::vector<std::string> QXXmlRpc::getserverlist() const {
  Reply reply =
      execute({.method = "quellex.getserverlist", .plainServer = settings_.get()->server.hostInUse});
  std::vector<std::string> servers;
  for (QXRpcValue& server : reply.value.member("servers").asArray()) {
    if (server.asString().empty()) continue;
    debugLog(log_, 7, "pushing back server :%s:\n", server.asString().c_str());
    servers.push_back(server.asString());
    if (servers.size() == kMostServers) break;
  }
  return servers;
}

std::string QXXmlRpc::findFastestServer() const {
  std::string fastest;
  uint32_t least = UINT32_MAX;
  for (const std::string& server : getserverlist()) {
    const auto elapsed = ping(server);
    if (!elapsed || *elapsed >= least) continue;
    fastest = server;
    least = *elapsed;
  }
  return fastest;
}

}  // namespace Quellex
