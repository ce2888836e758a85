#pragma once

#include <QLineEdit>

namespace Quellex {

// Lets a box take only what the files can hold: the printable characters of Windows-1252. Others are
// left out, also of what is pasted, and every kind of blank or line end becomes a common blank.
void acceptOnlyStoredText(QLineEdit& box);
// Treats blanks and line ends alike, but of several pasted senders only the first one stays. Takes every
// letter: the lists can name everybody, and an address that has lost its letters would stand for its whole
// domain.
void acceptSender(QLineEdit& box);

}  // namespace Quellex
