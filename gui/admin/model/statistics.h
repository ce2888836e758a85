#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "gui/common/proxy_conf.h"

// The figures that the other programs leave in the settings store. What is no number counts as 0.
namespace Quellex::admin {

struct TrainingCounts {
  int32_t ham = 0;
  int32_t spam = 0;
};

TrainingCounts GetTrainingCounts();

// How much of `min_training` a count is, from 0 to 100.
int trainingPercent(int32_t count, const QXProxyConf& conf);
std::string percentText(int percent);

struct Figure {
  std::string_view label;
  std::string value;
};

std::vector<Figure> statisticsFigures(const TrainingCounts& training, const QXProxyConf& conf);
void resetProxyCounters();

}  // namespace Quellex::admin
