#pragma once

#include <set>
#include <string>

#include "engine/options/settings.h"

// Which rule files an engine asks the rule server for.
namespace Quellex {

// The numbers of `retrieverules_list`, or of the built-in list when that is empty.
std::set<int> listedRuleFiles(const EngineSettings& settings);

// Those of `retrieverules_list`; without one, those that the other options need.
std::set<int> wantedRuleFiles(const EngineSettings& settings);

// The size in which the file is wanted; empty for most.
std::string wantedRuleFileSize(int ruleFile, const EngineSettings& settings);

}  // namespace Quellex
