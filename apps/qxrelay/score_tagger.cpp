#include "apps/qxrelay/score_tagger.h"

#include "engine/base/checksummed_text.h"
#include "engine/base/text.h"

namespace Quellex {

namespace {

bool reaches(int32_t score, int32_t threshold) {
  return threshold >= 1 && threshold <= 100 && score >= threshold;
}

}  // namespace

std::string summaryLine(std::string_view summary) {
  std::string line = "X-Quellex-Summary: ";
  bool first = true;
  for (const std::string_view part : splitViews(summary, "\r\n")) {
    if (isBlank(part)) continue;
    if (part.starts_with("Extra-info-")) {
      line += "\r\n";
    } else if (!first) {
      line += "\r\n ";
    }
    line += part;
    first = false;
  }
  return line + "\r\n";
}

std::string integrity_tag(int32_t score, std::string_view date, std::string_view digestWord) {
  if (date.empty()) return {};
  return md5Hex(intToString(score) + std::string(date) + std::string(digestWord));
}

Marks makeMarks(const ScoreReply& verdict, const HeaderFields& header, const MarkOptions& options) {
  Marks marks{.score = verdict.score, .subjectPrefix = {}, .lines = {}};
  if (reaches(verdict.score, options.spam_flag)) marks.lines += "X-Quellex-Flag: Yes\r\n";
  if (reaches(verdict.score, options.spam_subject)) {
    marks.subjectPrefix = std::string(kSubjectPrefix) + (verdict.phish ? "phish" : "");
    const std::vector<uint64_t>& subjects = header.subjectStarts();
    if (subjects.empty() || subjects.front() > header.marksPlace().position())
      marks.lines += "Subject: " + std::string(kSubjectPrefix) + "\r\n";
  }
  marks.lines += "X-Quellex-Score: " + intToString(verdict.score) + "\r\n";
  marks.lines += "X-Quellex-IP: " + options.clientAddress + "\r\n";
  const std::string digest = integrity_tag(verdict.score, header.date(), options.digestWord);
  if (!digest.empty()) marks.lines += "X-Quellex-1: " + digest + "\r\n";
  if (options.add_scoring_summary) marks.lines += summaryLine(verdict.summary);
  return marks;
}

}  // namespace Quellex
