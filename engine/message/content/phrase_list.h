#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <string_view>

#include "engine/update/rule_lines.h"
#include "engine/zendo/text/text.h"

namespace Quellex {

// The first byte of a trust class, as far as the engine tells them apart.
enum TrustClass : uint8_t { kTrustHam = 1, kTrustSpam = 2, kTrustSkipToken = 4, kTrustBounce = 8 };
inline int32_t ruleIdOf(const zendo_trust_class& record) { return record[1] << 8 | record[2]; }
inline int32_t trustScoreOf(const zendo_trust_class& record) { return record[3] & 0x7F; }

// A text of UTF-8 in lower case, as the mail reader makes it.
std::string lowerCaseOf(std::string_view text);
// A text as the mail reader gives it: in lower case, with one blank between its words, and without those of
// one letter.
std::string phraseKeyOf(std::string_view text);

// The lines of rule file 18 and of custom files, as they stand when all changes are through.
class PhraseList : public RuleLineSink {
 public:
  struct Entry {
    zendo_trust_class record;
    bool isCustom;
  };

  explicit PhraseList(int engineVersion) : engineVersion_(engineVersion) {}

  // The content of one file. Of two entries with one key the later counts.
  void read(std::string_view lines, bool isCustom);
  // All entries as the lines of one full rule file.
  std::string dumpPhrases() const;

  const std::map<std::string, Entry>& entries() const { return entries_; }

 private:
  RuleLineFields cutting() const override { return RuleLineFields::escaped; }
  void line(const RuleLine& line) override;
  void addPhrase(const RuleLine& line);
  void removePhrase(const RuleLine& line);

  int engineVersion_;
  bool isCustom_ = false;
  bool isVersionInRange_ = true;
  std::map<std::string, Entry> entries_;
};

}  // namespace Quellex
