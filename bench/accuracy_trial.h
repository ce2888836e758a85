/*
 * Sets up an engine in a test folder, teaches it labelled messages and tells whether its verdict
 * on others is wrong. Configuration and starter data are put in the folder before the engine is
 * made there and initialized.
 */
#pragma once

#include <memory>
#include <string>

#include "bench/accuracy_mail.h"
#include "bench/configuration.h"
#include "engine/base/test_folder.h"
#include "engine/core/engine.h"

namespace Quellex {

// The score starts at 0, which is the result if computeScore writes none.
inline unsigned scoreOf(QXEngine& engine, const std::string& text) {
  unsigned score = 0;
  engine.computeScore(text.data(), static_cast<unsigned>(text.size()), &score);
  return score;
}

// A fresh engine in a folder of its own. Unless `learnsAlone` says otherwise, it teaches itself nothing.
class Trial {
 public:
  explicit Trial(const std::string& configuration, const char* learnsAlone = "0:100") {
    copyConfiguration(configuration, folder_.path(), learnsAlone);
    addStarterData(SHARE_FOLDER, folder_.path());
    engine_ = std::make_unique<QXEngine>(folder_.path());
    engine_->initialize();
  }

  void learn(const Mail& mail) {
    engine_->addMessage(mail.isSpam ? 200 : -200, mail.text.data(), static_cast<unsigned>(mail.text.size()),
                        0);
  }
  void learn(const Mails& mails) {
    for (const Mail& mail : mails) learn(mail);
  }

  unsigned score(const std::string& text) { return scoreOf(*engine_, text); }
  // From 90 on a message counts as spam: spam scored 89 is an error, and so is ham scored 90.
  bool errs(const Mail& mail) { return (score(mail.text) >= 90) != mail.isSpam; }

  QXEngine& engine() { return *engine_; }
  const std::string& folder() const { return folder_.path(); }

 private:
  // Declared before the engine, so that it is destroyed after it and the engine never outlives its
  // folder.
  TestFolder folder_;
  std::unique_ptr<QXEngine> engine_;
};

}  // namespace Quellex
