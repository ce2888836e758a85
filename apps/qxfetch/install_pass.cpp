/*
 * Puts downloaded files in place of the installed ones, with registry records as the list of what
 * is left to do. UpdateFiles collects the waiting files, gets the user's consent, closes the
 * programs, replaces one file after the other and starts the programs again. InstallFile removes a
 * record only after the file is in place and its version is noted, so a run that breaks off leaves
 * the rest to be found again. The note from rememberClosed covers the time in which the programs
 * are closed; recoverFromKilledRun acts on it.
 */
#include <cerrno>

#include "apps/qxfetch/running_programs.h"
#include "apps/qxfetch/update_run.h"
#include "engine/base/text.h"
#include "platform/file.h"

namespace Quellex {
namespace {

constexpr unsigned kProgramFile = 0755;

struct WaitingFile {
  std::string name;
  std::string version;
  std::string destination;
};

// The library lies beside the programs, so "sys" is the install folder too.
std::string targetOf(const UpdateRun& run, const WaitingFile& file) {
  return run.folder + (file.destination == "conf" ? "conf/" : "") + file.name;
}

std::string backupOf(const UpdateRun& run, const WaitingFile& file) {
  return run.folder + "backup/" + file.name;
}

// Those that can be installed. A record is dropped when its file is missing, or when a newer version was
// installed in another way meanwhile.
std::vector<WaitingFile> waitingFiles(const UpdateRun& run) {
  RegistryKey updates;
  if (!updates.openKeyAbs(kUpdatesKey)) return {};
  updates.DeleteValue("");
  std::vector<WaitingFile> files;
  // Records are only collected here and deleted further down, so the enumeration never runs over a
  // key that changes under it.
  for (auto record = updates.EnumValue(true); record; record = updates.EnumValue(false)) {
    if (const auto* number = std::get_if<uint32_t>(&record->value)) {
      run.log("REG_DWORD value\nvalue is '" + std::to_string(*number) + "'");
    } else if (const auto* text = std::get_if<std::string>(&record->value); text == nullptr) {
      run.log("<unknown>");
    } else if (checkFileName(record->name, run.log)) {
      // "2.1|conf" gives version "2.1" and destination "conf". Without a bar the whole text is the
      // version and the destination stays empty, which targetOf takes for the install folder.
      const size_t bar = text->find('|');
      files.push_back({record->name, text->substr(0, bar), bar == text->npos ? "" : text->substr(bar + 1)});
    }
  }
  RegistryKey installed;
  installed.openKeyAbs(kInstalledKey);
  // The predicate deletes the record as well, so the list and the registry stay in step.
  std::erase_if(files, [&](const WaitingFile& file) {
    const bool outdated = IsNewerVersion(file.version, installed.getStringValue(file.name).value_or(""));
    if (!outdated && platform::fileStatus(run.waitingFile(file.name))) return false;
    updates.DeleteValue(file.name);
    return true;
  });
  return files;
}

// False when either file is missing, so a file that was not installed before goes through
// replaceWithBackup. Sizes are compared first, which spares reading two files that must differ.
bool sameContent(const std::string& one, const std::string& other) {
  const auto first = platform::fileStatus(one);
  const auto second = platform::fileStatus(other);
  return first && second && first->size == second->size &&
         UpdateRun::FileMD5(one) == UpdateRun::FileMD5(other);
}

// A failed backup ends the attempt before the target is touched, and the old version stays in use.
// A target that doesn't exist yet needs no backup and is simply created.
bool replaceWithBackup(const UpdateRun& run, const WaitingFile& file) {
  const std::string target = targetOf(run, file);
  const auto old = platform::fileStatus(target);
  if (!old) {
    run.log(errno == ENOENT ? "File not found.  Backup not necessary."
                            : "Error: Invalid file handle " + intToString(errno));
  } else if (platform::copyFile(target, backupOf(run, file), old->permissions)) {
    run.log("Backup " + file.name);
  } else {
    run.log("Error: " + file.name + " backup failed " + intToString(errno));
    return false;
  }

  // A replaced file keeps the permissions it had. Only a new one gets a default, which depends on
  // its destination.
  const unsigned permissions = old                          ? old->permissions
                               : file.destination == "conf" ? platform::kPublicFile
                                                            : kProgramFile;
  if (platform::copyFile(run.waitingFile(file.name), target, permissions)) return true;
  run.log("Error " + intToString(errno) + " : Unable to update " + file.name);
  return false;
}

bool InstallFile(const UpdateRun& run, const WaitingFile& file) {
  // A run that was killed may have put it in place already; the backup is then the only old copy.
  if (!sameContent(run.waitingFile(file.name), targetOf(run, file)) && !replaceWithBackup(run, file))
    return false;
  RegistryKey installed;
  RegistryKey updates;
  // The order matters: the waiting record goes only once the new version is written. If that
  // fails, the record stays, and a later run finds equal content, skips the copy and tries the
  // registry again.
  if (installed.Create(kInstalledKey) && installed.WriteString(file.name, file.version) &&
      updates.openKeyAbs(kUpdatesKey)) {
    updates.DeleteValue(file.name);
  }
  run.log("Updated " + file.name + " v" + file.version);
  return true;
}

// A fresh download skips the first question, but not the one about closing programs. A stop
// request is looked at last, because the user may take long to answer; after this, UpdateFiles
// runs through to its end.
bool userAgrees(const UpdateRun& run, bool freshDownload) {
  if (!freshDownload) {
    const UpdateUser::Answer answer = run.ask(UpdateUser::Question::install);
    if (!answer.yes) {
      RegistryKey application;
      if (answer.noReminder && application.openKeyAbs(kApplicationKey)) application.DeleteKey("Updates");
      run.log("Updates canceled");
      return false;
    }
  }
  const auto question = closingQuestion();
  return (!question || run.user.confirm(*question)) && !run.stop.stop_requested();
}

// With three files of which a and b failed, both sentences appear, the second naming "a, b". When
// all failed, the sizes are equal and the first sentence is left out.
std::string lastMessage(size_t fileCount, const std::vector<std::string>& failed) {
  std::string text = failed.size() < fileCount ? "Updates completed." : "";
  if (failed.empty()) return text;
  text += text.empty() ? "" : "\n\n";
  text += "These files could not be updated: ";
  joinStrings(text, failed, ", ");
  return text + ". The reason is in updates.log.";
}

}  // namespace

void UpdateFiles(const UpdateRun& run, bool freshDownload) {
  run.log("UpdateFiles()");
  const std::vector<WaitingFile> files = waitingFiles(run);
  if (files.empty() || !userAgrees(run, freshDownload)) return;

  run.log("About to call Isprocessrunning");
  // Must come before closePrograms, after which no proxy would be found running. The note is
  // written before the closing, too, so that being killed at any later point leaves it behind.
  const Proxies proxies = runningProxies();
  rememberClosed(proxies);
  closePrograms();
  std::vector<std::string> failed;
  for (const WaitingFile& file : files) {
    // One failure doesn't keep the other files from being installed, and the programs are started
    // again in either case.
    if (!InstallFile(run, file)) failed.push_back(file.name);
  }
  const bool mailFlows = startPrograms(run.folder, proxies);
  forgetClosed();
  std::string message = lastMessage(files.size(), failed);
  if (!mailFlows) {
    run.log("Error: The proxy did not start again.");
    message +=
        "\n\nThe mail proxy did not start again. proxyreport.txt may tell why; the old files are in the "
        "folder backup.";
  }
  run.user.tell(message);
}

// Does nothing unless a note was left. The file at which the run broke off still has its record,
// so waitingFiles names it for the clearing. Nothing is installed here; the records stay for the
// next UpdateFiles.
void recoverFromKilledRun(const UpdateRun& run) {
  const auto proxies = rememberedClosed();
  if (!proxies) return;
  run.log("The last update was interrupted.");
  for (const WaitingFile& file : waitingFiles(run)) {
    platform::removeSiblings(targetOf(run, file));
    platform::removeSiblings(backupOf(run, file));
  }
  startPrograms(run.folder, *proxies);
  forgetClosed();
}

}  // namespace Quellex
