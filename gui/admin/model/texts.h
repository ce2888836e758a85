#pragma once

#include <string_view>

// The texts that stand in more than one place. All others stand where they are used.
namespace Quellex::admin {

inline constexpr std::string_view kTitle = "Tolvane Anti-Spam";
inline constexpr std::string_view kProgramTitle = "Tolvane Admin Console";  // of messages without their own
inline constexpr std::string_view kVersionLine = "Version 6.5c";
inline constexpr std::string_view kCopyrightLine = "Copyright © Tolvane. All rights reserved.";
inline constexpr std::string_view kStartProxy = "Start POP Proxy";
inline constexpr std::string_view kStopProxy = "Stop POP Proxy";
inline constexpr std::string_view kEnterNumber = "Please enter a numeric value.";
inline constexpr std::string_view kBlockTraining = "Block training (% complete)";
inline constexpr std::string_view kApproveTraining = "Approve training (% complete)";
inline constexpr std::string_view kContentsTopic = "help_pp.html";

}  // namespace Quellex::admin
