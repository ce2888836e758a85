#include "gui/common/proxy_conf.h"

#include "gmock/gmock.h"
#include "gui/common/test_support.h"

namespace Quellex {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

class ProxyConfTest : public InstallFolderTest {
 protected:
  QXProxyConf loaded(std::string_view text, QXProxyConf::Role role = QXProxyConf::Role::writer) {
    write(kFile, text);
    QXProxyConf conf(user_, SiteSettings(), role);
    conf.ConfigurationFile(pathOf(kFile));
    conf.Load();
    return conf;
  }

  static constexpr const char* kFile = "conf/quellex.conf";
};

TEST_F(ProxyConfTest, AMissingFileComesFromTheTemplate) {
  QXProxyConf conf(user_, SiteSettings());
  conf.ConfigurationFile(pathOf(kFile));
  EXPECT_THAT(user_.texts, ElementsAre("Can not find default_quellex.conf"));
  conf.Load();
  EXPECT_EQ(read(kFile), "(missing)");
  write("conf/default_quellex.conf", "a = \x81\xff\n");
  conf.ConfigurationFile(pathOf(kFile));
  EXPECT_EQ(read(kFile), "a = \x81\xff\n");
}

TEST_F(ProxyConfTest, OnlyAWriterAddsTheHostsAtOnce) {
  const std::string hosts = "snhost=auto\nstat_file_upload_url=auto\n";
  const std::pair<std::string, std::string> cases[] = {
      {"a=1\n", "a=1\nsnhost=auto\nlivefeed=yes\nnetcheck=no\nstat_file_upload_url=auto\n"},
      {hosts + "netcheck=yes\n", hosts + "netcheck=no\nlivefeed=yes\n"},
      {hosts + "netcheck=Yes\n", hosts + "netcheck=no\nlivefeed=yes\n"},
      {hosts + "netcheck=yes\nlivefeed=\n", hosts + "netcheck=yes\nlivefeed=\n"},
  };
  for (const auto& [before, after] : cases) {
    EXPECT_EQ(loaded(before, QXProxyConf::Role::reader).GetValue("min_training"), "100");
    EXPECT_EQ(read(kFile), before);
    loaded(before);
    EXPECT_EQ(read(kFile), after);
  }
}

TEST_F(ProxyConfTest, OnlyChangedListsAreRewritten) {
  QXProxyConf conf = loaded("rbl_list = z, A,\ndnsbl_list = z, A,\nblocked_ip_list = 1\nmin_training = 7\n");
  EXPECT_THAT(conf.Get_RBL_List(), ElementsAre("", "A", "z"));
  EXPECT_EQ(conf.Add_RBL("a"), EntryList::present);
  EXPECT_EQ(conf.Add_RBL("  "), EntryList::blank);
  EXPECT_EQ(conf.Add_DNSBL("m"), EntryList::added);
  conf.Clear_Blocked_IPs();
  conf.SetValue("home_country_list", "US,DE");
  conf.Remove_Ignored_Country("us");
  conf.Save();

  const std::string text = read(kFile);
  EXPECT_THAT(text,
              StartsWith("rbl_list = z, A,\ndnsbl_list = A,m,z\nblocked_ip_list = \nmin_training = 7\n"));
  EXPECT_THAT(text, HasSubstr("\nhome_country_list=DE\n"));
  EXPECT_THAT(text, HasSubstr("\nspam_timeout=5\n"));
  EXPECT_THAT(text, Not(HasSubstr("approved_ip_list")));
  EXPECT_EQ(loaded(text).Get_Available_RBL_List().size(), 8);
  EXPECT_THAT(loaded("available_rbl_list=,\n").Get_Available_RBL_List(), ElementsAre("", ""));
}

TEST_F(ProxyConfTest, FollowsAnEditOfTheFile) {
  QXProxyConf conf = loaded("rbl_list=a\ngone=1\n");
  conf.reloadIfChanged();  // the hosts were written
  EXPECT_FALSE(conf.reloadIfChanged());
  write(kFile, "rbl_list=b\n");
  EXPECT_TRUE(conf.reloadIfChanged());
  EXPECT_THAT(conf.Get_RBL_List(), ElementsAre("b"));
  EXPECT_FALSE(conf.Exists("gone"));
}

TEST_F(ProxyConfTest, OutgoingServersHaveAPort) {
  QXProxyConf conf = loaded("outgoing_server=b,a:587\n");
  std::string port = " ";
  EXPECT_EQ(conf.Add_Outgoing_Server("B", port), EntryList::present);
  EXPECT_EQ(port, "25");
  EXPECT_FALSE(conf.Exists_Outgoing_Server("b", ""));
  EXPECT_THAT(conf.Get_Outgoing_Servers(), ElementsAre("a:587", "b:25"));
  EXPECT_THAT(conf.Get_Outgoing_Ports(), ElementsAre("587", "25"));
  EXPECT_THAT(QXProxyConf::SplitList("a ;; b,c", {",", ";;", ";"}), ElementsAre("a", "b", "c"));
  EXPECT_THAT(QXProxyConf::SplitList(" a ", {","}), ElementsAre(" a "));
}

}  // namespace
}  // namespace Quellex
