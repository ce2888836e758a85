/*
 * Collects the distinct features of a message in a slot table of limited size and later adds them
 * to the statistics tables. add() draws a random rank for a new feature, lets the weight callback
 * change it and stores a token; attach(), setWeight() and view() then work on the tokens still
 * kept. count() sorts the tokens by partition, so that one StatWriter serves a whole run of them.
 * It leaves the tokens in place, so start() has to come before the features of the next message.
 */
#include "engine/zendo/statistics/message_tokens.h"

#include <algorithm>
#include <utility>

#include "engine/kit/kit_log.h"

namespace Quellex {
namespace {

constexpr uint32_t kUnit = 1024;

// What one occurrence in such a message adds, but for the number of occurrences.
zendo_counters incrementsFor(const zendo_message_class& flags, uint32_t count) {
  // Ham wins when both flags are set: three occurrences in such a message add 3 to all and to ham,
  // and nothing to spam.
  const bool spam = flags.spam && !flags.ham;
  zendo_counters increments{};
  increments[ZENDO_COUNT_ALL] = count;
  increments[ZENDO_COUNT_HAM] = flags.ham ? count : 0;
  increments[ZENDO_COUNT_SPAM] = spam ? count : 0;
  increments[ZENDO_COUNT_NONEXISTENT] = flags.nonexistent_recipient ? count : 0;
  increments[ZENDO_COUNT_SPAM_BAIT] = flags.spam_bait ? count : 0;
  increments[ZENDO_COUNT_TRUSTED] = flags.trusted_source ? count : 0;
  // The message counters ignore count: a feature found three times in a spam adds 3 to
  // ZENDO_COUNT_SPAM but 1 to ZENDO_MESSAGES_SPAM.
  increments[ZENDO_MESSAGES_ALL] = 1;
  increments[ZENDO_MESSAGES_HAM] = flags.ham;
  increments[ZENDO_MESSAGES_SPAM] = spam;
  return increments;
}

void countMessage(StatPartition& partition, const zendo_message_class& flags) {
  const zendo_counters one = incrementsFor(flags, 1);
  for (size_t i = 0; i < partition.shortTerm.messages.size(); ++i) partition.shortTerm.messages[i] += one[i];
  for (size_t i = 0; i < 3; ++i) partition.longTerm.messages[i] += one[i];
}

}  // namespace

// Both the statistics and the class are held by reference and must outlive this object; the flags
// are read only when counting. The scanner's address seeds the random numbers, without its low
// four bits, which alignment tends to make equal.
MessageTokens::MessageTokens(const Statistics& statistics, scanninfo* scanner,
                             const zendo_message_class& messageClass)
    : statistics_(statistics),
      scanner_(scanner),
      class_(messageClass),
      random_(static_cast<uint32_t>(reinterpret_cast<uintptr_t>(scanner) >> 4)),
      tokens_(statistics.options.message_units * kUnit, statistics.options.message_highest_range) {}

unsigned MessageTokens::rangesFor(unsigned units) { return SlotTable<Token>::rangesFor(units * kUnit); }

// A linear congruential generator with 31 bits of state; the shift leaves 23 of them, so results
// run from 0 to 8388607.
uint32_t MessageTokens::draw() {
  random_ = (random_ * 1103515245 + 12345) & 0x7FFFFFFF;
  return random_ >> 8;  // the low bits repeat soon
}

// With 16 ranges the addresses and domains draw 8 to 15, links and the like 0 to 7, and the rest 0
// to 3, or 0 to 1 once the table is full. The first two cases divide by half the ranges, so there
// must be at least two; the last keeps its divisor at 1 or more.
unsigned MessageTokens::rangeFor(int code) {
  const unsigned ranges = tokens_.highestRange() + 1;
  switch (code) {
    case ZENDO_DOMAIN:
    case ZENDO_EMAIL:
    case ZENDO_IP:
    case ZENDO_IPDOMAIN:
    case ZENDO_RFDOMAIN1:
    case ZENDO_RFDOMAIN2:
    case ZENDO_RFDOMAINX1:
    case ZENDO_RFDOMAINX2:
    case ZENDO_IPTEXT:
    case ZENDO_IP6DOMAIN:
    case ZENDO_IP6:
      return ranges / 2 + draw() % (ranges / 2);
    case ZENDO_URL:
    case ZENDO_PHONE:
    case ZENDO_SUSPECT:
    case ZENDO_KALTODOMAIN:
      return draw() % (ranges / 2);
  }
  return draw() % std::max(ranges / (tokens_.full() ? 8 : 4), 1u);
}

int MessageTokens::weigh(int code, std::string_view text, uint32_t count, std::span<char> userData,
                         unsigned& weight) {
  const int result = statistics_.options.weight_callback(
      scanner_, user_, {code, text, count, tokens_.size(), tokens_.highestRange(), userData}, weight);
  if (result != ZENDO_OK && result != ZENDO_ALTERNATIVE)
    ZENDO_LOG_ERROR(result, "ZENDO_SCAN_CALC_WEIGHT_CALLBACK() returned %d", result);
  return result;
}

// Empty text and a count of 0 mark the call as a place and not a feature; the weight that comes
// back is dropped.
int MessageTokens::passPlace(int code) {
  unsigned none = 0;
  return statistics_.options.weight_callback ? weigh(code, {}, 0, {}, none) : ZENDO_OK;
}

int MessageTokens::add(int code, std::string_view text) {
  const bool isSender = code == ZENDO_SENDER_IP || code == ZENDO_SENDER_IP6;
  // The sender's address becomes a plain IP feature, so it shares a token with the same address
  // found in the text; only isSender tells them apart. A colon means IPv6.
  if (isSender) code = text.find(':') == text.npos ? ZENDO_IP : ZENDO_IP6;
  const int type = code - ZENDO_FEATURE_BASE;
  if (type < 1 || type > ZENDO_FEATURE_TYPE_COUNT || text.empty() || text.size() > ZENDO_LONGEST_TOKEN)
    return ZENDO_OK;

  const uint64_t hash = zendo_key_hash(type, text);
  // The low half of the hash picks the bucket, while the whole of it is kept in the token to
  // choose the partition later.
  const auto bucketHash = static_cast<uint32_t>(hash);
  Token* token =
      tokens_.find(bucketHash, [&](const Token& other) { return other.type == type && other.text == text; });
  const bool hasCallback = static_cast<bool>(statistics_.options.weight_callback);
  if (token) {
    ++token->count;
    token->isSender |= isSender;
    // A repeated feature keeps its rank: the callback gets a copy of it, and a change to that copy
    // is lost.
    unsigned unchanged = tokens_.rangeOf(*token);
    return hasCallback ? weigh(code, text, token->count, token->userData, unchanged) : ZENDO_OK;
  }
  unsigned weight = rangeFor(code);
  if (hasCallback) {
    // The callback is asked before there is a token, so its user data waits in a buffer; any
    // answer but 0 leaves the table as it was.
    newUserData_.assign(statistics_.options.userdata_size, '\0');
    if (const int result = weigh(code, text, 1, newUserData_, weight)) return result;
  }
  if (tokens_.full() && statistics_.options.main.only_at_stop) {
    // Passing false leaves the message itself to the final count(), or it would be counted once
    // for each time the table fills.
    if (const int result = count(false)) return result;
    tokens_.clear();
  }
  token = &tokens_.insert(bucketHash, weight);
  // The slot may have served another feature, so its old fields are overwritten and its
  // attachments dropped.
  token->text = text;
  token->attached.clear();
  if (hasCallback) token->userData = newUserData_;
  token->hash = hash;
  token->type = static_cast<uint8_t>(type);
  token->count = 1;
  token->isSender = isSender;
  return ZENDO_OK;
}

// Sender codes are not translated here as in add(); such an address is found under ZENDO_IP or
// ZENDO_IP6.
MessageTokens::Token* MessageTokens::find(int code, std::string_view text) {
  const int type = code - ZENDO_FEATURE_BASE;
  return tokens_.find(static_cast<uint32_t>(zendo_key_hash(type, text)),
                      [&](const Token& token) { return token.type == type && token.text == text; });
}

void MessageTokens::attach(int code, std::string_view text, const zendo_attributes& attributes) {
  if (Token* token = find(code, text)) token->attached.push_back(attributes);
}

bool MessageTokens::setWeight(int code, std::string_view text, unsigned weight) {
  const Token* const token = find(code, text);
  if (token) tokens_.setRange(*token, weight);
  return token;
}

void MessageTokens::view(const zendo_kept_feature_callback& callback) {
  const unsigned highest = tokens_.highestRange();
  for (unsigned weight = 0; weight <= highest; ++weight) {
    tokens_.visitRange(weight, [&](Token& token) {
      callback(
          {token.type + ZENDO_FEATURE_BASE, token.text, token.count, tokens_.size(), highest, token.userData},
          weight);
    });
  }
}

void MessageTokens::sortByPartition() {
  entries_.clear();
  // Scanners that finish together start at different partitions.
  const uint32_t first = draw();
  tokens_.visitAll([&](const Token& token) {
    // Features without a table, or of a type that is not counted, get no entry. The entries point
    // into tokens_, which must not change until they are counted.
    StatTable* table = zendo_table_of(statistics_, token.type);
    if (!table || !zendo_is_counted(statistics_, token.type)) return;
    const size_t count = table->partitionCount();
    const size_t partition = table->partitionOf(token.hash);
    const bool local = table == statistics_.local_table.get();
    // With 8 partitions and first at 5, partition 3 gets order 0 and partition 6 gets order 3.
    const auto order = static_cast<uint32_t>(local ? count : (partition + first) % count);
    entries_.push_back({order, table, partition, &token});
  });
  std::ranges::sort(entries_, {}, &Entry::order);
}

int MessageTokens::count(bool withMessage) {
  sortByPartition();
  for (auto entry = entries_.begin(); entry != entries_.end();) {
    StatTable* const table = entry->table;
    const size_t partition = entry->partition;
    StatWriter writer(statistics_, *table, partition);
    // The exchange clears the flag, so the message is counted once, in whichever partition comes
    // first.
    if (std::exchange(withMessage, false)) countMessage(writer.partition(), class_);
    for (; entry != entries_.end() && entry->table == table && entry->partition == partition; ++entry)
      if (const int result = count(writer, *entry->token)) return result;
  }
  return ZENDO_OK;
}

int MessageTokens::count(StatWriter& writer, const Token& token) const {
  // The first that were attached come with the counts, for a new record starts from them.
  zendo_attributes attributes = token.attached.empty() ? zendo_attributes() : token.attached.front();
  if (!token.userData.empty()) attributes.user_data = token.userData;
  if (token.isSender) {
    // The resize keeps the values that were attached and makes room for the sender mark if there
    // were none.
    attributes.values.resize(ZENDO_IP_VALUES);
    attributes.values[ZENDO_IP_SENDER] = 1;
  }
  const uint32_t occurrences = statistics_.options.count_once ? 1 : token.count;
  int result = writer.add(token.hash, token.type, token.text, incrementsFor(class_, occurrences), attributes);
  for (size_t i = 1; i < token.attached.size() && result == ZENDO_OK; ++i)
    result = writer.add(token.hash, token.type, token.text, {}, token.attached[i]);
  return result;
}

}  // namespace Quellex
