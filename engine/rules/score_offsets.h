#pragma once

#include <atomic>
#include <cstdint>
#include <filesystem>
#include <string_view>

#include "engine/rules/address_scores.h"
#include "engine/rules/learnt_message.h"
#include "engine/rules/named_counts.h"
#include "engine/rules/shared_store.h"

namespace Quellex {

// Corrections that the user's own actions bring to the score of single messages and of
// addresses. Any thread may call anything.
class QXScoreOffsets {
 public:
  QXScoreOffsets(const std::filesystem::path& directory, QXLog& log);
  ~QXScoreOffsets();  // writes what is pending

  // Sets how many messages are kept, of which the oldest go first, and how many addresses.
  void setMaxScoreOffsets(int32_t entries);
  // See SharedStore::moveTo.
  void moveTo(const std::filesystem::path& directory);

  // Stores the weight as this message's offset, in place of an older one; with `flag` not 0
  // every recipient's offset grows by 1. A message without text is left out. Returns 0.
  int train(int32_t weight, const LearntMessage& message, int32_t flag);

  // The offset of a message; 0 when it is unknown or has no text. A near copy gets only an offset above 0:
  // whoever copies wanted mail and changes its links gains nothing.
  int32_t getMessageOffset(const LearntMessage& message) const;
  int deleteMessage(const LearntMessage& message);

  // Adds 1 to the offset of a sender (kind 1) or of a recipient (any other). 1001 for an empty address.
  int addAddress(int32_t kind, std::string_view address);
  int deleteAddress(std::string_view address);
  int32_t getAddressOffset(std::string_view address) const { return addresses_.getOffset(address); }

  // Returns 0, or 1001 when something could not be written.
  int saveScoreOffsets();
  void keepUp();

  int importAddressLine(std::string_view line) {
    addresses_.importLine(line);
    return 0;
  }

  QXAddressScores& addresses() { return addresses_; }
  LessonTaker& lessons() { return store_; }

 private:
  // What is stored for each fingerprint. The minute is kept as a count: when two processes sort one message
  // at the same time, both add to it, and the message looks younger than it is. That only keeps it longer.
  enum Column { kOffset, kMinute, kColumns };
  using Offsets = NamedCounts<kColumns>;

  void correct(int32_t weight, const LearntMessage& message, int32_t flag);
  int32_t offsetOf(std::string_view fingerprint) const;
  static void setBackTo(int32_t minute, Offsets& offsets);
  void setOffset(std::string_view fingerprint, int32_t offset);

  SharedStore<Offsets> store_;
  QXAddressScores addresses_;
  std::atomic<size_t> limit_{200000};
};

}  // namespace Quellex
