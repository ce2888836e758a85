#pragma once

#include <functional>
#include <stop_token>
#include <string>

#include "gui/boxsweep/scan/trainer.h"
#include "platform/file.h"

namespace Quellex {

// One scan runs at a time. Holds nothing while another does, or after a failure, which is logged.
platform::FileLock claimScan();

using StatusLines = std::function<void(const std::string& line)>;

// Teaches the engine and fills the sender lists from the folders of the identity that the mail program used
// last. It tells `ToList` how far it is, and the console log what failed. Asked to stop, it keeps what it has
// learnt so far.
void runScan(const EngineCalls& engine, const StatusLines& ToList, std::stop_token stop = {});

}  // namespace Quellex
