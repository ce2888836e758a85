// The statistics of a zendo context: for every feature seen in a counted message
// or posted from outside, how often it occurred in which kind of message.
//
//   zendo_process_message(kit, user, mail, {.spam = true});      // counted at its end
//   zendo_process_ext_value(kit, ZENDO_RAW, "APIscore", {10000}, {.data = counts});
//   zendo_calculate_save_statistics(kit, "/tmp/mstat1.gz", {.only_active = true, .recalculate = true});
//   zendo_load_statistics(other, "/tmp/mstat1.gz");              // adds to what is there
//   zendo_export_statistics_file("/tmp/mstat1.gz", stdout);
//
// The tables hold a fixed number of records. When they are full, new features
// take the place of those that tell the least about spam. Setters are for the
// owner before zendo_prepare, all else may be called from any thread. Results are
// those of zendo_result. Nothing here throws.
#pragma once

#include <array>
#include <bitset>
#include <cstddef>
#include <cstdint>
#include <cstdio>
#include <functional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "engine/zendo/zendo.h"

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

// ---- Options ---------------------------------------------------------------

// Room in units of 1,024 records; 0: no statistics at all, and messages pass
// without being counted. 64; 7 above 131,072 or below the reserve.
int zendo_set_stat_table_size(zendo_context* context, unsigned units);
unsigned zendo_get_stat_table_size(const zendo_context* context);
// Threads that count at once; the main tables have more parts for more of them.
// The number of scanners, at most 4.
void zendo_set_partition_base(zendo_context* context, unsigned threads);
unsigned zendo_get_partition_base(const zendo_context* context);
// Distinct features that are kept of one message. 8 units; 7 above 131,072.
int zendo_set_msg_table_size(zendo_context* context, unsigned units);
unsigned zendo_get_msg_table_size(const zendo_context* context);
// Count a feature once per message, however often it occurs. On.
void zendo_set_count_once(zendo_context* context, bool on);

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
void zendo_set_weight_callback(zendo_context* context, zendo_weight_callback callback);

// Local tables keep some types apart: FROMEMAIL, HEADERTOEMAIL, RCPTTOEMAIL,
// SMTPFROMEMAIL and those of zendo_set_local_types. Off, 8 units.
using zendo_type_set = std::bitset<ZENDO_FEATURE_TYPE_COUNT + 1>;  // by type; ~zendo_type_set() is all
void zendo_set_local_tables(zendo_context* context, bool on);
void zendo_set_local_types(zendo_context* context, const zendo_type_set& types);
int zendo_set_local_table_size(zendo_context* context, unsigned units);
unsigned zendo_get_local_table_size(const zendo_context* context);
bool zendo_is_local_feature(const zendo_context* context, int code);

// The types that are counted, and those that the save thread writes at its
// regular and at its long interval. All.
void zendo_set_main_filters(zendo_context* context, const zendo_type_set& counted,
                            const zendo_type_set& saved);
void zendo_set_local_filters(zendo_context* context, const zendo_type_set& counted,
                             const zendo_type_set& saved);
void zendo_set_main_save_filter2(zendo_context* context, const zendo_type_set& saved);
void zendo_set_local_save_filter2(zendo_context* context, const zendo_type_set& saved);

