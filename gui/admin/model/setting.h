#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/site_settings.h"
#include "gui/admin/model/strength.h"
#include "gui/common/messenger.h"

// What a row of the settings table is made of.
namespace Quellex::admin {

// A setting as its controls show it. Each kind uses the members that it needs.
struct Value {
  bool on = false;
  std::string text = {};
  std::string second = {};                // the other half of a pair
  std::vector<std::string> entries = {};  // of a list
  std::vector<std::string> checked = {};  // those entries of a check list that are in use

  bool operator==(const Value&) const = default;
};

struct Setting;

// How a value is kept in quellex.conf: as one text for each key of its row.
struct Kind {
  using Texts = std::vector<std::string>;
  struct Source {
    const Setting& row;
    const Texts& stored;  // empty for a missing key
    const SiteSettings& site;
    const Value& before;  // what the controls showed so far
  };

  // Nothing when the texts make no sense. Empty texts always do: they give the default.
  std::optional<Value> (*load)(const Source& source);
  Texts (*save)(const Setting& row, const Value& value, const SiteSettings& site);
  bool inTree = false;   // `on` is the check box of the page's row in the tree
  bool ofLists = false;  // its keys are lists of QXProxyConf
};

extern const Kind kSwitch;      // "yes" or "no"
extern const Kind kCheckBox;    // the same on a page
extern const Kind kBothSwitch;  // on when both keys agree
extern const Kind kFeedSwitch;  // "yes", the domain of a live feed or "no"
extern const Kind kText;        // as typed
extern const Kind kNumber;
extern const Kind kRange;           // "least:most"
extern const Kind kHost;            // "server:port"
extern const Kind kLogin;           // "user:scrambled password"
extern const Kind kChoice;          // a number among the row's choices
extern const Kind kEitherOr;        // "yes" or "no" as a choice
extern const Kind kSwitchedChoice;  // 0 is off
extern const Kind kSwitchedNumber;  // 0 is off; the second key remembers the number
extern const Kind kList;
extern const Kind kCheckList;  // the entries in use, then all that are offered

struct Check {
  enum Rule {
    none,
    number,     // a whole one, in digits
    port,       // any number, made whole and positive
    threshold,  // as `number`; nothing becomes 0
    numberOrEmpty,
    server,       // not empty
    otherFolder,  // not the same as the row's partner
  };

  Rule rule = none;
  std::string_view title = {};  // of the message; empty: the program's
  // Its place among the checks before a save. With 0 only an edited box is checked, after those.
  int turn = 0;
  bool onlyWhileOn = false;  // its turn comes only while the page's switch is on

  // Whether it is made when the focus leaves the box, and whether a refusal holds the focus there.
  bool onLeaving() const { return rule != none && rule != server; }
  bool holdsFocus() const { return rule != otherFolder; }

  // Gives the message when the text can't stay; may put it right. `partner` is the text of the row's partner.
  std::optional<Notice> apply(std::string& text, std::string_view partner) const;
};

struct Control {
  enum Look { none, checkBox, textBox, passwordBox, numberBox, dropDown, buttons, strength };

  std::string_view name = {};
  Look look = none;
  std::string_view label = {};
  Check check = {};
  std::string_view unit = {};  // stands behind the box
};

struct Choice {
  std::string_view value;
  std::string_view caption;
  std::string_view name = {};  // of its button
};

struct Setting {
  std::string_view page;  // its node
  const Kind* kind;
  std::vector<std::string_view> keys;
  // Shown for a value that is empty, rubbish or no choice. Without one the programs' own (silentSetting()).
  std::string_view byDefault = {};
  Control control;
  Control second = {};          // of a pair; without a label it shares the line of the first
  std::string_view group = {};  // rows of one page with the same group share a frame of that title
  std::vector<Choice> choices = {};
  std::optional<StrengthPage> strengthPage = {};
  // A check box that must be on for this one to be, or the box to compare with.
  std::string_view partner = {};
  bool hidden = false;
  bool fixed = false;                        // every save writes the default
  std::string_view writtenAtOnce = {};       // into a file without the key, before any save
  std::vector<std::string_view> trace = {};  // the log's lines once it is loaded, from debug level 8
};

// The place of the choice that shows a value: its own, else the default's.
size_t choiceIndex(const Setting& row, std::string_view value);

}  // namespace Quellex::admin
