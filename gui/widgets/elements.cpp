/*
 * Builds the widgets and layouts that windows share, with spacing taken from the font so that it
 * grows along with the text. New widgets have no parent until a layout, box or caller takes them.
 * The text functions all start from the same plain label, and layOutDialog joins a picture, a
 * column of widgets and the buttons in one grid.
 */
#include "gui/widgets/elements.h"

#include <QGraphicsOpacityEffect>
#include <QStyledItemDelegate>

#include "gui/widgets/icons.h"

namespace Quellex {
namespace {

class ReadableRows : public QStyledItemDelegate {
 public:
  using QStyledItemDelegate::QStyledItemDelegate;

 private:
  // The width of 0 leaves the style's own width alone, so only the height is raised. With a font
  // 20 pixels high, a row gets at least 28.
  QSize sizeHint(const QStyleOptionViewItem& option, const QModelIndex& index) const override {
    return QStyledItemDelegate::sizeHint(option, index)
        .expandedTo({0, qRound(1.4 * option.fontMetrics.height())});
  }

  // Some styles draw the edge of a check box darker than the window, which hides an empty one in a dark list.
  void initStyleOption(QStyleOptionViewItem* option, const QModelIndex& index) const override {
    QStyledItemDelegate::initStyleOption(option, index);
    QPalette& palette = option->palette;
    // Text lighter than its background means a dark list. The window colour then becomes the text
    // colour at half its brightness, so white gives a mid grey. The palette belongs to this one
    // option, so the view keeps its own.
    if (palette.text().color().lightness() > palette.base().color().lightness()) {
      palette.setColor(QPalette::Window, palette.text().color().darker());
    }
  }
};

}  // namespace

QLabel* label(std::string_view text) {
  auto* result = new QLabel;
  result->setTextFormat(Qt::PlainText);
  result->setText(qt(text));
  return result;
}

QLabel* paragraph(std::string_view text) {
  QLabel* result = label(text);
  result->setWordWrap(true);
  return result;
}

QLabel* heading(std::string_view text, double scale) {
  QLabel* result = label(text);
  QFont font = result->font();
  font.setBold(true);
  // QFontInfo gives the size in use even for a font set in pixels, whose own point size is -1. At
  // 10 points, a scale of 1.5 gives 15.
  font.setPointSizeF(QFontInfo(font).pointSizeF() * scale);
  result->setFont(font);
  return result;
}

QLabel* muted(QLabel* label) {
  label->setGraphicsEffect(new QGraphicsOpacityEffect(label));  // not a colour: the palette may change
  return label;
}

QLabel* picture(std::string_view name, int height) {
  auto* result = new QLabel;
  showPicture(*result, qt(name), height);
  return result;
}

QFrame* rule() {
  auto* line = new QFrame;
  line->setFrameStyle(QFrame::HLine | QFrame::Sunken);
  return line;
}

QPushButton* button(std::string_view name, std::string_view caption) {
  return named(name, new QPushButton(qt(caption)));
}

QPushButton* addButton(QDialogButtonBox& box, QDialogButtonBox::ButtonRole role, std::string_view name,
                       std::string_view caption) {
  return named(name, box.addButton(qt(caption), role));
}

QDialogButtonBox* buttonBoxOf(QDialog& dialog, QDialogButtonBox::StandardButtons buttons) {
  auto* box = new QDialogButtonBox(buttons);
  // The box's signals are connected, not those of single buttons, so a button that addButton puts
  // in later works too if its role accepts or rejects.
  QObject::connect(box, &QDialogButtonBox::accepted, &dialog, &QDialog::accept);
  QObject::connect(box, &QDialogButtonBox::rejected, &dialog, &QDialog::reject);
  return box;
}

void checkButton(QButtonGroup& group, int id) {
  // The id must be one of the group's. Checking comes before the loop, which reads the new state;
  // ClickFocus takes a button out of the Tab order.
  group.button(id)->setChecked(true);
  for (QAbstractButton* each : group.buttons())
    each->setFocusPolicy(each->isChecked() ? Qt::StrongFocus : Qt::ClickFocus);
}

// A view doesn't own its delegate, so the delegate is made its child and goes when the view does.
void makeRowsReadable(QAbstractItemView& view) { view.setItemDelegate(new ReadableRows(&view)); }

QFormLayout* formIn(QWidget* owner) {
  auto* form = new QFormLayout(owner);
  const int margin = lines(*owner, 0.9);
  form->setContentsMargins(margin, margin, margin, margin);
  form->setHorizontalSpacing(margin);
  form->setVerticalSpacing(lines(*owner, 0.6));
  form->setFieldGrowthPolicy(QFormLayout::ExpandingFieldsGrow);
  return form;
}

void layOutDialog(QWidget& dialog, std::string_view pictureName, const std::vector<QWidget*>& widgets,
                  QWidget* buttons) {
  auto* column = new QVBoxLayout;
  column->setSpacing(lines(dialog, 0.5));
  for (QWidget* widget : widgets) column->addWidget(widget);
  // Takes up the spare height, so that the widgets stay together at the top.
  column->addStretch();

  auto* grid = new QGridLayout(&dialog);
  const int margin = lines(dialog, 1);
  grid->setContentsMargins(margin, margin, margin, margin);
  grid->setSpacing(margin);
  grid->addWidget(picture(pictureName, 3), 0, 0, Qt::AlignTop);
  grid->addLayout(column, 0, 1);
  grid->addWidget(buttons, 1, 0, 1, 2);
  grid->setColumnStretch(1, 1);
}

}  // namespace Quellex
