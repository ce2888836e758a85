#pragma once

#include <atomic>
#include <cstdint>
#include <filesystem>
#include <string_view>

#include "engine/base/text.h"
#include "engine/rules/address_scores.h"
#include "engine/rules/learnt_message.h"
#include "engine/rules/shared_store.h"

namespace Quellex {

// Offsets of single messages by their fingerprint; a Content of SharedStore.
struct MessageOffsets {
  struct Entry {
    int32_t offset = 0;
    int32_t lastSet = 0;  // minutes since 1970
  };
  TextMap<Entry> entries;

  void add(const MessageOffsets& learnt);
  void write(const TextSink& sink) const;
  bool read(std::string_view text);
  void trim(size_t limit);  // the oldest go first
};

// Corrections that the user's own actions bring to the score of single messages and of
// addresses. Any thread may call anything.
class QXScoreOffsets {
 public:
  QXScoreOffsets(const std::filesystem::path& directory, QXLog& log);
  ~QXScoreOffsets();  // writes what is pending

  void setMaxScoreOffsets(int32_t entries) { limit_ = entries; }

  // Stores the weight as this message's offset, in place of an older one; with `flag` not 0
  // every recipient's offset grows by 1. A message without text is left out. Returns 0.
  int train(int32_t weight, const LearntMessage& message, int32_t flag);

  // 0 when unknown, and for a message without text.
  int32_t getMessageOffset(std::string_view fingerprint) const;
  int deleteMessage(std::string_view fingerprint);

  // Kind 1 is a sender, any other a recipient. 1001 for an empty address.
  int addAddress(int32_t kind, std::string_view address);
  int deleteAddress(std::string_view address);
  int32_t getAddressOffset(std::string_view address) const { return addresses_.getOffset(address); }

  // 0, or 1001 when something could not be written.
  int saveScoreOffsets();
  void keepUp();

  int importAddressLine(std::string_view line) {
    addresses_.importLine(line);
    return 0;
  }

  QXAddressScores& addresses() { return addresses_; }

 private:
  void setOffset(std::string_view fingerprint, int32_t offset);

  SharedStore<MessageOffsets> store_;
  QXAddressScores addresses_;
  std::atomic<int32_t> limit_{200000};
};

}  // namespace Quellex
