/*
 * Prepares the state that the administration program shares and answers questions about the first
 * start and file versions. The constructor loads the site settings, which the proxy settings need;
 * InitializeObjects() then loads quellex.conf, merges former sender lists into the present ones
 * and takes over the sign that the installation left. Only a failure with quellex.conf makes it
 * return false, while the later steps log the errors they catch and carry on with what they have.
 */
#include "gui/admin/model/admin_state.h"

#include "apps/common/installation.h"
#include "engine/base/text.h"
#include "gui/common/console_log.h"
#include "gui/common/reg_op.h"
#include "platform/version_note.h"

namespace Quellex::admin {
namespace {

struct ListFile {
  AddressList AdminState::*list;
  std::string_view name;
  std::string_view formerName = {};
};

// In the order of SenderFile.
constexpr ListFile kListFiles[] = {
    {&AdminState::ApprovedList, "approved_senders", "approvedsenders"},
    {&AdminState::BlockedList, "blocked_senders", "blockedsenders"},
    {&AdminState::IgnoredList, "quellexignored.txt"},
    {&AdminState::MyAddressList, "quellexme.txt"},
};

SiteSettings loadSite(const std::string& folder) {
  const SiteSettingsResult site = readSiteSettings(folder + "conf/site.conf");
  // Error and warning are both only logged; the settings are returned in either case.
  for (const std::string& problem : {site.error, site.warning}) {
    if (!problem.empty()) WriteLog(problem);
  }
  return site.settings;
}

// The former file stays where it is until its entries are safe in the present one.
void migrate(const std::string& former, AddressList& list) try {
  if (!FileExists(former)) return;
  // If reading or merging throws, the renaming below is skipped, so the former file is found again
  // at the next start.
  list.Change({}, FileList::readEntries(former));
  // The first backup takes ".bak". Once that exists, later ones take ".qxbak", so the first is
  // kept.
  const std::string backup = former + (FileExists(former + ".bak") ? ".qxbak" : ".bak");
  if (!platform::replaceFile(former, backup)) throw RaisedError::ofFile(backup);
} catch (const RaisedError& error) {
  LogError("InitializeObjects", error);
}

int OEVersion() try {
  const RegOp key(RegOp::Root::HKEY_LOCAL_MACHINE, "Software\\Microsoft\\Outlook Express");
  const std::string version = textOf(key.Value("MediaVer"));
  // Without a version the result is 5, as it is after an error. Otherwise the first character
  // decides: "4,72" gives 4 and "6,0" gives 6.
  if (version.empty()) return 5;
  if (!isDigit(version[0])) throw RaisedError::typeMismatch();
  return version[0] - '0';
} catch (const RaisedError& error) {
  LogError("OEVersion", error);
  return 5;
}

void readDebugLevel(const QXProxyConf& conf) {
  const std::string text = conf.GetValue("dbg_verbose_level");
  const ParsedLong level = parseLong(text);
  // An end of 0 means that no number was found at the start, as in "loud". That is logged, but a
  // missing or empty setting isn't.
  if (!text.empty() && level.end == 0)
    WriteLog("Main() : Error " + RaisedError::typeMismatch().text() + " in dbg_verbose_level");
  SetDebugLevel(level.value);
}

// The installation leaves this sign when the user reads mail with Outlook Express.
void takeOverUsingOE(QXProxyConf& conf) try {
  if (textOf(RegOp::product().Value("UsingOE")) != "1") return;
  conf.SetValue("oe_scan", "yes");
  conf.WriteValue("oe_scan", "yes");
  // Deleted last: if storing the setting throws, the sign remains and the next start tries again.
  RegOp::product().DeleteValue("UsingOE");
} catch (const RaisedError& error) {
  WriteLog("Main() : Error " + error.text());
}

}  // namespace

// Members are initialized in the order of their declaration, so folder must stay declared before
// site, and site before ProxyConf.
AdminState::AdminState(Messenger& messenger)
    : user(messenger), folder(program_folder()), site(loadSite(folder)), ProxyConf(messenger, site) {}

StartFlags ParseCommandLine(const CommandLine& commandLine) {
  StartFlags flags;
  for (const std::string& argument : commandLine.arguments()) {
    // "|=" keeps a flag once it is set, whatever arguments follow; unknown ones are ignored.
    flags.HideFlag |= equalNoCase(argument, "-hide");
    flags.InstallFlag |= equalNoCase(argument, "-install");
  }
  return flags;
}

bool AdminState::InitializeObjects() {
  const std::string conf = folder + "conf/";
  try {
    ProxyConf.ConfigurationFile(conf + "quellex.conf");
    // Asked for again rather than reusing the path given above, so the test applies to what
    // ProxyConf now holds.
    if (!FileExists(ProxyConf.ConfigurationFile())) return false;
    ProxyConf.Load();
  } catch (const RaisedError& error) {
    WriteLog("InitializeObjects Error " + error.text());
    return false;
  }
  for (const ListFile& file : kListFiles) {
    AddressList& senders = this->*file.list;
    senders.FileLocation(conf + std::string(file.name));
    if (!file.formerName.empty()) migrate(conf + std::string(file.formerName), senders);
  }
  WebBase = "http://" + ProxyConf.webHost();
  readDebugLevel(ProxyConf);
  OEMajorVersion = OEVersion();
  takeOverUsingOE(ProxyConf);
  return true;
}

void AdminState::CheckOEWizardFirstRun() {
  if (!InstallFlag || OEMajorVersion < 5) return;
  // With the value already stored, InstallFlag stays set. Only the call that stores it clears the
  // flag.
  if (RegOp::product().Value("RanOEWizard") == Variant("1")) return;
  InstallFlag = false;
  RegOp::product().Value("RanOEWizard", "1");
}

// The enumerator is the index into kListFiles, so a new one needs its entry at the same position.
AddressList& AdminState::list(SenderFile file) { return this->*kListFiles[static_cast<int>(file)].list; }

std::string GetFileVersion(const std::string& path) {
  const auto version = platform::fileVersion(path);
  if (!version) return {};
  const auto [major, minor, build, revision] = *version;
  // Build and revision become one number, which is 0 only when both are. Build 1 and revision 7
  // give 65543 and print as "01.07"; two zeros print as "0000".
  const auto low = static_cast<int32_t>(uint32_t{build} << 16 | revision);
  return formatString("%d.%02d.", major, minor) +
         (low <= 0 ? formatString("%.4d", low) : formatString("%02d.%02d", build, revision));
}

void LogFileVersions() {
  // The name in the log, and that of the file.
  constexpr std::pair<const char*, const char*> kFiles[] = {{"qxserve.exe", "qxserve"},
                                                            {"pinlet.dll", "libpinlet.so"},
                                                            {"launcher.exe", "launcher"},
                                                            {"qxcore.dll", "libqxcore.so"}};
  std::string block = "Plenar File Versions\r\nadmin.exe : " + ownRelease();
  for (const auto& [name, file] : kFiles) {
    const std::string path = program_folder() + file;
    // A file that exists without a version is logged with nothing after the colon, which sets it
    // apart from one not found.
    block += "\r\n" + std::string(name) + (FileExists(path) ? " : " + GetFileVersion(path) : " not found");
  }
  WriteLog(block);
}

}  // namespace Quellex::admin
