#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <mutex>
#include <string>
#include <string_view>

#include "engine/base/published.h"
#include "engine/options/automatic_weights.h"
#include "engine/options/configuration_file.h"
#include "engine/options/override.h"
#include "engine/options/settings.h"

namespace Quellex {

class QXLog;
struct Applying;
struct SiteSettings;

// Everything about the options of one engine: reads the files, checks values, keeps
// their layers and publishes the effective ones as EngineSettings.
//
// A value set before the engine is initialised takes effect at once, a later one with
// the next reload. Any thread may call, but for readOptions, which belongs to the
// thread that builds the engine.
class OptionKeeper {
 public:
  // All arguments but the directory must outlive the keeper. Publishes the settings of an
  // engine without a configuration file.
  OptionKeeper(std::string_view configDirectory, const SiteSettings& site, QXLog& log,
               Published<EngineSettings>& settings, OptionEffects& effects);

  // Takes the first settings from quellex.conf and points the log to its target. The engine
  // calls it at the end of its construction, when the services it hands to exist.
  void readOptions();

  // First step of QXEngine::initialize: applies the effective value of every option and
  // reports the lines of the file that could not be used. May come again.
  void initialise();

  // Sets an option for a user or program. "auto" gives it back to its automatic value or
  // default. 0; 1002 for an unknown name, and for options that can be set but not read;
  // 1003 for a value that was rejected or clamped.
  int setOption(std::string_view name, std::string_view value);

  // Reads an option into a caller's buffer of `*length` bytes, which receives the size
  // needed. The forms of QXOverride::get. 0; 1002 for an unknown name or without `length`;
  // 1003 without a buffer; 1004 when it is too small.
  int getOption(std::string_view name, char* buffer, uint32_t* length) const;

  // QXEngine::reloadOptions: address lists, then the values set since the last reload,
  // then quellex_dbg.conf, then the engine's derived settings. Reloads take turns.
  // Always 0.
  int reloadOptions();

  // Computes the effective value of every option and applies them all, which includes
  // reloadOptions; to be called after new override lines were read. Always 0.
  int reload();

  // Makes the temporary folder when it is missing, and looks anew whether it can be used.
  void settleTemporaryFolder();

  // Changes settings that are no user's choice, such as the product id that the engine
  // made for itself.
  void change(const std::function<void(EngineSettings&)>& change);

  // The layers behind the effective values, and the override lines of rule file 21.
  QXOverride& overrides() { return overrides_; }
  const QXOverride& overrides() const { return overrides_; }

 private:
  using Values = std::map<std::string, std::string, std::less<>>;  // option name to text
  enum class When { Now, AtReload };

  int set(const std::string& name, std::string_view value, When when);
  int apply(const Values& values, When when);
  void publish(Applying& applying);
  void applyPending();
  void readFile(const char* file);
  void reloadInTurn();
  void passInTurn();
  void writeOptionLog(const std::string& text);

  const SiteSettings& site_;
  QXLog& log_;
  Published<EngineSettings>& settings_;
  OptionEffects& effects_;
  AutomaticWeights weights_;
  QXOptions file_;
  QXOverride overrides_;

  // Claimed in this order; readers take none of them.
  std::mutex reloads_;
  std::mutex choices_;     // keeps the user's layer and the value given to the engine in step
  std::mutex setters_;     // orders those who change settings, and the calls to the effects
  Values pendingOptions_;  // set since the last reload
};

}  // namespace Quellex
