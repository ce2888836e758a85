/*
 * Loads the same rule lines by different routes, from full and incremental files, merged files and
 * caches, and expects the same answers from all. publish writes the lines to seven sets, answers
 * loads a keeper and puts its replies into one string, and afterRestart does so with a new keeper
 * that knows only what is on disk. The strings kOfFull and kOfBoth are the replies before and
 * after the changes.
 */
#include "engine/core/sender_store_keeper.h"

#include <gmock/gmock.h>

#include "engine/base/log.h"
#include "engine/base/test_folder.h"
#include "engine/update/test_rule_files.h"

namespace Quellex {
namespace {

struct Stores : testing::Test {
  Stores() {
    auto& rules = settings.rules;
    rules.extended_rules = rules.enable_domain_cache = rules.enable_legitrepute_cache =
        rules.enable_newslettercheck_cache = true;
    rules.enable_filemerge_on_reload = false;
    // The weight of an SPF failure where a record brings none of its own: ff=50 gives 50, a blank
    // field gives 10.
    settings.sender.spfWeights.fail = 10;
  }

  std::string file(int set, const char* kind, int version) const {
    return rulesFolder / (rule_file_base(set) + kind + ruleVersion(version));
  }

  // Every set gets all lines and takes its own.
  void publish(const char* kind, int version, const std::string& lines) const {
    for (const int set : {7, 8, 9, 11, 12, 13, 15}) writeRuleData(file(set, kind, version), lines);
  }

  // What the stores answer after a load.
  std::string answers(SenderStoreKeeper& keeper) {
    outcome = keeper.load({rulesFolder.path(), work.path(), site, log}, settings);
    const SenderStores& stores = keeper.stores();
    std::string text;
    // A dash marks a missing entry, which keeps it apart from an entry with the value 0.
    const auto tell = [&](std::optional<int32_t> value) { text += value ? intToString(*value) + ' ' : "- "; };
    for (const char* name : {"a.test", "x.a.test", "b.test", "x.b.test", "c.test", "x.top"}) {
      const auto numbers = stores.domains->lookup(name);
      // Packs both numbers into one: weight 300 and second number 7 give 3007.
      tell(numbers ? std::optional(numbers->weight() * 10 + numbers->second) : std::nullopt);
    }
    for (const char* sender : {"x@a.test", "x@b.test", "x@15"})
      tell(stores.reputation->senders.lookup(sender));
    for (const uint32_t address : {15u, 16u, 17u, 500u, 1500u, UINT32_MAX})
      tell(stores.reputation->addresses.lookup(address));
    for (const char* sender : {"x@a.test", "x@b.test"})
      tell(stores.newsletters->checkFromIp(ipFromString("192.0.2.7"), sender));
    for (const char* domain : {"a.test", "b.test"}) {
      for (const auto& entry : stores.spf->lookup(domain))
        text += entry.record + '=' + intToString(entry.weight(SpfResult::fail, {}, settings.sender)) + ' ';
      text += std::to_string(stores.spf->lookup(domain, 7).size()) + ' ';
    }
    return text;
  }
  std::string afterRestart() {
    SenderStoreKeeper keeper;
    return answers(keeper);
  }

