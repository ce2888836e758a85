#pragma once

#include <atomic>
#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/rules/named_counts.h"
#include "engine/rules/shared_store.h"

namespace Quellex {

// What the engine remembers of each mail address: offsets given by the user's own actions,
// and the scores of earlier messages. Addresses are told apart without regard to case. Any
// thread may call anything.
class QXAddressScores {
 public:
  explicit QXAddressScores(QXLog& log) : store_(log, "qxas.bin.full") {}

  bool open(const std::filesystem::path& directory) { return store_.open(directory); }
  bool save() { return store_.save(); }
  void keepUp() { store_.keepUp(); }
  void moveTo(const std::filesystem::path& directory) { store_.moveTo(directory); }
  // When there are more, addresses without an offset and with the fewest messages go first.
  void setLimit(size_t addresses) { limit_ = addresses; }

  // Give an address an offset as a recipient (To) or as a sender (From). It is added to the old one when the
  // low byte of `accumulate` is not zero, else it replaces that.
  void addSpamAddrTo(std::string_view address, int32_t offset, int32_t accumulate);
  void addSpamAddrFrom(std::string_view address, int32_t offset, int32_t accumulate);

  // Raises the offsets of a sorted message's addresses. A recipient's grows by 1 each time, a sender's
  // becomes 1 only where it was 0.
  void learn(LessonKey lesson, const std::vector<std::string>& addresses, bool asSenders);
  LessonTaker& lessons() { return store_; }

  // The sender-side offset, 0 for an address without entry.
  int32_t getSpamAddrFrom(std::string_view address) const;
  // The offset as a recipient and that as a sender together.
  int32_t getOffset(std::string_view address) const;
  void remove(std::string_view address);

  // The score, moved towards those recorded for the address (else its domain), from 1 to 99; just the score
  // when neither is known. Only with `mayTeach` the score is recorded for later.
  int32_t lookup(std::string_view address, int32_t score, bool mayTeach = true);

  // A line of the old address file: address, the two offsets and a remainder, separated by
  // single blanks. A line without a blank is ignored.
  void importLine(std::string_view line);

 private:
  enum Column { kToOffset, kFromOffset, kMessages, kScores, kColumns };
  using Numbers = std::array<int32_t, kColumns>;

  void setOffset(std::string_view address, Column column, int32_t offset, bool accumulate);
  std::optional<Numbers> find(std::string_view address) const;
  void trim(NamedCounts<kColumns>& counts) const;

  SharedStore<NamedCounts<kColumns>> store_;
  std::atomic<size_t> limit_{200000};
};

}  // namespace Quellex
