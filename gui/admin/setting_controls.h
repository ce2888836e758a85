#pragma once

#include <QBoxLayout>

#include "gui/admin/session.h"

namespace Quellex::admin {

// Adds the controls of the settings table's rows for a page, each group in a frame. They show the form
// and write to it for as long as they live.
void addSettingControls(Session& session, std::string_view page, QBoxLayout& layout);

}  // namespace Quellex::admin
