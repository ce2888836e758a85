#pragma once

#include <QDialog>
#include <QLabel>

#include "gui/admin/model/statistics.h"

namespace Quellex::admin {

class frmStats : public QDialog {
 public:
  frmStats(const QXProxyConf& conf, QWidget* parent);

 private:
  void FillStatistics();

  const QXProxyConf& conf_;
  const TrainingCounts training_ = GetTrainingCounts();
  std::vector<QLabel*> values_;
};

}  // namespace Quellex::admin
