/*
 * Evaluates SPF records for a client's address without doing any DNS itself. Each Run walks the
 * records from the start with the answers given so far; names without an answer go to the wanted
 * questions, and the result is withheld until a walk meets none of them. The caller alternates
 * between takeQuestions(), answer() and another check. Answers and spent work stay in QXSpfCheck,
 * so all runs share one budget, while the term, the explanation and the loop mark are those of the
 * last run.
 */
#include "engine/sender/spf/spf_check.h"

#include <algorithm>
#include <ctime>

#include "engine/base/address_text.h"
#include "engine/base/text.h"
#include "engine/sender/spf/spf_macros.h"
#include "engine/sender/spf/spf_terms.h"

namespace Quellex {
namespace {

constexpr std::string_view kVersion = "v=spf1";
constexpr size_t kMostQuestions = 100;
constexpr size_t kLongestLocalPart = 256;
// Work is counted in bytes looked at, and a little more for each step. Large honest records need a hundredth.
constexpr size_t kMostWork = 4'000'000;
// spend() adds this to whatever its caller counts, so steps without any bytes use up the budget
// too: at most 125'000 calls fit into kMostWork.
constexpr size_t kStep = 32;

// By result.
constexpr std::string_view spfResultTable[] = {
    "pass (%{r}: domain of %{s} designates %{i} as permitted sender) receiver=%{r}; client_ip=%{i}; "
    "envelope-from=%{s};",
    "none (%{r}: domain of %{s} does not designate permitted sender hosts)",
    "softfail (%{r}: domain of transitioning %{s} does not designate %{i} as permitted sender) "
    "receiver=%{r}; client_ip=%{i}; envelope-from=%{s};",
    "fail (%{r}: domain of %{s} does not designate %{i} as permitted sender) receiver=%{r}; "
    "client_ip=%{i}; envelope-from=%{s};",
    "permerror (%{r}: error in processing during lookup of %{o}: DNS timeout)",
    "neutral (%{r}: domain of %{s} is neutral about designating %{i} as permitted sender)",
    "neutral (%{r}: domain of %{s} is neutral about designating %{i} as permitted sender)",
    "unknown (%{r}: domain of %{s} encountered an error while parsing (check SPF record %{o} for errors))",
    "temperror (%{r}: error in processing during lookup of %{o}: DNS timeout)",
};

std::string nameOf(SpfResult result) {
  // The value of the result is the index, so the rows of the table must keep the order of
  // SpfResult.
  const std::string_view text = spfResultTable[static_cast<size_t>(result)];
  return std::string(text.substr(0, text.find(' ')));
}

// Gives names one spelling, "A.Example." becoming "a.example", because they are compared as text
// and serve as keys of answers_.
std::string plainName(std::string_view name) {
  if (name.ends_with('.')) name.remove_suffix(1);
  return lowered(name);
}

bool isWithin(std::string_view name, const std::string& domain) {
  // The added dot makes sure that whole labels match: "x.b.example" is within "b.example",
  // "notb.example" isn't.
  return name == domain || name.ends_with('.' + domain);
}

// These results end a record even before its version was seen, and pass through an include
// unchanged.
bool isError(SpfResult result) {
  return result == SpfResult::permerror || result == SpfResult::unknownTerm || result == SpfResult::temperror;
}

}  // namespace

// One walk through the records. A name whose answer is missing is noted and taken for one that matches
// nothing, so the walk goes on and finds the other names. Its result then doesn't count.
class QXSpfCheck::Run {
 public:
  explicit Run(QXSpfCheck& check) : check_(check) {
    check.term_.clear();
    check.explanation_.clear();
    check.looped_ = false;
  }

  SpfResult start(std::optional<std::string_view> record) {
    const std::string& domain = check_.senderDomain_;
    if (record) return evaluateFirst(*record);
    const Answer& texts = lookUp(SpfQuestion::txt, domain);
    // A missing answer holds no records and comes out as none below, which finish() then
    // withholds.
    if (texts.state == Answer::silent) return SpfResult::temperror;
    const auto records = versionOneRecords(texts);
    if (records.size() == 1) return evaluateFirst(records.front());
    return records.empty() ? SpfResult::none : SpfResult::permerror;
  }