// How many records a file takes at the regular and at the long interval, shared
// out evenly to the partitions. 0, no limit; 7 above the table's size.
int zendo_set_max_file_entries(zendo_context* context, unsigned records);
int zendo_set_max_file_entries2(zendo_context* context, unsigned records);
int zendo_set_local_max_file_entries(zendo_context* context, unsigned records);
int zendo_set_local_max_file_entries2(zendo_context* context, unsigned records);
// Only records ranked above this are written. 0, all.
void zendo_set_save_min_range(zendo_context* context, unsigned range);
void zendo_set_local_save_min_range(zendo_context* context, unsigned range);
// Room that every save makes for new records, in units of 1,024. 8 records; 7
// above the table's size.
int zendo_set_keep_reserve(zendo_context* context, unsigned units);
int zendo_set_local_keep_reserve(zendo_context* context, unsigned units);
unsigned zendo_get_keep_reserve(const zendo_context* context);
unsigned zendo_get_local_keep_reserve(const zendo_context* context);
// The save thread leaves the table alone: it is written when the context stops,
// and whenever it is full of new records. Off.
void zendo_set_main_only_at_stop(zendo_context* context, bool on);
void zendo_set_local_only_at_stop(zendo_context* context, bool on);
// Files that the kit names itself are compressed and end in ".gz". Off.
void zendo_set_compressed(zendo_context* context, bool on);

// Told of every save, before its file is written: the start of its period, which it
// may change, and the time of the save, in seconds since 1970. Non-zero fails the save.
using zendo_saving_time_callback =
    std::function<int(uint32_t file_user_value, int64_t& start, int64_t saved)>;
void zendo_set_saving_time_callback(zendo_context* context, zendo_saving_time_callback callback);
// A number of the caller's own for that callback. 0.
void zendo_set_file_user_value(zendo_context* context, uint32_t value);
// A number of the caller's own that the callbacks of a load can ask for. 0.
void zendo_set_load_options(zendo_context* context, uint32_t value);
uint32_t zendo_get_load_options(const zendo_context* context);
// Every load takes user data of another length, see zendo_load_options. Off.
void zendo_set_load_options2(zendo_context* context, bool any_userdata_length);

// How many ranks the records of the statistics and of one message have; 7 unless
// 6 to 4,094. By their number of records, which zendo_prepare finds out.
int zendo_set_stat_range_count(zendo_context* context, unsigned ranges);
int zendo_set_msg_range_count(zendo_context* context, unsigned ranges);
unsigned zendo_get_stat_range_count(const zendo_context* context);
unsigned zendo_get_msg_range_count(const zendo_context* context);

// Bytes of the caller's own in every record, and how many of them go to files. 0;
// 7 when more would be written than there are.
int zendo_set_userdata_size(zendo_context* context, size_t size);
int zendo_set_saved_userdata_size(zendo_context* context, size_t size);

// These run while a part of the tables is locked: they must be quick and call
// nothing of the kit.
//
// Ranks a record, 0 to highest; the lowest go first.
using zendo_range_callback = std::function<unsigned(const zendo_stat_record& record, unsigned highest)>;
void zendo_set_range_callback(zendo_context* context, zendo_range_callback callback);
// Merges what is posted into a record that was there: the data of a RAW record,
// the user data of any. Without them the old bytes stay. Non-zero: a failure.
using zendo_merge_callback = std::function<int(zendo_stat_record& record, const zendo_attributes& posted)>;
void zendo_set_raw_feature_callback(zendo_context* context, zendo_merge_callback callback);
void zendo_set_userdata_callback(zendo_context* context, zendo_merge_callback callback);

// ---- Counting --------------------------------------------------------------

// Off: this message won't be counted, so its features need not be kept until its end.
void zendo_set_counted(scanninfo* scanner, bool on);

// Counts a value that comes from no message. The code is that of its feature, or
// ZENDO_SENDER_IP. Of the increments the first nine count. The token callbacks
// see the value first, without scanner and user, and may refuse it or mark it as
// ham or spam. Addresses that are not public and names that are no domain are
// left out. 0, also for values that were left out; 7 for an empty value, one of
// 1,024 bytes or more, or a RULE that has not 4; else what a callback returned.
int zendo_process_ext_value(zendo_context* context, int code, std::string_view value,
                            const zendo_counters& increments, const zendo_attributes& attributes = {});

