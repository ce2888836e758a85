#include "gui/boxsweep/scan/scan_run.h"

#include <cerrno>

#include "apps/common/installation.h"
#include "apps/common/silent_settings.h"
#include "engine/base/text.h"
#include "gui/boxsweep/identity/oe_identity.h"
#include "gui/boxsweep/scan/folder_pass.h"
#include "gui/boxsweep/store/dbx.h"
#include "gui/common/conf.h"
#include "gui/common/console_log.h"
#include "gui/common/numbers.h"
#include "gui/common/reg_op.h"
#include "platform/code_page.h"
#include "platform/user_folder.h"

namespace Quellex {
namespace {

// A step that fails is logged, and the run goes on.
template <class Step>
void attempt(const char* name, Step step) try {
  step();
} catch (const RaisedError& error) {
  LogError(name, error);
}

int64_t readScanLimit() {
  const std::string text = textOf(RegOp::product().Value("scan_limit"));
  const auto megabytes = text.empty() ? 0 : wholeNumber(text);
  if (!megabytes) throw RaisedError::typeMismatch();
  if (*megabytes >= 2048) throw RaisedError(6, "Overflow");
  return int64_t{*megabytes} * 1024 * 1024;
}

// Whether the mail program has a store: it has none until the user has made folders.
bool hasStore(const std::string& root) {
  return platform::listFolder(platform::findIgnoringCase(root)).has_value();
}

// The name of the store file of a pass's folder; empty when the list of folders can't be read or doesn't name
// it. A folder that the list doesn't name was deleted by the user, and is noted as read: its messages may lie
// in another folder now.
std::string GetFolderFilename(const Pass& pass, std::string_view name, const std::string& storeRoot,
                              const ScanContext& context) try {
  const std::string path = storeRoot + "Folders.dbx";
  WriteTrace("folders.dbx = " + path);
  CDbx dbx;
  if (!dbx.openFile(path, context.limit)) {
    if (hasStore(storeRoot)) context.limit.ToList("Unable to open " + path);
    WriteLog("Unable to open " + path);
    return {};
  }
  for (const CDbx::Item item : dbx.Folders()) {
    const CFolder folder = dbx.readFolder(item);
    WriteTrace(folder.name + ":" + folder.FileName);
    const bool inStore = folder.FileName.find('/') == std::string::npos;
    // Who edits the settings by hand stores "Müll" as UTF-8, which is read as "MÃ¼ll".
    const bool isNamed =
        equalNoCase(folder.name, name) || equalNoCase(platform::utf8FromWindows1252(folder.name), name);
    if (inStore && isNamed && startsWithNoCase(folder.FileName, folder.name)) return folder.FileName;
  }
  context.readFolders.insert(pass.folder);
  return {};
} catch (const RaisedError& error) {
  LogError("GetFolderFilename", error);
  return {};
}

struct SortedFiles {
  std::string block, approve;
};

SortedFiles GetBlockApproveFiles(const Conf& conf, const std::string& storeRoot, const ScanContext& context) {
  const auto find = [&](const Pass& pass, const char* setting, const std::string& traceName) {
    const std::string name =
        lowered(conf.Exists(setting) ? conf.GetValue(setting) : std::string(silentSetting(setting)));
    const std::string file = GetFolderFilename(pass, name, storeRoot, context);
    WriteTrace(traceName + " = " + file);
    if (!name.empty() && file.empty()) WriteLog("Unable to find the folder " + name);
    return file;
  };
  return {.block = find(ScanUncaughtSpam, "oe_block_folder", "gBlockFolder_Filename"),
          .approve = find(ScanCaughtLegit, "oe_approve_folder", "gApproveFolder_filename")};
}

void scanFolders(const OEIdentity& identity, const Conf& conf, const ScanContext& context) {
  const auto& ToList = context.limit.ToList;
  const std::string root = identity.StoreRoot() + "/";
  ToList("Importing Outlook Express block list ...");
  attempt("BlockedSenders", [&] { context.lists.BlockedSenders(identity.BlockedListItems()); });
  WriteTrace("gStoreRoot = " + root);
  WriteTrace("Processed OE Blocked List ");
  WriteTrace("Store Root = " + identity.StoreRoot());

  ToList("Scanning Inbox ...");
  runPass(PreviousFrom, root + GetFolderFilename(PreviousFrom, "inbox", root, context), context);
  WriteTrace("Processed Inbox");
  ToList("Scanning Sent Items ...");
  runPass(ScanNewSentEmails, root + GetFolderFilename(ScanNewSentEmails, "sent items", root, context),
          context);
  WriteTrace("Processed Sent Items");

  const SortedFiles files = GetBlockApproveFiles(conf, root, context);
  ToList("Scanning approve folder ...");
  runPass(ScanCaughtLegit, root + files.approve, context);
  WriteTrace("Processed approve folder");
  ToList("Scanning block folder ...");
  runPass(ScanUncaughtSpam, root + files.block, context);
  WriteTrace("Processed block folder");

  // The approve folder is scanned by its usual file name, too, since the list may not name it. That may be
  // another file than the one before, so it must not empty the id file.
  Pass again = ScanCaughtLegit;
  again.mayForget = false;
  const std::string name = conf.GetValue("oe_approve_folder");
  runPass(again, root + (name.empty() ? "Quellex Approve" : name) + ".dbx", context);
  forgetReplaced(context);
}

}  // namespace

platform::FileLock claimScan() {
  const std::string folder = platform::runtimeFolder();
  const std::string path = folder + "/boxsweep.lock";
  auto claim = folder.empty() ? platform::FileLock() : platform::FileLock::tryAcquire(path);
  if (!claim && errno != EAGAIN) LogError("Main", RaisedError::ofFile(path));
  return claim;
}

void runScan(const EngineCalls& engine, const StatusLines& ToList, std::stop_token stop) {
  const std::string confFolder = program_folder() + "conf";
  Conf conf;
  conf.ConfigFile(confFolder + "/quellex.conf");
  ScanLimit limit{.ToList = ToList};
  attempt("InitializeObjects", [&] {
    conf.Load();
    limit.bytes = readScanLimit();
  });
  const int32_t level = leadingInt(conf.GetValue("dbg_verbose_level"));
  SetDebugLevel(level);
  WriteTrace("dbg_verbose_level = " + intToString(level));

  std::string advice;
  {
    ScanLists lists(confFolder);
    Trainer trainer(engine, confFolder);
    try {
      const std::string id = OEIdentity::GetLastUserID();
      WriteTrace("identity = " + id);
      trainer.start();
      trainer.awaitLostStores(stop);
      std::array<std::set<LessonKey>, kFolders> found;
      std::set<LessonKey> readFolders;
      const OEIdentity identity(id);
      scanFolders(identity, conf, {confFolder, limit, trainer, lists, stop, found, readFolders});
      if (!hasStore(identity.StoreRoot()))
        advice = "There are no folders yet: see \"Scanning your folders\" in the help.";
      trainer.finish();
    } catch (const RaisedError& error) {
      LogError("Main", error);
      ToList(error.what());
    }
  }
  ToList("Outlook Express scan finished.");
  if (!advice.empty()) ToList(advice);
}

}  // namespace Quellex
