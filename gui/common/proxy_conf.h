#pragma once

#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "apps/common/silent_settings.h"
#include "engine/base/site_settings.h"
#include "engine/base/text.h"
#include "gui/common/conf.h"
#include "gui/common/messenger.h"

namespace Quellex {

// The entries of one setting that is a list with commas. They are ordered and compared without
// regard to case.
class EntryList {
 public:
  enum AddResult { added = 0, blank = 1, present = 2 };

  EntryList() = default;
  // Add()s them in turn.
  explicit EntryList(const std::vector<std::string>& entries) {
    for (const std::string& entry : entries) Add(entry);
  }

  std::vector<std::string> Get() const { return entries_.keys(); }
  AddResult Add(std::string_view entry);
  bool Exists(std::string_view entry) const { return entries_.Exists(entry); }
  void Remove(std::string_view entry) { entries_.Remove(entry); }
  void Clear() { entries_.Clear(); }

 private:
  friend class QXProxyConf;
  SortedList<char> entries_{KeyOrder::text};
};

// The lists of quellex.conf beside `outgoing_server`: the key, the name of the whole and of one entry.
#define QUELLEX_LIST_SETTINGS(ROW)                                   \
  ROW("approved_ip_list", Approved_IPs, Approved_IP)                 \
  ROW("blocked_ip_list", Blocked_IPs, Blocked_IP)                    \
  ROW("ignored_ip_list", Ignored_IPs, Ignored_IP)                    \
  ROW("approved_domain_list", Approved_Domain_List, Approved_Domain) \
  ROW("blocked_domain_list", Blocked_Domain_List, Blocked_Domain)    \
  ROW("ignored_domain_list", Ignored_Domain_List, Ignored_Domain)    \
  ROW("rbl_list", RBL_List, RBL)                                     \
  ROW("available_rbl_list", Available_RBL_List, Available_RBL)       \
  ROW("dnsbl_list", DNSBL_List, DNSBL)                               \
  ROW("available_dnsbl_list", Available_DNSBL_List, Available_DNSBL) \
  ROW("blocked_country_list", Blocked_Country_List, Blocked_Country) \
  ROW("home_country_list", Ignored_Country_List, Ignored_Country)    \
  ROW("blocked_charset_list", Blocked_Charset_List, Blocked_Charset) \
  ROW("home_language_list", Home_Language_List, Home_Language)

// quellex.conf as the window programs see it: a Conf with its lists taken apart and with defaults for
// what the file lacks. It fails as Conf does.
class QXProxyConf {
 public:
  // A reader's Load() never writes the file.
  enum class Role { writer, reader };

  // `site` gives the hosts that are written into a file without them.
  QXProxyConf(Messenger& user, SiteSettings site, Role role = Role::writer);

  // A missing file is copied from conf/default_quellex.conf of the install folder. When that is
  // missing too, the user is told.
  void ConfigurationFile(const std::string& path);
  const std::string& ConfigurationFile() const { return settings_.ConfigFile(); }

  // Drops what is held, also what was not saved, and reads the file. A writer adds `snhost`, `livefeed`
  // and `stat_file_upload_url` to a file that lacks them, at once; all other defaults wait for Save().
  void Load();
  // Whether the file was written since it was last loaded or saved.
  bool changedOnDisk() const { return settings_.changedOnDisk(); }
  // Load(), if it was. Tells whether it was.
  bool reloadIfChanged();
  // A list whose entries are those of its line leaves the line as it is.
  void Save();

  bool Exists(std::string_view key) const { return settings_.Exists(key); }
  // Of a list: its text as last loaded, set or saved.
  std::string GetValue(std::string_view key) const { return settings_.GetValue(key); }
  // A yes/no value as the programs read it.
  bool isOn(std::string_view key) const { return yesOrNo(GetValue(key)).value_or(silentSwitch(key)); }
  // The entries of a list follow the new text.
  void SetValue(std::string_view key, std::string_view value);
  void WriteValue(std::string_view key, std::string_view value) { settings_.WriteValue(key, value); }

  // The maker's: `use_internal_rpc` chooses one of the site's two.
  const std::string& webHost() const {
    return isOn("use_internal_rpc") ? site_.internalWebHost : site_.webHost;
  }

  // By key, such as "rbl_list". Any other key is a fault of the program.
  EntryList& list(std::string_view key) { return lists_.at(key); }
  const EntryList& list(std::string_view key) const { return lists_.at(key); }

  // By name: Get_RBL_List(), Add_RBL() and so on.
#define QUELLEX_LIST_MEMBERS(key, Whole, One)                                             \
  std::vector<std::string> Get_##Whole() const { return list(key).Get(); }                \
  EntryList::AddResult Add_##One(std::string_view entry) { return list(key).Add(entry); } \
  bool Exists_##One(std::string_view entry) const { return list(key).Exists(entry); }     \
  void Remove_##One(std::string_view entry) { list(key).Remove(entry); }                  \
  void Clear_##Whole() { list(key).Clear(); }                                             \
  void Load_##Whole() { list(key) = entriesOf(key); }
  QUELLEX_LIST_SETTINGS(QUELLEX_LIST_MEMBERS)
#undef QUELLEX_LIST_MEMBERS

  // Entries are "host:port". A blank port becomes "25", also for the caller.
  EntryList::AddResult Add_Outgoing_Server(std::string_view host, std::string& port);
  bool Exists_Outgoing_Server(std::string_view host, std::string_view port) const;
  void Remove_Outgoing_Server(std::string_view entry) { list(kOutgoingServer).Remove(entry); }
  std::vector<std::string> Get_Outgoing_Servers() const { return list(kOutgoingServer).Get(); }
  std::vector<std::string> Get_Outgoing_Ports() const;
  void Load_Outgoing_Servers() { list(kOutgoingServer) = entriesOf(kOutgoingServer); }

  // The pieces between the delimiters, trimmed; empty ones too. A text without one is a piece as it is.
  static std::vector<std::string> SplitList(std::string_view text,
                                            const std::vector<std::string>& delimiters);

 private:
  static constexpr std::string_view kOutgoingServer = "outgoing_server";

  EntryList entriesOf(std::string_view key) const;
  void writeMissingHosts();
  void addDefaults();

  Messenger& user_;
  const SiteSettings site_;
  const Role role_;
  Conf settings_;
  std::map<std::string_view, EntryList> lists_;
};

}  // namespace Quellex
