#pragma once

#include <QButtonGroup>
#include <QLabel>
#include <QSlider>

#include "gui/admin/field_box.h"

namespace Quellex::admin {

// One threshold, shown four ways: as a number with arrows, on a slider, by a button and in words.
class StrengthControl : public QWidget {
 public:
  StrengthControl(Session& session, const Setting& row);

 private:
  QLayout* createNumber();
  QLayout* createScale();
  QLayout* createButtons();
  void setThreshold(int threshold);
  void step(Arrow arrow);
  void showValue();

  Session& session_;
  const Setting& row_;
  const StrengthPage& page_;
  FieldBox* box_ = nullptr;
  QSlider* slider_ = nullptr;
  QButtonGroup buttons_;
  QLabel* description_;
};

}  // namespace Quellex::admin
