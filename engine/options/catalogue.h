#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "engine/options/option_values.h"
#include "engine/options/settings.h"

namespace Quellex {

class QXLog;
struct SiteSettings;

// The option whose value is a password: it goes to no log and to no Lua program.
inline constexpr std::string_view kPasswordOption = "proxy_userpwd";
// The same goes for an address of the web proxy with a login in it, "ann:secret@host:3128".
inline bool isSecret(std::string_view option, std::string_view value) {
  return option == kPasswordOption || (option == "proxy_host" && value.find('@') != value.npos);
}

// Option texts on their way into a record that is not published yet.
struct Applying {
  const EngineSettings& before;
  EngineSettings& settings;
  const SiteSettings& site;
  QXLog& log;
  bool initialised;  // the engine is
  bool now = true;   // false: the text is checked, and takes effect with the next reload
  std::vector<Service> services = {};

  // The service takes its settings anew once the record is published.
  void refresh(Service service);
};

// One row of the catalogue: all there is to know about an option.
struct Option {
  // Where the record keeps the value. Its type is the option's kind: yes/no, integer, text,
  // lo:hi pair, access or comma list; none for options that only the table of layers holds.
  using Slot = std::variant<std::monostate, bool& (*)(EngineSettings&), int32_t& (*)(EngineSettings&),
                            std::string& (*)(EngineSettings&), ScoreWindow& (*)(EngineSettings&),
                            Access& (*)(EngineSettings&), CommaList& (*)(EngineSettings&)>;

  enum class Reach {
    Everywhere,
    RunTime,  // not read again by the typed reading of the file at start-up
    File,     // read from the file at start-up only
    Table,    // has layers, but can't be set like the others
  };

  std::string_view name;
  Slot slot = {};

  // The value that counts where neither the user nor a rule file sets one. Without a default
  // the option has no layers: it can be set and not read.
  const char* byDefault = nullptr;
  std::string (*bySite)(const SiteSettings&) = nullptr;
  // The value of an engine that is not initialised, where it is not the default.
  const char* atConstruction = nullptr;

  const char* fallback = nullptr;  // for a rejected text; null: the current value stays
  Limits limits = {-2'000'000'000, 2'147'483'647};
  Limits fileLimits = {-10'000'000, 10'000'000};  // of the typed reading at start-up
  bool amount = false;                            // a size or count: a negative number means the default
  int32_t most = 2'147'483'647;                   // a larger number would fill the memory, and counts as this

  Reach reach = Reach::Everywhere;
  bool atOnce = false;  // takes effect at once, also after initialisation

  // Automatic values come over the network, from whoever can pass for the rule server. This tells whether
  // one may take the place of what holds without it; null: always.
  struct Own {
    std::string_view value;
    bool ofUser;  // else it is the default
  };
  bool (*yields)(const Own& own, std::string_view automatic) = nullptr;

  // Brings what is made from the option into line with it.
  void (*settle)(Applying&) = nullptr;
  std::optional<Service> refreshes = {};

  bool hasLayers() const { return byDefault || bySite; }
  std::string defaultValue(const SiteSettings& site) const;
};

// All options, in the order in which the start-up reads them.
std::span<const Option> optionCatalogue();

// Null for an unknown name. Names are in lower case.
const Option* findOption(std::string_view name);

// Puts an option text into the record, with all that follows from it. 0, or 1003 when it was
// rejected or clamped.
int applyOption(const Option& option, std::string_view value, Applying& applying);

// What follows from a value that stands in the record already.
void settleOption(const Option& option, Applying& applying);

}  // namespace Quellex
