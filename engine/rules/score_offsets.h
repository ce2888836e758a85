#pragma once

#include <cstdint>
#include <filesystem>
#include <memory>
#include <string>
#include <string_view>

#include "engine/rules/address_scores.h"
#include "engine/rules/learnt_message.h"

namespace Quellex {

class QXLog;

// Corrections to the score of single messages, found by their fingerprint, and of
// addresses. Any thread may call anything.
class QXScoreOffsets {
 public:
  QXScoreOffsets(const std::filesystem::path& directory, bool useScoreHistory, bool useScoreOffsets,
                 QXLog& log);
  ~QXScoreOffsets();  // writes what is pending

  void setMaxScoreOffsets(int32_t entries);

  // Stores the weight as the offset of this message; with `flag` not 0 each recipient's
  // offset grows by 1. Returns 0.
  int train(int32_t weight, const LearntMessage& message, int32_t flag);

  // 0 when unknown, and for a message without text.
  int32_t getMessageOffset(std::string_view fingerprint) const;

  // All return 0 or a result code: 1001 when switched off or without an address.
  int addAddress(int32_t kind, std::string_view address);
  int deleteAddress(std::string_view address);
  int deleteMessage(std::string_view fingerprint);
  int saveScoreOffsets();

  // 0 when unknown.
  int32_t getAddressOffset(std::string_view address) const;

  // See QXAddressScores.
  void lookupAddressScore(std::string_view address, int32_t score, int32_t* result);
  int importAddressLine(std::string_view line);
  QXAddressScores& addresses();

 private:
  class Body;
  std::unique_ptr<Body> body_;
};

}  // namespace Quellex
