#include "gui/qxfetch/os_name.h"

#include <sys/utsname.h>

#include <span>

#include "engine/base/text.h"

namespace Quellex {
namespace {

using enum SystemVersion::Family;
using enum SystemVersion::Product;

constexpr uint16_t kEnterpriseSuite = 0x0002;
constexpr uint16_t kDataCenterSuite = 0x0080;
constexpr uint16_t kPersonalSuite = 0x0200;

struct Row {
  bool applies;
  const char* text;
};

std::string firstThatApplies(std::span<const Row> rows) {
  for (const Row& row : rows) {
    if (row.applies) return row.text;
  }
  return {};
}

}  // namespace

SystemVersion thisSystem() {
  utsname names{};
  ::uname(&names);
  return {.kernel = names.sysname, .release = names.release};
}

OSName GetOSName(const SystemVersion& system) {
  if (system.family == other) return {system.kernel, system.release};
  const auto is = [&](SystemVersion::Family family, int major, int minor) {
    return system.family == family && system.major == major && system.minor == minor;
  };
  const bool nt = system.family == windowsNT;
  const bool isWorkstation = nt && system.product == workstation;
  const bool isServer = nt && system.product == server;
  const auto hasType = [&](const char* type) {
    return nt && system.product == unknown && equalNoCase(system.productType, type);
  };
  const char pack = system.servicePack.size() > 1 ? system.servicePack[1] : ' ';

  const Row names[] = {
      {system.family == win32s, "Microsoft Win32s"},
      {is(windows9x, 4, 0), "Microsoft Windows 95"},
      {is(windows9x, 4, 10), "Microsoft Windows 98"},
      {is(windows9x, 4, 90), "Microsoft Windows Me"},
      {is(windowsNT, 6, 0) && isWorkstation, "Windows Vista"},
      {is(windowsNT, 6, 0), "Microsoft Windows Server 2008"},
      {is(windowsNT, 6, 1) && isWorkstation, "Windows 7"},
      {is(windowsNT, 6, 1), "Microsoft Windows Server 2008 \"R2\""},
      {is(windowsNT, 5, 2) && system.secondRelease, "Microsoft Windows Server 2003 \"R2\""},
      {is(windowsNT, 5, 2) && isWorkstation && system.amd64, "Microsoft Windows XP Professional x64 Edition"},
      {is(windowsNT, 5, 2), "Microsoft Windows Server 2003"},
      {is(windowsNT, 5, 1), "Microsoft Windows XP"},
      {is(windowsNT, 5, 0), "Microsoft Windows 2000"},
      {nt && system.major <= 4, "Microsoft Windows NT"},
  };
  const Row editions[] = {
      {is(windows9x, 4, 0) && (pack == 'B' || pack == 'C'), "OSR2"},
      {is(windows9x, 4, 10) && pack == 'A', "SE"},
      {isWorkstation && (system.suite & kPersonalSuite), "Personal"},
      {isWorkstation || hasType("WINNT"), "Professional"},
      {isServer && (system.suite & kDataCenterSuite), "DataCenter Server"},
      {(isServer && (system.suite & kEnterpriseSuite)) || hasType("SERVERNT"), "Advanced Server"},
      {isServer || hasType("LANMANNT"), "Server"},
  };
  return {firstThatApplies(names), firstThatApplies(editions)};
}

}  // namespace Quellex
