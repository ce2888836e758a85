/*
 * Turns what the record says about its reading and its character sets into reasons of the hearing,
 * with points where they count against the message.
 */
#include "engine/message/content_checks.h"

#include "engine/options/settings.h"

namespace Quellex {

void checkScan(Hearing& hearing) {
  constexpr int32_t kPoints = 40;
  if (hearing.record.scan == MessageRecord::Scan::brokeOff) {
    hearing.add("scan", {}, kPoints, "built so that it can't be read to its end");
  } else if (hearing.record.scan == MessageRecord::Scan::failed) {
    // With 0 points the failure is named among the reasons but doesn't move the score.
    hearing.add("scan", {}, 0, "left out: the mail reader failed");
  }
}

void checkCharsets(Hearing& hearing) {
  const auto& blocked = hearing.settings.analysis.blockedCharsets;
  for (const auto& charset : hearing.record.charsets) {
    if (const auto found = blocked.find(charset); found != blocked.end()) {
      hearing.add("charset", charset, found->second, "blocked character set");
    }
  }
}

}  // namespace Quellex