  std::optional<SpfResult> finish(SpfResult result) const {
    // Goes before the limits, yet the caller's loop still ends: spent work is kept, so once it is
    // used up the next run gets kNone from each lookUp(), misses nothing and returns permerror.
    if (missing_ > 0) return {};
    return exhausted_ ? SpfResult::permerror : result;
  }

 private:
  SpfResult evaluateFirst(std::string_view record) {
    // The second search begins behind the first find, so "v=spf1 a v=spf1 mx" is a permerror.
    const size_t behindVersion = findNoCase(record, kVersion);
    if (behindVersion != record.npos && findNoCase(record.substr(behindVersion), kVersion) != record.npos)
      return SpfResult::permerror;
    return spf_eval_record(check_.senderDomain_, record);
  }

  // Judges by the record of a domain to which another record leads.
  SpfResult evaluateDomain(const std::string& domain) {
    // path_ holds only the domains still being evaluated, so two includes of one domain in a row
    // are fine, but a record that leads back to itself ends here.
    if (std::ranges::find(path_, domain) != path_.end()) return endLoop();
    const Answer& texts = lookUp(SpfQuestion::txt, domain);
    if (texts.state == Answer::missing) return SpfResult::neutral;
    if (texts.state == Answer::silent) return SpfResult::temperror;
    const auto records = versionOneRecords(texts);
    if (records.size() == 1) return spf_eval_record(domain, records.front());
    const auto isMeantAsOne = [](const std::string& text) { return startsWithNoCase(text, kVersion); };
    // Reached with no valid record or with several. A text such as "v=spf10 a" also counts as a
    // failed attempt at a record; the alias is tried only when no text begins like one.
    if (std::ranges::any_of(texts.records, isMeantAsOne)) return SpfResult::permerror;
    return evaluateAlias(domain);
  }

  SpfResult evaluateAlias(const std::string& domain) {
    const Answer& alias = lookUp(SpfQuestion::cname, domain);
    if (alias.state == Answer::missing) return SpfResult::neutral;
    if (alias.records.empty()) return SpfResult::temperror;
    // Following an alias counts as an evaluation and puts the domain on path_, so that long chains
    // and rings of aliases end as well.
    if (++evaluations_ >= check_.evaluationLimit_) return endLoop();
    path_.push_back(domain);
    const SpfResult result = evaluateDomain(alias.records.front());
    path_.pop_back();
    return result;
  }

  SpfResult spf_eval_record(const std::string& domain, std::string_view record) {
    // The evaluation that reaches the limit isn't carried out: with a limit of 10, nine go
    // through.
    if (++evaluations_ >= check_.evaluationLimit_) return endLoop();
    path_.push_back(domain);
    const SpfResult result = evaluateTerms(domain, record);
    path_.pop_back();
    return result;
  }

  SpfResult evaluateTerms(const std::string& domain, std::string_view record) {
    bool hasVersion = false;
    std::string_view redirect;
    while (!record.empty()) {
      const std::string_view word = record.substr(0, record.find(' '));
      // No blank follows the last word, and remove_prefix() must not take more than there is.
      record.remove_prefix(std::min(word.size() + 1, record.size()));
      if (!spend(word.size())) return SpfResult::permerror;
      const SpfTerm term = parseSpfTerm(word);
      hasVersion |= term.type == SpfTerm::version;
      // The first redirect is only remembered here. It is followed after the loop, when no term
      // has decided, wherever it stood in the record.
      if (term.type == SpfTerm::redirect && redirect.empty()) redirect = word;
      const auto result = evaluateTerm(domain, term);
      // A match in front of the version is passed over: in "a v=spf1 -all" the "a" can't decide.
      if (result && (hasVersion || isError(*result))) return decidedBy(word, *result);
    }
    const auto target = redirect.empty() ? std::nullopt : targetOf(domain, parseSpfTerm(redirect));
    return target ? decidedBy(redirect, evaluateDomain(*target)) : SpfResult::neutral;
  }

