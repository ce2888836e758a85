#pragma once

#include <cstdint>
#include <filesystem>
#include <string>

#include "engine/rules/learnt_message.h"

namespace Quellex {

class QXLog;

// Messages counted by kind. Stored counts are kept in fifteenths of a message, so
// that automatic training can count for less than training by hand.
struct MessageTotals {
  int32_t ham = 0;
  int32_t spam = 0;
};

// What the rule history and the word history have in common: they learn messages
// and share one file with other processes that train the same folder. What was
// learnt since the last save is kept apart: saving adds it to what the file holds
// by then, under a lock that other processes respect. Any thread may call anything.
class QXHistory {
 public:
  virtual ~QXHistory() = default;

  // Remembers the folders and reads the file there. No file yet is fine; false when
  // there is one that can't be read (it is left alone and the history starts empty).
  virtual bool init(const std::filesystem::path& directory,
                    const std::filesystem::path& temporaryDirectory) = 0;

  // Learns one message: as spam or ham, with a weight of 15 when a person decided and 1
  // when the engine did, and with the score (0 to 100) that the message should have had.
  // False when there is nothing to learn: a weight of 0 or less or a score of 50.
  virtual bool train(const LearntMessage& message, MessageKind kind, int weight, int score) = 0;

  // Reads the file again when another process replaced it; keeps what is not saved yet.
  virtual bool reload() = 0;

  // Adds what was learnt to the file. True when there was nothing to do or all is on disk.
  virtual bool save() = 0;

  // For the background loop: saves what has waited for a minute, and reloads.
  virtual void keepUp() = 0;

  // Saves on its own after so many trained messages; values below 1 are ignored.
  virtual void setMultiplier(int messages) = 0;

  // Whether it has seen so many messages of each kind.
  virtual bool isTrained(int minTraining) const = 0;

  // Whole messages learnt so far.
  virtual MessageTotals totals() const = 0;

  // What stored counts are divided by before use.
  static constexpr int getOverallDefaultMultiplier() { return 15; }
};

}  // namespace Quellex
