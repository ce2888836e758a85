#pragma once

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <memory>
#include <string>

#include "bench/accuracy_mail.h"
#include "engine/base/test_folder.h"
#include "engine/core/engine.h"
#include "platform/file.h"

namespace Quellex {

inline unsigned scoreOf(QXEngine& engine, const std::string& text) {
  unsigned score = 0;
  engine.computeScore(text.data(), static_cast<unsigned>(text.size()), &score);
  return score;
}

// A fresh engine in a folder of its own. As it comes, it teaches itself nothing.
class Trial {
 public:
  explicit Trial(const std::string& configuration, const char* learnsAlone = "0:100") {
    std::filesystem::copy(configuration, folder_.path(), std::filesystem::copy_options::recursive);
    addStarterData();
    std::ofstream(folder_ / "quellex.conf", std::ios::app)
        << "\nauto_training_threshold = " << learnsAlone << '\n';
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
  bool errs(const Mail& mail) { return (score(mail.text) >= 90) != mail.isSpam; }

  QXEngine& engine() { return *engine_; }
  const std::string& folder() const { return folder_.path(); }

 private:
  // Of each set that has no full file, as the install script does.
  void addStarterData() const {
    const auto present = platform::listFolder(folder_.path()).value();
    for (const auto& file : std::filesystem::directory_iterator(SHARE_FOLDER)) {
      const std::string name = file.path().filename();
      const size_t end = name.find(".full.");
      const auto isOfSet = [&](const std::string& other) {
        return other.starts_with(name.substr(0, end) + ".full.");
      };
      if (end != name.npos && std::ranges::none_of(present, isOfSet))
        std::filesystem::copy(file, folder_.path());
    }
  }

  TestFolder folder_;
  std::unique_ptr<QXEngine> engine_;
};

}  // namespace Quellex