  SpfResult endLoop() {
    check_.looped_ = true;
    return SpfResult::permerror;
  }

  SpfResult decidedBy(std::string_view word, SpfResult result) {
    // With one domain on the path this is the first record, so term_ names its include or redirect
    // and not the term inside that decided.
    if (path_.size() == 1) check_.term_ = word;
    return result;
  }

  // Nothing when the next term is to be tried.
  std::optional<SpfResult> evaluateTerm(const std::string& domain, const SpfTerm& term) {
    switch (term.type) {
      case SpfTerm::ignored:
      case SpfTerm::version:
      case SpfTerm::redirect:
        return {};
      case SpfTerm::exp:
        // Without leave to ask, %{p} becomes "unknown" instead of causing a lookup. A text that
        // can't be expanded leaves the earlier explanation in place.
        if (auto text = expand(domain, *term.target, false)) check_.explanation_ = std::move(*text);
        return {};
      case SpfTerm::malformed:
        return SpfResult::permerror;
      case SpfTerm::unknown:
        return SpfResult::unknownTerm;
      case SpfTerm::include:
        return evaluateInclude(domain, term);
      default:
        break;
    }
    const Match match = matches(domain, term);
    if (match == Match::no) return {};
    return match == Match::yes ? term.result : SpfResult::temperror;
  }

  std::optional<SpfResult> evaluateInclude(const std::string& domain, const SpfTerm& term) {
    const size_t missingBefore = missing_;
    const auto target = targetOf(domain, term);
    // The name depends on an answer still to come, so the term is skipped in this run.
    if (missing_ > missingBefore) return {};
    // If the macros can't be expanded, the unexpanded text itself is taken as the name.
    const SpfResult result = evaluateDomain(target.value_or(plainName(*term.target)));
    if (isError(result)) return result;
    // Only a pass inside counts as a match. A fail, softfail or neutral there sends the outer
    // record on to its next term.
    if (result == SpfResult::pass) return term.result;
    return {};
  }

  // ---- Mechanisms

  Match matches(const std::string& domain, const SpfTerm& term) {
    if (term.type == SpfTerm::all) return Match::yes;
    if (term.type == SpfTerm::ip4) {
      const auto network = ipv4Number(*term.target);
      return network && spf_ip4_in_range(*network, term.prefixLength, check_.client_) ? Match::yes
                                                                                      : Match::no;
    }
    const auto target = targetOf(domain, term);
    if (!target) return Match::no;
    if (term.type == SpfTerm::a) return spf_ip_matches_host(*target, term.prefixLength);
    if (term.type == SpfTerm::mx) return spf_match_mx(*target, term.prefixLength);
    if (term.type == SpfTerm::ptr) return spf_match_ptr(*target);
    // For what is left it is enough that the name has an address; the client's isn't compared.
    const Answer& addresses = lookUp(SpfQuestion::a, *target);
    return addresses.addresses.empty() ? withoutMatch(addresses) : Match::yes;
  }

  static Match withoutMatch(const Answer& answer) {
    // Silence becomes a temperror in evaluateTerm(). A missing answer counts as no match, so that
    // the walk goes on and collects more questions.
    return answer.state == Answer::silent ? Match::unanswered : Match::no;
  }

  Match spf_ip_matches_host(const std::string& host, uint32_t prefixLength) {
    const Answer& answer = lookUp(SpfQuestion::a, host);
    const auto holdsClient = [&](uint32_t address) {
      return spf_ip4_in_range(address, prefixLength, check_.client_);
    };
    return spend(answer.addresses.size()) && std::ranges::any_of(answer.addresses, holdsClient)
               ? Match::yes
               : withoutMatch(answer);
  }

  // Whether one of the names in an answer, within a domain unless that is null, has the client's address.
  Match matchesOneOf(const Answer& hosts, uint32_t prefixLength, const std::string* domain,
                     std::string* found = nullptr) {
    Match result = withoutMatch(hosts);
    for (const std::string& host : hosts.records) {
      if (!spend(host.size())) break;
      const Match match =
          !domain || isWithin(host, *domain) ? spf_ip_matches_host(host, prefixLength) : Match::no;
      // A plain no doesn't wipe out an earlier silence, but a yes does: silent then no gives
      // unanswered, silent then yes gives yes.
      if (match != Match::no) result = match;
      if (match != Match::yes) continue;
      if (found) *found = host;
      break;
    }
    return result;
  }

