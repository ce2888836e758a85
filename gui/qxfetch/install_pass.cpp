#include <algorithm>
#include <cerrno>

#include "apps/common/installation.h"
#include "engine/base/text.h"
#include "gui/qxfetch/running_programs.h"
#include "gui/qxfetch/update_run.h"
#include "platform/file.h"
#include "platform/settings_store.h"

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
  return run.folder + (isData(file.destination) ? "conf/" : "") + file.name;
}

std::string backupOf(const UpdateRun& run, const WaitingFile& file) {
  return run.folder + "backup/" + file.name;
}

// Programs of two releases don't run together: they wait until all that belong to theirs have come.
void leaveOutHalfRelease(const UpdateRun& run, std::vector<WaitingFile>& files) {
  const auto value = platform::SettingsKey(kProductKey).read(kRelease);
  const auto* release = value ? std::get_if<platform::SettingTexts>(&*value) : nullptr;
  if (release == nullptr) return;
  RegistryKey installed;
  installed.openKeyAbs(kInstalledKey);
  const auto waits = [&](const std::string& program) {
    return std::ranges::any_of(
        files, [&](const WaitingFile& file) { return file.name + '|' + file.version == program; });
  };
  const bool whole = std::ranges::all_of(*release, [&](const std::string& program) {
    const size_t bar = program.find('|');
    const std::string version = installed.getStringValue(program.substr(0, bar)).value_or("");
    return waits(program) || !IsNewerVersion(version, program.substr(bar + 1));
  });
  const size_t count = files.size();
  std::erase_if(files, [&](const WaitingFile& file) {
    const bool belongs = std::ranges::count(*release, file.name + '|' + file.version) > 0;
    return !isData(file.destination) && !(whole && belongs);
  });
  if (files.size() < count) run.log("Programs wait until their whole release has come.");
}

// Those that can be installed. A record is dropped when its file is missing, or when a newer version was
// installed in another way meanwhile.
std::vector<WaitingFile> waitingFiles(const UpdateRun& run) {
  RegistryKey updates;
  if (!updates.openKeyAbs(kUpdatesKey)) return {};
  updates.DeleteValue("");
  std::vector<WaitingFile> files;
  for (auto record = updates.EnumValue(true); record; record = updates.EnumValue(false)) {
    if (const auto* number = std::get_if<uint32_t>(&record->value)) {
      run.log("REG_DWORD value\nvalue is '" + std::to_string(*number) + "'");
    } else if (const auto* text = std::get_if<std::string>(&record->value); text == nullptr) {
      run.log("<unknown>");
    } else if (checkFileName(record->name, run.log)) {
      const size_t bar = text->find('|');
      files.push_back({record->name, text->substr(0, bar), bar == text->npos ? "" : text->substr(bar + 1)});
    }
  }
  RegistryKey installed;
  installed.openKeyAbs(kInstalledKey);
  std::erase_if(files, [&](const WaitingFile& file) {
    const bool outdated = IsNewerVersion(file.version, installed.getStringValue(file.name).value_or(""));
    if (!outdated && platform::fileStatus(run.waitingFile(file.name))) return false;
    updates.DeleteValue(file.name);
    return true;
  });
  leaveOutHalfRelease(run, files);
  return files;
}

bool sameContent(const std::string& one, const std::string& other) {
  const auto first = platform::fileStatus(one);
  const auto second = platform::fileStatus(other);
  return first && second && first->size == second->size &&
         UpdateRun::FileMD5(one) == UpdateRun::FileMD5(other);
}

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

  const unsigned permissions = old                        ? old->permissions
                               : isData(file.destination) ? platform::kPublicFile
                                                          : kProgramFile;
  if (platform::copyFile(run.waitingFile(file.name), target, permissions)) return true;
  run.log("Error " + intToString(errno) + " : Unable to update " + file.name);
  return false;
}

bool isInPlace(const UpdateRun& run, const WaitingFile& file) {
  return sameContent(run.waitingFile(file.name), targetOf(run, file));
}

// A run that was killed may have done it already; the backup is then the only old copy.
bool InstallFile(const UpdateRun& run, const WaitingFile& file) {
  if (!isInPlace(run, file) && !replaceWithBackup(run, file)) return false;
  run.log("Updated " + file.name + " v" + file.version);
  return true;
}

