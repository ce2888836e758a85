// The records of the statistics, and what their owner says about them. The calls are in
// engine/zendo/statistics.h.
#pragma once

#include <array>
#include <bitset>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "engine/kit/result.h"
#include "engine/zendo/text/token.h"

namespace Quellex {

// ---- Records ---------------------------------------------------------------

enum zendo_counter : size_t {
  // Occurrences since the last save.
  ZENDO_COUNT_ALL,
  ZENDO_COUNT_HAM,
  ZENDO_COUNT_SPAM,
  ZENDO_COUNT_NONEXISTENT,
  ZENDO_COUNT_SPAM_BAIT,
  ZENDO_COUNT_TRUSTED,
  // Messages that held the feature, since the last save that was not short_term_only.
  ZENDO_MESSAGES_ALL,
  ZENDO_MESSAGES_HAM,
  ZENDO_MESSAGES_SPAM,
  // Indexes: they follow the counts from save to save, fast upwards and slowly
  // downwards. First those of the occurrences, then those of the messages.
  ZENDO_COUNT_INDEX_ALL,
  ZENDO_COUNT_INDEX_HAM,
  ZENDO_COUNT_INDEX_SPAM,
  ZENDO_MESSAGES_INDEX_ALL,
  ZENDO_MESSAGES_INDEX_HAM,
  ZENDO_MESSAGES_INDEX_SPAM,
  ZENDO_COUNTERS
};
using zendo_counters = std::array<uint32_t, ZENDO_COUNTERS>;

// Attributes of IP and IP6 records.
enum zendo_ip_value : size_t {
  // Counted since the last save.
  ZENDO_IP_GREY_INVOKED,
  ZENDO_IP_GREY_PASSED,
  ZENDO_IP_GREY_DELAYED,
  ZENDO_IP_GREY_WHITE_PASSED,
  ZENDO_IP_GREY_WHITE_EXPIRED,
  ZENDO_IP_GREY_SWITCHED,
  ZENDO_IP_UNIQUE_IMAGES,
  ZENDO_IP_IMAGES,
  ZENDO_IP_SPF_PASS,
  ZENDO_IP_SPF_SOFT_FAIL,
  ZENDO_IP_SPF_HARD_FAIL,
  ZENDO_IP_DK_GOOD,
  ZENDO_IP_DK_BAD,
  ZENDO_IP_DK_NONE,
  ZENDO_IP_SENDER,
  // Counted since the last save that was not short_term_only.
  ZENDO_IP_PERIOD_MESSAGES,
  ZENDO_IP_PERIOD_UNIQUE_IMAGES,
  ZENDO_IP_PERIOD_IMAGES,
  ZENDO_IP_PERIOD_GREY_INVOKED,
  ZENDO_IP_PERIOD_GREY_SWITCHED,
  // Indexes of the period's counts, in the same order.
  ZENDO_IP_TRAFFIC_INDEX,
  ZENDO_IP_UNIQUE_IMAGES_LONG,
  ZENDO_IP_IMAGES_LONG,
  ZENDO_IP_GREY_INVOKED_LONG,
  ZENDO_IP_GREY_SWITCHED_LONG,
  // Indexes of shares: unique images among images (128: all), changes of the
  // greylisting outcome among messages.
  ZENDO_IP_UNIQUE_IMAGES_INDEX,
  ZENDO_IP_GREY_SWITCH_INDEX,
  // The last connection to port 25, as its probe saw it and as seen passively.
  ZENDO_IP_PORT25_STATUS,
  ZENDO_IP_TCP_FLAGS,
  ZENDO_IP_ID,
  ZENDO_IP_TTL,
  ZENDO_IP_FLAGS,
  ZENDO_IP_TCP_WINDOW,
  ZENDO_IP_PASSIVE_PORT25_STATUS,
  ZENDO_IP_PASSIVE_TCP_FLAGS,
  ZENDO_IP_PASSIVE_ID,
  ZENDO_IP_PASSIVE_TTL,
  ZENDO_IP_PASSIVE_FLAGS,
  ZENDO_IP_PASSIVE_TCP_WINDOW,
  ZENDO_IP_VMAP_STATUS,
  ZENDO_IP_THROTTLER_STATUS,
  ZENDO_IP_LAST_OUTCOME,  // of greylisting, see zendo_process_grey_value
  ZENDO_IP_VALUES
};

// Attributes of RULE records. A posted value stands in ZENDO_RULE_AVERAGE.
enum zendo_rule_value : size_t {
  ZENDO_RULE_MIN,
  ZENDO_RULE_MAX,
  ZENDO_RULE_AVERAGE,      // of the current window of 100 values and the one before
  ZENDO_RULE_WINDOW_BASE,  // the sum of the window before
  ZENDO_RULE_SUM,
  ZENDO_RULE_COUNT,
  ZENDO_RULE_VALUES
};

// Attributes of the SUMMARY record that ends every file, in seconds since 2000.
enum zendo_summary_value : size_t { ZENDO_SUMMARY_START, ZENDO_SUMMARY_SAVED, ZENDO_SUMMARY_VALUES };

struct zendo_attributes {
  std::vector<uint32_t> values = {};  // by one of the lists above; empty for other types
  std::string data = {};              // of RAW and RULE records
  std::string user_data = {};         // see zendo_set_userdata_size
};

struct zendo_stat_record {
  uint8_t type = 0;     // ZENDO_URL is 1
  std::string feature;  // 1 to 1,023 bytes; of RULE and the ID types 4 bytes, the lowest first
  zendo_counters counters{};
  zendo_attributes attributes;
};

enum zendo_grey_outcome : int {
  ZENDO_GREY_INVOKED = 0,
  ZENDO_GREY_PASSED = 1,
  ZENDO_GREY_ACCEPTED = 2,  // this and ZENDO_GREY_DELAYED count as opposites
  ZENDO_GREY_WHITE_EXPIRED = 3,
  ZENDO_GREY_DELAYED = 4,
  ZENDO_GREY_WHITE_PASSED = 5,
};

// ---- Callbacks and options -------------------------------------------------

using zendo_type_set = std::bitset<ZENDO_FEATURE_TYPE_COUNT + 1>;  // by type; ~zendo_type_set() is all

// A feature among those that are kept of its message.
struct zendo_message_feature {
  int code = 0;
  std::string_view text;
  uint32_t count = 0;         // its occurrences so far, with this one
  size_t kept = 0;            // how many features the message has without a new one
  unsigned highest = 0;       // weight
  std::span<char> user_data;  // for its record, see zendo_set_userdata_size; zeros at first
};
// Weighs the features of a message, 0 to highest: when there are too many, those of
// the lowest weight go first. For a new one the weight holds the kit's own choice,
// and the answer 15 leaves the feature out. For one that was there only the user data
// can change. Places without a text, such as ZENDO_BODY_START, come too, with a count
// of 0. Any other answer ends the message with it.
using zendo_weight_callback =
    std::function<int(scanninfo*, void* user, const zendo_message_feature& feature, unsigned& weight)>;

using zendo_kept_feature_callback =
    std::function<void(const zendo_message_feature& feature, unsigned weight)>;

// Told of every save, before its file is written: the start of its period, which it
// may change, and the time of the save, in seconds since 1970. Non-zero fails the save.
using zendo_saving_time_callback =
    std::function<int(uint32_t file_user_value, int64_t& start, int64_t saved)>;

// These run while a part of the tables is locked: they must be quick and call
// nothing of the kit.
//
// Ranks a record, 0 to highest; the lowest go first.
using zendo_range_callback = std::function<unsigned(const zendo_stat_record& record, unsigned highest)>;

// Merges what is posted into a record that was there: the data of a RAW record,
// the user data of any. Without them the old bytes stay. Non-zero: a failure.
using zendo_merge_callback = std::function<int(zendo_stat_record& record, const zendo_attributes& posted)>;

// Non-zero ends the walk. Records are copies: the callback may call the kit.
using zendo_record_callback = std::function<int(const zendo_stat_record& record)>;

struct zendo_save_options {
  bool only_active = false;      // leave out what was not seen since the last save
  bool short_term_only = false;  // don't touch the counts of messages
  bool recalculate = false;      // let the indexes follow; the counts start again at 0
  bool reset = false;            // the counts start again at 0, those of all messages too
  unsigned record_limit = 0;     // for each partition, the highest ranks first; 0: none
  unsigned min_range = 0;        // only records ranked above it; 0: all
  zendo_type_set types = ~zendo_type_set();
  // 0 writes the record, 15 leaves it out and as it is, anything else fails the
  // save. Runs under a lock, like the merge callbacks.
  zendo_record_callback presave = {};
};

struct zendo_load_options {
  zendo_type_set types = ~zendo_type_set();
  // 0 adds the record, 17 ends the load, anything else leaves the record out.
  zendo_record_callback preprocess = {};
  // After each record that was added; non-zero ends the load with that result.
  std::function<int(const zendo_stat_record& record, bool created)> postprocess = {};
  // Take user data of another length as far as it fits.
  bool any_userdata_length = false;
};

enum zendo_export_reset : int {
  ZENDO_EXPORT_KEEP = 0,
  ZENDO_EXPORT_RESET_COUNTS = 1,
  ZENDO_EXPORT_RESET_ALL = 2,  // and ranks: all records are the first to go
};

}  // namespace Quellex
