/*
 * Counts occurrences of features in tables that are split into locked partitions. A caller picks
 * the table by type and the partition by the high half of the hash, then makes a StatWriter, which
 * holds that partition's lock, and calls add. That merges into a record it finds or inserts a new
 * one, and ranks the record by its new counts in both cases. With a table saved only at the end,
 * add may give up the lock, save the partition and lock it again, so a record pointer taken before
 * the call must not be used after it.
 */
#include "engine/zendo/statistics/stat_table.h"

#include "engine/zendo/statistics/stat_save.h"
#include "platform/clock.h"

namespace Quellex {
namespace {

constexpr uint32_t kUnit = 1024;

// So many that threads that count at once seldom meet.
unsigned partitionsFor(unsigned threads, unsigned units) {
  if (threads == 0) return 1;
  // One thread gives 0 here, which the last line raises to 1 partition. Two threads give 1 /
  // 0.1864 + 0.5, cut to 5, so 10 partitions; eight give 72, which units / 2 limits to 32 when
  // there are 64 units.
  const auto each = static_cast<unsigned>((threads - 1) / (threads * 0.0932) + 0.5);
  return std::max(std::min(threads * each, units / 2), 1u);
}

uint32_t capacityOf(unsigned units, unsigned partitions) {
  constexpr uint32_t kStep = 64;
  // Both divisions round up, so the partitions together hold no less than the units ask for: 64
  // units in 10 partitions are 6,554 records each, then 6,592 as the next multiple of 64.
  const uint32_t capacity = (units * kUnit + partitions - 1) / partitions;
  return (capacity + kStep - 1) / kStep * kStep;
}

}  // namespace

void StatPeriod::merge(const StatPeriod& other) {
  std::ranges::transform(messages, other.messages, messages.begin(), zendo_add_counts);
  // A start of 0 means none, so it must not win as the earliest.
  if (start == 0 || (other.start != 0 && other.start < start)) start = other.start;
}

StatPartition::StatPartition(uint32_t capacity, unsigned highestRange) : records(capacity, highestRange) {
  shortTerm.start = longTerm.start = platform::wallMicroseconds() / 1'000'000;
}

uint64_t zendo_key_hash(int type, std::string_view feature) {
  // std::hash promises equal results only within one run of the program, so this value must not go
  // into a file.
  return std::hash<std::string_view>()(feature) + static_cast<uint64_t>(type) * 0x9E3779B97F4A7C15;
}

StatTable::StatTable(const zendo_table_options& options, unsigned threads, unsigned highestRange)
    : options_(options) {
  const unsigned partitions = partitionsFor(threads, options.units);
  partitionCapacity_ = capacityOf(options.units, partitions);
  for (unsigned i = 0; i < partitions; ++i) partitions_.emplace_back(partitionCapacity_, highestRange);
}

bool zendo_is_local_type(const zendo_stat_options& options, int code) {
  const int type = code & 0xFF;
  switch (type + ZENDO_FEATURE_BASE) {
    case ZENDO_FROMEMAIL:
    case ZENDO_HEADERTOEMAIL:
    case ZENDO_RCPTTOEMAIL:
    case ZENDO_SMTPFROMEMAIL:
      return true;
  }
  // The set has bits 0 to ZENDO_FEATURE_TYPE_COUNT and its operator[] checks nothing, so a larger
  // low byte has to stop here.
  return type <= ZENDO_FEATURE_TYPE_COUNT && options.local_types[static_cast<size_t>(type)];
}

StatTable* zendo_table_of(const Statistics& statistics, int type) {
  const bool local = statistics.local_table && zendo_is_local_type(statistics.options, type);
  return (local ? statistics.local_table : statistics.main_table).get();
}

bool zendo_is_counted(const Statistics& statistics, int type) {
  const zendo_stat_options& options = statistics.options;
  if (statistics.local_table && options.local.counted[type] && zendo_is_local_type(statistics.options, type))
    return true;
  return options.main.counted[type];
}

unsigned zendo_range_of(const Statistics& statistics, const zendo_stat_record& record, unsigned highest) {
  const zendo_range_callback& callback = statistics.options.range_callback;
  return callback ? callback(record, highest) : zendo_default_range(record, highest);
}

zendo_stat_record* zendo_find_record(StatPartition& partition, uint64_t hash, int type,
                                     std::string_view feature) {
  return partition.records.find(static_cast<uint32_t>(hash), [&](const zendo_stat_record& record) {
    return record.type == type && record.feature == feature;
  });
}

StatWriter::StatWriter(const Statistics& statistics, StatTable& table, size_t partition, Wait mode)
    : statistics_(statistics), table_(table), index_(partition) {
  Guarded<StatPartition>& guarded = table.partition(partition);
  partition_.emplace(mode == wait ? guarded.write() : guarded.tryWrite());
}

int StatWriter::add(uint64_t hash, int type, std::string_view feature, const zendo_counters& increments,
                    const zendo_attributes& posted, bool* created) {
  if (created) *created = false;
  if (!zendo_is_counted(statistics_, type)) return ZENDO_OK;
  if (zendo_stat_record* record = zendo_find_record(partition(), hash, type, feature))
    return merge(*record, increments, posted);

  // A table that is saved only at the end would lose what it has not yet told anyone.
  if (table_.options().only_at_stop && partition().changed >= table_.partitionCapacity()) {
    // From here until the partition is locked again other threads may change it.
    partition_.reset();
    zendo_save_full_partition(statistics_, table_, index_);
    // With a capacity of 1,024 a failed save leaves 512 here, so the next try comes after 512 more
    // changed records. The count is no longer exact then, but stays above 0, so hasNews still
    // holds.
    partition_.emplace(table_.partition(index_).write());
    // When that failed it is tried again, but not with every new record.
    if (partition().changed >= table_.partitionCapacity()) partition().changed /= 2;
    // Another thread may have added the same feature while the lock was open; without this second
    // search it would get two records.
    if (zendo_stat_record* record = zendo_find_record(partition(), hash, type, feature))
      return merge(*record, increments, posted);
  }
  insert(hash, type, feature, increments, posted);
  if (created) *created = true;
  return ZENDO_OK;
}

int StatWriter::merge(zendo_stat_record& record, const zendo_counters& increments,
                      const zendo_attributes& posted) {
  const zendo_stat_options& options = statistics_.options;
  // Must come before the counts are added: 0 shows that the record was not seen since the last
  // save.
  if (record.counters[ZENDO_COUNT_ALL] == 0) ++partition().changed;
  for (size_t i = 0; i < ZENDO_COUNT_INDEX_ALL; ++i)
    record.counters[i] = zendo_add_counts(record.counters[i], increments[i]);
  zendo_update_ext_value(record, posted);

  int result = ZENDO_OK;
  if (record.type + ZENDO_FEATURE_BASE == ZENDO_RAW && options.raw_callback)
    result = options.raw_callback(record, posted);
  if (result == ZENDO_OK && options.userdata_callback && !posted.user_data.empty())
    result = options.userdata_callback(record, posted);

  SlotTable<zendo_stat_record>& records = partition().records;
  // Done even after a callback failed, because the counts have changed by then.
  records.setRange(record, zendo_range_of(statistics_, record, records.highestRange()));
  return result;
}

void StatWriter::insert(uint64_t hash, int type, std::string_view feature, const zendo_counters& increments,
                        const zendo_attributes& posted) {
  // All that can fail comes first: a place in the table must not be left half filled.
  zendo_stat_record record{static_cast<uint8_t>(type), std::string(feature), increments,
                           zendo_first_attributes(type, posted)};
  // Cuts or fills with zeros, so that all records of the table carry the same length.
  record.attributes.user_data.resize(statistics_.options.userdata_size);

  SlotTable<zendo_stat_record>& records = partition().records;
  const unsigned range = zendo_range_of(statistics_, record, records.highestRange());
  records.insert(static_cast<uint32_t>(hash), range) = std::move(record);
  ++partition().changed;
}

}  // namespace Quellex
