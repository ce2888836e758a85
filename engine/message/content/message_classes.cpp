/*
 * Ties the classes of a message, such as bounce or reply, to the rules that test for them, the
 * option that weighs them and the verdicts that follow. One table holds the names for all of this,
 * and its order also decides which block is reported and how categories are listed.
 */
#include "engine/message/content/message_classes.h"

#include "engine/base/text.h"
#include "engine/kalto/classes/content_classes.h"
#include "engine/rules/rule.h"

namespace Quellex {
namespace {

constexpr struct {
  MessageClass id;
  std::string_view test;
  std::string_view name;  // in the option
  const char* text;
} kClasses[] = {
    {kBounceClass, "isbounce_zendo", "BOUNCE", "bounces"},
    {kBlankClass, "isblank_zendo", "BLANK", "blank messages"},
    {kReplyClass, "isreply_zendo", "REPLY", "replies"},
    {kForwardClass, "isforward_zendo", "FORWARD", "forwards"},
    {kAutoReplyClass, "isautoreply_zendo", "AUTO_REPLY", "automatic replies"},
};

ContentWeight weightOf(std::string_view text) {
  if (equalNoCase(text, "block")) return {ContentWeight::Action::block};
  if (equalNoCase(text, "approve")) return {ContentWeight::Action::approve};
  ContentWeight weight;
  // Zero is a valid weight and there is no upper limit. Negative or unreadable numbers give a
  // fresh default of 100 percent, whatever the parser left in `weight`.
  return stringToLong(text, weight.percent) == 0 && weight.percent >= 0 ? weight : ContentWeight();
}

}  // namespace

std::optional<MessageClass> messageClassOf(std::string_view test) {
  for (const auto& known : kClasses) {
    if (known.test == test) return known.id;
  }
  return {};
}

bool asksPhraseEngine(const QXRule& rule) {
  if (rule.type == RuleType::fieldrange) return rule.pattern.starts_with("qx18probability");
  // What counts is whether a class was found, not its value, so a class numbered 0 would do as
  // well.
  return rule.type == RuleType::function && messageClassOf(rule.pattern);
}

ContentWeights parseContentTypes(std::string_view text) {
  ContentWeights weights;
  for (const std::string_view item : splitViews(text, ",")) {
    const auto pieces = splitViews(item, ":");
    for (const auto& known : kClasses) {
      // An item with no colon or with two is passed over. Of two items for one class the later one
      // counts: "REPLY:block,REPLY:20" leaves replies at 20 percent.
      if (pieces.size() == 2 && equalNoCase(trimmed(pieces[0]), known.name))
        weights[known.id] = weightOf(trimmed(pieces[1]));
    }
  }
  return weights;
}

std::optional<Verdict> verdictByClass(const Findings& findings, const ContentWeights& weights) {
  std::optional<Verdict> verdict;
  for (const auto& known : kClasses) {
    if (!findings.classes[known.id]) continue;
    const ContentWeight::Action action = weights[known.id].action;
    // Approval ends the search, but a block only waits: a blocked bounce that is also an approved
    // reply is approved. Where several classes are blocked, the verdict names the last of them in
    // the table.
    if (action == ContentWeight::Action::approve)
      return fixedVerdict(0, "class", formatString("%s are approved", known.text));
    if (action == ContentWeight::Action::block)
      verdict = fixedVerdict(100, "class", formatString("%s are blocked", known.text));
  }
  return verdict;
}

std::string categoriesOf(const Findings& findings) {
  std::string names;
  for (const auto& known : kClasses) {
    // The entry is the id of a finer class, with 0 for none, so the name comes from the id and not
    // from the table.
    if (const int id = findings.classes[known.id])
      names.append(names.empty() ? "" : ",").append(cnt_class_name(id));
  }
  return names;
}

}  // namespace Quellex