void putBack(const UpdateRun& run, const WaitingFile& file) {
  if (!platform::replaceFile(backupOf(run, file), targetOf(run, file)))
    platform::removeFile(targetOf(run, file));
  run.log("Put back " + file.name);
}

void recordInstalled(const WaitingFile& file) {
  RegistryKey installed;
  RegistryKey updates;
  if (installed.Create(kInstalledKey) && installed.WriteString(file.name, file.version) &&
      updates.openKeyAbs(kUpdatesKey)) {
    updates.DeleteValue(file.name);
  }
}

// Files that the release didn't change have no backup of this run: they must not be put back when others
// fail.
void recordUnchanged(const UpdateRun& run, std::vector<WaitingFile>& files) {
  std::erase_if(files, [&](const WaitingFile& file) {
    if (!isInPlace(run, file)) return false;
    run.log("Updated " + file.name + " v" + file.version);
    recordInstalled(file);
    return true;
  });
}

// Gives the names of those that were not replaced.
std::vector<std::string> installFiles(const UpdateRun& run, const std::vector<WaitingFile>& files) {
  std::vector<const WaitingFile*> replaced;
  std::vector<std::string> failed;
  bool halfRelease = false;
  for (const WaitingFile& file : files) {
    if (InstallFile(run, file)) {
      replaced.push_back(&file);
    } else {
      failed.push_back(file.name);
      halfRelease |= !isData(file.destination);
    }
  }
  for (const WaitingFile* file : replaced) {
    if (halfRelease && !isData(file->destination)) {
      putBack(run, *file);
      failed.push_back(file->name);
    } else {
      recordInstalled(*file);
    }
  }
  return failed;
}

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

// The parts of the last message.
using Report = std::vector<std::string>;

void addFailures(Report& report, const char* what, const std::vector<std::string>& names) {
  if (names.empty()) return;
  std::string text = std::string("These files could not be ") + what + ": ";
  joinStrings(text, names, ", ");
  report.push_back(text +
                   ". The reason is in updates.log. Programs are replaced all together or not at all.");
}

// While the programs are closed.
void installAndStart(const UpdateRun& run, const std::vector<WaitingFile>& files, const Proxies& proxies,
                     Report& report) {
  const std::vector<std::string> failed = installFiles(run, files);
  const bool mailFlows = startPrograms(run.folder, proxies);
  forgetClosed();
  if (failed.size() < files.size()) report.push_back("Updates completed.");
  addFailures(report, "updated", failed);
  if (mailFlows) return;
  run.log("Error: The proxy did not start again.");
  report.push_back(
      "The mail proxy did not start again. proxyreport.txt may tell why; the old files are in the folder "
      "backup.");
}

void tell(const UpdateRun& run, const Report& report) {
  std::string text;
  joinStrings(text, report, "\n\n");
  if (!text.empty()) run.user.tell(text);
}

}  // namespace

void UpdateFiles(const UpdateRun& run, const Downloads& downloads) {
  run.log("UpdateFiles()");
  Report report;
  std::vector<WaitingFile> files = waitingFiles(run);
  if (!files.empty() && userAgrees(run, downloads.anyCame)) {
    recordUnchanged(run, files);
    if (files.empty()) {
      report.push_back("Updates completed.");
    } else {
      run.log("About to call Isprocessrunning");
      const Proxies proxies = runningProxies();
      rememberClosed(proxies);
      closePrograms();
      installAndStart(run, files, proxies, report);
    }
  }
  addFailures(report, "downloaded", downloads.failed);
  tell(run, report);
}

void recoverFromKilledRun(const UpdateRun& run) {
  const auto proxies = rememberedClosed();
  if (!proxies) return;
  run.log("The last update was interrupted.");
  std::vector<WaitingFile> files = waitingFiles(run);
  for (const WaitingFile& file : files) {
    platform::removeSiblings(targetOf(run, file));
    platform::removeSiblings(backupOf(run, file));
  }
  // Asks only when somebody has started programs meanwhile.
  if (!files.empty() && !userAgrees(run, true)) files.clear();
  if (!files.empty()) closePrograms();
  Report report;
  installAndStart(run, files, *proxies, report);
  tell(run, report);
}

}  // namespace Quellex
