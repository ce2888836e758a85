#pragma once

#include <compare>
#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/sender/spf/spf_result.h"

namespace Quellex {

struct SpfQuestion {
  enum Type : int { a = 1, cname = 5, ptr = 12, mx = 15, txt = 16 };

  Type type;
  std::string name;  // in lower case, without a dot at its end

  auto operator<=>(const SpfQuestion&) const = default;
};

// Whether a client may send for a domain. It knows no network: it tells what it has to know, and is run
// again when it was told.
//
//   while (!(result = check.spf_check_domain()))
//     for (const SpfQuestion& question : check.takeQuestions()) check.answer(question, ...);
//
// Each run wants all names that the records known so far can lead to. Whatever the records hold, there are at
// most 100 questions and a bounded amount of work; beyond that the result is permerror.
class QXSpfCheck {
 public:
  // A sender without "@" is a domain's postmaster, an empty one that of `helo`. The limit is for the
  // number of records that are evaluated.
  QXSpfCheck(uint32_t client, std::string_view helo, std::string_view sender, int32_t evaluationLimit);

  const std::string& domain() const { return senderDomain_; }

  // The result of a record for the sender's domain; without one, of the record that it publishes.
  // Nothing while answers are missing.
  std::optional<SpfResult> spf_check_domain(std::optional<std::string_view> record = {});
  // The same for the published record; when that doesn't pass the client, for each of the others, such as
  // kBestGuess. The machine itself always passes.
  std::optional<SpfResult> spf_check(const std::vector<std::string>& otherRecords = {});
  static constexpr std::string_view kBestGuess = "v=spf1 a/24 mx/24 ptr";

  // Each question comes once.
  std::vector<SpfQuestion> takeQuestions() { return std::move(wanted_); }
  // Addresses, names or texts, one for each record. Null when no answer came.
  void answer(const SpfQuestion& question, const std::vector<std::string>* records);

  // The term of the first record that gave the last result; empty when none did.
  const std::string& term() const { return term_; }
  // The last "exp=" on the way to it, with its macros filled in. No question is asked for its sake.
  const std::string& explanation() const { return explanation_; }
  // The last result and what led to it, in a sentence.
  std::string message(SpfResult result) const;
  // A result in the words of a header field.
  std::string receivedSpf(SpfResult result) const;

 private:
  struct Answer {
    enum { missing, silent, given } state = missing;
    std::vector<std::string> records;
    std::vector<uint32_t> addresses;
  };
  enum class Match { no, yes, unanswered };
  class Run;

  // As far as it is known without asking.
  std::optional<std::string> macroValue(const std::string& domain, char letter) const;

  const uint32_t client_;
  const std::string helo_;
  const int32_t evaluationLimit_;
  const int64_t started_;
  std::string localPart_;
  std::string senderDomain_;

  std::map<SpfQuestion, Answer> answers_;
  std::vector<SpfQuestion> wanted_;
  size_t work_ = 0;  // of all runs
  std::string term_;
  std::string explanation_;
  bool looped_ = false;  // the last run met a ring of records, or too many
};

// Whether the text begins with the word "v=spf1".
bool spf_is_v1_record(std::string_view text);

// Labels of 1 to 63 characters with dots between them, 253 characters at most.
bool isDnsName(std::string_view name);

}  // namespace Quellex
