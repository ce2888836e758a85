#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/mutex.h"

namespace Quellex {

class AutomaticWeights;
class QXLog;
struct SiteSettings;

// The layers of every option: the built-in default, an automatic value that a small
// Lua program computes, and the user's value. The user's wins over the automatic one
// unless that is forced. Automatic values come over the network, so there are some that an
// option doesn't take, forced or not (Option::yields).
//
// Names are compared exactly, in lower case; unknown ones are answered with 1002.
// Any thread may call anything, but for beginSource and parse_line, which belong to
// the one thread that reads rule files.
class QXOverride {
 public:
  // An option that has two names keeps its layers under this one.
  static std::string_view storedName(std::string_view name);

  // Holds every option of the catalogue that has a default.
  QXOverride(const SiteSettings& site, const AutomaticWeights& weights, QXLog& log);

  // ---- Reading

  bool isKnown(std::string_view name) const;
  // All known options, in order.
  const std::vector<std::string>& names() const { return names_; }
  // The built-in default; empty for an unknown option.
  std::string defaultValue(std::string_view name) const;

  // The plain name gives the user's value or "auto"; the name with "_value" behind it
  // the value without regard to force; with "_realvalue" the effective value. Returns 0
  // or 1002. When an automatic value can't be computed `value` stays as it was.
  int get(std::string_view name, std::string& value) const;

  struct Effective {
    std::string value{};
    const char* source = "default";  // or "user", "auto", "force"
    bool valid = true;               // false: there is none, or the automatic value could not be computed
  };
  // Not valid for an unknown name. Of a setting with two names the stronger value holds for both.
  Effective effective(std::string_view name) const;

  // ---- Changing a layer: 0 or 1002

  int saveUser(std::string_view name, std::string_view value);
  int unsetUser(std::string_view name);
  int saveAuto(std::string_view name, std::string_view program, bool force);
  int unsetAuto(std::string_view name);

  // ---- Override lines of rule file 21

  // Begins a new set of files, told by the names of its newest full and incremental
  // file. 10018 when it is the set read last: nothing changes, and it need not be read.
  // Otherwise drops all automatic values and returns 0.
  int beginSource(std::string_view fullFile, std::string_view incrementalFile);

  // One line, split into its fields by splitEscaped with a lone escape kept: "+" or "-",
  // kind, name, value and, for the kind "opt", force. The values reach the engine with
  // OptionKeeper::reload.
  void parse_line(const std::vector<std::string>& fields);

  // Writes the lines held now as one new full file. 0, 1 when writing failed, 2 when the
  // file could not be opened; the old file then stays.
  int mergeQX21(const std::string& path) const;

 private:
  struct Layers {
    std::string defaultValue;
    std::string automatic;  // a program that defines option_eval
    std::string user;
    bool hasUser = false;
    bool hasAutomatic = false;
    bool forced = false;  // only with an automatic value
  };

  std::optional<Layers> layersOf(std::string_view name) const;
  Effective choose(std::string_view name, const Layers& layers, bool regardsForce) const;
  template <class Change>
  int change(std::string_view name, Change change);
  bool evaluate(std::string_view name, const std::string& program, std::string& value) const;

  const SiteSettings& site_;
  const AutomaticWeights& weights_;
  QXLog& log_;
  std::vector<std::string> names_;
  Guarded<std::map<std::string, Layers, std::less<>>> table_;
  // The state that the lines read so far leave, ready to be written: what they name, and the
  // fields behind that.
  Guarded<std::map<std::string, std::string>> lines_;
  std::string fullFile_;
  std::string incrementalFile_;
};

}  // namespace Quellex
