/*
 * Adds evidence from what the reader found in the message itself: a scan that broke off, character
 * sets the user blocks, and phrases with points. Each check reads the record and adds to the
 * hearing, independent of the others.
 */
#include "engine/message/checks/content_checks.h"

#include <algorithm>
#include <optional>
#include <set>

#include "engine/base/charset_names.h"
#include "engine/options/settings.h"

namespace Quellex {
namespace {

// The weight of its own name wins over those of its other names.
std::optional<int32_t> blockedPoints(const auto& analysis, const std::string& charset, int page) {
  constexpr int32_t kPoints = 100;
  // Page 0 stands for a name without a known code page. It matches nothing, or all unknown names
  // would pass for the same set.
  const auto isSame = [page](const std::string& name) { return page != 0 && codePageOf(name) == page; };
  // Approval comes first and overrides both kinds of blocking.
  if (std::ranges::any_of(analysis.approved_code_pages.items, isSame)) return {};
  const auto& blocked = analysis.blockedCharsets;
  auto found = blocked.find(charset);
  if (found == blocked.end())
    found = std::ranges::find_if(blocked, [&](const auto& item) { return isSame(item.first); });
  if (found != blocked.end()) return found->second;
  if (std::ranges::any_of(analysis.blocked_code_pages.items, isSame)) return kPoints;
  return {};
}

}  // namespace

void checkScan(Hearing& hearing) {
  constexpr int32_t kPoints = 40;
  // Only a message that breaks the scan gets points; a reader that failed is merely noted.
  if (hearing.record.scan == MessageRecord::Scan::brokeOff) {
    hearing.add("scan", {}, kPoints, "built so that it can't be read to its end");
  } else if (hearing.record.scan == MessageRecord::Scan::failed) {
    hearing.add("scan", {}, 0, "left out: the mail reader failed");
  }
}

void checkCharsets(Hearing& hearing) {
  const auto& analysis = hearing.settings.analysis;
  if (analysis.blockedCharsets.empty() && analysis.blocked_code_pages.items.empty()) return;
  std::set<int> seen;
  for (const auto& charset : hearing.record.charsets) {
    const int page = codePageOf(charset);
    // Two names of one code page count once, under the first. Names without a page are each
    // judged.
    if (page != 0 && !seen.insert(page).second) continue;  // under another name
    // Tests for presence, so a weight of 0 still leaves evidence.
    if (const auto points = blockedPoints(analysis, charset, page))
      hearing.add("charset", charset, *points, "blocked character set");
  }
}

void checkPhrases(Hearing& hearing) {
  for (const Findings::Phrase& phrase : hearing.record.findings.phrases) {
    if (phrase.points != 0) hearing.add("phrase", phrase.text, phrase.points);
  }
}

}  // namespace Quellex
