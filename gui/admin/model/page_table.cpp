/*
 * Describes the options window as data: its pages, their place in the tree, and the words,
 * picture, help topic and extra that each one shows. pageTable builds the table once and pageOf
 * looks a page up by its node name. That name ties everything together: a child names its parent's
 * node, and the rows of the settings table and the list table name the node of the page they
 * belong to. Renaming a node therefore means changing the children and those tables as well. The
 * constants above the table hold sentences that appear in it twice.
 */
#include "gui/admin/model/page_table.h"

#include <algorithm>
#include <stdexcept>
#include <string>

#include "gui/admin/model/texts.h"

namespace Quellex::admin {
namespace {

// Used twice: under the heading "I.P. Addresses" on the ApproveMessage page, and as the text of
// the ApprovedIP page itself. Sharing the constant keeps the summary and the page from drifting
// apart, so any new wording has to read well in both places.
constexpr std::string_view kApprovedIps =
    "Mail that is sent from an I.P. address that is on this list will be treated as legitimate mail.";
// Serves the BlockMessage summary and the BlockedIP page in the same way. It has to stay the
// counterpart of the sentence for approved addresses: one list makes mail legitimate, the other
// makes it spam.
constexpr std::string_view kBlockedIps =
    "Mail that is sent through an I.P. address that is on this list will be treated as spam.";
// This is the text of the BlockedCharset page and also of the "Character Sets" topic on
// BlockMessage. That topic is marked hidden by the true at the end of its braces; the "Languages"
// topic above it has a sentence of its own, so a change here does not reach that one.
constexpr std::string_view kBlockedLanguages = "Check languages that you wish to block.";
// Appears on the IgnoreLists summary and on the IgnoredSenders page. The promise in it is kept by
// the list table, where the BlockedSenders row names the ignored list in barredBy; if that rule
// changes, this sentence must change too. Adjacent literals are joined with nothing between them,
// so the space before the closing quote is needed: without it the text would read "your
// own,which".
constexpr std::string_view kIgnoredSenders =
    "Some spam pretends to be from legitimate addresses.  You can enter email addresses, such as your own, "
    "which should not be added to the blocked list.";
// Shared by the "Countries" topic of IgnoreLists and the IgnoredCountries page. The blocked
// countries have separate wording, since a choice there means the opposite: mail from those
// countries is assumed to be spam.
constexpr std::string_view kIgnoredCountries = "Select the countries of origin of your legitimate messages.";
// A note rather than a text, so it is shown at the end of the page. Both country pages,
// CountryBlocking and IgnoredCountries, carry it, because a choice made on either has no effect
// until the table of countries exists.
constexpr std::string_view kNeedsCountries =
    "This counts only with a table of countries, which a new installation lacks. Help tells more.";
// The note of both blacklist pages, RBLs and SURBLs. It warns the user that checking more lists
// also raises the chance of a wrong verdict, as a single hit can be enough.
constexpr std::string_view kOneHit = "A hit in one checked list can be enough to mark a message as spam.";
// Read on the IgnoreLists summary and on the IgnoreIPs page. It says that an ignored address skips
// the other lists, which is not the same as being approved, and the wording should keep that
// difference.
constexpr std::string_view kIgnoredIps =
    "I.P. addresses that are on this list will not be checked against any other lists such as RBLs.";
// Read on the IgnoreLists summary and on the IgnoreDomains page. It speaks of names found in the
// body of a message, not of its sender; the pages ApprovedDomains and BlockedDomains draw the same
// line in their own texts.
constexpr std::string_view kIgnoredDomains =
    "These domains and IPs will be ignored when they appear in the body of an e-mail message.";

}  // namespace

// Row order is tree order: a parent comes first and its children follow it directly. The number is
// an identity, not a position: Netcheck has number 6 but stands at index 2. The fields are filled
// by position, so a row that sets topics must also spell out the empty note and "none" before
// them. Topics are written by hand and do not follow from the child pages: ApproveMessage has four
// children but three topics. A new page needs a unique number, an icon with the name of its
// picture, and a help topic that exists or is empty.
const std::vector<Page>& pageTable() {
  using enum Page::Extra;
  // clang-format off
  static const std::vector<Page> table = {
      {0, kRootNode, "", kTitle, kTitle, "product", kContentsTopic, "", "", welcome},

      {1, "General", "Root", "General Options", "General Options", "general", kContentsTopic,
       "In general options you can configure Tolvane Anti-Spam to your own specific needs.", "", none,
       {{"network", "Spam Network Check", "Ask the Tolvane Network what it knows about a message."},
        {"update", "Rule Updates", "Keep the spam filters up to date."},
        {"statistics", "StatShare", "Share statistics to improve accuracy."},
        {"bell", "Notification of New Upgrades", "Learn of new releases."},
        {"server", "Proxy Server Support", "Reach the Internet through a proxy server."},
        {"folder", "Scan Outlook Express Folders", "Learn from the mail that you have sorted."},
        {"shield", "SPF (Sender Policy Framework)", "Find forged sender addresses."},
        {"language", "Preferred Languages", "Tell the filter which languages you read."}}},
      {6, "Netcheck", "General", "Enable Spam Network Check", "Spam Network Check", "network",
       "help_pp_3a.html#networkcheck",
       "The Tolvane Network tracks millions of messages in real-time to determine which messages are sent in "
       "bulk and whether the bulk messages are wanted by users.",
       "Nothing is asked until a server is named: Help tells more. The network then learns who sent a message "
       "and where its links lead, but not its text."},
      {5, "RuleUpdate", "General", "Enable Rule Updates", "Rule Updates", "update",
       "help_pp_3a.html#ruleupdates",
       "Tolvane Anti-Spam can automatically download spam filters from the Tolvane Anti-Spam network.",
       "Nothing is fetched until a server is named: Help tells more. The rules that you have stay in use."},
      {42, "StatShare", "General", "Enable StatShare", "Enable StatShare", "statistics", "",
       "Send anonymous statistics to Tolvane to improve accuracy.",
       "Nothing is sent until a server is named: Help tells more. The counts can name words and addresses of "
       "mail that you sorted."},
      {4, "NotificationUpgrades", "General", "Enable Notification of New Upgrades",
       "Notification of New Upgrades", "bell", "help_pp_3a.html#notification",
       "Enable notification of new upgrades.",
       "Nothing is installed without a question, and nothing is found until a server is named. Help tells more."},
      {10, "ProxySupport", "General", "Enable Proxy Server Support", "Proxy Server Support", "server",
       "help_pp_3a.html#proxy", "Connect to Tolvane Anti-Spam servers through the following proxy :",
       "Only for networks that reach the web through a proxy. POP mail does not go this way."},
      {12, "ScanOE", "General", "Enable Scanning of Outlook Express Folders", "Scan Outlook Express Folders",
       "folder", "help_pp_3b.html#oescan",
       "If you use Outlook Express 5 or 6, you can improve the accuracy of your spam filtering by allowing "
       "Tolvane Anti-Spam to periodically scan your Outlook Express folders for legitimate and spam "
       "messages.",
       "With any other mail program run the tool qxfolders after sorting: a scan sees only what it last wrote. "
       "A change of the switch or the interval counts once this program and the launcher start again.",
       scanNow},
      {39, "SPF", "General", "Enable SPF (Sender Policy Framework)", "Enable SPF (Sender Policy Framework)",
       "shield", "help_pp_3a.html#spf",
       "Check for forged sender addresses by using email domain's Sender Policy Framework policy.",
       "By itself this checks only the domains that the rules know. Expert Options extends it to all."},
      {38, "PreferredLanguages", "General", "Preferred Languages", "Preferred Languages", "language",
       "help_pp_3a.html#languages", "Please select the languages you read."},

      {32, "POPProxyOptions", "Root", "POP Proxy Options", "POP Proxy Options", "mail", "help_pp_3g.html",
       "If you use a POP email client other than Outlook Express, you will be using the Tolvane Anti-Spam "
       "POP Proxy to tag and filter your incoming messages.  These options allow you to configure the "
       "Tolvane Anti-Spam POP Proxy.", "", none,
       {{"port", "Incoming Listening Port", "Where your mail program finds the proxy."},
        {"tag", "Subject Modification", "Mark spam in its subject, where you can see it."},
        {"flag", "Spam Flagging", "Mark spam in its header, where your mail program can sort by it."}}},
      {2, "IncomingListeningPort", "POPProxyOptions", "Incoming Listening Port", "Inbound Listening Port",
       "port", "help_pp_3g.html#listeningport",
       "This specifies the port that the Proxy will listen to for incoming connections.",
       "The port must be free and above 1023. A new one counts after Stop and Start, and your mail program "
       "needs it too."},
      {7, "SubjectModification", "POPProxyOptions", "Enable Subject Modification", "Subject Modification",
       "tag", "help_pp_3g.html#modification"},
      {8, "SpamFlagging", "POPProxyOptions", "Enable Spam Flagging", "Spam Flagging", "flag",
       "help_pp_3g.html#flagging"},

      {21, "ApproveMessage", "Root", "Approve Options", "Approve Options", "approve", "help_pp_3c.html",
       "Tolvane's Approve Options allow you to prevent mail from colleagues, friends and family being "
       "mistaken for spam.  If a message is from some one in one of the approve lists, Tolvane Anti-Spam "
       "will never consider it to be spam.", "", none,
       {{"sender", "Senders",
         "If you find a legitimate email in your spam folder, you can put it on this list to prevent Tolvane "
         "Anti-Spam from ever making that mistake again."},
        {"address", "I.P. Addresses", kApprovedIps},
        {"at", "My Email Addresses",
         "You can give preference to messages that are explicitly addressed to you."}}},
      {13, "ApprovedSenders", "ApproveMessage", "Senders", "Approved Senders", "sender", "help_pp_3c.html",
       "Messages from Approved Senders will never be filtered as spam.  You can enter an email address "
       "(ann@example.org) or a domain (example.org).  A domain approves every address at that domain."},
      {15, "ApprovedIP", "ApproveMessage", "I.P. Addresses", "Approved I.P. Addresses", "address",
       "help_pp_3c.html#8", kApprovedIps},
      {40, "ApprovedDomains", "ApproveMessage", "Domains", "Approved Domains", "link",
       "help_pp_3c.html#domains",
       "These domains and IPs will be approved when they appear in the body of an e-mail message."},
      {11, "NotSentToMe", "ApproveMessage", "My Email Addresses", "My Email Addresses", "at",
       "help_pp_3c.html#notmyaddress",
       "Give preference to incoming emails with the following \"To:\" addresses:",
       "These count only with the line \"restrict_to_me = yes\" in quellex.conf. Help tells more."},

      {22, "BlockMessage", "Root", "Block Options", "Block Options", "block", "help_pp_3d.html", "", "", none,
       {{"sender", "Senders",
         "If you get lots of spam from a few email addresses, you can enter the email address here and "
         "Tolvane Anti-Spam will treat everything from them as spam."},
        {"country", "Countries",
         "E-mail messages travel through one or more countries to reach you.  You can choose to reject "
         "messages from countries that may be used by spammers."},
        {"address", "I.P. Addresses", kBlockedIps},
        {"language", "Languages",
         "Messages that contain the character sets you select will be treated as spam."},
        {"list", "Public Blacklists (RBLs)",
         "Public blacklists are filtering services on the Internet that track Internet addresses that allow "
         "spam to travel through them.  Enabling public blacklists may increase the amount of spam that is "
         "caught."},
        {"language", "Character Sets", kBlockedLanguages, true}}},
      {14, "BlockedSenders", "BlockMessage", "Senders", "Blocked Senders", "sender", "help_pp_3d.html",
       "You can enter an email address (offers@example.com) or a domain (example.com).  A domain blocks "
       "every address at that domain."},
      {18, "CountryBlocking", "BlockMessage", "Countries", "Blocked Countries", "country",
       "help_pp_3d.html#8", "Select the countries from which you want to assume all mail will be spam.",
       kNeedsCountries},
      {17, "BlockedIP", "BlockMessage", "I.P. Addresses", "Blocked I.P. Addresses", "address",
       "help_pp_3d.html#9", kBlockedIps},
      {41, "BlockedDomains", "BlockMessage", "Domains", "Blocked Domains", "link", "help_pp_3d.html#domains",
       "These domains and IPs will be blocked when they appear in the body of an e-mail message."},
      {16, "BlockedCharset", "BlockMessage", "Languages", "Blocked Languages", "language",
       "help_pp_3d.html#10", kBlockedLanguages},
      {19, "RBLs", "BlockMessage", "Public Blacklists (RBLs)", "Public Blacklists", "list",
       "help_pp_3d.html#12", "Select the public blacklists you want to use to detect spam.", kOneHit},
      {36, "SURBLs", "BlockMessage", "Public IP/Domain Body Blacklists", "Public IP/Domain Body Blacklists",
       "list", "help_pp_3d.html#dnsbl",
       "Select the public IP/Domain Body blacklists used to detect spam IP/Domains in the body of the "
       "message.", kOneHit},

      {25, "IgnoreLists", "Root", "Ignore Lists", "Ignore Lists", "ignore", "help_pp_3e.html",
       "The Ignore Lists helps you avoid to mistakenly block addresses and messages.", "", none,
       {{"sender", "Senders", kIgnoredSenders},
        {"country", "Countries", kIgnoredCountries},
        {"address", "I.P. Addresses", kIgnoredIps},
        {"link", "Domains", kIgnoredDomains}}},
      {34, "IgnoredSenders", "IgnoreLists", "Senders", "Ignored Senders", "sender",
       "help_pp_3e.html#ignoredsenders", kIgnoredSenders},
      {35, "IgnoredCountries", "IgnoreLists", "Countries", "Ignored Countries", "country",
       "help_pp_3e.html#ignoredcountries", kIgnoredCountries, kNeedsCountries},
      {28, "IgnoreIPs", "IgnoreLists", "I.P. Addresses", "I.P. Addresses to Ignore", "address",
       "help_pp_3e.html", kIgnoredIps},
      {37, "IgnoreDomains", "IgnoreLists", "Domains", "Ignored Domains", "link",
       "help_pp_3e.html#ignoreddomains", kIgnoredDomains},

      {23, "AdvancedOptions", "Root", "Advanced Options", "Advanced Options", "advanced", "help_pp_3f.html",
       "Advanced Options allow further control over the performance of Tolvane Anti-Spam", "", none,
       {{"training", "Word Training", "Learn the words of your mail and of your spam."},
        {"rules", "Rules", "Test messages for the known signs of spam."},
        {"clock", "Spam Scoring Timeout", "Limit how long a message waits for its score."},
        {"list", "BL Expert Options", "Choose when and how public blacklists are asked."},
        {"gauge", "Expert Options", "Automatic training, the analysis header and SPF in detail."}}},
      {20, "WordTraining", "AdvancedOptions", "Enable Word Training", "Enable Word Training", "training",
       "help_pp_3f.html#1", "",
       "The filter learns from the mail that you sort into your Block and Approve folders.", training},
      {26, "EnableRules", "AdvancedOptions", "Enable Rules", "Enable Rules", "rules", "help_pp_3f.html#2",
       "Apply thousands of automatically updated rules and tests to detect spam.",
       "The scoring daemon keeps extended rules off, whatever is chosen here."},
      {9, "ScoringTimeout", "AdvancedOptions", "Enable Spam Scoring Timeout", "Spam Scoring Timeout", "clock",
       "help_pp_3f.html#4", "", "A message that gets no score in time is delivered as wanted mail."},
      {27, "RBLExpert", "AdvancedOptions", "BL Expert Options", "BL Expert Options", "list",
       "help_pp_3f.html#3", "",
       "These count only for the public blacklists that are checked under Block Options."},
      {24, "Expert", "AdvancedOptions", "Expert Options", "Expert Options", "gauge", "help_pp_3f.html#4a"},

      // No row of the tree leads to these.
      {3, "LoadAdminConsole", "", "", "Load Admin Console", "general", kContentsTopic,
       "Load Admin console in system tray when Windows starts."},
      {29, "ConfirmBA", "", "", "Enable Block/Approve Confirmations", "approve", kContentsTopic,
       "Tolvane Anti-Spam can ask you to confirm whenever you block or approve an address or a domain."},
      {30, "OESpamThreshold", "", "", "Outlook Express Spam Threshold", "gauge", kContentsTopic},
      {31, "OEOptions", "", "", "Outlook Express Options", "mail", kContentsTopic,
       "If you use Outlook Express to download email from POP accounts, Tolvane Anti-Spam provides an "
       "Outlook Express plugin which you can use to filter spam messages. These settings allow you to "
       "configure the spam filter strength and other options of the Outlook Express plugin."},
      {33, "EnableOEPlugin", "", "", "Enable Outlook Express Plugin", "port", kContentsTopic,
       "Tolvane Anti-Spam now has an Outlook Express plugin which allows you  to filter spam messages.  With "
       "this plugin enabled, you will see a toolbar in Outlook Express where you can easily block and "
       "approve messages and change your settings.  Also note that if the Outlook Express plugin is enabled, "
       "no configuration is required to download messages with the pop proxy."},
  };
  // clang-format on
  return table;
}

// Finds the page for a node name and returns a reference into the table, which lives until the
// program ends, so callers may keep it. Unlike listOf, which answers null, this treats an unknown
// name as a mistake in the program and throws. Pages outside the tree, such as OEOptions, are
// found as well, since only the node counts and not the parent.
const Page& pageOf(std::string_view node) {
  // The projection makes find compare the node of each page and not the whole Page. The match is
  // exact: "General" is found, while "general", which is only a picture name, is not.
  const auto page = std::ranges::find(pageTable(), node, &Page::node);
  // This check must come before the dereference below, because the end iterator refers to no page.
  // The view is turned into a string so that it can be joined to the message, which then names the
  // node that was asked for.
  if (page == pageTable().end()) throw std::logic_error("no page " + std::string(node));
  return *page;
}

}  // namespace Quellex::admin
