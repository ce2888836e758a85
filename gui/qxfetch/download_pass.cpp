#include <unistd.h>

#include <algorithm>

#include "apps/common/installation.h"
#include "apps/common/qxcurl.h"
#include "engine/base/text.h"
#include "gui/qxfetch/update_run.h"
#include "platform/file.h"
#include "platform/settings_store.h"

namespace Quellex {
namespace {

constexpr int kLongestList = 64 << 10;
constexpr const char* kNoVersion = "0.0.0.0";

// The list vouches for programs, so it must come from the server that it claims to. No redirect leads
// from https to anything else.
bool checkAddress(const UpdateRun& run, std::string_view address) {
  if (startsWithNoCase(address, "https://")) return true;
  if (!address.empty()) run.log("Error: Updates are fetched only over https.");
  return false;
}

std::optional<std::string> fetchList(const UpdateRun& run, const std::string& address) {
  std::vector<char> text(kLongestList + 1);
  if (!checkAddress(run, address)) return std::nullopt;
  const int failure = qx_sendGetRequest(address, 300, 10, text.data(), kLongestList + 1, "libcurl-agent/1.0",
                                        run.proxy, run.credentials, run.stop);
  if (failure == 0) return text.data();
  run.log("Error: The request ended with libcurl's error " + intToString(failure));
  return std::nullopt;
}

bool bringToDisk(const std::string& path) {
  return ::fsync(platform::openFile(path, platform::Access::read).get()) == 0;
}

class DownloadPass {
 public:
  DownloadPass(const UpdateRun& run, const std::vector<UpdateEntry>& entries)
      : run_(run), entries_(entries) {}

  bool openKeys() {
    if (!application_.openKeyAbs(kApplicationKey)) run_.log("Error: Unable to open App Key");
    if (!installed_.openKeyAbs(kInstalledKey)) {
      run_.log("openKeyAbs Installed failed (" + intToString(installed_.lastError()) + ")");
      return false;
    }
    if (!updates_.Create(kUpdatesKey)) run_.log("Error: Unable to open update key");
    return true;
  }

  // A version above the list's was withdrawn: it must neither be installed nor keep the listed one away.
  void forgetWithdrawn() {
    for (const UpdateEntry& entry : entries_) {
      const std::string waiting = waitingVersion(entry.name);
      if (!IsNewerVersion(entry.version, waiting)) continue;
      run_.log("Withdrawn: " + entry.name + " v" + waiting);
      updates_.DeleteValue(entry.name);
    }
  }

  bool isNeeded(const UpdateEntry& entry) {
    const auto installed = installed_.getStringValue(entry.name);
    if (!installed) {
      run_.log("getStringValue " + entry.name + " failed (" + intToString(installed_.lastError()) + ")");
    }
    run_.log("installed_version = " + installed.value_or(kNoVersion));
    if (!IsNewerVersion(installed.value_or(kNoVersion), entry.version)) return false;

    const std::string downloaded = waitingVersion(entry.name);
    run_.log("downloaded_version = " + downloaded);
    return IsNewerVersion(downloaded, entry.version);
  }

  bool userAgrees() const {
    for (const char* line : {"Dialog2Proc", "WM_INITDIALOG", "returning true from Dialog2Proc"})
      run_.log(line);
    if (run_.ask(UpdateUser::Question::download).yes) return true;
    run_.log("Cancel download");
    return false;
  }

  // A file gets its name only when it is whole and checked: until then a good one may be waiting there.
  bool fetch(const UpdateEntry& entry) {
    run_.log("Downloading " + entry.name + " v" + entry.version);
    const std::string unchecked = run_.waitingFile(".download");
    if (!DownloadFile(entry, unchecked) || !hasDigest(entry, unchecked) || !keep(entry, unchecked)) {
      platform::removeFile(unchecked);
      return false;
    }
    application_.WriteDword(kReminder, 1);
    run_.log("Downloaded " + entry.name + " v" + entry.version);
    return true;
  }

