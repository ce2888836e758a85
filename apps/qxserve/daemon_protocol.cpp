/*
 * Turns the text of one request into the text of one reply. ProcessMessage joins the request with
 * its client's socket, and answer() finds the function in a table, checks the client's right to it
 * and runs the handler. The handlers call the engine and wrap what it returns in a <qx_engine>
 * element. Both scoring handlers go through countedScore, which feeds the netcheck counters in
 * values_. The object itself holds just references, so what threads share lies in the host, the
 * values and the log.
 */
#include "apps/qxserve/daemon_protocol.h"

#include <algorithm>
#include <cstring>
#include <memory>

#include "apps/common/engine_protocol.h"
#include "engine/api/qxcore.h"
#include "engine/base/text.h"
#include "platform/clock.h"
#include "platform/socket_owner.h"

namespace Quellex {
namespace {

// Compared with whole seconds, rounded down: a scoring of 4.9 seconds counts as 4 and isn't slow.
constexpr int64_t kSlowSeconds = 5;

// Lets score3 return from any point without leaking the engine's message. unique_ptr doesn't call
// it for null.
struct MessageDeleter {
  void operator()(void* message) const { QX_delMessage(message); }
};
using Message = std::unique_ptr<void, MessageDeleter>;

// Reads a result of the last scoring. `text` is reused from one item to the next.
int GetMessageInfoText(void* message, const char* item, std::string& text) {
  // The buffer is filled with zeros, so that the text ends properly even if the engine writes
  // nothing. It starts at 2,048 bytes or at what an earlier item needed: after one of 5,000 bytes,
  // the next is asked for with at least 5,000.
  text.assign(std::max<size_t>(text.capacity(), 2'048), '\0');
  auto length = static_cast<unsigned>(text.size());
  int result = QX_getMessageInfo(message, item, text.data(), &length);
  if (result == QX_ERR_BUFFER_TOO_SMALL) {
    // The engine has put the size it needs into `length`, so one more try is enough.
    text.assign(length, '\0');
    result = QX_getMessageInfo(message, item, text.data(), &length);
  }
  // A std::string has a zero behind its last character, so strlen stops there even when the text
  // fills the whole buffer.
  text.resize(std::strlen(text.c_str()));
  return result;
}

// `phish` comes from the item phishing_status, so it stays false when the level is below 1 or that
// item can't be read.
struct Summary {
  std::string text;
  bool phish = false;
};

// The summary of the last scoring and, by level, the items behind it.
Summary summaryOf(void* message, int32_t extraInfoLevel, LogFile& log) {
  Summary summary;
  std::string item;
  const int result = GetMessageInfoText(message, "scoring_summary", item);
  if (result == QX_OK) {
    summary.text = item;
  } else {
    // A missing summary doesn't end the work: the extra items are still added behind "None".
    log.write("Error getMessageInfo scoring_summary: " + intToString(result));
    summary.text = "None";
  }

  struct ExtraInfo {
    std::string_view name;
    int32_t level;
  };
  constexpr ExtraInfo kExtraInfos[] = {{"charsets", 1},           {"countries", 1},  {"phishing_status", 1},
                                       {"rbl_summary", 1},        {"spf_status", 1}, {"scoring_category", 2},
                                       {"scoring_explanation", 2}};
  for (const ExtraInfo& info : kExtraInfos) {
    // Level 0 gives the summary alone, level 1 adds the first five items and level 2 all seven.
    if (extraInfoLevel < info.level) continue;
    // data() may serve as a C string here because the names are whole literals. An item that can't
    // be read is left out without a log entry.
    if (GetMessageInfoText(message, info.name.data(), item) != QX_OK) continue;
    if (info.name == "phishing_status") summary.phish = item.starts_with('y');
    if (info.name == "scoring_explanation" && item.ends_with('\n')) item.pop_back();
    summary.text.append("\r\nExtra-info-").append(info.name).append(": ").append(item);
  }
  return summary;
}

// Shortens the summary, never the tags, to keep within kMaxEngineReply. With a score of 7 the tags
// and numbers take 39 + 47 = 86 bytes, and the summary gets the rest. What is cut is its end, so
// the extra items go first.
std::string scoreReply(unsigned score, std::string_view summary, bool phish) {
  const std::string start = formatString("<qx_engine><score>%u</score><qx_summary>", score);
  const std::string end = formatString("</qx_summary><qx_phish>%d</qx_phish></qx_engine>", phish ? 1 : 0);
  return start + std::string(summary.substr(0, kMaxEngineReply - start.size() - end.size())) + end;
}

}  // namespace

std::string DaemonProtocol::ProcessMessage(std::string_view request, const platform::Socket& client) {
  // Read once, so that a request and its reply are either both dumped or both not, even if the
  // settings change in between. A dump puts the whole request into the log, mail included.
  const bool dump = host_.config()->dbg_verbose_level >= 8;
  const auto dumpText = [&](const char* kind, std::string_view text) {
    const std::string dashes(35, '-');
    log_.write(dashes + "begin " + kind + std::string(30, '-') + "\n" + std::string(text) + "\n" + dashes +
               "end " + kind + std::string(32, '-'));
  };
  if (dump) dumpText("request", request);

  std::string reply = answer({RequestView(request), client});

  if (dump) dumpText("reply", reply);
  return reply;
}

bool DaemonProtocol::Request::isOwners() const {
  return platform::isOwnUserOrRoot(platform::peerOwner(client));
}

// There are three cases: a stranger gets both flags; an owner who asks for somebody else gets only
// QX_SCORE_HIDE_LEARNT, so the engine may still learn; any other owner gets 0. An empty kForOthers
// counts as not given.
int DaemonProtocol::Request::scoreFlags() const {
  if (!isOwners()) return QX_SCORE_NO_LESSON | QX_SCORE_HIDE_LEARNT;
  return value(kForOthers).empty() ? 0 : QX_SCORE_HIDE_LEARNT;
}

std::string DaemonProtocol::answer(const Request& request) {
  const Function* function = findFunction(request);
  if (function == nullptr) return {};
  // Checked before the handler runs, so a refused request never reaches the engine. The refusal
  // borrows an engine result code, which lets clients read it like any other failure.
  if (function->ownerOnly && !request.isOwners()) {
    return resultCode(QX_ERR_NULL_HANDLE, "Error: Only this user's own programs may teach and report: ");
  }
  return (this->*function->run)(request);
}

// Needs no client, as it doesn't check rights. An unknown function counts as quick because its
// answer is empty and takes no work.
bool DaemonProtocol::isQuick(std::string_view request) {
  const Function* function = findFunction(RequestView(request));
  return function == nullptr || function->quick;
}

const DaemonProtocol::Function* DaemonProtocol::findFunction(const RequestView& request) {
  // A flag that isn't named is false: such an entry is open to every client and isn't quick. The
  // table is static, so the pointers that findFunction returns stay valid.
  static constexpr Function kFunctions[] = {
      {.name = "qx_score2", .run = &DaemonProtocol::score2},
      {.name = "qx_addmessage2", .run = &DaemonProtocol::addMessage2, .ownerOnly = true},
      {.name = "qx_addreportsender2", .run = &DaemonProtocol::addReportSender2, .ownerOnly = true},
      {.name = "qx_reportsenders", .run = &DaemonProtocol::reportSenders, .ownerOnly = true},
      {.name = "qx_score3", .run = &DaemonProtocol::score3},
      {.name = "qx_getruleversion", .run = &DaemonProtocol::getRuleVersion, .quick = true},
      {.name = "qx_updatenetchecktotals", .run = &DaemonProtocol::updateNetcheckTotals},
      {.name = "qx_getlastruleupdatetime", .run = &DaemonProtocol::getLastRuleUpdateTime, .quick = true},
  };
  const std::string_view name = request.value("qx_function");
  for (const Function& function : kFunctions) {
    if (function.name == name) return &function;
  }
  return nullptr;
}

template <class Score>
unsigned DaemonProtocol::countedScore(const char* failure, int64_t& seconds, Score score) {
  // Requests are counted only while netcheck is on; slow scorings and network failures are counted
  // either way.
  if (host_.config()->netcheck) values_.countRequest();
  const int64_t start = platform::monotonicMicroseconds();
  // Stays 0 if the engine fails without setting it, and the caller then replies with that score.
  unsigned value = 0;
  const int result = score(&value);
  // The monotonic clock keeps a change of the system time from making a scoring look slow. The
  // division drops fractions: 5,900,000 microseconds give 5.
  seconds = (platform::monotonicMicroseconds() - start) / 1'000'000;
  if (seconds >= kSlowSeconds) values_.countSlow();
  if (result == QX_ERR_NETWORK) values_.countFailure();
  if (result != QX_OK) log_.write(failure + intToString(result));
  return value;
}

// `failure` is used only for results other than QX_OK; the number is put right behind it, so it
// should end with a colon and a space.
std::string DaemonProtocol::resultCode(int result, const char* failure) {
  if (result != QX_OK) log_.write(failure + intToString(result));
  return formatString("<qx_engine><qx_rc>%d</qx_rc></qx_engine>", result);
}

// The reply has no result code, so a failed scoring shows only in the log and the counters.
std::string DaemonProtocol::score2(const Request& request) {
  const std::string mail(request.mail());
  int64_t seconds = 0;
  const unsigned score = countedScore("Error scoring: ", seconds, [&](unsigned* value) {
    return QX_score2(host_.engine(), mail.c_str(), request.scoreFlags(), value);
  });
  log_.write("elapsed : " + std::to_string(seconds));
  log_.write("qxserve::" + std::to_string(score));
  values_.updateNetcheckTotalsNowAndThen();
  return formatString("<qx_engine><score>%u</score></qx_engine>", score);
}

// Scores through a message handle, because the summary and the extra items are read from that same
// handle afterwards. Without a handle the reply is score 1 with "None", and nothing is counted.
std::string DaemonProtocol::score3(const Request& request) {
  const Message message(QX_getMessage(host_.engine(), 0, std::string(request.mail()).c_str(), 0));
  if (message == nullptr) {
    log_.write("Error getMessage: ");
    return scoreReply(1, "None", false);
  }
  int64_t seconds = 0;
  const unsigned score = countedScore("Error score3: ", seconds, [&](unsigned* value) {
    return QX_score3(message.get(), request.scoreFlags(), value);
  });
  // Must come after the scoring, whose results it reads, and while `message` still exists.
  const Summary summary = summaryOf(message.get(), host_.config()->extrainfo_verbose_level, log_);
  values_.updateNetcheckTotalsNowAndThen();
  return scoreReply(score, summary.text, summary.phish);
}

std::string DaemonProtocol::addMessage2(const Request& request) {
  const std::string mail(request.mail());
  const int weight = leadingInt(request.value("qx_offset"));
  return resultCode(QX_addMessage2(host_.engine(), mail.c_str(), weight, 0), "Error addMessage2: ");
}

std::string DaemonProtocol::addReportSender2(const Request& request) {
  const std::string mail(request.mail());
  const std::string address(request.value("qx_address"));
  const int action = leadingInt(request.value("qx_action"));
  return resultCode(QX_addReportSender2(host_.engine(), action, address.c_str(), mail.c_str()),
                    "Error addReportSender2: ");
}

std::string DaemonProtocol::reportSenders(const Request&) {
  std::string reply = resultCode(QX_reportSenders(host_.engine()), "Error reportSenders: ");
  // Done whether or not the reporting succeeded; the reply keeps the result of the reporting.
  values_.RefreshTrainingValues(host_.engine());
  return reply;
}

std::string DaemonProtocol::getRuleVersion(const Request& request) {
  char version[128] = "";
  // Goes in as the size of the buffer, as in GetMessageInfoText, but without a second try.
  unsigned length = sizeof version;
  const int index = leadingInt(request.value("qx_rulefileindex"));
  const int result = QX_getRuleVersion(host_.engine(), index, version, &length);
  if (result != QX_OK) log_.write("Error getRuleVersion: " + intToString(result));
  // A failure isn't told to the client, who gets "1.0" instead; only the log has the result.
  return formatString("<qx_engine><qx_rulefileversion>%s</qx_rulefileversion></qx_engine>",
                      result == QX_OK ? version : "1.0");
}

// Stores the totals at once, past the limit of once a second that scoring keeps to. The answer is
// QX_OK even if storing fails, which ProductValues logs.
std::string DaemonProtocol::updateNetcheckTotals(const Request&) {
  values_.UpdateNetcheckTotals();
  return resultCode(QX_OK, "");
}

std::string DaemonProtocol::getLastRuleUpdateTime(const Request&) {
  int month = 0, day = 0, year = 0, hour = 0, minute = 0, second = 0;
  const int result = QX_getLastRuleUpdateTime(host_.engine(), &month, &day, &year, &hour, &minute, &second);
  // On failure the reply has <qx_rc> in place of the time, so clients must be ready for either
  // element.
  if (result != QX_OK) return resultCode(result, "Error getLastRuleUpdateTime: ");
  return formatString(
      "<qx_engine><qx_lastruleupdatetime><qx_month>%d</qx_month><qx_day>%d</qx_day><qx_year>%d</qx_year>"
      "<qx_hour>%d</qx_hour><qx_minutes>%d</qx_minutes><qx_seconds>%d</qx_seconds>"
      "</qx_lastruleupdatetime></qx_engine>",
      month, day, year, hour, minute, second);
}

}  // namespace Quellex
