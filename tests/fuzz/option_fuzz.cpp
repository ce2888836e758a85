// Runs Lua programs, such as a rule server sends to compute options. Each byte stands for a piece of the
// language or of its libraries, for chance would hardly write a program.

#include <cstdint>
#include <cstdlib>
#include <ctime>
#include <string>
#include <string_view>

#include "engine/base/log.h"
#include "engine/options/lua_evaluator.h"

namespace Quellex {
namespace {

constexpr std::string_view kPieces[] = {
    // clang-format off
    "unpack(", "select(", "next(", "pairs(", "ipairs(", "pcall(", "xpcall(", "error(", "assert(", "tostring(",
    "tonumber(", "type(", "rawget(", "rawset(", "rawequal(", "setmetatable(", "getmetatable(", "string.byte(",
    "string.char(", "string.find(", "string.format(", "string.gmatch(", "string.gsub(", "string.len(",
    "string.lower(", "string.match(", "string.rep(", "string.reverse(", "string.sub(", "string.upper(",
    "table.concat(", "table.insert(", "table.maxn(", "table.remove(", "table.sort(", "math.ldexp(", "math.floor(",
    "math.pow(", "math.fmod(", "math.max(",
    "unpack", "string.rep", "table.sort", "table.insert", "string.gsub", "pcall", "rawequal", "setmetatable",
    "0", "1", "-1", "2", "7", "100", "8000", "-2147483648", "2147483647", "-2147483649", "4294967296", "2^30", "1e308",
    "0/0", "nil", "true", "''", "'x'", "'%s%q%5.3d%c'", "'(a*)%1'", "'.-b'", "'%b()'", "'%f[%w]'", "'[^a]*$'", "t", "s",
    "a", "f", "{}", "{1,2,3}", "{[1]=1,[2]=1,[4]=1}", "_G", "...",
    "__index", "__newindex", "__lt", "__eq", "__concat", "__call", "__tostring", "__mode='k'", "__metatable",
    "=", "==", "<", "<=", "~=", "+", "-", "*", "/", "%", "^", "..", "#", " and ", " or ", " not ", ",", ",", ",", ")", ")", ")",
    ")", "(", "{", "}", "[", "]", ".", ":", ";", "\n",
    " local ", " function(x, ...) ", " function f(x) ", " return ", " end ", " end ", " end ", " if ", " then ", " else ",
    " while ", " do ", " for i=1,", " for k,v in ", " repeat ", " until ", " break ", "i", "k", "v", "x",
    "s=s..s", "t[#t+1]=s", "t[i]=i", "s=string.rep('a',1000)", "t={}", "f(f)", "pcall(f,t)",
    // clang-format on
};

std::string programOf(std::string_view bytes) {
  std::string program = "local t,s={},'abc' ";
  for (const unsigned char byte : bytes) program += kPieces[byte % std::size(kPieces)];
  return program;
}

}  // namespace
}  // namespace Quellex

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  using namespace Quellex;
  static QXLog log;
  const std::string program = programOf({reinterpret_cast<const char*>(data), size});
  QXLuaEvaluator evaluator(log);
  const std::clock_t start = std::clock();
  std::string result;
  evaluator.evaluate(program, {{"memory", "80"}}, result);
  evaluator.evaluate("function option_eval(a) " + program + " end", {{"memory", "80"}}, result);
  // Each evaluation may take a second.
  if (std::clock() - start > 4 * CLOCKS_PER_SEC) std::abort();
  // Whatever the programs did to the interpreter, this must not crash: it still works or is gone.
  evaluator.evaluate("function option_eval(a) return a.memory end", {{"memory", "80"}}, result);
  return 0;
}
