#pragma once

#include <map>
#include <memory>
#include <set>
#include <string>
#include <utility>

#include "engine/update/rule_lines.h"

namespace Quellex {

class QXLog;
struct kaltodom;
struct MessageRecord;

// The lines of rule file 17, as they stand when all changes are through.
class HosterList : public RuleLineSink {
 public:
  explicit HosterList(int engineVersion) : engineVersion_(engineVersion) {}

  RuleLineFields cutting() const override { return RuleLineFields::escaped; }
  void line(const RuleLine& line) override;
  // All that was read, as the lines of one full file.
  std::string dump() const;

  std::map<int, std::pair<std::string, std::string>> codes;  // pattern and template, by id
  std::map<std::string, int> hosters;                        // with the id of their code
  std::set<std::string> excluded;

 private:
  bool isForEngine(const std::string& versions) const;

  int engineVersion_;
};

// Gives the sites of single users at hosters domains of their own. Any number of threads may ask it.
class QXPseudoDomains {
 public:
  QXPseudoDomains() = default;  // finds none
  // Codes that can't be built are named in the log and left out, with their hosters.
  QXPseudoDomains(const HosterList& list, int pcreMatchLimit, QXLog& log);

  // Adds those of the body's links to the record's links and findings.
  void addTo(MessageRecord& record, QXLog& log) const;

 private:
  std::shared_ptr<const kaltodom> context_;
};

}  // namespace Quellex
