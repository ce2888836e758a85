#pragma once

#include <algorithm>
#include <atomic>
#include <string>
#include <vector>

#include "engine/base/files.h"
#include "engine/base/log.h"
#include "engine/base/site_settings.h"
#include "engine/base/test_folder.h"
#include "engine/options/option_keeper.h"

namespace Quellex {

// For tests: an engine that has options and remembers what they asked of it.
class TestEngine : public OptionEffects {
 public:
  explicit TestEngine(const std::string& configuration = "") {
    writeStringToFile(configuration, folder / "quellex.conf");
    options.readOptions();
  }

  void initialise() {
    options.initialise();
    ready = true;
    asked.clear();
  }

  bool initialised() const override { return ready; }
  void refresh(Service service, const EngineSettings&) override { asked.push_back(service); }
  void loadAddressLists() override {}
  void applyDerivedSettings(const EngineSettings&) override {}

  // How often the service was told to take its settings anew.
  auto requests(Service service) const { return std::count(asked.begin(), asked.end(), service); }

  std::string get(const std::string& name) {
    std::vector<char> buffer(4096);
    auto length = static_cast<uint32_t>(buffer.size());
    const int result = options.getOption(name, buffer.data(), &length);
    return result == 0 ? std::string(buffer.data()) : "error " + std::to_string(result);
  }
  Published<EngineSettings>::Pointer settings() const { return published.get(); }
  std::string logged() const { return readFile(folder / "log").value_or(""); }

  TestFolder folder;
  SiteSettings site;
  QXLog log;
  Published<EngineSettings> published;
  std::atomic<bool> ready{false};
  std::vector<Service> asked;
  OptionKeeper options{folder.path(), site, log, published, *this};
};

}  // namespace Quellex
