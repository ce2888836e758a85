// The yardstick of admin_bench.py: the least that a program with a Qt window costs.

#include <QApplication>
#include <QWidget>

int main(int count, char** arguments) {
  const QApplication application(count, arguments);
  QWidget window;
  window.resize(930, 840);  // as large as the options window, for its pixels take memory
  window.show();
  return application.exec();
}
