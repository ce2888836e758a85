#include "gui/qxfetch/windows/updater_windows.h"

#include <QCheckBox>
#include <QDialog>
#include <QLabel>
#include <QMenuBar>
#include <QMessageBox>
#include <QProgressBar>
#include <QVBoxLayout>

#include "gui/widgets/application.h"
#include "gui/widgets/message_boxes.h"

namespace Quellex {
namespace {

constexpr int kMillisecondsBetweenPaints = 40;

void AboutProc() { showNotice({"Keeps Tolvane Anti-Spam up to date."}); }

}  // namespace

// Takes no keys and can't be closed: it goes when the files have come.
class ProgressWindow : public QDialog {
 public:
  ProgressWindow()
      : QDialog(nullptr,
                Qt::Dialog | Qt::CustomizeWindowHint | Qt::WindowTitleHint | Qt::WindowDoesNotAcceptFocus) {
    setWindowTitle(Application::title());
    label_->setTextFormat(Qt::PlainText);
    bar_->setAccessibleName("Progress");
    bar_->setMinimumWidth(22 * fontMetrics().height());
    auto* layout = new QVBoxLayout(this);
    layout->setSizeConstraint(QLayout::SetFixedSize);
    layout->addWidget(label_, 0, Qt::AlignHCenter);
    layout->addWidget(bar_);
  }

  void display(const std::string& label, int percent) {
    label_->setText(QString::fromStdString(label));
    bar_->setValue(percent);
    show();
  }

  void reject() override {}

 private:
  QLabel* const label_ = new QLabel;
  QProgressBar* const bar_ = new QProgressBar;
};

UpdaterWindows::UpdaterWindows(bool hasDisplay) : hasDisplay_(hasDisplay) {
  frame_.menuBar()->addMenu("&File")->addAction("E&xit", Application::end);
  frame_.menuBar()->addMenu("&Help")->addAction("&About ...", AboutProc);
}

UpdaterWindows::~UpdaterWindows() = default;

bool UpdaterWindows::userIsThere() const { return hasDisplay_ && !Application::ending(); }

UpdateUser::Answer UpdaterWindows::ask(Question question) {
  if (!userIsThere()) return {};
  const char* text =
      question == Question::download
          ? "There are new updates available for Tolvane Anti-Spam.  Would you like to download them now?"
          : "New updates for Tolvane Anti-Spam have been downloaded.  Would you like to install them now?";
  QMessageBox box(QMessageBox::Question, Application::title(), text, QMessageBox::Yes | QMessageBox::No);
  box.setCheckBox(new QCheckBox("Do not remind me of this update again."));
  box.setDefaultButton(QMessageBox::Yes);
  box.setEscapeButton(QMessageBox::No);
  const bool yes = box.exec() == QMessageBox::Yes;
  return {yes, box.checkBox()->isChecked()};
}

bool UpdaterWindows::confirm(const std::string& text) {
  return userIsThere() && askUser(text, Answers::okCancel);
}

void UpdaterWindows::tell(const std::string& text) {
  if (userIsThere()) showNotice({.text = text, .kind = Notice::Kind::information});
}

// The transfer runs on this thread, so the window lives from these calls.
void UpdaterWindows::showProgress(const std::string& label, int percent) {
  if (progress_ && !sincePaint_.hasExpired(kMillisecondsBetweenPaints)) return;
  if (!progress_) progress_ = std::make_unique<ProgressWindow>();
  progress_->display(label, percent);
  QApplication::processEvents();
  sincePaint_.start();
}

void UpdaterWindows::endProgress() { progress_.reset(); }

}  // namespace Quellex
