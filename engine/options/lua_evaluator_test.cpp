#include "engine/options/lua_evaluator.h"

#include <gtest/gtest.h>

#include "engine/base/log.h"
#include "engine/options/automatic_weights.h"

namespace Quellex {
namespace {

const std::map<std::string, std::string> kWeights = {{"memory", "80"}, {"name", "a,b"}};

std::string returning(const std::string& expression) {
  return "function option_eval(a) return " + expression + " end";
}

struct LuaEvaluator : testing::Test {
  // The result, "unchanged" when the program gives none, or "failed".
  std::string evaluate(const std::string& program) {
    std::string result = "unchanged";
    if (evaluator.evaluate(program, kWeights, result)) return result;
    EXPECT_EQ(result, "unchanged") << program;
    return "failed";
  }

  QXLog log;
  QXLuaEvaluator evaluator{log};
};

TEST_F(LuaEvaluator, ComputesValues) {
  const struct {
    std::string program;
    std::string result;
  } cases[] = {
      {returning("'x'"), "x"},
      {returning("tonumber(a.memory) / 2"), "40"},
      {returning("nil"), "unchanged"},
      {returning("{}"), "unchanged"},
      {returning("a.name:gsub('^%s*(.-)%s*$', '%1')"), "a,b"},
      {returning("table.concat({string.rep('x', 3), math.max(1, 2)}, '-')"), "xxx-2"},
      {returning("select(2, pcall(error, 'caught', 0))"), "caught"},
      {returning("table.concat({unpack({1, 2, 3}, 2)})"), "23"},
      {"function option_eval(a) local t = {3, 1} table.insert(t, 2, 2) table.remove(t, 1) "
       "table.insert(t, 5) return table.concat(t) end",
       "215"},
      {"function option_eval(a) local t = {'b', 'c', 'a'} table.sort(t) local s = table.concat(t) "
       "table.sort(t, function(x, y) return x > y end) return s .. table.concat(t) end",
       "abccba"},
      {"not Lua", "failed"},
      {returning("nothing.at.all"), "failed"},
      {"local x = 1", "failed"},  // not the function of the program before
  };
  for (const auto& c : cases) EXPECT_EQ(evaluate(c.program), c.result) << c.program;
}

// Programs come over the network.
TEST_F(LuaEvaluator, HostileProgramsFailAndHarmNobody) {
  std::string withGaps = "{";  // a table whose length is measured in leaps: 2^29
  for (int i = 0; i < 30; ++i) withGaps += "[" + std::to_string(1 << i) + "]=1,";
  withGaps += "}";
  const std::string cases[] = {
      returning("os.execute('true')"),
      returning("io.open('/etc/passwd')"),
      returning("require('os')"),
      returning("loadstring('return 1')()"),
      returning("load(function() end)()"),
      returning("dofile('/dev/null')"),
      returning("loadfile('/dev/null')()"),
      returning("newproxy(true)"),
      returning("coroutine.create(print)"),
      std::string("\x1bLua"),
      "while true do end",
      "function option_eval(a) while true do end end",
      "function option_eval(a) while true do pcall(function() while true do end end) end end",
      "function option_eval(a) pcall(function() while true do end end) return '1' end",
      returning("string.rep('x', 2^30)"),
      returning("pcall(string.rep, 'x', 2^30) and 1 or 2"),
      returning("string.rep('', 2^31 - 1)"),
      returning("string.rep('a', 5000):find(string.rep('.-', 20) .. 'b')"),
      returning("string.find('', string.rep('a-', 1000000))"),
      "function option_eval(a) local t = {} for i = 1, 1e9 do t[i] = i end end",
      returning("print('x')"),
      returning("string.dump(option_eval)"),
      returning("setfenv(0, {}) and 1"),
      returning("math.randomseed(1) or 1"),
      // Numbers that the libraries cut to 32 bits.
      returning("unpack({}, 0, 2147483647)"),
      returning("unpack({}, 0, -2147483649)"),
      returning("unpack({}, -2147483648, 0)"),
      returning("string.rep('', -2147483649)"),
      returning("table.insert({}, -2147483647, 1) or 1"),
      returning("table.insert({}, -4294967297, 1) or 1"),
      returning("table.remove(" + withGaps + ", 1)"),
      "function option_eval(a) local t, x = {}, string.rep('x', 200000) "
      "for i = 1, 1000 do t[i] = x .. i % 10 end table.sort(t) return '1' end",
      "function option_eval(a) local x = string.rep('x', 200000) local y, n = x .. 'y', 0 "
      "while x < y do n = n + 1 end end",
      returning("string.rep('x', 2^19)"),
      returning("string.rep('x', 2^17)"),  // every later program would see it
      std::string(100'000, ' ') + returning("1"),
  };
  for (const std::string& program : cases) {
    QXLuaEvaluator fresh(log);
    std::string result;
    EXPECT_FALSE(fresh.evaluate(program, kWeights, result)) << program;
    EXPECT_TRUE(fresh.evaluate(returning("'well'"), kWeights, result)) << "after " << program;
    EXPECT_EQ(result, "well") << "after " << program;
  }
}

// A forged file can hold a program for every option.
TEST_F(LuaEvaluator, SlowProgramsUseUpTheTimeOfAll) {
  const std::string slow = "local x = string.rep('x', 200000) while x < x .. 'y' do end";
  for (int i = 0; i < 20; ++i) EXPECT_EQ(evaluate(slow), "failed");
  EXPECT_EQ(evaluate(returning("'well'")), "failed");
}

TEST(AutomaticWeights, AutoConfig) {
  QXLog log;
  AutomaticWeights weights(log);
  const auto weight = [&](const std::string& key) {
    std::string value;
    weights.evaluateLua(returning("a." + key), value);
    return value;
  };
  const struct {
    const char* value;
    const char* memory;
    const char* latency;
  } cases[] = {
      {"lowend_desktop", "75", "0"},           {"highend_server", "0", "50"},
      {"memory:80, latency:auto", "80", "50"}, {"Memory:1,memory:101,memory:-1,memory:x,memory,", "80", "50"},
      {"HIGHEND_DESKTOP", "80", "50"},         {"opt_new:5,latency:7", "80", "7"},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(weights.setAutoConfig(c.value), 0);
    EXPECT_EQ(weight("memory"), c.memory) << c.value;
    EXPECT_EQ(weight("latency"), c.latency) << c.value;
  }
  EXPECT_EQ(weight("sdk_version"), "6.5.2");
}

}  // namespace
}  // namespace Quellex
