#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/cached_table.h"
#include "engine/options/settings.h"
#include "engine/sender/spf/spf_result.h"

namespace Quellex {

class gzbf;
class QXLog;

// Whose domain is checked.
enum class SpfIdentity { sender, helo };

// A domain's record as it is known here, and weights that hold for it in place of the options'.
struct QXSpfEntry {
  static constexpr int32_t kPolicy = 4;  // the kind that scoring uses; a domain has one of it

  int32_t kind = kPolicy;
  std::string record = {};
  std::array<std::optional<int32_t>, 14> weights = {};

  // The points of a result.
  int32_t weight(SpfResult result, SpfIdentity identity, const EngineSettings::Sender& configured) const;
};

// As the options name a result's weight: "pass", "softfail", "temperror", ...
std::string_view spfStatusName(SpfResult result);

// Entries by domain, from the option spf_list or from a rule file. Nothing locks here: fill it before
// others read it.
class QXSpfStore {
 public:
  explicit QXSpfStore(StoreCache cache = nullptr) : table_(std::move(cache)) {}

  // Items "domain:weights:record" with commas between them, in place of all entries. False for a blank text.
  bool setSpfList(std::string_view text, QXLog& log);

  // Weights are like "ff=50 hs=-3": f for the sender or h for HELO, then p, f, s, t, e, u or n for pass,
  // fail, softfail, temperror, permerror, neutral or none.
  bool add(std::string_view domain, int32_t kind, std::string_view record, std::string_view weights);
  bool removeKind(std::string_view domain, int32_t kind);
  bool removeDomain(std::string_view domain);

  // In the order in which they were added.
  std::vector<QXSpfEntry> lookup(std::string_view domain, int32_t kind = QXSpfEntry::kPolicy) const;
  bool unused() const { return table_.unused(); }

  // Leaves out the weights that the options give anyway.
  void writeText(gzbf& file, const EngineSettings::Sender& configured) const;
  void exportCdb(QXCdbWriter& writer) const { table_.exportCdb(writer); }

 private:
  CachedTable table_;  // values are "kind:weights:record"
};

}  // namespace Quellex
