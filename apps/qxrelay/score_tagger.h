#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "apps/common/engine_protocol.h"
#include "apps/qxrelay/header_fields.h"

namespace Quellex {

inline constexpr std::string_view kSubjectPrefix = "[quellex] ";

// How a message is to be marked.
struct MarkOptions {
  int32_t spam_flag = 0;  // thresholds; those outside 1 to 100 are off
  int32_t spam_subject = 0;
  bool add_scoring_summary = false;
  std::string clientAddress = {};
  std::string digestWord = {};
};

// What is written into a scored message.
struct Marks {
  int32_t score = 0;
  std::string subjectPrefix;  // goes before the text of every Subject field; may be empty
  std::string lines;          // fields with CR LF, for the header's MarksPlace
};

Marks makeMarks(const ScoreReply& verdict, const HeaderFields& header, const MarkOptions& options);

// The header line that tells why a message got its score. The summary is partly made of the mail's
// own text: lines of it are folded, so that they can neither end the header nor forge a field.
// Only the daemon's "Extra-info-" lines stay fields of their own.
std::string summaryLine(std::string_view summary);

// Proves to the engine that a score header is ours: a digest of score, date and the site's secret
// word. Empty without a date.
std::string integrity_tag(int32_t score, std::string_view date, std::string_view digestWord);

}  // namespace Quellex