  Match spf_match_mx(const std::string& domain, uint32_t prefixLength) {
    return matchesOneOf(lookUp(SpfQuestion::mx, domain), prefixLength, nullptr);
  }

  Match spf_match_ptr(const std::string& domain) { return matchesOneOf(clientNames(), 32, &domain); }

  std::string spf_validate_ptr() {
    std::string name = "unknown";
    matchesOneOf(clientNames(), 32, nullptr, &name);
    return name;
  }

  const Answer& clientNames() {
    std::string name;
    reverseLabels(name, ipToString(check_.client_));
    return lookUp(SpfQuestion::ptr, name + ".in-addr.arpa");
  }

  // ---- Names

  // Nothing when it can't be expanded, or not yet.
  std::optional<std::string> targetOf(const std::string& domain, const SpfTerm& term) {
    if (!term.target) return domain;
    const size_t missingBefore = missing_;
    const auto target = expand(domain, *term.target, true);
    // While the answers behind %{p} are missing, the text was expanded with "unknown". Using it
    // would ask for a name that no record means.
    if (!target || missing_ > missingBefore) return {};
    return plainName(*target);
  }

  std::optional<std::string> expand(const std::string& domain, std::string_view text, bool mayAsk) {
    return spf_expand_macros(text, [&](char letter) {
      auto value = letter == 'p' && mayAsk ? spf_validate_ptr() : check_.macroValue(domain, letter);
      // Values are charged eightfold. Once the budget is gone they become empty, which does no
      // harm to the result, as finish() then no longer uses it.
      return spend(value ? 8 * value->size() : 0) ? value : std::string();
    });
  }

  const Answer& lookUp(SpfQuestion::Type type, const std::string& name) {
    static const Answer kNone{Answer::given, {}, {}};
    // A name that DNS can't carry is never asked for and counts as answered with no records, so it
    // leads to no match and not to a temperror.
    if (!spend(kStep + name.size()) || !isDnsName(name)) return kNone;
    SpfQuestion question{type, name};
    auto found = check_.answers_.find(question);
    if (found == check_.answers_.end()) {
      if (check_.answers_.size() == kMostQuestions) {
        exhausted_ = true;
        return kNone;
      }
      // References to other answers, and the views into their texts, survive this insertion
      // because std::map doesn't move its elements. The callers hold on to them while they look up
      // further names.
      found = check_.answers_.emplace(question, Answer()).first;
      // The entry made above stays in answers_, so later runs find it and don't ask again.
      check_.wanted_.push_back(std::move(question));
    }
    if (found->second.state == Answer::missing) ++missing_;
    return found->second;
  }

  std::vector<std::string_view> versionOneRecords(const Answer& texts) {
    spend(kStep * texts.records.size());
    std::vector<std::string_view> records;
    std::ranges::copy_if(texts.records, std::back_inserter(records), spf_is_v1_record);
    return records;
  }

  bool spend(size_t work) {
    // The total lives in the check and not in the run, so starting over doesn't renew the budget.
    check_.work_ += kStep + work;
    exhausted_ |= check_.work_ > kMostWork;
    return !exhausted_;
  }

