#pragma once

#include <functional>

#include "engine/base/settings_text.h"
#include "engine/base/site_settings.h"

namespace Quellex {

// What an engine gets of the user's settings, by the names of its options: the same at its start as after an
// edit, in the daemon as in the folder scanner. `file` is quellex.conf, whose lines all go on.
SettingsMap engineOptions(const SettingsMap& file, const SiteSettings& site);

// Hands options to an engine. `set` is its QX_setOption. A value that the engine refuses counts as no line.
void passOptions(const SettingsMap& options,
                 const std::function<int(const char* name, const char* value)>& set);

}  // namespace Quellex
