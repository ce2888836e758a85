#pragma once

#include <chrono>
#include <ctime>
#include <string_view>

#include "gui/admin/model/admin_state.h"

// When the folder scanner runs.
namespace Quellex::admin {

inline constexpr std::chrono::milliseconds kScanTick(65'000);

// Asked once, at the start.
bool scansOnSchedule(const AdminState& state);

// Also when the time of the last scan is missing, can't be read or lies in the future, as after a clock
// that went wrong.
bool IsOEScanDue(const AdminState& state, std::time_t now);

// Starts the scanner and notes the time. With "-show" it shows its window.
void startScan(const AdminState& state, std::string_view parameter);

// For every tick.
void scanIfDue(const AdminState& state);

}  // namespace Quellex::admin
