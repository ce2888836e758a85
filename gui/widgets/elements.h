#pragma once

#include <QAbstractItemView>
#include <QButtonGroup>
#include <QDialog>
#include <QDialogButtonBox>
#include <QFormLayout>
#include <QLabel>
#include <QPushButton>
#include <string_view>
#include <vector>

// The small parts that the windows of all programs are made of. Sizes count in lines of the font.
namespace Quellex {

inline QString qt(std::string_view text) { return QString::fromUtf8(text.data(), std::ssize(text)); }

inline int lines(const QWidget& widget, double count) {
  return qRound(count * widget.fontMetrics().height());
}

template <class Object>
Object* named(std::string_view name, Object* object) {
  object->setObjectName(qt(name));
  return object;
}

// All labels show plain text.
QLabel* label(std::string_view text);
QLabel* paragraph(std::string_view text);  // wraps
QLabel* heading(std::string_view text, double scale = 1);
QLabel* muted(QLabel* label);
QLabel* picture(std::string_view name, int height);
QFrame* rule();

QPushButton* button(std::string_view name, std::string_view caption);
// The desktop decides its place. The box's own buttons would have other captions, and their icons slow the
// start.
QPushButton* addButton(QDialogButtonBox& box, QDialogButtonBox::ButtonRole role, std::string_view name,
                       std::string_view caption);
// Its buttons accept and reject the dialog, by their roles.
QDialogButtonBox* buttonBoxOf(QDialog& dialog, QDialogButtonBox::StandardButtons buttons = {});

// Checks a radio button, and makes it the one of its group that Tab stops at.
void checkButton(QButtonGroup& group, int id);

// Gives the rows of a list some air, and check boxes that show on dark.
void makeRowsReadable(QAbstractItemView& view);

// Labels at the left, and fields that fill the rest unless they have a width of their own.
QFormLayout* formIn(QWidget* owner);

// A picture, beside it the widgets from the top, and below them the buttons.
void layOutDialog(QWidget& dialog, std::string_view pictureName, const std::vector<QWidget*>& widgets,
                  QWidget* buttons);

}  // namespace Quellex
