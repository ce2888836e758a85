#pragma once

#include <QWidget>

#include "gui/admin/model/page_table.h"
#include "gui/admin/session.h"

namespace Quellex::admin {

// Builds a row of the page table, with its title and with what the other tables put on it.
QWidget* createOptionPage(Session& session, const Page& page);

}  // namespace Quellex::admin
