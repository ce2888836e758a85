#include "gui/widgets/icons.h"

namespace Quellex {

QIcon icon(const QString& name) { return QIcon(":/icons/" + name + ".svg"); }

void showPicture(QLabel& label, const QString& name, int lines) {
  const int height = lines * label.fontMetrics().height();
  // The picture keeps its proportions inside this frame.
  label.setPixmap(icon(name).pixmap(QSize(8 * height, height), label.devicePixelRatioF()));
}

}  // namespace Quellex
