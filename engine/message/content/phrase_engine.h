#pragma once

#include <cstdint>
#include <memory>
#include <string>

namespace Quellex {

class PhraseList;
class QXLog;
struct MessageRecord;
struct PhraseDatabase;

// Finds the words, addresses and phrases of a list in messages, and by them what kind of message one is.
// Any number of threads may ask it.
class QXPhraseEngine {
 public:
  QXPhraseEngine() = default;  // not usable
  // Its database lies in a subfolder that is named by what it holds: when that is there, made by an earlier
  // load or by another engine, it is only opened. Other such subfolders are removed. Not usable, with a line
  // in the log, when the list is empty or the database can't be built.
  QXPhraseEngine(const PhraseList& list, const std::string& folder, QXLog& log);

  bool isUsable() const { return database_ != nullptr; }
  // Whether some phrase makes this rule hit.
  bool hasRuleId(int32_t id) const;

  // Fills the record's findings.
  void read(MessageRecord& record, bool withClasses, QXLog& log) const;

 private:
  std::shared_ptr<const PhraseDatabase> database_;
};

}  // namespace Quellex