  QXSpfCheck& check_;
  std::vector<std::string> path_;  // the domains whose records are being evaluated
  int32_t evaluations_ = 0;
  size_t missing_ = 0;
  bool exhausted_ = false;  // of questions or work
};

QXSpfCheck::QXSpfCheck(uint32_t client, std::string_view helo, std::string_view sender,
                       int32_t evaluationLimit)
    : client_(client), helo_(helo), evaluationLimit_(evaluationLimit), started_(std::time(nullptr)) {
  if (sender.starts_with('<') && sender.ends_with('>')) sender = sender.substr(1, sender.size() - 2);
  // The empty sender "<>" is thus judged by the client's greeting, as postmaster of that name.
  if (sender.empty()) sender = helo.empty() ? "unknown" : helo;
  const size_t at = sender.rfind('@');  // a quoted local part may hold another
  localPart_ =
      at == sender.npos || at == 0 ? "postmaster" : sender.substr(0, std::min(at, kLongestLocalPart));
  senderDomain_ = plainName(sender.substr(at + 1));
}

std::optional<SpfResult> QXSpfCheck::spf_check_domain(std::optional<std::string_view> record) {
  Run run(*this);
  return run.finish(run.start(record));
}

std::optional<SpfResult> QXSpfCheck::spf_check(const std::vector<std::string>& otherRecords) {
  constexpr uint32_t kThisMachine = 0x7f000001;
  if (client_ == kThisMachine) return SpfResult::pass;
  auto result = spf_check_domain();
  for (const std::string& record : otherRecords) {
    // While a result is missing the others wait, as they are needed only if it isn't a pass. When
    // none passes, the result of the last one replaces that of the published record.
    if (result && result != SpfResult::pass) result = spf_check_domain(record);
  }
  return result;
}

void QXSpfCheck::answer(const SpfQuestion& question, const std::vector<std::string>* records) {
  Answer& answer = answers_[question] = {records ? Answer::given : Answer::silent, {}, {}};
  if (!records) return;
  for (const std::string& record : *records) {
    if (question.type != SpfQuestion::a) {
      // Names are brought into the form that path_ and isWithin() compare; texts keep their case.
      answer.records.push_back(question.type == SpfQuestion::txt ? record : plainName(record));
    } else if (const auto address = ipv4Number(record)) {
      // What isn't an IPv4 address is dropped. If nothing remains, the question still counts as
      // answered.
      answer.addresses.push_back(*address);
    }
  }
}

std::string QXSpfCheck::message(SpfResult result) const {
  if (looped_) return "Recursion loop, terminated.";
  return "policy result: (" + nameOf(result) + ") from rule (" + term_ + ')';
}

std::string QXSpfCheck::receivedSpf(SpfResult result) const {
  // The table writes the receiver as %{r}, a letter that macroValue() doesn't know, so it is
  // mapped to 'x' here.
  const auto values = [this](char letter) { return macroValue(senderDomain_, letter == 'r' ? 'x' : letter); };
  const std::string_view text = spfResultTable[static_cast<size_t>(result)];
  // When the sender's names are too long for the text, only the result is told.
  return "Received-SPF: " + spf_expand_macros(text, values).value_or(nameOf(result));
}

std::optional<std::string> QXSpfCheck::macroValue(const std::string& domain, char letter) const {
  switch (letter) {
    // clang-format off
    case 'd': return domain;
    case 'h': return helo_;
    case 'i': return ipToString(client_);
    case 'l': return localPart_;
    case 'o': return senderDomain_;
    case 'p': return "unknown";  // the client's name
    case 's': return localPart_ + '@' + senderDomain_;
    case 't': return std::to_string(started_);
    case 'v': return "in-addr";
    case 'x': return helo_.empty() ? "unknown" : helo_;  // the receiver; its own name is nobody's business
    default: return {};
      // clang-format on
  }
}

bool spf_is_v1_record(std::string_view text) {
  // The size is tested first, so the index is valid. "v=spf1" and "v=spf1 -all" qualify, "v=spf10"
  // doesn't.
  return startsWithNoCase(text, kVersion) && (text.size() == kVersion.size() || text[kVersion.size()] == ' ');
}

bool isDnsName(std::string_view name) {
  constexpr size_t kLongestName = 253;
  constexpr size_t kLongestLabel = 63;
  // Counts the characters since the last dot; a dot at 0 means an empty label, as in ".a" or
  // "a..b".
  size_t label = 0;
  for (const char c : name) {
    if (c == '.' && label == 0) return false;
    label = c == '.' ? 0 : label + 1;
    if (label > kLongestLabel || c < ' ' || c > '~' || c == '\\') return false;
  }
  // A label of 0 here means an empty name or a dot at the end, which plainName() takes off
  // beforehand.
  return label > 0 && name.size() <= kLongestName;
}

}  // namespace Quellex
