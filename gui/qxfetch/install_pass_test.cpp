#include <sys/resource.h>
#include <sys/stat.h>

#include "apps/common/program_control.h"
#include "gmock/gmock.h"
#include "gui/common/test_support.h"
#include "gui/qxfetch/running_programs.h"
#include "gui/qxfetch/update_run.h"

namespace Quellex {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

struct ScriptedUser : UpdateUser {
  Answer ask(Question question) override {
    heard.push_back(question == Question::download ? "download?" : "install?");
    return answer;
  }
  bool confirm(const std::string& text) override {
    heard.push_back(text);
    return confirms;
  }
  void tell(const std::string& text) override { heard.push_back(text); }
  void showProgress(const std::string&, int) override {}
  void endProgress() override {}

  Answer answer{.yes = true};
  bool confirms = false;
  std::vector<std::string> heard;
};

class InstallPassTest : public InstallFolderTest {
 protected:
  void SetUp() override {
    InstallFolderTest::SetUp();
    platform::createFolders(pathOf("updates"));
    platform::createFolders(pathOf("backup"));
  }

  void offer(const std::string& name, const std::string& record, const std::string& content = "new") {
    write("updates/" + name, content);
    below("Updates").writeText(name, record);
  }
  void install(bool freshDownload = true) {
    UpdateFiles({pathOf(""), person_, [this](std::string_view line) { log_.append(line).append("\n"); }},
                {.anyCame = freshDownload, .failed = notDownloaded_});
  }
  static platform::SettingsKey below(const std::string& name) {
    return platform::SettingsKey(std::string(kProductKey) + '\\' + name);
  }
  unsigned permissions(const std::string& name) const {
    return platform::fileStatus(pathOf(name))->permissions;
  }

