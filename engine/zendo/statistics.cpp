/*
 * Sets and reads the statistics options of a context, and passes calls about features, records and
 * files on to the tables, the scanner and the save code. Setters only change options and touch no
 * table; those with limits check against other options, so the order of calls matters: a table's
 * size comes before its reserve and its entry limits. Lookups go through withRecord, which finds
 * the one partition a feature can be in and works under its lock. Saves check first that their
 * table exists and then hand it to zendo_save_table.
 */
#include "engine/zendo/statistics.h"

#include <algorithm>

#include "engine/kit/no_throw.h"
#include "engine/zendo/context.h"
#include "engine/zendo/message_scanner.h"
#include "engine/zendo/statistics/stat_export.h"
#include "engine/zendo/statistics/stat_save.h"
#include "engine/zendo/statistics/stat_table.h"

namespace Quellex {
namespace {

// The largest size times kUnit is 134,217,728 records, which fits in 32 bits, so units * kUnit
// cannot wrap for a size that was checked against this.
constexpr unsigned kMostUnits = 131'072;
// Callers give sizes and reserves in units of this many records. Sizes are stored in units, but
// reserves and entry limits in records.
constexpr unsigned kUnit = 1024;
constexpr unsigned kFewestRanges = 6;
constexpr unsigned kMostRanges = 4094;

// Both ends are allowed, and a refused value leaves the target as it was. All four arguments must
// have the same type for Value to be deduced, which is why callers write 0u or size_t{0} for the
// lower end.
template <class Value>
int setWithin(Value& target, Value value, Value lowest, Value highest) {
  if (value < lowest || value > highest) return ZENDO_BAD_PARAMETER;
  target = value;
  return ZENDO_OK;
}

// A table can't become smaller than its reserve. With a reserve of 2,048 records the lowest size
// is 2 units, so 1 is refused. To shrink a table below that, lower its reserve first. Size 0
// passes only while the reserve is less than 1,024 records.
int setUnits(zendo_table_options& table, unsigned units) {
  return setWithin(table.units, units, table.reserve / kUnit, kMostUnits);
}

// The counterpart of the check in setUnits: the reserve may fill the whole table but not exceed
// it. As table.units is at most kMostUnits, the product below can't overflow.
int setReserve(zendo_table_options& table, unsigned units) {
  if (units > table.units) return ZENDO_BAD_PARAMETER;
  table.reserve = units * kUnit;
  return ZENDO_OK;
}

// The limit is checked against the size the table has at the time of the call, so the size must be
// set first. For a table of size 0 every number is accepted, and 0 is stored.
int setEntries(zendo_table_options& table, bool isLong, unsigned records) {
  if (table.units == 0) records = 0;  // nothing will be written
  // isLong serves as the index: 0 is the regular interval, 1 the long one. With 64 units, 65,536
  // records pass and 65,537 are refused.
  return setWithin(table.max_entries[isLong], records, 0u, table.units * kUnit);
}

// Types count from 1, so 0 and negative numbers are refused too. This runs before the type is used
// to choose a table or to compute a hash.
bool canBeFeature(int type, std::string_view feature) {
  return type > 0 && type <= ZENDO_FEATURE_TYPE_COUNT && !feature.empty() &&
         feature.size() <= ZENDO_LONGEST_TOKEN;
}

// Calls use(partition, record) for a record, under its lock.
template <class Use>
int withRecord(const zendo_context& context, int type, std::string_view feature, Use use) {
  // A type or length that no record can have is told apart from a record that just isn't there:
  // the first gives ZENDO_BAD_PARAMETER, the second, like a missing table, ZENDO_NOTHING_TO_DO.
  if (!canBeFeature(type, feature)) return ZENDO_BAD_PARAMETER;
  StatTable* table = zendo_table_of(context.statistics, type);
  if (!table) return ZENDO_NOTHING_TO_DO;
  return noThrow([&] {
    const uint64_t hash = zendo_key_hash(type, feature);
    // The same hash picks the partition and then finds the record in it, so no other partition
    // needs a lock. The lock is held until the lambda returns; use must copy what it needs, as the
    // record may change or go once the lock is released.
    auto partition = table->partition(table->partitionOf(hash)).write();
    const zendo_stat_record* record = zendo_find_record(*partition, hash, type, feature);
    if (!record) return ZENDO_NOTHING_TO_DO;
    use(*partition, *record);
    return ZENDO_OK;
  });
}

}  // namespace

// ---- Options ---------------------------------------------------------------

#define ZENDO_SETTER(function, type, member) \
  void function(zendo_context* context, type value) { context->statistics.options.member = std::move(value); }
// The member is pasted in as text, so it may be an expression: main.reserve / kUnit turns the
// stored records back into units. The division rounds down, so a reserve of 8 records reads as 0.
#define ZENDO_GETTER(function, member) \
  unsigned function(const zendo_context* context) { return context->statistics.options.member; }

// In the lists below, saved[1] is the filter of the long interval. Slot 0, for the regular one, is
// set together with the counted types by zendo_set_main_filters and zendo_set_local_filters.
ZENDO_GETTER(zendo_get_stat_table_size, main.units)
ZENDO_GETTER(zendo_get_local_table_size, local.units)
ZENDO_GETTER(zendo_get_msg_table_size, message_units)
ZENDO_GETTER(zendo_get_partition_base, partition_base)
ZENDO_GETTER(zendo_get_keep_reserve, main.reserve / kUnit)
ZENDO_GETTER(zendo_get_local_keep_reserve, local.reserve / kUnit)
ZENDO_GETTER(zendo_get_stat_range_count, highest_range)
ZENDO_GETTER(zendo_get_msg_range_count, message_highest_range)
ZENDO_GETTER(zendo_get_load_options, load_value)
ZENDO_SETTER(zendo_set_partition_base, unsigned, partition_base)
ZENDO_SETTER(zendo_set_count_once, bool, count_once)
ZENDO_SETTER(zendo_set_local_tables, bool, local_tables)
ZENDO_SETTER(zendo_set_local_types, const zendo_type_set&, local_types)
ZENDO_SETTER(zendo_set_main_save_filter2, const zendo_type_set&, main.saved[1])
ZENDO_SETTER(zendo_set_local_save_filter2, const zendo_type_set&, local.saved[1])
ZENDO_SETTER(zendo_set_save_min_range, unsigned, main.min_range)
ZENDO_SETTER(zendo_set_local_save_min_range, unsigned, local.min_range)
ZENDO_SETTER(zendo_set_main_only_at_stop, bool, main.only_at_stop)
ZENDO_SETTER(zendo_set_local_only_at_stop, bool, local.only_at_stop)
ZENDO_SETTER(zendo_set_compressed, bool, compressed)
ZENDO_SETTER(zendo_set_file_user_value, uint32_t, file_user_value)
ZENDO_SETTER(zendo_set_load_options, uint32_t, load_value)
ZENDO_SETTER(zendo_set_load_options2, bool, any_userdata_length)
ZENDO_SETTER(zendo_set_weight_callback, zendo_weight_callback, weight_callback)
ZENDO_SETTER(zendo_set_saving_time_callback, zendo_saving_time_callback, saving_time_callback)
ZENDO_SETTER(zendo_set_range_callback, zendo_range_callback, range_callback)
ZENDO_SETTER(zendo_set_raw_feature_callback, zendo_merge_callback, raw_callback)
ZENDO_SETTER(zendo_set_userdata_callback, zendo_merge_callback, userdata_callback)

#undef ZENDO_SETTER
#undef ZENDO_GETTER

int zendo_set_stat_table_size(zendo_context* context, unsigned units) {
  return setUnits(context->statistics.options.main, units);
}
int zendo_set_local_table_size(zendo_context* context, unsigned units) {
  return setUnits(context->statistics.options.local, units);
}
// Unlike the two tables above, this one has no reserve to respect, so the lower end is simply 0.
int zendo_set_msg_table_size(zendo_context* context, unsigned units) {
  return setWithin(context->statistics.options.message_units, units, 0u, kMostUnits);
}

void zendo_set_main_filters(zendo_context* context, const zendo_type_set& counted,
                            const zendo_type_set& saved) {
  context->statistics.options.main.counted = counted;
  // Only the regular interval's filter changes; the one for the long interval keeps its value.
  context->statistics.options.main.saved[0] = saved;
}
void zendo_set_local_filters(zendo_context* context, const zendo_type_set& counted,
                             const zendo_type_set& saved) {
  context->statistics.options.local.counted = counted;
  context->statistics.options.local.saved[0] = saved;
}

int zendo_set_max_file_entries(zendo_context* context, unsigned records) {
  return setEntries(context->statistics.options.main, false, records);
}
int zendo_set_max_file_entries2(zendo_context* context, unsigned records) {
  return setEntries(context->statistics.options.main, true, records);
}
int zendo_set_local_max_file_entries(zendo_context* context, unsigned records) {
  return setEntries(context->statistics.options.local, false, records);
}
int zendo_set_local_max_file_entries2(zendo_context* context, unsigned records) {
  return setEntries(context->statistics.options.local, true, records);
}

int zendo_set_keep_reserve(zendo_context* context, unsigned units) {
  return setReserve(context->statistics.options.main, units);
}
int zendo_set_local_keep_reserve(zendo_context* context, unsigned units) {
  return setReserve(context->statistics.options.local, units);
}

// The number is stored as the highest range, and zendo_get_stat_range_count returns it unchanged.
// 6 and 4,094 are both still allowed.
int zendo_set_stat_range_count(zendo_context* context, unsigned ranges) {
  return setWithin(context->statistics.options.highest_range, ranges, kFewestRanges, kMostRanges);
}
int zendo_set_msg_range_count(zendo_context* context, unsigned ranges) {
  return setWithin(context->statistics.options.message_highest_range, ranges, kFewestRanges, kMostRanges);
}

// Sets both sizes, so that never more is saved than a record holds. A smaller saved size must
// therefore be set afterwards: after 16 and then a saved size of 8, a call with 32 makes both 32.
int zendo_set_userdata_size(zendo_context* context, size_t size) {
  context->statistics.options.userdata_size = context->statistics.options.saved_userdata_size = size;
  return ZENDO_OK;
}
int zendo_set_saved_userdata_size(zendo_context* context, size_t size) {
  return setWithin(context->statistics.options.saved_userdata_size, size, size_t{0},
                   context->statistics.options.userdata_size);
}

bool zendo_is_local_feature(const zendo_context* context, int code) {
  return zendo_is_local_type(context->statistics.options, code);
}

// ---- The features of one message -------------------------------------------

void zendo_set_counted(scanninfo* scanner, bool on) { scanner->sink().setCollects(on); }

int zendo_stat_post_token(scanninfo* scanner, int code, std::string_view text,
                          const zendo_attributes& attributes) {
  // This is the overload without attributes, not a recursion. Any result but 0 ends the call
  // before the attributes are attached.
  if (const int result = zendo_stat_post_token(scanner, code, text)) return result;
  return noThrow([&] {
    // When no features are kept of this message, the attributes are dropped and the call still
    // succeeds.
    if (MessageTokens* kept = scanner->sink().kept()) kept->attach(code, text, attributes);
    return int{ZENDO_OK};
  });
}

// Without kept features the callback is not called, and the result is still ZENDO_OK.
int zendo_view_message_features(scanninfo* scanner, const zendo_kept_feature_callback& callback) {
  return noThrow([&] {
    if (MessageTokens* kept = scanner->sink().kept()) kept->view(callback);
    return int{ZENDO_OK};
  });
}

int zendo_set_message_feature_weight(scanninfo* scanner, int code, std::string_view text, unsigned weight) {
  MessageTokens* const kept = scanner->sink().kept();
  // The same result stands for a message whose features are not kept and for a feature that
  // setWeight does not accept.
  return kept && kept->setWeight(code, text, weight) ? ZENDO_OK : ZENDO_NOTHING_TO_DO;
}

// ---- Looking ---------------------------------------------------------------

int zendo_query_feature(const zendo_context* context, int type, std::string_view feature,
                        zendo_stat_record& record) {
  // The record is copied while the lock is held. On any other result the caller's record stays as
  // it was.
  return withRecord(*context, type, feature,
                    [&](StatPartition&, const zendo_stat_record& found) { record = found; });
}

int zendo_get_feature_weight(const zendo_context* context, int type, std::string_view feature,
                             unsigned& weight) {
  // Set before the lookup, so that every failure leaves 0 and not an old value of the caller's.
  weight = 0;
  return withRecord(*context, type, feature, [&](StatPartition& partition, const zendo_stat_record& found) {
    // The rank is asked of the partition's records, which is why withRecord passes the partition
    // along with the record.
    weight = partition.records.rangeOf(found);
  });
}

// Locks one partition at a time, so while others are counting the sum need not match the table at
// any single moment. Without main tables it is 0.
size_t zendo_stat_record_count(const zendo_context* context) {
  size_t count = 0;
  if (StatTable* table = context->statistics.main_table.get())
    for (size_t i = 0; i < table->partitionCount(); ++i) count += table->partition(i).read()->records.size();
  return count;
}

unsigned zendo_stat_partition_count(const zendo_context* context) {
  const StatTable* table = context->statistics.main_table.get();
  return table ? static_cast<unsigned>(table->partitionCount()) : 1;
}

int zendo_view_statistics(const zendo_context* context, const zendo_record_callback& callback) {
  if (!callback) return ZENDO_BAD_PARAMETER;
  return noThrow([&] {
    // Main tables come before local ones, and a table that doesn't exist is skipped by the loop
    // condition.
    for (StatTable* table : {context->statistics.main_table.get(), context->statistics.local_table.get()}) {
      for (size_t i = 0; table && i < table->partitionCount(); ++i) {
        std::vector<zendo_stat_record> records;
        // Copies the records of one partition and releases its lock at the end of this statement.
        // The callback thus runs without the lock and may itself look up features, but it sees the
        // counts as they were when copied. The order holds within a partition and starts again
        // with the next.
        table->partition(i).write()->visitByRange(
            [&](const zendo_stat_record& record) { records.push_back(record); });
        // Stops at the first result that isn't 0, and neither the rest of this partition nor later
        // ones are visited.
        if (std::ranges::any_of(records, [&](const auto& record) { return callback(record) != 0; }))
          return ZENDO_FAILED;
      }
    }
    return ZENDO_OK;
  });
}

// ---- Files -----------------------------------------------------------------

int zendo_calculate_save_statistics(zendo_context* context, const std::string& path,
                                    const zendo_save_options& options) {
  // The table is dereferenced below, so a context without one has to leave here.
  if (!context->statistics.main_table) return ZENDO_NOTHING_TO_DO;
  return noThrow(
      [&] { return zendo_save_table(context->statistics, *context->statistics.main_table, path, options); });
}

int zendo_calculate_save_local_statistics(zendo_context* context, const std::string& path,
                                          const zendo_save_options& options) {
  if (!context->statistics.local_table) return ZENDO_NOTHING_TO_DO;
  return noThrow(
      [&] { return zendo_save_table(context->statistics, *context->statistics.local_table, path, options); });
}

int zendo_save_statistics(zendo_context* context, const std::string& path, bool reset,
                          const zendo_record_callback& presave) {
  // Checked here as well as in the function called at the end, because zendo_interval_options
  // already needs the table.
  if (!context->statistics.main_table) return ZENDO_NOTHING_TO_DO;
  // false asks for the options of the regular interval. The caller's reset and presave are put in
  // afterwards, since this fills the whole structure.
  zendo_save_options options = zendo_interval_options(*context->statistics.main_table, false);
  options.reset = reset;
  options.presave = presave;
  return zendo_calculate_save_statistics(context, path, options);
}

int zendo_save_local_statistics(zendo_context* context, const std::string& path, bool reset,
                                const zendo_record_callback& presave) {
  if (!context->statistics.local_table) return ZENDO_NOTHING_TO_DO;
  zendo_save_options options = zendo_interval_options(*context->statistics.local_table, false);
  options.reset = reset;
  options.presave = presave;
  return zendo_calculate_save_local_statistics(context, path, options);
}

int zendo_load_statistics(zendo_context* context, const std::string& path,
                          const zendo_load_options& options) {
  return noThrow([&] { return zendo_load_tables(context->statistics, path, options); });
}

int zendo_start_savethread(zendo_context* context, const std::string& folder, int interval, int long_interval,
                           std::function<void()> notify) {
  return zendo_start_saving(context->statistics, folder, interval, long_interval, std::move(notify));
}

// A null context is accepted and gives ZENDO_OK, as there is nothing to stop.
int zendo_stop_savethread(zendo_context* context) {
  return context ? zendo_stop_saving(context->statistics) : ZENDO_OK;
}

int zendo_export_current_statistics(zendo_context* context, std::FILE* stream, zendo_export_reset reset,
                                    const zendo_record_callback& filter) {
  return zendo_export_tables(context->statistics, stream, reset, filter);
}

// Needs no context: the text comes from the file alone, and no table is read or changed.
int zendo_export_statistics_file(const std::string& path, std::FILE* stream,
                                 const zendo_record_callback& filter) {
  return zendo_export_file(path, stream, filter);
}

}  // namespace Quellex
