#pragma once

#include <QObject>
#include <QWidget>

#include "gui/common/messenger.h"

// Message boxes. Their text is plain text, whatever it holds. They stand over `parent`, or without one
// over the active window, and return when the user has answered.
namespace Quellex {

void showNotice(const Notice& notice, QWidget* parent = nullptr);

enum class Answers { yesNo, okCancel };

// True for Yes or OK, which Enter gives. Esc and the close box give the other. An empty title is the
// program's.
bool askUser(const std::string& text, Answers answers, const std::string& title = {},
             QWidget* parent = nullptr);

// The windows' side of Messenger. A worker's thread may use it too; it then doesn't wait for the user.
class MessageBoxes : public QObject, public Messenger {
 public:
  void tell(const Notice& notice) override;
};

}  // namespace Quellex