  ScriptedUser person_;
  std::vector<std::string> notDownloaded_;
  std::string log_;
};

TEST_F(InstallPassTest, ReplacesFilesAndKeepsTheirPermissions) {
  ASSERT_TRUE(platform::writeFile(pathOf("conf/secret"), "old", 0600));
  write("backup/secret", "older, and public");
  offer("secret", "2|conf");
  offer("tool", "3|sys");
  offer("data", "4|conf");
  install();
  EXPECT_EQ(read("conf/secret") + read("backup/secret") + read("tool") + read("conf/data"), "newoldnewnew");
  EXPECT_THAT((std::vector{permissions("conf/secret"), permissions("backup/secret"), permissions("tool"),
                           permissions("conf/data")}),
              ElementsAre(0600, 0600, 0755, 0644));
  EXPECT_EQ(below("Installed").readText("tool"), "3");
  EXPECT_THAT(below("Updates").names(), IsEmpty());
  EXPECT_THAT(person_.heard, ElementsAre("Updates completed."));

  offer("secret", "2|conf");  // as after a kill between the file and its record
  install();
  EXPECT_EQ(read("backup/secret"), "old");
}

TEST_F(InstallPassTest, AFullDiskLeavesAllOldProgramsAndTheNextRunFinishes) {
  write("big", "old");
  write("program", "old");
  offer("program", "2|app");
  offer("big", "2|sys", std::string(10'000, 'n'));
  offer("added", "2|app");
  offer("small", "2|conf");
  platform::OtherProcess onFullDisk([&] {
    const rlimit limit{1000, 1000};
    ::signal(SIGXFSZ, SIG_IGN);
    ::setrlimit(RLIMIT_FSIZE, &limit);
    install();
    install();
    write("heard", person_.heard.at(0) + "|" + person_.heard.at(1));
    return 0;
  });
  ASSERT_EQ(onFullDisk.exitCode(), 0);
  const std::string failed =
      "These files could not be updated: big, added, program. The reason is in updates.log. Programs are "
      "replaced all together or not at all.";
  EXPECT_EQ(read("heard"), "Updates completed.\n\n" + failed + "|" + failed);
  EXPECT_EQ(read("big") + read("program") + read("added") + read("conf/small"), "oldold(missing)new");
  install(false);
  EXPECT_EQ(read("big").size(), 10'000);
  EXPECT_EQ(read("program") + read("added") + read("backup/program"), "newnewold");
}

TEST_F(InstallPassTest, AProgramThatTheReleaseDidNotChangeStaysWhenAnotherFails) {
  for (const char* backup : {"", "of the release before the last"}) {
    if (*backup) write("backup/library", backup);
    write("library", "same");
    offer("library", "2|sys", "same");
    offer("program", "2|app");
    platform::createFolders(pathOf("program"));  // can't be replaced
    install();
    EXPECT_EQ(read("library"), "same") << backup;
  }
}

TEST_F(InstallPassTest, ProgramsWaitForAllOfTheirRelease) {
  const auto noteRelease = [](const platform::SettingTexts& programs) {
    platform::SettingsKey(kProductKey).writeTexts(kRelease, programs);
  };
  noteRelease({"tool|2", "library|2"});
  notDownloaded_ = {"library"};
  offer("tool", "2|app");
  offer("data", "2|conf");
  install();
  EXPECT_EQ(read("tool") + read("conf/data"), "(missing)new");
  ASSERT_EQ(person_.heard.size(), 1u);
  EXPECT_THAT(person_.heard[0], HasSubstr("could not be downloaded: library."));

  notDownloaded_.clear();
  install(false);
  EXPECT_EQ(person_.heard.size(), 1u) << "yesterday's half release asks nothing";
  noteRelease({"library|3"});
  offer("library", "3|sys");
  install();
  EXPECT_EQ(read("tool") + read("library"), "(missing)new") << "the tool is of an older release";
  noteRelease({"tool|2", "library|2"});
  install();
  EXPECT_EQ(read("tool"), "new") << "a newer library was installed in another way";
}

TEST_F(InstallPassTest, AKilledRunIsFinishedBeforeTheProgramsStart) {
  write("tool", "new");  // it got as far as this
  write("backup/tool", "old");
  write("library", "old");
  offer("tool", "2|app");
  offer("library", "2|sys");
  rememberClosed({});
  recoverFromKilledRun({pathOf(""), person_, [](std::string_view) {}});
  EXPECT_EQ(read("tool") + read("library") + read("backup/tool") + read("backup/library"), "newnewoldold");
  EXPECT_THAT(person_.heard, ElementsAre("Updates completed."));
}

TEST_F(InstallPassTest, WithoutABackupNothingIsReplaced) {
  std::filesystem::remove(pathOf("backup"));
  write("a", "old");
  offer("a", "2|app");
  install();
  EXPECT_EQ(read("a"), "old");
  EXPECT_THAT(log_, HasSubstr("Error: a backup failed 2\n"));
}

TEST_F(InstallPassTest, RecordsThatCannotBeInstalledAskNothing) {
  offer("../conf/x", "2|app");
  offer("outdated", "2|app");
  below("Installed").writeText("outdated", "3");
  below("Updates").writeText("missing", "2|app");
  below("Updates").writeNumber("number", 7);
  install(false);
  EXPECT_THAT(person_.heard, IsEmpty());
  EXPECT_THAT(below("Updates").names(), ElementsAre("../conf/x", "number"));
  EXPECT_EQ(log_, "UpdateFiles()\nError: Not a plain file name: ../conf/x\nREG_DWORD value\nvalue is '7'\n");
}

TEST_F(InstallPassTest, AVersionAboveTheListsWasWithdrawn) {
  person_.answer.yes = false;
  const std::pair<const char*, std::vector<std::string>> cases[] = {
      {"1", {}}, {"2", {}}, {"3", {"download?"}}, {"4", {"install?"}}, {"5", {"download?", "install?"}},
  };
  for (const auto& [listed, heard] : cases) {
    below("Installed").writeText("a", "2");
    offer("a", "4|conf");
    person_.heard.clear();
    const UpdateRun run{pathOf(""), person_, [](std::string_view) {}};
    UpdateFiles(run, DownloadNewFiles(run, {{"a", listed, "", "", "conf"}}));
    EXPECT_EQ(person_.heard, heard) << listed;
  }
}

TEST_F(InstallPassTest, NoAndCancelInstallNothing) {
  offer("a", "2|app");
  const auto mailProgram = platform::MessageBox::open(kMailProgramClass);
  install(false);
  EXPECT_THAT(person_.heard,
              ElementsAre("install?", HasSubstr("We will need to close Outlook Express before")));
  EXPECT_THAT(below("Updates").names(), ElementsAre("a"));

  person_.answer = {.yes = false, .noReminder = true};
  install(false);
  EXPECT_FALSE(below("Updates").exists());
  EXPECT_EQ(platform::SettingsKey(kProductKey).readNumber(kReminder), 0);
  EXPECT_EQ(read("a"), "(missing)");
}

TEST_F(InstallPassTest, AProxyThatStaysAwayIsTold) {
  platform::copyFile("/bin/sleep", pathOf("qxrelay"));
  auto proxy = platform::ChildProcess::start({.words = {pathOf("qxrelay"), "100"}});
  offer("qxrelay", "2|app", "#!/bin/sh\nexit 1\n");
  install();
  EXPECT_EQ(proxy->wait(), 128 + SIGTERM);
  EXPECT_THAT(person_.heard, ElementsAre(HasSubstr("The mail proxy did not start again.")));
  EXPECT_FALSE(rememberedClosed());
}

TEST_F(InstallPassTest, AfterAKilledRunAPlainProxyGetsItsFolderAndArguments) {
  ASSERT_TRUE(platform::writeFile(pathOf("qxrelay"), "#!/bin/sh\nprintf '[%s]' \"$@\" >>started\n", 0755));
  rememberClosed({.processes = {{pathOf("conf"), {"-s", "", "a b"}}, {pathOf("gone"), {}}}});
  recoverFromKilledRun({pathOf(""), person_, [](std::string_view) {}});
  EXPECT_EQ(read("conf/started"), "[-s][][a b]");
  EXPECT_EQ(read("started"), "[-D][" + pathOf("conf") + "]");
  EXPECT_FALSE(rememberedClosed());
}

TEST_F(InstallPassTest, ClosesAllOfItsOwnAndNoStranger) {
  std::vector<platform::ChildProcess> programs;
  for (const char* name : {"admin", "admin", "sysadmin", "conf/admin"}) {
    if (!platform::fileStatus(pathOf(name))) platform::copyFile("/bin/sleep", pathOf(name));
    programs.push_back(*platform::ChildProcess::start({.words = {pathOf(name), "100"}}));
  }
  offer("a", "2|app");
  install();
  std::vector<int> ends;
  for (platform::ChildProcess& program : programs) {
    program.kill();
    ends.push_back(*program.wait() - 128);
  }
  EXPECT_THAT(ends, ElementsAre(SIGTERM, SIGTERM, SIGKILL, SIGKILL));
}

}  // namespace
}  // namespace Quellex
