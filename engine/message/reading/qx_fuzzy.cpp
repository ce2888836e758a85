/*
 * Collects the digests of one message in a single running calculation. The constructor starts it,
 * tokens and tags then feed it in reading order, and finish() closes it and picks the results.
 */
#include "engine/message/reading/qx_fuzzy.h"

#include <algorithm>

#include "engine/base/log.h"
#include "engine/options/settings.h"

namespace Quellex {

QXFuzzy::QXFuzzy(const EngineSettings& settings, QXLog& log) {
  std::string error;
  const bool isUsable =
      fl_calculation_init(calculation_, settings.blockLists.msgbl_digest_func, &error) == FL_OK;
  if (!isUsable) debugLog(log, 5, "msgbl_digest_func: %s", error.c_str());
  // Negative thresholds become 0 first, since the cast to unsigned would turn -1 into
  // 4,294,967,295.
  calculation_.content_quality_thresholds.fill(
      static_cast<uint32_t>(std::max(settings.kits.zendo_quality_threshold, 0)));
  fl_start_calculation(calculation_,
                       isUsable ? static_cast<uint32_t>(settings.blockLists.msgbl_digest_mask) : 0);
}

void QXFuzzy::tag(std::string_view name, bool isEnd) {
  // The name with its slash lives in a member, so the view stays valid during the call below.
  if (isEnd) name = endTag_.assign(1, '/').append(name);
  fl_process_zendo_token(calculation_, 0, name, FL_HTML_TAG);
}

std::vector<FuzzyDigest> QXFuzzy::finish() {
  fl_finish_calculation(calculation_);
  const uint32_t verified = fl_get_mask_for_verified_results(calculation_);
  std::vector<FuzzyDigest> digests;
  for (int metric = 0; const fl_metric_result& result : fl_get_multi_results(calculation_)) {
    // Bit n of the mask belongs to result n, so the count also goes on past results left out.
    if (verified >> metric & 1 && !result.digest.empty()) digests.push_back({metric, result.digest});
    ++metric;
  }
  return digests;
}

}  // namespace Quellex
