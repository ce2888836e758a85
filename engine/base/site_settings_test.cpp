#include "engine/base/site_settings.h"

#include <gmock/gmock.h>

#include <filesystem>

#include "engine/base/files.h"
#include "engine/base/test_folder.h"

namespace Quellex {
namespace {

using testing::EndsWith;
using testing::HasSubstr;
using testing::Not;

SiteSettingsResult settingsOf(std::string_view text,
                              std::filesystem::perms mode = std::filesystem::perms::owner_read) {
  const TestFolder folder;
  const std::string file = folder / "site.conf";
  EXPECT_TRUE(writeStringToFile(text, file));
  std::filesystem::permissions(file, mode);
  return readSiteSettings(file);
}

TEST(SiteSettings, ReadsKeysAndTexts) {
  const SiteSettingsResult result = settingsOf(
      "# comment\r\n"
      "\n"
      "text_scramble=A7\r\n"
      "  password_key = 0102030405060708090a0b\n"
      "data_file_key = 000102030405060708090a0b0c0d0e0f\n"
      "digest_word = abcdefghi\n"
      "rule_server = rules.example");
  EXPECT_EQ(result.error, "");
  EXPECT_EQ(result.warning, "");
  EXPECT_EQ(result.settings.textScramble, 0xa7);
  EXPECT_EQ(result.settings.passwordKey[10], 0x0b);
  EXPECT_EQ(result.settings.dataFileKey[15], 0x0f);
  EXPECT_EQ(result.settings.digestWord, "abcdefghi");
  EXPECT_EQ(result.settings.ruleServer, "rules.example");
  EXPECT_THAT(result.settings.liveFeed, EndsWith(".invalid"));  // not named, so as by default
}

TEST(SiteSettings, NamesTheMalformedLineButNotItsValue) {
  const std::string secret = "5ec7e7";
  const std::pair<std::string, std::string> cases[] = {
      {"data_file_key = " + secret, "line 2: data_file_key must be 16 bytes in hexadecimal"},
      {"rpc_key = " + std::string(31, 'a') + "x", "line 2: rpc_key must be 16 bytes in hexadecimal"},
      {"text_scramble = 1", "line 2: text_scramble must be 1 byte in hexadecimal"},
      {"digest_word = Abcdefghi", "line 2: digest_word must be nine lower-case letters"},
      {"rule_server =", "line 2: rule_server must be a host"},
      {secret, "line 2: expected \"name = value\""},
      {secret + " = 1", "line 2: unknown name"},
  };
  for (const auto& [line, error] : cases) {
    const SiteSettingsResult result =
        settingsOf("live_feed = feed.example\n" + line + "\nno line\nupdate_host = update.example\n");
    EXPECT_THAT(result.error, EndsWith(error));
    EXPECT_THAT(result.error, Not(HasSubstr(secret)));
    // One slip must not put the known defaults in the place of all keys.
    EXPECT_EQ(result.settings.liveFeed, "feed.example");
    EXPECT_EQ(result.settings.liveFeedFor("feed.quellex.invalid"), "feed.example");
    EXPECT_EQ(result.settings.updateHost, "update.example");
    EXPECT_EQ(result.settings.digestWord, SiteSettings().digestWord);
  }
}

TEST(SiteSettings, MissingFileGivesDefaultsAndAnOpenOneAWarning) {
  const SiteSettingsResult missing = readSiteSettings("/nonexistent/site.conf");
  EXPECT_EQ(missing.error + missing.warning, "");

  const SiteSettingsResult open = settingsOf(
      "text_scramble = 01", std::filesystem::perms::owner_read | std::filesystem::perms::others_read);
  EXPECT_THAT(open.warning, HasSubstr("600"));
  EXPECT_EQ(open.settings.textScramble, 1);

  const TestFolder folder;
  EXPECT_THAT(readSiteSettings(folder.path()).error, HasSubstr("can't be read"));
}

}  // namespace
}  // namespace Quellex
