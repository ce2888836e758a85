/*
 * Checks the cache through its public methods: a file keeps its sensible lines through loading,
 * pruning and writing, and a clock that is set back takes the remembered times back with it.
 */
#include "engine/sender/lists/unknown_domains.h"

#include <gtest/gtest.h>

#include <fstream>

#include "engine/base/files.h"
#include "engine/base/test_folder.h"

namespace Quellex {
namespace {

TEST(UnknownDomainCache, KeepsItsDomainsInAFile) {
  const TestFolder folder;
  const std::string file = folder / "unkdomcache.tmp";
  const std::string longName(600, 'x');
  // Blanks and the carriage return around b.example go, ",more" is cut off, and the unfinished
  // last line is dropped. The output is sorted by name.
  std::ofstream(file) << "100,200," << longName << "\n"
                      << "5,300, b.example \r\n"
                      << "1,no comma\n"
                      << "1,199,old.example\n"
                      << "1,900,c.example,more\n"
                      << "7,999,cut.exam";
  UnknownDomainCache cache;
  cache.load(file);
  cache.prune(1200, 1000);  // last seen at 200 stays, at 199 goes
  EXPECT_TRUE(cache.dump(file));
  EXPECT_EQ(readFile(file), "5,300,b.example\n1,900,c.example\n100,200," + longName + "\n");
}

TEST(UnknownDomainCache, AClockThatWasAheadKeepsNoDomainYoung) {
  UnknownDomainCache cache;
  cache.see("a.example", 1'000'000);
  // 10 lies before the noted 1'000'000, so it becomes the new first time, and 500 leaves it alone.
  EXPECT_EQ(cache.see("a.example", 10), 10);
  EXPECT_EQ(cache.see("a.example", 500), 10);
}

}  // namespace
}  // namespace Quellex
