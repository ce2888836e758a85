#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>

struct lua_State;

namespace Quellex {

class QXLog;

// Runs the small Lua 5.1 programs that compute automatic option values.
//
// They come over the network and are not trusted: they see the base, string, table and
// math libraries without whatever loads code, take a limited number of steps and a
// limited amount of memory, and reach neither files nor commands. Globals that a program
// sets stay for the next one, until a program exceeds a limit.
//
// Any thread may call; evaluations take turns.
class QXLuaEvaluator {
 public:
  explicit QXLuaEvaluator(QXLog& log);
  ~QXLuaEvaluator();

  // Runs the program, which must define the function `option_eval`, and calls that with a
  // table of the weights, all of them text. A result that is text or a number goes into
  // `result`, which otherwise stays as it was. False when the program is no valid Lua,
  // raises an error or exceeds a limit.
  bool evaluate(std::string_view program, const std::map<std::string, std::string>& weights,
                std::string& result);

 private:
  class Sandbox;

  QXLog& log_;
  std::mutex turns_;
  std::unique_ptr<Sandbox> sandbox_;
};

}  // namespace Quellex
