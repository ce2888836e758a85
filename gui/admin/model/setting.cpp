#include "gui/admin/model/setting.h"

#include <algorithm>
#include <cstdlib>

#include "apps/common/http_proxy.h"
#include "engine/base/text.h"
#include "gui/admin/model/texts.h"
#include "gui/common/numbers.h"
#include "gui/common/procedures.h"
#include "gui/common/proxy_conf.h"

namespace Quellex::admin {
namespace {

using Source = Kind::Source;
using Texts = Kind::Texts;
using Loaded = std::optional<Value>;

std::string defaultOf(const Setting& row, size_t key = 0) {
  const bool isOwn = !row.byDefault.empty() || row.keys.empty();
  return std::string(isOwn ? row.byDefault : silentSetting(row.keys[key]));
}

std::string firstOrDefault(const Source& source) {
  const bool given = !source.stored.empty() && !source.stored[0].empty();
  return given ? source.stored[0] : defaultOf(source.row);
}

Texts inEveryKey(const Setting& row, const std::string& text) { return Texts(row.keys.size(), text); }

// The number that the programs read, whatever follows it. Nothing for rubbish, which counts as no line.
std::optional<int32_t> numberIn(const std::string& text) { return text.empty() ? 0 : leadingNumber(text); }

// ---- Switches

// What is neither yes nor no leaves the programs at their default.
bool isOn(const Source& source, size_t key = 0) {
  const auto choice = key < source.stored.size() ? yesOrNo(source.stored[key]) : std::nullopt;
  return choice.value_or(defaultOf(source.row) == "yes");
}

Loaded loadYesNo(const Source& source) { return Value{.on = isOn(source)}; }

Texts saveYesNo(const Setting& row, const Value& value, const SiteSettings&) {
  return inEveryKey(row, value.on ? "yes" : "no");
}

Loaded loadBoth(const Source& source) { return Value{.on = isOn(source, 0) && isOn(source, 1)}; }

Loaded loadFeed(const Source& source) {
  return Value{.on = !source.site.liveFeedFor(source.stored[0]).empty()};
}

// ---- Texts and pairs

Loaded loadText(const Source& source) { return Value{.text = firstOrDefault(source)}; }

Loaded loadNumber(const Source& source) { return Value{.text = numberAsRead(firstOrDefault(source))}; }

Texts saveText(const Setting& row, const Value& value, const SiteSettings&) {
  return inEveryKey(row, value.text);
}

Loaded loadRange(const Source& source) {
  const Texts parts = splitString(firstOrDefault(source), ":");
  if (parts.size() < 2) return {};
  return Value{.text = numberAsRead(parts[0]), .second = numberAsRead(parts[1])};
}

Value hostIn(const std::string& address) {
  HttpProxy proxy;
  proxy.setHost(address);
  return {.text = proxy.server, .second = numberAsRead(proxy.port)};
}

Loaded loadHost(const Source& source) { return hostIn(source.stored[0]); }

Texts savePair(const Setting& row, const Value& value, const SiteSettings&) {
  return inEveryKey(row, value.text.empty() && value.second.empty() ? "" : value.text + ":" + value.second);
}

// People copy "http://server:port" whole into the first box.
Texts saveHost(const Setting& row, const Value& value, const SiteSettings& site) {
  return savePair(row, hostIn(value.text + ":" + value.second), site);
}

// A user's name may hold a ":", the scrambled password never does.
Loaded loadLogin(const Source& source) {
  const std::string& text = source.stored[0];
  if (text.empty()) return Value();
  const size_t colon = text.rfind(':');
  if (colon == text.npos) return {};
  return Value{.text = text.substr(0, colon),
               .second = UnscramblePassword(source.site.passwordKey, text.substr(colon + 1))};
}

Texts saveLogin(const Setting& row, const Value& value, const SiteSettings& site) {
  return savePair(row, {.text = value.text, .second = ScramblePassword(site.passwordKey, value.second)},
                  site);
}

// ---- Choices. A number that is none of them stays the value until the user chooses.

Loaded loadChoice(const Source& source) {
  const auto number = numberIn(firstOrDefault(source));
  if (!number) return {};
  return Value{.text = intToString(*number)};
}

Loaded loadEitherOr(const Source& source) { return Value{.text = isOn(source) ? "yes" : "no"}; }

// ---- Switches with a value

Loaded loadSwitchedChoice(const Source& source) {
  const auto number = numberIn(source.stored[0]);
  if (!number) return {};
  if (*number != 0) return Value{.on = true, .text = intToString(*number)};
  return Value{.text = source.before.text.empty() ? defaultOf(source.row) : source.before.text};
}

Texts saveSwitchedChoice(const Setting&, const Value& value, const SiteSettings&) {
  return {value.on ? value.text : "0"};
}

// While it is on, the number in use is the one shown, whatever the second key remembers.
Loaded loadSwitchedNumber(const Source& source) {
  const auto inUse = numberIn(source.stored[0]);
  const auto remembered = numberIn(source.stored[1]);
  if (!inUse) return {};
  if (*inUse > 0) return Value{.on = true, .text = intToString(*inUse)};
  if (source.stored[1].empty()) return Value{.text = defaultOf(source.row, 1)};
  if (!remembered) return {};
  return Value{.text = intToString(*remembered)};
}

// It is never on with 0, which means off.
Texts saveSwitchedNumber(const Setting& row, const Value& value, const SiteSettings&) {
  const std::string number = value.on && leadingInt(value.text) <= 0 ? defaultOf(row, 1) : value.text;
  Texts texts = inEveryKey(row, value.on ? number : "0");
  texts[1] = number;
  return texts;
}

// ---- Lists

// In order, without blank entries, and of those that differ only in case the first.
Texts tidied(const Texts& entries) { return EntryList(entries).Get(); }

Texts entriesOf(const std::string& text) { return tidied(splitString(text, ",")); }

std::string textOf(const Texts& entries) {
  std::string text;
  joinStrings(text, tidied(entries), ",");
  return text;
}

Loaded loadList(const Source& source) { return Value{.entries = entriesOf(source.stored[0])}; }

Texts saveList(const Setting&, const Value& value, const SiteSettings&) { return {textOf(value.entries)}; }

Loaded loadCheckList(const Source& source) {
  return Value{.entries = entriesOf(source.stored[0] + "," + source.stored[1]),
               .checked = entriesOf(source.stored[0])};
}

Texts saveCheckList(const Setting&, const Value& value, const SiteSettings&) {
  return {textOf(value.checked), textOf(value.entries)};
}

// ---- Checks

// The programs read digits and no more: "1e6" is 1 to them, and "500.000" is 500.
bool isInDigits(std::string_view text) {
  text = trimmed(text);
  return !text.empty() && parseLong(text).end == text.size();
}

// Empty when the text passes.
std::string_view complaint(Check::Rule rule, std::string& text, std::string_view partner) {
  switch (rule) {
    case Check::none:
      return {};
    case Check::port: {
      const auto number = wholeNumber(text);
      if (number) text = intToString(std::abs(*number));
      return number ? "" : kEnterNumber;
    }
    case Check::threshold:
      if (isBlank(text)) text = intToString(0);
      [[fallthrough]];
    case Check::number:
      return isInDigits(text) ? "" : kEnterNumber;
    case Check::numberOrEmpty:
      return text.empty() || isInDigits(text) ? "" : kEnterNumber;
    case Check::server:
      return isBlank(text) ? "Please enter your proxy server." : "";
    case Check::otherFolder:
      if (isBlank(text) || !equalNoCase(trimmed(text), trimmed(partner))) return {};
      return "Your Outlook Express block folder can not be the same as your approve folder.";
  }
  return {};
}

}  // namespace

const Kind kSwitch = {.load = loadYesNo, .save = saveYesNo, .inTree = true};
const Kind kCheckBox = {.load = loadYesNo, .save = saveYesNo};
const Kind kBothSwitch = {.load = loadBoth, .save = saveYesNo, .inTree = true};
const Kind kFeedSwitch = {.load = loadFeed, .save = saveYesNo, .inTree = true};
const Kind kText = {.load = loadText, .save = saveText};
const Kind kNumber = {.load = loadNumber, .save = saveText};
const Kind kRange = {.load = loadRange, .save = savePair};
const Kind kHost = {.load = loadHost, .save = saveHost};
const Kind kLogin = {.load = loadLogin, .save = saveLogin};
const Kind kChoice = {.load = loadChoice, .save = saveText};
const Kind kEitherOr = {.load = loadEitherOr, .save = saveText};
const Kind kSwitchedChoice = {.load = loadSwitchedChoice, .save = saveSwitchedChoice, .inTree = true};
const Kind kSwitchedNumber = {.load = loadSwitchedNumber, .save = saveSwitchedNumber, .inTree = true};
const Kind kList = {.load = loadList, .save = saveList, .ofLists = true};
const Kind kCheckList = {.load = loadCheckList, .save = saveCheckList, .ofLists = true};

std::optional<Notice> Check::apply(std::string& text, std::string_view partner) const {
  const std::string_view problem = complaint(rule, text, partner);
  if (problem.empty()) return {};
  return Notice{.text = std::string(problem), .title = std::string(title)};
}

size_t choiceIndex(const Setting& row, std::string_view value) {
  auto choice = std::ranges::find(row.choices, value, &Choice::value);
  if (choice == row.choices.end()) choice = std::ranges::find(row.choices, defaultOf(row), &Choice::value);
  return static_cast<size_t>(choice - row.choices.begin());
}

}  // namespace Quellex::admin
