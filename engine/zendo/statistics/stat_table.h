// The tables of the statistics. A table is split into partitions with a lock each,
// so that several threads can count at once. A thread holds one at a time.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <deque>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "engine/base/mutex.h"
#include "engine/kit/slot_table.h"
#include "engine/zendo/statistics/save_thread.h"
#include "engine/zendo/statistics/stat_record.h"

namespace Quellex {

// What the owner sets for one table, see statistics.h.
struct zendo_table_options {
  unsigned units = 0;
  unsigned reserve = 0;  // records
  bool only_at_stop = false;
  zendo_type_set counted = ~zendo_type_set();
  unsigned min_range = 0;
  // At the regular and at the long interval.
  std::array<zendo_type_set, 2> saved = {~zendo_type_set(), ~zendo_type_set()};
  std::array<unsigned, 2> max_entries = {0, 0};
};

struct zendo_stat_options {
  zendo_table_options main{.units = 64, .reserve = 8};
  zendo_table_options local{.units = 8};
  bool local_tables = false;
  zendo_type_set local_types;
  unsigned partition_base = 1;
  unsigned highest_range = 0;  // 0: by the number of records
  unsigned message_units = 8;
  unsigned message_highest_range = 0;
  bool count_once = true;
  bool compressed = false;
  uint32_t file_user_value = 0;
  uint32_t load_value = 0;
  bool any_userdata_length = false;
  size_t userdata_size = 0;
  size_t saved_userdata_size = 0;
  zendo_weight_callback weight_callback;
  zendo_saving_time_callback saving_time_callback;
  zendo_range_callback range_callback;
  zendo_merge_callback raw_callback;
  zendo_merge_callback userdata_callback;
};

// Messages since the last save, in the order of zendo_counter. Long periods count
// only the first three.
struct StatPeriod {
  std::array<uint32_t, 6> messages{};
  int64_t start = 0;  // seconds since 1970, 0: none

  void merge(const StatPeriod& other);
};

struct StatPartition {
  StatPartition(uint32_t capacity, unsigned highestRange);

  bool hasNews() const { return changed || shortTerm.messages[0] || longTerm.messages[0]; }
  // All records, those of the lowest rank first.
  template <class Visit>
  void visitByRange(Visit visit) {
    for (unsigned range = 0; range <= records.highestRange(); ++range) records.visitRange(range, visit);
  }

  SlotTable<zendo_stat_record> records;
  uint32_t changed = 0;  // records that have come, or come back to life, since the last save
  StatPeriod shortTerm, longTerm;
};

// The low half finds the record, the high half its partition.
uint64_t zendo_key_hash(int type, std::string_view feature);

class StatTable {
 public:
  // More threads get more partitions, but each has room for some 2,000 records.
  // The options must outlive the table.
  StatTable(const zendo_table_options& options, unsigned threads, unsigned highestRange);

  const zendo_table_options& options() const { return options_; }
  size_t partitionCount() const { return partitions_.size(); }
  uint32_t partitionCapacity() const { return partitionCapacity_; }
  Guarded<StatPartition>& partition(size_t index) { return partitions_[index]; }
  size_t partitionOf(uint64_t hash) const { return (hash >> 32) % partitions_.size(); }

 private:
  const zendo_table_options& options_;
  uint32_t partitionCapacity_;
  std::deque<Guarded<StatPartition>> partitions_;
};

// The statistics of one context.
struct Statistics {
  zendo_stat_options options;
  bool long_indexes = false;               // see zendo_file_form
  std::unique_ptr<StatTable> main_table;   // null: messages are not counted
  std::unique_ptr<StatTable> local_table;  // null: the main table takes all types
  std::string folder;                      // of zendo_start_savethread
  std::unique_ptr<SaveThread> save_thread;
};

// Counts into one partition, which is locked as long as this lives.
class StatWriter {
 public:
  enum Wait { wait, dontWait };

  StatWriter(const Statistics& statistics, StatTable& table, size_t partition, Wait mode = wait);

  // False when the partition is in use and the writer doesn't wait.
  explicit operator bool() const { return static_cast<bool>(*partition_); }
  StatPartition& partition() { return **partition_; }

  // Adds one observation to a record, which is made when it is missing. The hash is
  // that of type and feature. 0 or the result of a merge callback.
  int add(uint64_t hash, int type, std::string_view feature, const zendo_counters& increments,
          const zendo_attributes& posted, bool* created = nullptr);

 private:
  void insert(uint64_t hash, int type, std::string_view feature, const zendo_counters& increments,
              const zendo_attributes& posted);
  int merge(zendo_stat_record& record, const zendo_counters& increments, const zendo_attributes& posted);

  const Statistics& statistics_;
  StatTable& table_;
  const size_t index_;
  std::optional<Guarded<StatPartition>::Access<StatPartition>> partition_;
};

bool zendo_is_local_type(const zendo_stat_options& options, int code);
// The table that a type belongs to; null when it is not there.
StatTable* zendo_table_of(const Statistics& statistics, int type);
bool zendo_is_counted(const Statistics& statistics, int type);
unsigned zendo_range_of(const Statistics& statistics, const zendo_stat_record& record, unsigned highest);
zendo_stat_record* zendo_find_record(StatPartition& partition, uint64_t hash, int type,
                                     std::string_view feature);

}  // namespace Quellex