  TestFolder rulesFolder, work;
  SiteSettings site;
  QXLog log;
  EngineSettings settings;
  CachedStoreLoader::Outcome outcome;
};

// The odd lines test the edges: capitals, a leading dot that shuts out subdomains, ranges that
// overlap so that the later one wins, one that ends at the highest address, one that runs
// backwards, and a last line without a line end.
const std::string kFull =
    "+,dom,300,A.test,7\n+,dom,-1,.b.test\n+,dom,2,c.test\n+,dom,4,top\n"
    "+,from,-40,a.test\n+,from,5,b.test\n"
    "+,sip,1,1,2000\n+,sip,200,15,16\n+,sip,0,17,17\n+,sip,3,4294967290,4294967295\n+,sip,9,20,10\n"
    "+,frip,25,a.test,192.0.2.0/24\n+,frip,25,b.test,192.0.2.0/24\n+,pink,3,B.C\n+,pink,4,gone\n"
    "+,spf,a.test,4,ff=50,\"v=spf1 a:x\"\n+,spf,b.test,4,ff=10,old\n+,spf,b.test,7, ,x";
// Removing 16 splits the range 15 to 16, and removing 1000 to 2000 cuts the long one, so 500 still
// answers 1 and 1500 nothing.
const std::string kChanges =
    "-,dom,0,c.test\n-,dom,0,b.test\n-,from,0,b.test\n-,sip,0,16,16\n-,sip,0,1000,2000\n"
    "-,frip,0,b.test\n-,pink,0,gone\n+,spf,b.test,4, ,new\n+,spf,b.test,7, ,x\n";
const std::string kOfFull = "3007 3007 -10 - 20 40 -40 5 - -56 -56 0 1 1 3 25 25 v=spf1 a:x=50 0 old=10 1 ";
// For b.test the new record of kind 4 replaces the old one, while kind 7 keeps both, hence the 2
// at the end.
const std::string kOfBoth = "3007 3007 - - - 40 -40 - - -56 - 0 1 - 3 25 - v=spf1 a:x=50 0 new=10 2 ";

TEST_F(Stores, AnswerTheSameHoweverTheyWereLoaded) {
  // The four bits of the number switch the cache, merging, a tiny limit for incremental files, and
  // a load of the full files before the changes arrive.
  for (int way = 0; way < 16; ++way) {
    SCOPED_TRACE(way);
    for (const auto& folder : {rulesFolder.path(), work.path()}) {
      std::filesystem::remove_all(folder);
      std::filesystem::create_directory(folder);
    }
    settings.rules.enable_spamcompiler_cache = way & 1;
    settings.rules.enable_filemerge_on_reload = way & 2;
    settings.rules.max_incr_size = way & 4 ? 1 : 100'000;
    SenderStoreKeeper keeper;
    publish(".full.", 1, kFull);
    if (way & 8) {
      EXPECT_EQ(answers(keeper), kOfFull);
      EXPECT_EQ(afterRestart(), kOfFull);
    }
    publish(".incr.", 2, kChanges);
    EXPECT_EQ(answers(keeper), kOfBoth);
    EXPECT_TRUE(outcome.complete && outcome.merged);
    EXPECT_EQ(afterRestart(), kOfBoth);
    EXPECT_EQ(fileExists(work / "qx12.bin.tmp"), bool(way & 1));
    EXPECT_EQ(fileExists(file(15, ".full.", 2)), bool(way & 2));
    // This set is never merged, whatever the options say.
    EXPECT_FALSE(fileExists(file(13, ".full.", 2)));
    // Without these two caches the stores must be built from the rule files again, merged or not.
    std::filesystem::remove(work / "qx11.bin.tmp");
    std::filesystem::remove(work / "qx12.bin.tmp");
    EXPECT_EQ(afterRestart(), kOfBoth);
  }
  // The last way had merging on. The merged file keeps only its own kind of line, in lower case,
  // and without the removed entry.
  EXPECT_EQ(openDataFile(readFile(file(9, ".full.", 2)).value(), site), "+,pink,3,b.c\n");
}

TEST_F(Stores, AreReadOnlyWhenTheyChanged) {
  publish(".full.", 1, kFull);
  SenderStoreKeeper keeper;
  answers(keeper);
  const auto domains = keeper.stores().domains;
  answers(keeper);
  // The same pointer shows that the store wasn't built again.
  EXPECT_EQ(keeper.stores().domains, domains);

  // The cache stands for the full file.
  const auto written = std::filesystem::last_write_time(file(12, ".full.", 1));
  // The file is emptied but keeps its time, so the full answers can only come from the cache.
  writeRuleData(file(12, ".full.", 1), "");
  std::filesystem::last_write_time(file(12, ".full.", 1), written);
  EXPECT_EQ(afterRestart(), kOfFull);
  // But not for another one, however old that looks.
  writeRuleData(file(12, ".full.", 2), "+,dom,1,c.test\n");
  std::filesystem::last_write_time(file(12, ".full.", 2), written);
  EXPECT_THAT(answers(keeper), testing::StartsWith("- - - - 10 - "));
  // Whoever held the old store can still read it after the exchange.
  EXPECT_EQ(domains->lookup("c.test")->weight(), 2);

  settings.rules.spamcompiler_cache_list = "11";  // the older set then
  EXPECT_TRUE(keeper.isDue(settings));
  // Set 8 still has the first lines, so c.test is back at weight 2.
  EXPECT_EQ(answers(keeper), kOfFull);
  settings.rules.enable_domain_cache = false;
  EXPECT_THAT(answers(keeper), testing::StartsWith("- - - - - - -40"));
  EXPECT_FALSE(keeper.isDue(settings));
}

TEST_F(Stores, TakeNothingFromADamagedFileOrCache) {
  publish(".full.", 1, kFull);
  afterRestart();
  // Cuts the cache short, so set 11 has to be read from its rule file.
  std::filesystem::resize_file(work / "qx11.bin.tmp", 2100);
  gzbf withoutDigest(site);
  ASSERT_TRUE(withoutDigest.openWrite(file(12, ".incr.", 2), {.cipher = true}) &&
              withoutDigest.write(kChanges) && withoutDigest.close());
  // The changes for set 12 are refused whole, for want of a digest, and their file is deleted.
  EXPECT_EQ(afterRestart(), kOfFull);
  EXPECT_FALSE(fileExists(file(12, ".incr.", 2)));
}

TEST_F(Stores, AreLoadedWhenMergeAndCacheFail) {
  settings.rules.enable_filemerge_on_reload = true;
  publish(".full.", 1, kFull);
  publish(".incr.", 2, kChanges);
  // A folder with something in it can't be replaced by a file, so this cache can't be written.
  std::filesystem::create_directories(work / "qx11.bin.tmp/in-the-way");
  // Held to the end of the test, so the merge of set 12 can't get the lock.
  const LockFile other = createLockFile(file(12, ".full.", 1), rulesFolder.path(), work.path(), false);
  EXPECT_EQ(afterRestart(), kOfBoth);
  // One set that couldn't merge is enough to clear the joint flag, though all the answers are
  // right.
  EXPECT_FALSE(outcome.merged);
  EXPECT_FALSE(fileExists(file(12, ".full.", 2)));
}

}  // namespace
}  // namespace Quellex
