/*
 * Holds the fixed description of the lists in the options window: for one page, the list's name,
 * its buttons, the wording of its dialogs and its rules for entries. listOf finds the row for a
 * page in the table that listTable builds once, and ListButton::caption turns a button's action
 * into its label. Rows with a file are backed by a SenderFile; the others rely on a settings row
 * of the same name, so renaming such a list here means renaming it there too.
 */
#include "gui/admin/model/list_table.h"

#include <algorithm>

namespace Quellex::admin {
namespace {

// Shared by the approved, blocked and ignored sender rows, so a change of wording shows in all
// three. The rows keep a pointer to this object, which works because it has static storage.
constexpr EntryTexts kSender = {"Sender", "Enter the email address or domain of the sender to be added.",
                                "txtAddress", "Please enter an email address or domain",
                                "Please select an address to edit"};
// Only the title and the prompt differ from kSender. The other three texts are taken from it, so
// kSender has to be defined above this line.
constexpr EntryTexts kOwnAddress = {"Preferences", "Enter the email address you wish to give preference to.",
                                    kSender.box, kSender.whenEmpty, kSender.whenNoRow};
constexpr EntryTexts kIpRange = {"I.P. Address", "Enter I.P. address or range to be added.", "txtIPRange",
                                 "Please enter an I.P. range.", "Please select an I.P. range to edit."};
constexpr EntryTexts kDomain = {"Domains", "Enter the domain to be added.", "txtDomain",
                                "Please enter a domain.", "Please select a domain to edit."};
// The last text is empty because the RBLs row has no edit button, and in the other sets that text
// asks for a row to edit. An edit button added to that row would need a text here.
constexpr EntryTexts kRbl = {"Public Blacklist", "Enter the public blacklist to be added.", "txtRBL",
                             "Please enter a public blacklist.", ""};
// Differs from kRbl in the name of the box alone, so that the two dialogs keep the same wording.
constexpr EntryTexts kDnsbl = {kRbl.title, kRbl.prompt, "txtDNSBL", kRbl.whenEmpty, ""};

}  // namespace

// The action's value is the index of its caption: remove is 2 and gives "&Delete", help is 8 and
// gives the ninth and last text. The captions must therefore stay in the order of
// ListButton::Action, and a new action needs its caption at the same position, or the lookup reads
// past the end. The returned view outlives the local array because it points into a string
// literal.
std::string_view ListButton::caption() const {
  constexpr std::string_view kCaptions[] = {"&Add",      "&Edit",  "&Delete",
                                            "Import",    "Export", "Select All",
                                            "Clear All", "Reset",  "Help specifying I.P. addresses"};
  return kCaptions[action];
}

// The table is built on the first call and never changes, so references and pointers into it stay
// valid. Designators must follow the order of the fields in ListRow. Approved and blocked senders
// name each other in takesFrom, so an address added to BlockedSenders leaves the approved list,
// while one on the ignored list is barred from joining. Rows without texts offer a fixed choice,
// such as countries, and have no add or edit button.
const std::vector<ListRow>& listTable() {
  using enum ListButton::Action;
  using Offers = ListRow::Offers;
  using Tells = ListRow::Tells;
  // clang-format off
  static const std::vector<ListRow> table = {
      {.page = "ApprovedSenders", .name = "lstApprovedSenders",
       .buttons = {{add, "cmdAddApproved", "frmAddApproved"}, {edit, "cmdEditApproved", "frmEditApproved"},
                   {remove, "cmdDeleteApproved"}, {importFile, "cmdImportApproved"},
                   {exportFile, "cmdExportApproved"}},
       .texts = &kSender, .file = SenderFile::approved, .takesFrom = SenderFile::blocked,
       .tells = Tells::mailProgram, .manyRows = true, .editsWithoutComment = true},
      {.page = "BlockedSenders", .name = "lstBlockedSenders",
       .buttons = {{add, "cmdAddBlocked", "frmAddBlocked"}, {edit, "cmdEditBlocked", "frmEditBlocked"},
                   {remove, "cmdDeleteBlocked"}, {importFile, "cmdImportBlocked"},
                   {exportFile, "cmdExportBlocked"}},
       .texts = &kSender, .file = SenderFile::blocked, .takesFrom = SenderFile::approved,
       .barredBy = SenderFile::ignored, .tells = Tells::mailProgram, .manyRows = true},
      {.page = "IgnoredSenders", .name = "lstIgnoredSenders",
       .buttons = {{add, "cmdAddIgnoredSender", "frmAddIgnoredSender"},
                   {edit, "cmdEditIgnoredSender", "frmEditIgnoredSender"}, {remove, "cmdDeleteIgnoredSender"}},
       .texts = &kSender, .file = SenderFile::ignored, .tells = Tells::mailProgram, .deletesQuietly = true,
       .editsWithoutComment = true, .buttonsWaitForRow = true},
      {.page = "NotSentToMe", .name = "lstToAddresses",
       .buttons = {{add, "cmdAddToAddress", "frmAddTo"}, {edit, "cmdEditToAddress", "frmEditTo"},
                   {remove, "cmdDeleteToAddress"}},
       .texts = &kOwnAddress, .file = SenderFile::mine, .tells = Tells::engines, .manyRows = true},

      {.page = "ApprovedIP", .name = "lstApprovedIPs",
       .buttons = {{add, "cmdAddApprovedIP", "frmAddApprovedIP"}, {edit, "cmdEditApprovedIP", "frmEditApprovedIP"},
                   {remove, "cmdDelApprovedIP"}, {help, "cmdHelpSpecifyIPApproved", "help_pp_3c.html#8"}},
       .texts = &kIpRange},
      {.page = "BlockedIP", .name = "lstBlockedIPs",
       .buttons = {{add, "cmdAddBlockedIP", "frmAddBlockedIP"}, {edit, "cmdEditBlockedIP", "frmEditBlockedIP"},
                   {remove, "cmdDeleteBlockedIP"}, {help, "cmdHelpSpecifyIPBlocked", "help_pp_3d.html#9"}},
       .texts = &kIpRange},
      {.page = "IgnoreIPs", .name = "lstIgnoredIPs",
       .buttons = {{add, "cmdAddIgnoreIP", "frmAddIgnoredIP"}, {edit, "cmdEditIgnoreIP", "frmEditIgnoredIP"},
                   {remove, "cmdDeleteIgnoreIP"}, {help, "cmdHelpSpecifyIP", "help_pp_3e.html#ignoredcountries"}},
       .texts = &kIpRange},

      {.page = "ApprovedDomains", .name = "lstAppDomain",
       .buttons = {{add, "cmdAppDomainAdd", "frmAddApprovedDomain"},
                   {edit, "cmdAppDomainEdit", "frmEditApprovedDomain"}, {remove, "cmdAppDomainDelete"}},
       .texts = &kDomain},
      {.page = "BlockedDomains", .name = "lstBlockDomain",
       .buttons = {{add, "cmdBlockDomainAdd", "frmAddBlockedDomain"},
                   {edit, "cmdBlockDomainEdit", "frmEditBlockedDomain"}, {remove, "cmdBlockDomainDelete"}},
       .texts = &kDomain},
      {.page = "IgnoreDomains", .name = "lstIgnDomain",
       .buttons = {{add, "cmdIgnDomainAdd", "frmAddIgnoredDomain"},
                   {edit, "cmdIgnDomainEdit", "frmEditIgnoredDomain"}, {remove, "cmdIgnDomainDelete"}},
       .texts = &kDomain},

      {.page = "RBLs", .name = "lstRBLs",
       .buttons = {{add, "cmdAddRBL", "frmAddRBL"}, {remove, "cmdDeleteRBL"}}, .texts = &kRbl},
      {.page = "SURBLs", .name = "lstDnsbl",
       .buttons = {{add, "cmdDnsblAdd", "frmAddDNSBL"}, {remove, "cmdDnsblDelete"}, {reset, "cmdDnsblReset"}},
       .texts = &kDnsbl},

      {.page = "CountryBlocking", .name = "lstBlockedCountries",
       .buttons = {{selectAll, "cmdCountryCheckAll"}, {clearAll, "cmdCountryUncheckAll"},
                   {reset, "cmdCountryReset"}},
       .offers = Offers::countries},
      {.page = "IgnoredCountries", .name = "lstIgnoredCountries",
       .buttons = {{selectAll, "cmdIgnoredCountryCheckAll"}, {clearAll, "cmdIgnoredCountryUncheckAll"},
                   {reset, "cmdIgnoredCountryReset"}},
       .offers = Offers::countries},
      {.page = "BlockedCharset", .name = "tvCharsets",
       .buttons = {{selectAll, "cmdBlockCharsetsCheckAll"}, {clearAll, "cmdBlockCharsetsUncheckAll"},
                   {reset, "cmdBlockedCharsetReset"}},
       .offers = Offers::charsets},
      {.page = "PreferredLanguages", .name = "lstPrefLanguage", .offers = Offers::languages},
  };
  // clang-format on
  return table;
}

const ListRow* listOf(std::string_view page) {
  // Compares the page field of each row with the exact, case-sensitive name and stops at the first
  // match. A second row for the same page would never be found.
  const auto row = std::ranges::find(listTable(), page, &ListRow::page);
  // Having no list is a normal answer, for example for "General", so the caller gets null and must
  // check for it.
  return row == listTable().end() ? nullptr : &*row;
}

}  // namespace Quellex::admin
