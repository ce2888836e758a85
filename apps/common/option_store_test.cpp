#include "apps/common/option_store.h"

#include "engine/base/files.h"
#include "engine/base/test_folder.h"
#include "gtest/gtest.h"

namespace Quellex {
namespace {

using Texts = std::vector<std::string>;

// All values of an option, as the typed getters find them.
Texts valuesOf(const OptionStore& store, const std::string& name) {
  Texts values;
  for (size_t i = 0; store.get_string(name, i, "none") != "none"; ++i) {
    values.push_back(store.get_string(name, i, ""));
  }
  return values;
}

TEST(OptionStore, GivesEachOptionTheValuesBehindIt) {
  struct Case {
    Texts arguments;
    int options;
    Texts x, y;
  };
  const Case cases[] = {
      {{"-x", "a", "b", "c"}, 1, {"a", "b", "c"}, {}},
      {{"-x", "-y", "v"}, 2, {}, {"v"}},
      {{"-x", "a", "-x", "b", "c"}, 1, {"a", "c"}, {}},
      {{"a", "-x"}, 1, {}, {}},
      {{"a", "b"}, 0, {}, {}},
      {{"-x", "", "b"}, 1, {"b"}, {}},
      {{"-x", "-5", "-"}, 1, {"-5", "-"}, {}},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(testing::PrintToString(c.arguments));
    Texts list = c.arguments;
    list.insert(list.begin(), "program");
    OptionStore store;
    EXPECT_EQ(store.parse(list), c.options);
    EXPECT_EQ(store.has("-x"), c.options > 0);
    EXPECT_EQ(valuesOf(store, "-x"), c.x);
    EXPECT_EQ(valuesOf(store, "-y"), c.y);
  }
}

TEST(OptionStore, ReadsValuesByType) {
  OptionStore store;
  store.parse(Texts{"", "--a", "Yes", "TRUE", "n", "--n", "12abc", "abc", "-7"});
  EXPECT_TRUE(store.get_bool("--a", 0, false));
  EXPECT_TRUE(store.get_bool("--a", 1, true));
  EXPECT_FALSE(store.get_bool("--a", 1, false));
  EXPECT_FALSE(store.get_bool("--a", 2, true));
  EXPECT_TRUE(store.get_bool("--a", 3, true));
  EXPECT_EQ(store.get_int("--n", 0, 9), 12);
  EXPECT_EQ(store.get_int("--n", 1, 9), 9);
  EXPECT_EQ(store.get_int("--n", 2, 9), -7);
  EXPECT_EQ(store.get_int("--n", 3, 9), 9);
  EXPECT_FALSE(store.has("--A"));
}

TEST(OptionStore, TakesASettingsFile) {
  const TestFolder folder;
  const std::string path = folder / "quellex.conf";
  writeStringToFile(
      "# comment\r\n"
      "Listen_Port = 110\n"
      "protocol=POP3\r\n"
      "DBG_Logfile = My Log.txt\n"
      "proxy_userpwd = Ann:3A00\n"
      "proxy_password = -Pass\n"
      "proxy_host = Ann:Pass@h\n"
      "outgoing_server =",
      path);
  OptionStore store;
  ASSERT_TRUE(store.read(path));
  EXPECT_FALSE(store.read(folder / "missing"));
  const std::pair<std::string, Texts> options[] = {
      {"--dbg_logfile", {"My Log.txt"}}, {"--listen_port", {"110"}},      {"--protocol", {"pop3"}},
      {"--proxy_userpwd", {"Ann:3A00"}}, {"--proxy_password", {"-Pass"}}, {"--outgoing_server", {}},
      {"--proxy_host", {"Ann:Pass@h"}}};
  for (const auto& [name, values] : options) {
    EXPECT_TRUE(store.has(name)) << name;
    EXPECT_EQ(valuesOf(store, name), values) << name;
  }
  EXPECT_FALSE(store.has("-Pass"));
}

struct Record {
  std::string text = "kept";
  int32_t number = 5;
  bool flag = true;

  void apply_options(const OptionStore& store) {
    static const RecordOption<Record> table[] = {
        {"--text", &Record::text}, {"--number", &Record::number, 7, "-n"}, {"--flag", &Record::flag, false}};
    applyOptions<Record>(store, table, *this);
  }
};

TEST(ConfigFile, FillsARecordByItsTable) {
  struct Case {
    Texts arguments;
    std::string text;
    int32_t number;
    bool flag;
  };
  const Case cases[] = {
      {{"", "--other", "1"}, "kept", 5, true},
      {{"", "--text", "new", "--number", "1", "--flag", "yes"}, "new", 1, true},
      {{"", "--text", "", "--number", "", "--flag", "maybe"}, "kept", 7, false},
      {{"", "--number", "auto"}, "kept", 5, true},
      {{"", "--number", "1", "-n", "2"}, "kept", 1, true},
      {{"", "-n", "2"}, "kept", 2, true},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(testing::PrintToString(c.arguments));
    Record record;
    OptionStore store;
    store.parse(c.arguments);
    record.apply_options(store);
    EXPECT_EQ(record.text, c.text);
    EXPECT_EQ(record.number, c.number);
    EXPECT_EQ(record.flag, c.flag);
  }
}

}  // namespace
}  // namespace Quellex
