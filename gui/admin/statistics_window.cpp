#include "gui/admin/statistics_window.h"

#include <QGroupBox>

#include "gui/widgets/elements.h"

namespace Quellex::admin {

frmStats::frmStats(const QXProxyConf& conf, QWidget* parent) : QDialog(parent), conf_(conf) {
  setObjectName("frmStats");
  setWindowTitle("View Statistics");

  auto* figures = named("lstStats", new QGroupBox);
  QFormLayout* form = formIn(figures);
  form->setFieldGrowthPolicy(QFormLayout::AllNonFixedFieldsGrow);
  for (const Figure& figure : statisticsFigures(training_, conf)) {
    QLabel* value = values_.emplace_back(heading(figure.value));
    value->setAlignment(Qt::AlignRight | Qt::AlignVCenter);
    value->setMinimumWidth(lines(*this, 11));
    form->addRow(label(figure.label), value);
  }

  auto* buttons = buttonBoxOf(*this);
  QPushButton* close = addButton(*buttons, QDialogButtonBox::RejectRole, "cmdClose", "Close");
  connect(addButton(*buttons, QDialogButtonBox::ResetRole, "cmdResetStats", "Reset"), &QPushButton::clicked,
          this, [this] {
            resetProxyCounters();
            FillStatistics();
          });
  layOutDialog(*this, "statistics", {figures}, buttons);
  close->setDefault(true);
  close->setFocus();  // Reset asks no question
}

void frmStats::FillStatistics() {
  for (size_t row = 0; const Figure& figure : statisticsFigures(training_, conf_))
    values_[row++]->setText(qt(figure.value));
}

}  // namespace Quellex::admin
