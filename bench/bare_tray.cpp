#include <QApplication>
#include <QMenu>
#include <QSystemTrayIcon>

// The least that a Qt program with an icon in the tray can be: the launcher's yardstick.
int main(int count, char** arguments) {
  QApplication application(count, arguments);
  QPixmap picture(16, 16);
  picture.fill(Qt::blue);
  QMenu menu;
  menu.addAction("Exit", QApplication::quit);
  QSystemTrayIcon icon{QIcon(picture)};
  icon.setContextMenu(&menu);
  icon.show();
  return QApplication::exec();
}
