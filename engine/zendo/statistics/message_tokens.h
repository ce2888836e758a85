// The distinct features of one message, and how often each occurs. When there are
// too many, a random choice stays, in which links and addresses have the best chance;
// but for a table that is saved only at the end, and is to lose nothing, they are counted at once.
// Memory is used again from message to message.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "engine/kit/slot_table.h"
#include "engine/zendo/statistics/stat_table.h"
#include "engine/zendo/text/token.h"

namespace Quellex {

class MessageTokens {
 public:
  // The class is that of the message being read, whichever that is.
  MessageTokens(const Statistics& statistics, scanninfo* scanner, const zendo_message_class& messageClass);
  // How many ranks there are with so many units, if the owner does not say.
  static unsigned rangesFor(unsigned units);

  // Code of a feature, or ZENDO_SENDER_IP or ZENDO_SENDER_IP6; others are ignored. 0 or
  // what the weight callback answered, 15 for a feature that it left out.
  int add(int code, std::string_view text);
  // Tells the weight callback of a place in the message. The same results.
  int passPlace(int code);
  // A new message, with its user pointer.
  void start(void* user) {
    user_ = user;
    tokens_.clear();
  }

  // These do nothing for a feature that is not kept, and the second says so.
  void attach(int code, std::string_view text, const zendo_attributes& attributes);
  bool setWeight(int code, std::string_view text, unsigned weight);
  void view(const zendo_kept_feature_callback& callback);

  // Adds the message and its features to the statistics.
  int count() { return count(true); }

 private:
  struct Token {
    uint64_t hash = 0;
    uint32_t count = 0;
    uint8_t type = 0;
    bool isSender = false;
    std::string text;
    std::string userData;  // only with a weight callback
    std::vector<zendo_attributes> attached;
  };
  // A token on its way to a partition; those of one partition stand together.
  struct Entry {
    uint32_t order;
    StatTable* table;
    size_t partition;
    const Token* token;
  };

  Token* find(int code, std::string_view text);
  uint32_t draw();
  unsigned rangeFor(int code);
  // Asks the weight callback, which must be there.
  int weigh(int code, std::string_view text, uint32_t count, std::span<char> userData, unsigned& weight);
  void sortByPartition();
  int count(bool withMessage);
  int count(StatWriter& writer, const Token& token) const;

  const Statistics& statistics_;
  scanninfo* const scanner_;
  const zendo_message_class& class_;
  void* user_ = nullptr;
  uint32_t random_;
  SlotTable<Token> tokens_;
  std::string newUserData_;
  std::vector<Entry> entries_;
};

}  // namespace Quellex