  // Comes before the first of them does: a run that is killed leaves no half release that looks whole.
  bool noteRelease() {
    if (releaseIsNoted_) return true;
    platform::SettingTexts release;
    for (const UpdateEntry& entry : entries_) {
      const std::string installed = installed_.getStringValue(entry.name).value_or(kNoVersion);
      if (!isData(entry.destination) && IsNewerVersion(installed, entry.version))
        release.push_back(entry.name + '|' + entry.version);
    }
    releaseIsNoted_ = release.empty() || platform::SettingsKey(kProductKey).writeTexts(kRelease, release);
    return releaseIsNoted_;
  }

 private:
  std::string waitingVersion(const std::string& name) {
    const auto record = updates_.getStringValue(name);
    if (!record || !platform::fileStatus(run_.waitingFile(name))) return kNoVersion;
    return record->substr(0, record->find('|'));
  }

  bool DownloadFile(const UpdateEntry& entry, const std::string& path) const {
    const std::string label = "Downloading " + entry.name;
    const auto DownloadProgress = [&](double total, double done) {
      run_.user.showProgress(label, total > 0 ? static_cast<int>(std::min(done * 100 / total, 100.0)) : 0);
      return run_.stop.stop_requested() ? 1 : 0;
    };
    DownloadProgress(0, 0);
    if (checkAddress(run_, entry.url) &&
        qx_downloadFile(entry.url, path, run_.proxy, run_.credentials, DownloadProgress)) {
      return true;
    }
    run_.log("Error: Could not download " + entry.name);
    return false;
  }

  bool hasDigest(const UpdateEntry& entry, const std::string& path) const {
    const auto showLabel = [&] { run_.user.showProgress("Checking integrity of " + entry.name, 100); };
    if (UpdateRun::FileMD5(path, showLabel) == entry.digest) return true;
    run_.log("Error: checksum failed");
    return false;
  }

  bool keep(const UpdateEntry& entry, const std::string& path) {
    if ((isData(entry.destination) || noteRelease()) && bringToDisk(path) &&
        platform::replaceFile(path, run_.waitingFile(entry.name)) &&
        updates_.WriteString(entry.name, entry.version + '|' + entry.destination)) {
      return true;
    }
    run_.log("Error: Could not store " + entry.name);
    return false;
  }

  const UpdateRun& run_;
  const std::vector<UpdateEntry>& entries_;
  bool releaseIsNoted_ = false;
  RegistryKey application_;
  RegistryKey installed_;
  RegistryKey updates_;
};

}  // namespace

std::optional<UpdateList> GetUpdateList(const UpdateRun& run) {
  RegistryKey application;
  if (!application.openKeyAbs(kApplicationKey)) {
    run.log("Error: Could not open Application Reg Key");
    return std::nullopt;
  }
  const auto text = fetchList(run, application.getStringValue("QXUpdateURL").value_or(""));
  if (!text) {
    run.log("Error:  Could not get update list");
    return std::nullopt;
  }
  run.log(*text);
  auto list = ParseUpdateList(*text, run.log);
  if (list && list->date != application.getStringValue("QXUpdateDate", kLongestList).value_or("")) {
    application.WriteDword(kReminder, 1);
    application.WriteString("QXUpdateDate", list->date);
  }
  return list;
}

Downloads DownloadNewFiles(const UpdateRun& run, const std::vector<UpdateEntry>& entries) {
  run.log("DownloadNewFiles()");
  DownloadPass pass(run, entries);
  if (!pass.openKeys()) return {};
  pass.forgetWithdrawn();
  bool agreed = false;
  Downloads downloads;
  for (const UpdateEntry& entry : entries) {
    if (run.stop.stop_requested()) break;
    if (!pass.isNeeded(entry)) continue;
    if (!agreed && !pass.userAgrees()) return {};
    agreed = true;
    if (pass.fetch(entry)) {
      downloads.anyCame = true;
    } else {
      downloads.failed.push_back(entry.name);
    }
  }
  // A file for which the others have waited may be gone from the list: then they wait for it no longer.
  if (downloads.failed.empty() && !run.stop.stop_requested()) pass.noteRelease();
  run.user.endProgress();
  return downloads;
}

}  // namespace Quellex
