#pragma once

#include <QApplication>
#include <QDeadlineTimer>

#include "gui/common/test_support.h"

namespace Quellex {

// For tests of widgets, which are drawn off screen.
class WidgetTest : public InstallFolderTest {
 protected:
  static void SetUpTestSuite() {
    static int count = 1;
    static char name[] = "test";
    static char* arguments[] = {name, nullptr};
    qputenv("QT_QPA_PLATFORM", "offscreen");
    new QApplication(count, arguments);
  }
  static void TearDownTestSuite() { delete qApp; }

  // Handles events until the condition holds; false when it doesn't within a minute.
  template <class Condition>
  static bool eventually(Condition condition) {
    for (const QDeadlineTimer deadline(60'000); !condition(); ::usleep(1000)) {
      if (deadline.hasExpired()) return false;
      QApplication::processEvents();
    }
    return true;
  }
};

}  // namespace Quellex
