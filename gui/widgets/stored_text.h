#pragma once

#include <QLineEdit>

namespace Quellex {

// Lets a box take only what the files can hold: the printable characters of Windows-1252. Others are
// left out, also of what is pasted, and every kind of blank or line end becomes a common blank.
void acceptOnlyStoredText(QLineEdit& box);

}  // namespace Quellex
