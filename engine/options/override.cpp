/*
 * Keeps the layers of each option in one table and decides only at reading time which of them
 * counts, running the Lua program of an automatic value anew for each computed read. Rule lines
 * take two paths: parse_line stores every complete line as text for mergeQX21, and passes those of
 * kind "opt" on to the table. beginSource comes before the lines of a new set of files, because it
 * empties both the stored lines and the automatic layers. User values and defaults outlive such a
 * change.
 */
#include "engine/options/override.h"

#include <algorithm>

#include "engine/base/data_file.h"
#include "engine/base/log.h"
#include "engine/base/result.h"
#include "engine/base/site_settings.h"
#include "engine/base/text.h"
#include "engine/options/automatic_weights.h"
#include "engine/options/catalogue.h"

namespace Quellex {
namespace {

// The view is shortened only on a match, so the caller can try another suffix on the same name.
bool cutSuffix(std::string_view& name, std::string_view suffix) {
  if (name.size() < suffix.size() || !name.ends_with(suffix)) return false;
  name.remove_suffix(suffix.size());
  return true;
}

// The reader of these lines takes a backslash away before a comma only, so others stay single.
std::string escapeCommas(std::string_view field) {
  std::string escaped;
  for (const char c : field) {
    if (c == ',') escaped += '\\';
    escaped += c;
  }
  return escaped;
}

// The other name of a setting that has two; empty for all others.
std::string_view twinOf(std::string_view name) {
  if (name == "use_https") return "use_secure_http";
  return name == "use_secure_http" ? "use_https" : "";
}

// The position in the list is the rank: "default" is 0, "auto" 1, "user" 2 and "force" 3. An
// invalid result made for a missing name carries the source "default" and so ranks lowest.
auto strengthOf(const QXOverride::Effective& value) {
  constexpr std::string_view kSources[] = {"default", "auto", "user", "force"};
  return std::ranges::find(kSources, value.source) - kSources;
}

}  // namespace

QXOverride::QXOverride(const SiteSettings& site, const AutomaticWeights& weights, QXLog& log)
    : site_(site), weights_(weights), log_(log) {
  auto table = table_.write();
  for (const Option& option : optionCatalogue()) {
    if (option.hasLayers()) (*table)[std::string(option.name)].defaultValue = option.defaultValue(site);
  }
  // The map hands out its keys sorted. No later call adds or removes a key, so this copy stays
  // complete and can be read without a lock.
  for (const auto& [name, layers] : *table) names_.push_back(name);
}

std::string_view QXOverride::storedName(std::string_view name) {
  return name == "use_cache" ? "extended_rules" : name;
}

bool QXOverride::isKnown(std::string_view name) const {
  const Option* option = findOption(name);
  return option && option->hasLayers();
}

std::string QXOverride::defaultValue(std::string_view name) const {
  const Option* option = findOption(name);
  return option ? option->defaultValue(site_) : "";
}

int QXOverride::get(std::string_view name, std::string& value) const {
  // The older name is translated before a suffix is cut, so it is recognised only when it stands
  // bare: "use_cache" is found, "use_cache_value" is not.
  name = storedName(name);
  const bool real = cutSuffix(name, "_realvalue");
  // At most one suffix is cut, since the second attempt is made only when the first found nothing.
  const bool computed = real || cutSuffix(name, "_value");

  const auto layers = layersOf(name);
  if (!layers) return QX_ERR_BAD_ARGUMENT;
  if (!computed) {
    value = layers->hasUser ? layers->user : "auto";
    return QX_OK;
  }
  const Effective effective = choose(name, *layers, real);
  if (effective.valid) value = effective.value;
  return QX_OK;
}

// Hands out a copy, so the table is no longer locked when the caller goes on to run a Lua program.
std::optional<QXOverride::Layers> QXOverride::layersOf(std::string_view name) const {
  const auto table = table_.read();
  const auto found = table->find(name);
  return found == table->end() ? std::nullopt : std::optional(found->second);
}

QXOverride::Effective QXOverride::effective(std::string_view name) const {
  const auto of = [this](std::string_view each) {
    const auto layers = layersOf(each);
    return layers ? choose(each, *layers, true) : Effective{.valid = false};
  };
  Effective own = of(name);
  if (twinOf(name).empty()) return own;
  Effective twins = of(twinOf(name));
  // If the user set only "use_secure_http", its rank 2 beats the default's 0 and its value is also
  // the answer for "use_https". On a tie each name keeps its own value.
  return strengthOf(twins) > strengthOf(own) ? twins : own;
}

QXOverride::Effective QXOverride::choose(std::string_view name, const Layers& layers,
                                         bool regardsForce) const {
  const Effective own =
      layers.hasUser ? Effective{layers.user, "user"} : Effective{layers.defaultValue, "default"};
  // An automatic value is considered when the user has set nothing, or when it is forced and the
  // caller regards force. With user value 50 and a forced automatic 1, the "_value" form stops
  // here with 50, while "_realvalue" goes on to 1.
  if (!layers.hasAutomatic || (layers.hasUser && !(regardsForce && layers.forced))) return own;

  Effective automatic{{}, layers.forced ? "force" : "auto"};
  automatic.valid = evaluate(name, layers.automatic, automatic.value);
  // A failed program gives an invalid result and not the user's value or the default, which is why
  // get can leave the caller's string alone.
  if (!automatic.valid) return automatic;
  if (name != kPasswordOption) {
    debugLog(log_, 8, "QXOverride: Lua evaluated the value for :%s: to be :%s:\n", std::string(name).c_str(),
             automatic.value.c_str());
  }
  // The name has layers, and the constructor gave those to catalogue options only, so the option
  // is expected to be found. An option without a yields function takes whatever was computed.
  const auto yields = findOption(name)->yields;
  if (!yields || yields({own.value, layers.hasUser}, automatic.value)) return automatic;
  debugLog(log_, 1, "Warning: QXOverride: option :%s: doesn't take the automatic value :%s:\n",
           std::string(name).c_str(), name == kPasswordOption ? "" : automatic.value.c_str());
  return own;
}

bool QXOverride::evaluate(std::string_view name, const std::string& program, std::string& value) const {
  if (weights_.evaluateLua(program, value)) return true;
  const bool secret = name == kPasswordOption;
  debugLog(log_, 5, "Warning: QXOverride: Lua had problem computing :%s: for option :%s: \n",
           secret ? "" : program.c_str(), std::string(name).c_str());
  return false;
}

// Runs the given change on the layers of one option while the table is locked for writing. A name
// that isn't there is refused, never inserted, which keeps names_ in step with the table.
template <class Change>
int QXOverride::change(std::string_view name, Change change) {
  auto table = table_.write();
  const auto found = table->find(name);
  if (found == table->end()) return QX_ERR_BAD_ARGUMENT;
  change(found->second);
  return QX_OK;
}

int QXOverride::saveUser(std::string_view name, std::string_view value) {
  if (!isSecret(name, value)) {
    debugLog(log_, 9, "QXOverride: saving :%s: with value :%s: as a user option\n", std::string(name).c_str(),
             std::string(value).c_str());
  }
  return change(storedName(name), [&](Layers& layers) {
    // Presence is kept apart from the text, so an empty string is a value that the user chose and
    // still outranks an unforced automatic one.
    layers.user = value;
    layers.hasUser = true;
  });
}

int QXOverride::unsetUser(std::string_view name) {
  debugLog(log_, 8, "QXOverride: unsetting user flag for option :%s:\n", std::string(name).c_str());
  // The old text stays behind but is not read while the flag is off.
  return change(name, [](Layers& layers) { layers.hasUser = false; });
}

int QXOverride::saveAuto(std::string_view name, std::string_view program, bool force) {
  if (name != kPasswordOption) {
    debugLog(log_, 9, "QXOverride: saving :%s: with value :%s: and force :%d: as an auto option\n",
             std::string(name).c_str(), std::string(program).c_str(), force);
  }
  return change(name, [&](Layers& layers) {
    layers.automatic = program;
    layers.hasAutomatic = true;
    layers.forced = force;
  });
}

int QXOverride::unsetAuto(std::string_view name) {
  debugLog(log_, 8, "QXOverride: unsetting auto flag for option :%s:\n", std::string(name).c_str());
  // Both flags fall together, because force has a meaning only beside an automatic value.
  return change(name, [](Layers& layers) { layers.hasAutomatic = layers.forced = false; });
}

int QXOverride::beginSource(std::string_view fullFile, std::string_view incrementalFile) {
  if (fullFile == fullFile_ && incrementalFile == incrementalFile_) return QX_UP_TO_DATE;
  fullFile_ = fullFile;
  incrementalFile_ = incrementalFile;
  for (auto& [name, layers] : *table_.write()) layers.hasAutomatic = layers.forced = false;
  lines_.write()->clear();
  return QX_OK;
}

void QXOverride::parse_line(const std::vector<std::string>& fields) {
  // Removals need four fields too, so their value field has to be present even when it is empty.
  if (fields.size() < 4) return;
  const bool adds = fields[0] == "+";
  const std::string& name = fields[2];
  const std::string& value = fields[3];
  std::string kind = fields[1];
  toLower(kind);

  // Commas inside a field are escaped before the parts are joined, so the one between kind and
  // name stays unambiguous. A later line with the same key replaces the earlier one.
  std::string key = escapeCommas(kind) + ',' + escapeCommas(name);
  toLower(key);
  if (adds) {
    std::string rest = escapeCommas(value);
    for (size_t i = 4; i < fields.size(); ++i) rest += ',' + escapeCommas(fields[i]);
    lines_.write()->insert_or_assign(std::move(key), std::move(rest));
  } else {
    lines_.write()->erase(key);
  }

  if (kind == "opt") {
    int32_t force = 0;
    // Any number but 0 forces: "1" and "2" do, while "0", "x" or a missing field doesn't.
    if (fields.size() > 4 && stringToLong(fields[4], force) != 0) force = 0;
    if (adds) {
      saveAuto(name, value, force != 0);
    } else {
      unsetAuto(name);
    }
  } else if (kind == "dns" && fields.size() >= 7) {
    // These numbers are only checked, and only the first bad one is logged. The line has been
    // stored by now and stays stored either way.
    constexpr const char* kNumbers[] = {"TTL", "type", "qtype"};
    for (size_t i = 0; i < 3; ++i) {
      int32_t number = 0;
      if (stringToLong(fields[4 + i], number) == 0) continue;
      debugLog(log_, 5, "WARNING: QXOverride : parse_line: %s --%s-- not in correct format\n", kNumbers[i],
               fields[4 + i].c_str());
      break;
    }
  }
}

int QXOverride::mergeQX21(const std::string& path) const {
  std::string text;
  // A removed line has already left the map, so additions are all there is to write. They come out
  // sorted by kind and name, not in the order they were read.
  for (const auto& [key, rest] : *lines_.read()) text += "+," + key + ',' + rest + '\n';

  gzbf file(site_);
  if (!file.openWrite(path, {.cipher = true, .digest = true})) {
    debugLog(log_, 5,
             "WARNING: QXOverride: QX21 merging failed, because could not open file %s for writing\n",
             path.c_str());
    return 2;
  }
  file.write(text);
  if (!file.close()) {
    debugLog(log_, 5, "WARNING: QXOverride: QX21 merging failed.\n");
    return 1;
  }
  return 0;
}

}  // namespace Quellex
