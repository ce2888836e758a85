// The statistics of a zendo context: for every feature seen in a counted message
// or posted from outside, how often it occurred in which kind of message.
//
//   zendo_process_message(kit, user, mail, {.spam = true});      // counted at its end
//   zendo_process_ext_value(kit, ZENDO_RAW, "APIscore", {10000}, {.data = counts});
//   zendo_calculate_save_statistics(kit, "/tmp/mstat1.gz", {.only_active = true, .recalculate = true});
//   zendo_load_statistics(other, "/tmp/mstat1.gz");              // adds to what is there
//   zendo_export_statistics_file("/tmp/mstat1.gz", stdout);
//
// Our programs call little more than that; the rest is for who embeds the kit.
//
// The tables hold a fixed number of records. When they are full, new features
// take the place of those that tell the least about spam. Setters are for the
// owner before zendo_prepare, all else may be called from any thread. Results are
// those of zendo_result. Nothing here throws.
#pragma once

#include <cstdarg>
#include <cstddef>
#include <cstdint>
#include <cstdio>
#include <functional>
#include <string>
#include <string_view>

#include "engine/zendo/statistics/stat_types.h"
#include "engine/zendo/zendo.h"

namespace Quellex {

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

void zendo_set_weight_callback(zendo_context* context, zendo_weight_callback callback);

// Local tables keep some types apart: FROMEMAIL, HEADERTOEMAIL, RCPTTOEMAIL,
// SMTPFROMEMAIL and those of zendo_set_local_types. Off, 8 units.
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

void zendo_set_range_callback(zendo_context* context, zendo_range_callback callback);
void zendo_set_raw_feature_callback(zendo_context* context, zendo_merge_callback callback);
void zendo_set_userdata_callback(zendo_context* context, zendo_merge_callback callback);

// ---- Counting --------------------------------------------------------------

// Off: this message won't be counted, so its features need not be kept until its end.
void zendo_set_counted(scanninfo* scanner, bool on);

// zendo_stat_post_token for a feature that has attributes: IP, IP6, RULE or RAW.
int zendo_stat_post_token(scanninfo* scanner, int code, std::string_view text,
                          const zendo_attributes& attributes);

// The features that are kept of the message so far, the lightest first. The callback may change their
// user data, and must call nothing of the kit.
int zendo_view_message_features(scanninfo* scanner, const zendo_kept_feature_callback& callback);
// See zendo_weight_callback. 14 when the feature is not kept.
int zendo_set_message_feature_weight(scanninfo* scanner, int code, std::string_view text, unsigned weight);

// Counts a value that comes from no message. The code is that of its feature, or
// ZENDO_SENDER_IP. Of the increments the first nine count. The token callbacks
// see the value first, without scanner and user, and may refuse it or mark it as
// ham or spam. Addresses that are not public and names that are no domain are
// left out. 0, also for values that were left out; 7 for an empty value, one of
// 1,024 bytes or more, or a RULE that has not 4; else what a callback returned.
int zendo_process_ext_value(zendo_context* context, int code, std::string_view value,
                            const zendo_counters& increments, const zendo_attributes& attributes = {});

// Counts what greylisting did with a host. 10 for a context without scanners.
int zendo_process_grey_value(zendo_context* context, zendo_grey_outcome outcome, std::string_view address);

// Counts a line of the log as an ERROR feature.
[[gnu::format(printf, 2, 0)]] void zendo_log_post_to_stat(zendo_context* context, const char* format,
                                                          va_list arguments);

// ---- Looking ---------------------------------------------------------------

// 14 when there is no such record, 7 for a type or a length that none can have.
int zendo_query_feature(const zendo_context* context, int type, std::string_view feature,
                        zendo_stat_record& record);
// The record's rank; 0 without one.
int zendo_get_feature_weight(const zendo_context* context, int type, std::string_view feature,
                             unsigned& weight);
// Records of the main tables.
size_t zendo_stat_record_count(const zendo_context* context);
// The parts of the main tables; at least 1.
unsigned zendo_stat_partition_count(const zendo_context* context);

// All records, those of the lowest rank first. 1 when the callback ended it.
int zendo_view_statistics(const zendo_context* context, const zendo_record_callback& callback);

// ---- Files -----------------------------------------------------------------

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
//
// What is new in the tables since the last save.
int zendo_export_current_statistics(zendo_context* context, std::FILE* stream,
                                    zendo_export_reset reset = ZENDO_EXPORT_KEEP,
                                    const zendo_record_callback& filter = {});
int zendo_export_statistics_file(const std::string& path, std::FILE* stream,
                                 const zendo_record_callback& filter = {});

}  // namespace Quellex
