#include "gui/admin/strength_control.h"

#include <QRadioButton>
#include <QShortcut>
#include <QToolButton>

#include "engine/base/text.h"
#include "gui/admin/model/texts.h"
#include "gui/common/numbers.h"
#include "gui/widgets/elements.h"

namespace Quellex::admin {

StrengthControl::StrengthControl(Session& session, const Setting& row)
    : session_(session),
      row_(row),
      page_(*row.strengthPage),
      description_(named(page_.description, paragraph(""))) {
  description_->setAlignment(Qt::AlignTop);
  description_->setMinimumHeight(lines(*this, 5));  // so that nothing jumps while the slider moves

  auto* layout = new QVBoxLayout(this);
  layout->setContentsMargins({});
  layout->setSpacing(lines(*this, 1));
  layout->addLayout(createNumber());
  layout->addLayout(createScale());
  layout->addLayout(createButtons());
  layout->addWidget(rule());
  layout->addWidget(description_);

  showValue();
  connect(&session, &Session::formChanged, this, &StrengthControl::showValue);
  connect(box_, &FieldBox::left, this, &StrengthControl::showValue);
}

QLayout* StrengthControl::createNumber() {
  box_ = new FieldBox(session_, {&row_});
  auto* arrows = named(page_.arrows, new QVBoxLayout);
  arrows->setSpacing(0);
  for (const Arrow arrow : {Arrow::up, Arrow::down}) {
    const bool up = arrow == Arrow::up;
    auto* press = new QToolButton;
    press->setArrowType(up ? Qt::UpArrow : Qt::DownArrow);
    press->setAccessibleName(up ? "Up" : "Down");
    press->setAutoRepeat(true);
    press->setFocusPolicy(Qt::NoFocus);  // the arrow keys do the same in the box
    press->setFixedSize(lines(*this, 1.3), (box_->sizeHint().height() + 1) / 2);
    arrows->addWidget(press);
    connect(press, &QToolButton::clicked, this, [this, arrow] { step(arrow); });
    new QShortcut(
        up ? Qt::Key_Up : Qt::Key_Down, box_, this, [this, arrow] { step(arrow); }, Qt::WidgetShortcut);
  }
  auto* line = new QHBoxLayout;
  line->setSpacing(0);
  line->addWidget(paragraph(row_.control.label), 1);
  line->addSpacing(lines(*this, 1));
  line->addWidget(box_);
  line->addLayout(arrows);
  return line;
}

QLayout* StrengthControl::createScale() {
  slider_ = named(page_.slider, new QSlider(Qt::Horizontal));
  slider_->setAccessibleName(qt(row_.control.label));
  slider_->setRange(kLowestThreshold, kHighestThreshold);
  slider_->setPageStep(10);
  connect(slider_, &QSlider::valueChanged, this, &StrengthControl::setThreshold);

  auto* scale = new QGridLayout;
  scale->setSpacing(lines(*this, 0.2));
  scale->addWidget(slider_, 0, 0, 1, 2);
  scale->addWidget(muted(label("More Aggressive")), 1, 0, Qt::AlignLeft);
  scale->addWidget(muted(label("Less Aggressive")), 1, 1, Qt::AlignRight);
  return scale;
}

QLayout* StrengthControl::createButtons() {
  auto* line = new QHBoxLayout;
  for (const StrengthPreset& preset : kStrengthPresets) {
    auto* choice =
        named(std::string(page_.buttons) + intToString(preset.number), new QRadioButton(qt(preset.caption)));
    if (line->count() > 0) line->addStretch();
    line->addWidget(choice);
    buttons_.addButton(choice, static_cast<int>(&preset - kStrengthPresets.data()));
  }
  // A screen reader only toggles; a click on the button that is chosen already only clicks.
  const auto choose = [this](int preset) {
    setThreshold(kStrengthPresets[static_cast<size_t>(preset)].threshold);
  };
  connect(&buttons_, &QButtonGroup::idClicked, this, choose);
  connect(&buttons_, &QButtonGroup::idToggled, this, [choose](int preset, bool on) {
    if (on) choose(preset);
  });
  return line;
}

void StrengthControl::setThreshold(int threshold) { session_.form.setText({&row_}, intToString(threshold)); }

void StrengthControl::step(Arrow arrow) {
  if (const auto text = stepThreshold(page_, arrow, session_.form.text({&row_}))) {
    session_.form.setText({&row_}, *text);
  } else {
    session_.boxes.tell({std::string(kEnterNumber), std::string(page_.arrowTitle)});
  }
}

void StrengthControl::showValue() {
  const int threshold = wholeNumber(session_.form.text({&row_})).value_or(0);
  const auto strength = strengthOf(threshold);
  if (!strength) return;
  const QSignalBlocker quietSlider(slider_), quietButtons(buttons_);
  slider_->setValue(threshold);
  // A "1" that is being typed may be the beginning of "100".
  if (threshold == kLowestThreshold && box_->hasFocus() && box_->isModified()) return;
  checkButton(buttons_, static_cast<int>(strength->preset));
  description_->setText(qt(strength->description));
}

}  // namespace Quellex::admin
