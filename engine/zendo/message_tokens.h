// The distinct features of one message, and how often each occurs. When there are
// too many, a random choice stays, in which links and addresses have the best chance.
// Memory is used again from message to message.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "engine/zendo/slot_table.h"
#include "engine/zendo/stat_table.h"
#include "engine/zendo/zendo.h"

namespace Quellex {

class MessageTokens {
 public:
  // The seed starts the random choices.
  MessageTokens(const zendo_context& context, uint32_t seed);

  // Code of a feature, or ZENDO_SENDER_IP or ZENDO_SENDER_IP6; others are ignored.
  void add(int code, std::string_view text);
  void clear() { tokens_.clear(); }

  // Adds the message and its features to the context's statistics.
  int count(const zendo_message_class& messageClass);

 private:
  struct Token {
    uint64_t hash = 0;
    uint32_t count = 0;
    uint8_t type = 0;
    bool isSender = false;
    std::string text;
  };
  // A token on its way to a partition; those of one partition stand together.
  struct Entry {
    uint32_t order;
    StatTable* table;
    size_t partition;
    const Token* token;
  };

  uint32_t draw();
  unsigned rangeFor(int code);
  void sortByPartition();

  const zendo_context& context_;
  uint32_t random_;
  SlotTable<Token> tokens_;
  std::vector<Entry> entries_;
};

}  // namespace Quellex
