#pragma once

#include <map>
#include <string>
#include <string_view>

#include "engine/base/mutex.h"
#include "engine/options/lua_evaluator.h"

namespace Quellex {

class QXLog;

// What the programs of automatic option values are told: thirteen weights from 0 to 100
// that say how much an installation cares for speed, memory and so on, the engine's
// version, and the current value of other options. Any thread may call anything.
class AutomaticWeights {
 public:
  explicit AutomaticWeights(QXLog& log);

  // The weights of the profile "highend_server". Option values stay.
  void setDefaultWeights();
  void setWeight(std::string_view key, std::string_view value);

  // One item "key:weight"; the weight "auto" changes nothing. 0, 1002 for an unknown key,
  // 1003 for a weight that is no whole number from 0 to 100.
  int setWeightSpec(std::string_view item);

  // The option auto_config: the name of a profile, or a comma list of items. Items that
  // can't be used are logged and left out. Always 0.
  int setAutoConfig(std::string_view value);

  // Computes an automatic value; see QXLuaEvaluator::evaluate.
  bool evaluateLua(std::string_view program, std::string& result) const;

 private:
  QXLog& log_;
  Guarded<std::map<std::string, std::string>> weights_;
  mutable QXLuaEvaluator evaluator_;
};

}  // namespace Quellex
