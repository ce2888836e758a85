/*
 * Keeps statistics in a zendo context: how often rules hit and how long they take, what messages
 * contain, and named events with a few numbers. The constructor sets the context up, the counting
 * methods post into it, and saveStatistics writes it to a file. If the setup fails, the context
 * stays null; rules and events are then only logged as not posted, and saving returns false.
 */
#include "engine/core/qx_zendo.h"

#include <algorithm>

#include "engine/base/log.h"
#include "engine/kit/unique_file.h"
#include "engine/zendo/statistics.h"
#include "platform/file.h"

namespace Quellex {
namespace {

// The data of an event in the statistics: its name, then its numbers, 4 bytes each,
// the lowest first.
constexpr size_t kNameLength = 128;
// With 128 bytes for the name, the first number starts at byte 128, the second at 132.
constexpr size_t kEventLength = kNameLength + QXZendo::apiColumns * 4;

uint32_t numberAt(std::string_view data, size_t at) {
  uint32_t number = 0;
  // The cast to uint8_t keeps bytes from 128 up from turning negative and filling the higher bits.
  // The bytes 1, 2, 0, 0 give 1 + 2 * 256 = 513.
  for (size_t i = 0; i < 4; ++i) number |= uint32_t{static_cast<uint8_t>(data[at + i])} << 8 * i;
  return number;
}

void setNumber(std::string& data, size_t at, uint32_t number) {
  for (size_t i = 0; i < 4; ++i) data[at + i] = static_cast<char>(number >> 8 * i);
}

// An event that is counted already: its numbers add up.
int addEvent(zendo_stat_record& record, const zendo_attributes& posted) {
  std::string sum = posted.data;
  const std::string& old = record.attributes.data;
  // Data of another length can't be added number by number; then the posted data simply replaces
  // the old.
  if (sum.size() == kEventLength && old.size() == kEventLength) {
    for (size_t at = kNameLength; at < kEventLength; at += 4)
      setNumber(sum, at, numberAt(sum, at) + numberAt(old, at));
  }
  record.attributes.data = std::move(sum);
  return ZENDO_OK;
}

}  // namespace

// Asks for at least one thread, even when the options say 0 or less.
QXZendo::QXZendo(QXLog& log, const Options& options)
    : context_(zendo_init(std::max(options.threads, 1))),
      log_(log),
      fileName_(options.fileName),
      raw_(options.raw) {
  if (!context_) {
    debugLog(log_, 1, "zendo_init failed\n");
    return;
  }
  // Table sizes and the callback are set before zendo_prepare. Without a positive number of
  // records the library's own size stays.
  if (options.records > 0) zendo_set_stat_table_size(context_, static_cast<unsigned>(options.records));
  zendo_set_msg_table_size(context_, 2);
  zendo_set_raw_feature_callback(context_, addEvent);
  if (zendo_prepare(context_) != ZENDO_OK) {
    debugLog(log_, 1, "Could not prepare zendo..\n");
    zendo_free(context_);
    // Null is what the other methods test for, so a half-prepared context is never used.
    context_ = nullptr;
  }
}

QXZendo::~QXZendo() { zendo_free(context_); }

void QXZendo::countRule(int32_t id, bool hit, uint32_t micros) const {
  std::string key(4, 0);
  setNumber(key, 0, static_cast<uint32_t>(id));
  zendo_counters counts{1};
  counts[ZENDO_COUNT_SPAM] = hit;
  zendo_attributes times;
  times.values.resize(ZENDO_RULE_VALUES);
  // One measurement is its own minimum, maximum and average.
  times.values[ZENDO_RULE_MIN] = times.values[ZENDO_RULE_MAX] = times.values[ZENDO_RULE_AVERAGE] = micros;
  if (!context_ || zendo_process_ext_value(context_, ZENDO_RULE, key, counts, times) != ZENDO_OK)
    debugLog(log_, 8, "QXZendo:countRule Can't post data into stat table\n");
}

void QXZendo::countMessage(const MessageRecord& message, const zendo_message_class& kind,
                           const Types& uncounted) const {
  scanninfo* scanner = zendo_start_process_message(context_, nullptr);
  if (!scanner) return;
  const auto counts = [&](int code) {
    // Only codes above ZENDO_FEATURE_BASE can be left out; their low byte is the index into the
    // set. The others are always counted.
    return code <= ZENDO_FEATURE_BASE || !uncounted[static_cast<uint8_t>(code)];
  };
  for (const MessageRecord::Token& token : message.tokens) {
    if (counts(token.code)) zendo_stat_post_token(scanner, token.code, message.text(token));
  }
  const std::string& sender = message.senderAddress;
  // A colon occurs in IPv6 addresses but not in IPv4 ones, so it decides which type has to be
  // counted.
  if (!sender.empty() && counts(sender.find(':') == std::string::npos ? ZENDO_IP : ZENDO_IP6))
    zendo_stat_post_token(scanner, ZENDO_SENDER_IP, sender);
  // The class must be known before the message ends, when its tokens are settled.
  zendo_set_message_class(scanner, kind);
  zendo_end_process_message(scanner, false);
}

void QXZendo::post(const char* caller, std::string_view name, const Numbers& numbers) const {
  constexpr uint32_t kWeight = 10'000;  // events outlast the features of mail
  if (raw_) return;
  // Cut to 127 bytes and then filled with zeros, so a zero always follows the name. The key below
  // is the whole name, so long names that differ only at their end stay separate events.
  std::string data(name.substr(0, kNameLength - 1));
  data.resize(kEventLength);
  for (size_t i = 0; i < numbers.size(); ++i) setNumber(data, kNameLength + i * 4, numbers[i]);
  if (!context_ || zendo_process_ext_value(context_, ZENDO_RAW, name, {kWeight}, {.data = data}) != ZENDO_OK)
    debugLog(log_, 8, "QXZendo:%s Can't post data into stat table\n", caller);
}

void QXZendo::api2mstat(std::string_view key, size_t column, uint32_t count) const {
  Numbers numbers{};
  // The other columns are zero, so adding this event up changes this one alone. A column out of
  // range throws.
  numbers.at(column) = count;
  post("api2mstat", "API" + std::string(key), numbers);
}

void QXZendo::error2mstat(std::string_view key, uint32_t first, uint32_t second) const {
  post("error2mstat", key, {first, second});
}

void QXZendo::feedback2mstat(std::string_view text) const {
  post("feedback2mstat", "FEEDBACK, " + std::string(text), {});
}

void QXZendo::server2mstat(std::string_view name, uint32_t milliseconds, uint32_t timeouts,
                           uint32_t queries) const {
  post("server2mstat", "SERVER_" + std::string(name), {milliseconds, timeouts, queries});
}

bool QXZendo::saveStatistics(const std::string& folder, bool purge, int32_t recordLimit) const {
  constexpr std::string_view kSuffix = ".gz";
  if (!context_) return false;
  // zendo_mktemps replaces the eight X with a free name and needs the length of the suffix to
  // leave ".gz" alone.
  std::string path = folder + '/' + fileName_ + "XXXXXXXX";
  path += kSuffix;
  if (!zendo_mktemps(path, kSuffix.size())) return false;
  const unsigned parts = zendo_stat_partition_count(context_);
  // The limit holds for each partition, so it is divided and rounded up: 10 records in 4
  // partitions allow 3 each, which may save up to 12. Negative limits count as 0.
  const unsigned ofEachPart = (static_cast<unsigned>(std::max(recordLimit, 0)) + parts - 1) / parts;
  const int result = zendo_calculate_save_statistics(
      context_, path, {.only_active = true, .recalculate = true, .reset = purge, .record_limit = ofEachPart});
  // The file exists since zendo_mktemps, so a failed save must not leave it behind.
  if (result != ZENDO_OK) platform::removeFile(path);
  return result == ZENDO_OK;
}

}  // namespace Quellex