enum zendo_grey_outcome : int {
  ZENDO_GREY_INVOKED = 0,
  ZENDO_GREY_PASSED = 1,
  ZENDO_GREY_ACCEPTED = 2,  // this and ZENDO_GREY_DELAYED count as opposites
  ZENDO_GREY_WHITE_EXPIRED = 3,
  ZENDO_GREY_DELAYED = 4,
  ZENDO_GREY_WHITE_PASSED = 5,
};
// Counts what greylisting did with a host. 10 for a context without scanners.
int zendo_process_grey_value(zendo_context* context, zendo_grey_outcome outcome, std::string_view address);

// ---- Looking ---------------------------------------------------------------

// 14 when there is no such record, 7 for a type or a length that none can have.
int zendo_query_feature(const zendo_context* context, int type, std::string_view feature,
                        zendo_stat_record& record);
// The record's rank; 0 without one.
int zendo_get_feature_weight(const zendo_context* context, int type, std::string_view feature,
                             unsigned& weight);
// Records of the main tables.
size_t zendo_stat_record_count(const zendo_context* context);

// Non-zero ends the walk. Records are copies: the callback may call the kit.
using zendo_record_callback = std::function<int(const zendo_stat_record& record)>;
// All records, those of the lowest rank first. 1 when the callback ended it.
int zendo_view_statistics(const zendo_context* context, const zendo_record_callback& callback);

// ---- Files -----------------------------------------------------------------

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

// Writes the main or the local tables. A path that ends in ".gz" is compressed.
// The file is replaced in one step. On failure the old file stays, and the counts
// go back into the tables. Without any record to write there is no file, and the
// result is 0. An empty path writes nothing, but does the rest; 14 then.
int zendo_calculate_save_statistics(zendo_context* context, const std::string& path,
                                    const zendo_save_options& options);
int zendo_calculate_save_local_statistics(zendo_context* context, const std::string& path,
                                          const zendo_save_options& options);
// All records, with the context's limits for the regular interval. 14 when the
// local tables are off.
int zendo_save_statistics(zendo_context* context, const std::string& path, bool reset,
                          const zendo_record_callback& presave = {});
int zendo_save_local_statistics(zendo_context* context, const std::string& path, bool reset,
                                const zendo_record_callback& presave = {});

struct zendo_load_options {
  zendo_type_set types = ~zendo_type_set();
  // 0 adds the record, 17 ends the load, anything else leaves the record out.
  zendo_record_callback preprocess = {};
  // After each record that was added; non-zero ends the load with that result.
  std::function<int(const zendo_stat_record& record, bool created)> postprocess = {};
  // Take user data of another length as far as it fits.
  bool any_userdata_length = false;
};
// Adds the records of a file to the tables. What was read before a failure stays.
int zendo_load_statistics(zendo_context* context, const std::string& path,
                          const zendo_load_options& options = {});

// Saves the tables into new files mstatXXXXXXXX and lstatXXXXXXXX of a folder, every
// so many seconds: what is new at each interval, all counts at each long one (0:
// never). notify is called before each save. 7 for an interval below 1. For the
// owner, while nobody counts.
int zendo_start_savethread(zendo_context* context, const std::string& folder, int interval, int long_interval,
                           std::function<void()> notify = {});
// Ends the thread and saves a last time. zendo_free does it too. The same holds.
int zendo_stop_savethread(zendo_context* context);

// Text for people: a comment that explains the columns, then a line for each
// record. A filter leaves a record out with 15 and fails the export with 4.
enum zendo_export_reset : int {
  ZENDO_EXPORT_KEEP = 0,
  ZENDO_EXPORT_RESET_COUNTS = 1,
  ZENDO_EXPORT_RESET_ALL = 2,  // and ranks: all records are the first to go
};
// What is new in the tables since the last save.
int zendo_export_current_statistics(zendo_context* context, std::FILE* stream,
                                    zendo_export_reset reset = ZENDO_EXPORT_KEEP,
                                    const zendo_record_callback& filter = {});
int zendo_export_statistics_file(const std::string& path, std::FILE* stream,
                                 const zendo_record_callback& filter = {});

}  // namespace Quellex
