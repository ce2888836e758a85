#include "gui/admin/model/folder_scan.h"

#include "apps/common/installation.h"
#include "engine/base/text.h"
#include "gui/common/console_log.h"
#include "gui/common/reg_op.h"
#include "gui/common/scan_time.h"

namespace Quellex::admin {

bool scansOnSchedule(const AdminState& state) { return state.ProxyConf.isOn("oe_scan"); }

bool IsOEScanDue(const AdminState& state, std::time_t now) {
  const Variant stored = RegOp::product().Value("LastOEScan");
  const auto* text = std::get_if<std::string>(&stored);
  const auto last = text != nullptr ? parseDateTime(trimmed(*text)) : std::nullopt;
  return !last || *last > now ||
         now / 60 - *last / 60 > scanInterval(state.ProxyConf.GetValue("oe_scan_frequency")).count();
}

void startScan(const AdminState& state, std::string_view parameter) {
  if (!ShellOpen("boxsweep", parameter, state.folder))
    LogError("ShellOpen", RaisedError::ofFile("boxsweep.exe"));
  platform::SettingsKey(kProductKey).writeText("LastOEScan", dateTimeText(std::time(nullptr)));
}

void scanIfDue(const AdminState& state) {
  if (state.OEMajorVersion > 4 && IsOEScanDue(state, std::time(nullptr))) startScan(state, "1");
}

}  // namespace Quellex::admin
