#include "engine/options/automatic_weights.h"

#include <array>
#include <utility>

#include "engine/base/log.h"
#include "engine/base/result.h"
#include "engine/base/text.h"
#include "engine/base/version.h"

namespace Quellex {
namespace {

constexpr std::array<const char*, 13> kWeightNames = {
    "catch_rate", "fp_rate", "throughput", "latency", "reliability", "privacy", "reporting",
    "security",   "watts",   "cpu",        "memory",  "disk",        "network"};

struct Profile {
  std::string_view name;
  std::array<const char*, 13> weights;
};

constexpr Profile kDefaultProfile = {
    "highend_server", {"100", "100", "100", "50", "12", "8", "8", "12", "0", "0", "0", "0", "0"}};
constexpr Profile kProfiles[] = {
    kDefaultProfile,
    {"highend_desktop", {"100", "100", "0", "0", "12", "8", "8", "12", "25", "25", "25", "25", "25"}},
    {"lowend_server", {"100", "100", "100", "50", "12", "8", "8", "12", "50", "50", "50", "50", "50"}},
    {"lowend_desktop", {"100", "100", "0", "0", "12", "8", "8", "12", "75", "75", "75", "75", "75"}},
};

void apply(const Profile& profile, std::map<std::string, std::string>& weights) {
  for (size_t i = 0; i < kWeightNames.size(); ++i) weights[kWeightNames[i]] = profile.weights[i];
}

}  // namespace

AutomaticWeights::AutomaticWeights(QXLog& log) : log_(log), evaluator_(log) { setDefaultWeights(); }

void AutomaticWeights::setDefaultWeights() {
  auto weights = weights_.write();
  apply(kDefaultProfile, *weights);
  (*weights)["sdk_version"] = kEngineVersion;
}

void AutomaticWeights::setWeight(std::string_view key, std::string_view value) {
  weights_.write()->insert_or_assign(std::string(key), std::string(value));
}

int AutomaticWeights::setWeightSpec(std::string_view item) {
  std::string text(item);
  removeSpacesAndTabs(text);
  const size_t colon = text.find(':');
  const std::string key = text.substr(0, colon);
  const std::string weight = colon == std::string::npos ? text : text.substr(colon + 1);
  if (weight == "auto") return QX_OK;
  int32_t number = 0;
  if (stringToLong(weight, number) != 0 || number < 0 || number > 100) return QX_ERR_INVALID_VALUE;
  auto weights = weights_.write();
  const auto known = weights->find(key);
  if (known == weights->end()) return QX_ERR_BAD_ARGUMENT;
  known->second = weight;
  return QX_OK;
}

int AutomaticWeights::setAutoConfig(std::string_view value) {
  for (const Profile& profile : kProfiles) {
    if (value != profile.name) continue;
    apply(profile, *weights_.write());
    return QX_OK;
  }
  for (std::string_view item : splitViews(value, ",")) {
    const int result = setWeightSpec(item);
    if (result == QX_OK) continue;
    debugLog(log_, 5, "Warning: QXOptions: auto_config was passed a weight with invalid %s \"%s\".\n",
             result == QX_ERR_INVALID_VALUE ? "value" : "key", std::string(item).c_str());
  }
  return QX_OK;
}

bool AutomaticWeights::evaluateLua(std::string_view program, std::string& result) const {
  return evaluator_.evaluate(program, *weights_.read(), result);
}

}  // namespace Quellex
