/*
 * Reads figures out of the product's registry values and turns them into labelled texts for
 * display. Every read goes through storedText, which puts "0" in place of an empty text. A
 * training count is then scaled against the configured `min_training`. The two proxy counters
 * shown among the figures are the ones that resetProxyCounters sets back to 0.
 */
#include "gui/admin/model/statistics.h"

#include <algorithm>
#include <cmath>

#include "apps/common/silent_settings.h"
#include "engine/base/text.h"
#include "gui/admin/model/texts.h"
#include "gui/common/numbers.h"
#include "gui/common/procedures.h"
#include "gui/common/reg_op.h"

namespace Quellex::admin {
namespace {

std::string storedText(std::string_view name) {
  // Several texts come as one, so nothing fails here.
  const std::string text = textOf(RegOp::product().Value(name));
  return text.empty() ? "0" : text;
}

int32_t storedNumber(std::string_view name) { return wholeNumber(storedText(name)).value_or(0); }

}  // namespace

TrainingCounts GetTrainingCounts() { return {storedNumber("ham_training"), storedNumber("spam_training")}; }

int trainingPercent(int32_t count, const QXProxyConf& conf) {
  // The configured text comes first; the silent setting steps in only when that text has no
  // leading number.
  const double needed = leadingNumber(conf.GetValue("min_training")).value_or(silentNumber("min_training"));
  if (needed <= 0) return 0;
  // With 50 needed, a count of 20 gives 40, and a count of 80 gives 160, which is cut to 100.
  return static_cast<int>(std::clamp(std::nearbyint(count * 100.0 / needed), 0.0, 100.0));
}

std::string percentText(int percent) { return ReplaceParam("%1%", percent); }

std::vector<Figure> statisticsFigures(const TrainingCounts& training, const QXProxyConf& conf) {
  return {{"Messages processed by proxy", intToString(storedNumber("ProxyProcessed"))},
          {"Messages caught by proxy", storedText("ProxyCaught")},
          {"Last Outlook Express Scan", storedText("LastOEScan")},
          {kBlockTraining, percentText(trainingPercent(training.spam, conf))},
          {kApproveTraining, percentText(trainingPercent(training.ham, conf))}};
}

void resetProxyCounters() {
  for (const char* name : {"ProxyCaught", "ProxyProcessed"}) RegOp::product().Value(name, 0);
}

}  // namespace Quellex::admin
