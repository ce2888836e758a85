#pragma once

#include <string_view>

#include "gui/common/raised_error.h"

// The log of the window programs, console.txt in the install folder. It begins afresh when it has
// grown beyond 50,000 bytes. Any thread may write; what can't be written is dropped.
namespace Quellex {

// "12/31/2025 23:59:59 : " and the text.
void WriteLog(std::string_view text);

// "SaveList() Error 28 : " and the description, for the procedure "SaveList".
void LogError(std::string_view procedure, const RaisedError& error);

// Writes only while the level, the setting `dbg_verbose_level`, is above 7. It begins at 0.
void WriteTrace(std::string_view text);
void SetDebugLevel(int level);

}  // namespace Quellex
