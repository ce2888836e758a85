/*
 * Finds the versions of the help viewer and the browser through their registered libraries, and
 * keeps them as text in viewerVersion_ and browserVersion_. The friendly names come from looking
 * that text up in two tables, and the minimum check compares it with a row that a code selects.
 * HHVersion and IEVersion read afresh on each call, while the friendly names use the stored text
 * if there is one.
 */
#include <span>

#include "engine/base/text.h"
#include "gui/widgets/html_help.h"
#include "platform/settings_store.h"
#include "platform/version_note.h"

namespace Quellex {
namespace {

struct Release {
  // nameOf compares this as a whole, so a version that differs in one digit has no name here.
  std::string_view version;
  std::string_view name;
  // Left empty, it means that the release can't be asked for.
  std::string_view minimum = {};  // what a version is compared with when this release is asked for
};

// Their codes count from 16, those of the browser from 256.
constexpr Release kViewers[] = {
    {"4.72.7290.00", "1.0", "4.72.7290"},
    {"4.72.7323.00", "1.1", "4.72.7323"},
    {"4.72.7325.00", "1.1a", "4.72.7325"},
    {"4.72.8164.00", "1.1b", "4.72.8164.0"},
    {"4.73.8252.00", "1.2", "4.73.8252"},
    {"4.73.8412.00", "1.21", "4.73.8412"},
    {"4.73.8474.00", "1.21a", "4.73.8474"},
    {"4.73.8561.00", "1.22", "4.73.8561"},
    {"4.74.8566.00", "1.3 Windows 2000 Beta", "4.74.8566"},
    {"4.74.8637.00", "1.3 IE 5.5 Platform Preview Beta", "4.74.8637"},
    {"4.74.8702.00", "1.3", "4.74.8702"},
};

// The position of a row is its code: the first is 256, and the first "3.02" is 258. A row put in
// between would shift the codes after it, so new ones belong at the end. The last two have no
// minimum, so asking for 274 or 275 fails.
constexpr Release kBrowsers[] = {
    {"4.70.1155.0000", "3.0", "4.70.1155"},
    {"4.70.1158.0000", "3.0 OSR2", "4.70.1158"},
    {"4.70.1215.0000", "3.02", "4.70.1215"},
    {"4.70.1300.0000", "3.02", "4.70.1300"},
    {"4.71.1008.3000", "4.0 PP2", "4.71.1008.3"},
    {"4.71.1712.5000", "4.0", "4.71.1712.5"},
    {"4.72.2106.7000", "4.01", "4.72.2106.7"},
    {"4.72.3110.0300", "4.0 SP1", "4.72.3110.03"},
    {"4.72.3612.1707", "4.0 SP2", "4.72.3612.1707"},
    {"5.00.0518.5000", "5.0 beta 1", "5.00.0518.5"},
    {"5.00.0910.1308", "5.0 beta 2", "5.00.0910.1308"},
    {"5.00.2014.2130", "5.0", "5.00.2014.213"},
    {"5.00.2314.1000", "5.0a (Office 2000)", "5.00.2314.1000"},
    {"5.00.2614.3500", "5.0b (Windows 98 SE)", "5.00.2614.3500"},
    {"5.00.2717.2000", "5.0c (Icon Security Issue Update)", "5.0.2717.2000"},
    {"5.00.2721.1400", "5.0d (ImportExport Favorites Issue Update)", "5.00.2721.1400"},
    {"5.00.2919.800", "5.x (Windows 2000 RC1, build 5.00.2072)", "5.00.2919.800"},
    {"5.00.2919.3800", "5.x (Windows 2000 RC2, build 5.00.2128)", "5.00.2919.3800"},
    {"5.00.2919.6307", "5.01"},
    {"5.50.3825.1300", "5.5 Platform Preview"},
};

std::string nameOf(std::string_view version, std::span<const Release> releases) {
  for (const Release& release : releases) {
    if (release.version == version) return std::string(release.name);
  }
  return "unknown";
}

// An unknown code makes the version "unknown".
bool reaches(std::string& version, std::span<const Release> releases, int row) {
  // Checked before indexing, because the row comes straight from the caller's code and may be
  // negative.
  const bool known = row >= 0 && row < std::ssize(releases);
  const std::string_view minimum = known ? releases[static_cast<size_t>(row)].minimum : "";
  // Changes the stored version, not just the answer, so the friendly name is "unknown" too until
  // the version is read again.
  if (minimum.empty()) version = "unknown";
  // Compares text, in which a string sorts after its own beginning: "4.74.8702.00" reaches
  // "4.74.8702". An empty version reaches nothing.
  return !minimum.empty() && version >= minimum;
}

std::string FileVersionText(const std::string& path) {
  const auto [major, minor, build, revision] = platform::fileVersion(path).value_or(platform::FileVersion());
  // 4, 74, 8702 and 0 give "4.74.8702.00". With a build of 0 that part is left out and the
  // revision is padded to four digits: 4, 70, 0 and 1155 give "4.70.1155".
  return build > 0 ? formatString("%d.%02d.%02d.%02d", major, minor, build, revision)
                   : formatString("%d.%02d.%04d", major, minor, revision);
}

// Stores the version of the library that is registered under the class id, or gives what is wrong.
std::string readVersion(const std::string& classId, const std::string& file, const std::string& owner,
                        const std::string& product, std::string& version) {
  const auto path = platform::SettingsKey("HKCR\\CLSID\\{" + classId + "}\\InprocServer32").readText("");
  if (!path) return file + " is not registered.  Please install " + product + ".";
  if (!platform::fileStatus(*path)) {
    return owner + " is not in its registered location.  Please reinstall " + product + ".";
  }
  // Reached only when the library is registered and its file is there; a problem leaves the
  // earlier version in place.
  version = FileVersionText(*path);
  return {};
}

}  // namespace

bool HTMLHelp::HHInstalled() {
  // Tells only that the key exists; no file is looked for.
  return platform::SettingsKey("HKLM\\SOFTWARE\\Classes\\TypeLib\\{ADB880A2-D8FF-11CF-9377-00AA003B7A11}")
      .exists();
}

std::string HTMLHelp::HHVersion() {
  const std::string problem = readVersion("4662DAB0-D393-11D0-9A56-00C04FB68B66", "Hhctrl.ocx", "Hhctrl.ocx",
                                          "HTML Help", viewerVersion_);
  if (!problem.empty()) show(Notice::Kind::error, problem);
  // After a problem this is what was stored before, or empty if nothing was.
  return viewerVersion_;
}

std::string HTMLHelp::IEVersion() {
  const std::string problem = readVersion("0A89A860-D7B1-11CE-8350-444553540000", "Shdocvw.dll",
                                          "Internet Explorer", "Internet Explorer", browserVersion_);
  if (!problem.empty()) show(Notice::Kind::error, problem);
  return browserVersion_;
}

std::string HTMLHelp::HHFriendlyName() {
  // Reads the version only when none is stored, and may then show an error to the user.
  return nameOf(viewerVersion_.empty() ? HHVersion() : viewerVersion_, kViewers);
}

std::string HTMLHelp::IEFriendlyName() {
  return nameOf(browserVersion_.empty() ? IEVersion() : browserVersion_, kBrowsers);
}

bool HTMLHelp::HHVerifyMinConfig(int viewerCode, int browserCode) {
  // Both are read again first, which also replaces an "unknown" left by an earlier check.
  HHVersion();
  IEVersion();
  // Worked out before the return, so that a browser that falls short can't skip it: reaches() may
  // also change the stored version. Code 26 selects row 10, release 1.3, whose minimum is
  // "4.74.8702".
  const bool viewerWillDo = reaches(viewerVersion_, kViewers, viewerCode - 16);
  return reaches(browserVersion_, kBrowsers, browserCode - 256) && viewerWillDo;
}

}  // namespace Quellex
