/*
 * Keeps SPF entries as text in a table and turns them back into QXSpfEntry when they are looked up
 * or written out. setSpfList splits the option and passes its usable items to add, which formats
 * the entry; lookup and writeText read it again through entryOf. The fourteen weights share one
 * numbering, called place here: 0 to 6 are the sender's in the order of kWeights, 7 to 13 are the
 * same for HELO. A weight that an entry leaves unset comes from the options when it is asked for.
 */
#include "engine/sender/spf/spf_store.h"

#include <algorithm>

#include "engine/base/data_file.h"
#include "engine/base/log.h"
#include "engine/base/text.h"

namespace Quellex {
namespace {

// Ties a letter of the text form to the result's name and to the option with its points. The
// position in kWeights is also the place in QXSpfEntry::weights.
struct Weight {
  char letter;
  std::string_view name;
  int32_t SpfWeights::*configured;
};

// An entry has these for the sender, then for HELO.
constexpr std::array<Weight, 7> kWeights = {{
    {'p', "pass", &SpfWeights::pass},
    {'f', "fail", &SpfWeights::fail},
    {'s', "softfail", &SpfWeights::softfail},
    {'t', "temperror", &SpfWeights::temperror},
    {'e', "permerror", &SpfWeights::permerror},
    {'u', "neutral", &SpfWeights::neutral},
    {'n', "none", &SpfWeights::none},
}};
// This number in an item clears the weight: after "ff=-100000" the option counts again.
constexpr int32_t kUnset = -100'000;

// An unknown letter gives kWeights.size(), by which parseSpfWeights knows that it must skip the
// item.
size_t placeOf(char letter) {
  return static_cast<size_t>(std::ranges::find(kWeights, letter, &Weight::letter) - kWeights.begin());
}

size_t placeOf(SpfResult result) {
  // Indexed by the number of the SpfResult, so the two must change together. otherDefault (6)
  // counts as none and unknownTerm (7) as permerror.
  constexpr std::string_view kLetterByResult = "pnsfeunet";
  return placeOf(kLetterByResult[static_cast<size_t>(result)]);
}

int32_t configuredWeight(size_t place, const EngineSettings::Sender& settings) {
  const SpfWeights& weights = place < kWeights.size() ? settings.spfWeights : settings.spfHeloWeights;
  return weights.*kWeights[place % kWeights.size()].configured;
}

std::string_view unquoted(std::string_view text) {
  // Text of nothing but quotes ends up empty: this step removes all of it, and in the next one
  // npos + 1 is 0.
  text.remove_prefix(std::min(text.find_first_not_of('"'), text.size()));
  return text.substr(0, text.find_last_not_of('"') + 1);
}

void parseSpfWeights(std::string_view text, QXSpfEntry& entry) {
  const std::string items = lowered(trimmed(unquoted(text)));
  for (const std::string_view item : splitViews(items, " ")) {
    const auto parts = splitViews(item, "=");
    const std::string_view key = trimmed(parts[0]);
    // An item such as "fx=1" or "fu=1=2" is skipped alone; the others still count.
    if (parts.size() != 2 || key.size() != 2 || (key[0] != 'f' && key[0] != 'h') ||
        placeOf(key[1]) == kWeights.size())
      continue;
    const int32_t value = leadingInt(parts[1]);
    // "hs=7" goes to place 2 + 7 = 9. When a key comes twice, the later value stays.
    entry.weights[placeOf(key[1]) + (key[0] == 'h' ? kWeights.size() : 0)] =
        value == kUnset ? std::nullopt : std::optional(value);
  }
}

// The weights that are set, for each identity in the order of the letters.
std::string formatWeights(const QXSpfEntry& entry, std::string_view letters) {
  std::string text;
  for (const char identity : {'f', 'h'}) {
    for (const char letter : letters) {
      const auto& weight = entry.weights[placeOf(letter) + (identity == 'h' ? kWeights.size() : 0)];
      if (weight) text += formatString("%s%c%c=%d", text.empty() ? "" : " ", identity, letter, *weight);
    }
  }
  return text;
}

std::string formatCdbValue(const QXSpfEntry& entry) {
  return intToString(entry.kind) + ':' + formatWeights(entry, "fpsunte") + ':' + entry.record;
}

QXSpfEntry entryOf(std::string_view value) {
  QXSpfEntry entry{leadingInt(value)};
  // Only the first two colons part the fields, since a record has colons of its own, as in "ip4:".
  value.remove_prefix(value.find(':') + 1);
  const size_t colon = value.find(':');
  parseSpfWeights(value.substr(0, colon), entry);
  entry.record = value.substr(colon + 1);
  return entry;
}

// Why an item of spf_list can't be used, as it stands in the log; null when it can.
const char* problemOf(const std::vector<std::string_view>& parts, std::string_view record) {
  // An empty reason refuses the item too, because the caller only tests the pointer for null.
  if (parts.size() > 1 && isBlank(parts[0])) return ". No domain specified.";
  if (parts.size() < 3) return "";
  return record.empty() ? ". No SPF record." : nullptr;
}

}  // namespace

int32_t QXSpfEntry::weight(SpfResult result, SpfIdentity identity,
                           const EngineSettings::Sender& configured) const {
  const size_t place = placeOf(result) + (identity == SpfIdentity::helo ? kWeights.size() : 0);
  return weights[place].value_or(configuredWeight(place, configured));
}

std::string_view spfStatusName(SpfResult result) { return kWeights[placeOf(result)].name; }

bool QXSpfStore::setSpfList(std::string_view text, QXLog& log) {
  // Comes before the test for blank text, so a blank option empties the store as well.
  table_ = CachedTable();
  if (isBlank(text)) return false;
  for (std::string_view item : splitViews(text, ",")) {
    item = trimmed(item);
    const auto parts = splitViews(item, ":");
    const std::string_view record =
        parts.size() < 3 ? "" : item.substr(parts[0].size() + parts[1].size() + 2);
    if (const char* problem = problemOf(parts, record)) {
      debugLog(log, 0, "Warning: invalid SPF setting%s %s\n", problem, std::string(item).c_str());
    } else {
      add(trimmed(parts[0]), QXSpfEntry::kPolicy, trimmed(record), trimmed(parts[1]));
    }
  }
  return true;
}

bool QXSpfStore::add(std::string_view domain, int32_t kind, std::string_view record,
                     std::string_view weights) {
  if (domain.empty()) return false;
  QXSpfEntry entry{kind, std::string(unquoted(record))};
  parseSpfWeights(weights, entry);
  // Only this kind is replaced. Entries of other kinds add up, even equal ones.
  if (kind == QXSpfEntry::kPolicy) removeKind(domain, kind);
  std::string key = lowered(domain);
  auto values = table_.findAll(key);
  values.push_back(formatCdbValue(entry));
  table_.assign(std::move(key), std::move(values));
  return true;
}

bool QXSpfStore::removeKind(std::string_view domain, int32_t kind) {
  std::string key = lowered(domain);
  auto values = table_.findAll(key);
  if (values.empty()) return false;
  std::erase_if(values, [kind](const std::string& value) { return leadingInt(value) == kind; });
  table_.assign(std::move(key), std::move(values));
  // Also true when the domain had entries but none of this kind.
  return true;
}

bool QXSpfStore::removeDomain(std::string_view domain) { return table_.erase(lowered(domain)); }

std::vector<QXSpfEntry> QXSpfStore::lookup(std::string_view domain, int32_t kind) const {
  std::vector<QXSpfEntry> entries;
  if (table_.unused()) return entries;
  for (const std::string& value : table_.findAll(lowered(domain))) {
    // The number in front settles the kind, so entries of other kinds are not parsed.
    if (leadingInt(value) == kind) entries.push_back(entryOf(value));
  }
  return entries;
}

void QXSpfStore::writeText(gzbf& file, const EngineSettings::Sender& configured) const {
  table_.forEach([&](const std::string& domain, const std::string& value) {
    QXSpfEntry entry = entryOf(value);
    for (size_t place = 0; place < entry.weights.size(); ++place) {
      // A weight dropped here follows the option from then on, also when the option changes after
      // the entry is loaded again.
      if (entry.weights[place] == configuredWeight(place, configured)) entry.weights[place].reset();
    }
    const std::string weights = formatWeights(entry, "pfunset");
    // An empty field would end the line.
    file.write("+,spf," + domain + ',' + intToString(entry.kind) + ',' + (weights.empty() ? " " : weights) +
               ',' + entry.record + '\n');
  });
}

}  // namespace Quellex
