#pragma once

#include <QIcon>
#include <QLabel>

namespace Quellex {

// A picture that is compiled in as /icons/NAME.svg. This room brings "product" (a shield), "admin" (the
// shield with sliders) and "logo"; a program adds its own with quellex_icons() in its CMakeLists.txt.
QIcon icon(const QString& name);

// Shows such a picture in a label, so many lines of its font high.
void showPicture(QLabel& label, const QString& name, int lines);

}  // namespace Quellex
