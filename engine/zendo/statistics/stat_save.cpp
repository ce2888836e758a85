/*
 * Moves statistics between the tables in memory and files. Saves go through TableSave, which fills
 * a buffer in memory and touches the disk only after the last partition lock is released; if
 * anything fails, its destructor puts the counts back. saveToFolder names new files for the
 * regular, the full-partition and the last save, and works only between zendo_start_saving, which
 * sets the folder, and zendo_stop_saving, which clears it. Loading reads record by record and adds
 * them under the lock of their partition.
 */
#include "engine/zendo/statistics/stat_save.h"

#include <cerrno>
#include <utility>
#include <vector>

#include "engine/kit/kit_log.h"
#include "engine/kit/no_throw.h"
#include "engine/kit/unique_file.h"
#include "engine/zendo/statistics/stat_file.h"
#include "platform/clock.h"
#include "platform/file.h"

namespace Quellex {
namespace {

int64_t now() { return platform::wallMicroseconds() / 1'000'000; }
// Files have 32 bits of seconds from 2000 on; an earlier time would wrap.
uint32_t fileTime(int64_t time) { return static_cast<uint32_t>(time - ZENDO_FILE_EPOCH); }

// One save of a table: collects the file partition by partition, each under its
// lock, then writes it. What it takes out of the tables it keeps until the file is
// safe.
class TableSave {
 public:
  // The options are kept as a reference and have to outlive the save.
  TableSave(const Statistics& statistics, StatTable& table, const zendo_save_options& options)
      : statistics_(statistics),
        table_(table),
        options_(options),
        file_({statistics.long_indexes, statistics.options.saved_userdata_size}) {}
  // Also runs when an exception leaves run. The partition locks are released by then, which
  // matters as giveBack takes them again.
  ~TableSave() {
    if (!isSafe_) giveBack();
  }
  TableSave(const TableSave&) = delete;
  TableSave& operator=(const TableSave&) = delete;

  int run(size_t firstPartition, size_t partitionCount, const std::string& path) {
    int result = ZENDO_OK;
    for (size_t i = firstPartition; i < firstPartition + partitionCount && result == ZENDO_OK; ++i)
      result = savePartition(i, !path.empty());
    if (result == ZENDO_OK) result = addSummary();
    // Without records no file is written. With an empty path none were added, so a successful run
    // just drops the counts that it reset.
    if (result == ZENDO_OK && file_.recordCount() > 0) result = file_.save(path);
    isSafe_ = result == ZENDO_OK;
    if (!isSafe_) return result;
    if (path.empty()) return ZENDO_NOTHING_TO_DO;
    // There may be an older file, or one that holds the name.
    if (file_.recordCount() == 0) platform::removeFile(path);
    return ZENDO_OK;
  }

 private:
  // What a save took out of a partition.
  struct Taken {
    size_t partition;
    uint32_t changed = 0;
    StatPeriod shortTerm = {}, longTerm = {};
    std::vector<zendo_stat_record> records = {};
  };

  int savePartition(size_t index, bool toFile) {
    // The entry is there before anything is taken, so the destructor finds what was taken if a
    // later step throws. The reference holds until the next partition adds its entry.
    Taken& taken = taken_.emplace_back(Taken{index});
    auto partition = table_.partition(index).write();
    const bool hasNews = partition->hasNews();
    // Stands before the return below, so that the summary covers the messages of skipped
    // partitions too.
    addPeriod(shortTerm_, partition->shortTerm, taken.shortTerm);
    if (!options_.short_term_only) addPeriod(longTerm_, partition->longTerm, taken.longTerm);

    // Recalculates even without news, since indexes have to fall while nothing is counted.
    const bool isActive = options_.recalculate ? recalculate(*partition) : hasNews;
    if (options_.only_active && !isActive) return ZENDO_OK;
    return saveRecords(*partition, taken, toFile);
  }

  void addPeriod(StatPeriod& sum, StatPeriod& period, StatPeriod& taken) const {
    sum.merge(period);
    if (options_.reset) taken = std::exchange(period, {.start = now()});
  }

  // True when the partition has active records.
  bool recalculate(StatPartition& partition) const {
    bool active = false;
    SlotTable<zendo_stat_record>& records = partition.records;
    records.visitAll([&](zendo_stat_record& record) {
      zendo_recalc_index(record, options_.short_term_only);
      records.setRange(record, zendo_range_of(statistics_, record, records.highestRange()));
      active |= zendo_is_active(record, options_.short_term_only);
    });
    return active;
  }

  int saveRecords(StatPartition& partition, Taken& taken, bool toFile) {
    // Recalculated indexes have taken the counts in; without a reset the next run would take them
    // in again.
    const bool resets = options_.reset || options_.recalculate;
    const size_t kept = keptRecords();
    SlotTable<zendo_stat_record>& records = partition.records;
    std::vector<const zendo_stat_record*> demoted;
    // Room for all records, so that the push_back after a reset needs no memory and can't lose the
    // counts by failing.
    if (resets && toFile) taken.records.reserve(records.size());
    size_t visited = 0, written = 0;
    int result = ZENDO_OK;
    // Goes from the highest range down to 0, so that a limit leaves out the lowest records. The
    // decrement inside the test gives range 0 its turn although the type is unsigned.
    for (unsigned range = records.highestRange() + 1; range-- > 0 && result == ZENDO_OK;) {
      records.visitRange(range, [&](zendo_stat_record& record) {
        // A return skips just this record; after an error the rest of the range passes through
        // here untouched.
        if (result != ZENDO_OK) return;
        if (toFile && isWanted(record, range)) {
          const int answer = options_.presave ? options_.presave(record) : ZENDO_OK;
          // ZENDO_ALTERNATIVE keeps the record out of the file and its counts in the table.
          if (answer == ZENDO_ALTERNATIVE) return;
          if (answer != ZENDO_OK) {
            result = ZENDO_FAILED;
            return;
          }
          // The limit holds for one partition, and 0 means none. Records past it are still reset
          // below.
          if (options_.record_limit == 0 || written < options_.record_limit) {
            file_.add(record, options_.short_term_only);
            ++written;
          }
        }
        if (!resets) return;
        // Noted before the reset, so that a failed allocation loses no counts, and moved only
        // after the walk: a record put into range 0 now could be met there a second time.
        if (++visited > kept) demoted.push_back(&record);
        zendo_stat_record counts = zendo_reset_counts(record, options_.short_term_only);
        if (toFile) taken.records.push_back(std::move(counts));
      });
    }
    if (result != ZENDO_OK) ZENDO_LOG_ERROR(result, "presave_record() callback returned error");
    if (resets) taken.changed = std::exchange(partition.changed, 0);
    for (const zendo_stat_record* record : demoted) records.setRange(*record, 0);
    return result;
  }

  bool isWanted(const zendo_stat_record& record, unsigned range) const {
    // The limit itself is out: with min_range 5 a record needs at least range 6.
    if (options_.min_range > 0 && range <= options_.min_range) return false;
    if (!options_.types[record.type]) return false;
    return !options_.only_active || zendo_is_active(record, options_.short_term_only);
  }

  // The records behind these make room for new ones.
  size_t keptRecords() const {
    const size_t partitions = table_.partitionCount();
    // Rounded up: a reserve of 100 over 8 partitions is 13 each, so of 50 places 37 are kept. A
    // reserve above the capacity is cut to it, as the difference would wrap.
    const size_t reserve = (table_.options().reserve + partitions - 1) / partitions;
    return table_.partitionCapacity() - std::min<size_t>(reserve, table_.partitionCapacity());
  }

  int addSummary() {
    zendo_stat_record summary;
    summary.type = ZENDO_SUMMARY - ZENDO_FEATURE_BASE;
    summary.feature = "SUMMARY";
    std::ranges::copy(shortTerm_.messages, summary.counters.begin());
    std::copy_n(longTerm_.messages.begin(), 3, &summary.counters[ZENDO_MESSAGES_ALL]);
    int64_t start = shortTerm_.start;
    const int64_t saved = now();
    summary.attributes.values = {fileTime(start), fileTime(saved)};

    // Without records the summary is neither offered nor added, so the file stays empty and run
    // removes it. The time callback below is called all the same, and an error from it fails the
    // save.
    const bool hasRecords = file_.recordCount() > 0;
    const int answer = hasRecords && options_.presave ? options_.presave(summary) : ZENDO_OK;
    if (answer != ZENDO_OK && answer != ZENDO_ALTERNATIVE) {
      ZENDO_LOG_ERROR(ZENDO_FAILED, "presave_record() callback returned error");
      return ZENDO_FAILED;
    }
    const zendo_stat_options& owner = statistics_.options;
    if (owner.saving_time_callback && owner.saving_time_callback(owner.file_user_value, start, saved) != 0) {
      ZENDO_LOG_ERROR(ZENDO_FAILED, "saving time callback returned error");
      return ZENDO_FAILED;
    }
    // Set again, to have start as it stands after the callback.
    summary.attributes.values[ZENDO_SUMMARY_START] = fileTime(start);
    if (hasRecords && answer == ZENDO_OK) file_.add(summary);
    return ZENDO_OK;
  }

  void giveBack() {
    for (Taken& taken : taken_) {
      auto partition = table_.partition(taken.partition).write();
      partition->changed += taken.changed;
      partition->shortTerm.merge(taken.shortTerm);
      partition->longTerm.merge(taken.longTerm);
      for (zendo_stat_record& counts : taken.records) giveBack(*partition, counts);
    }
  }

  static void giveBack(StatPartition& partition, zendo_stat_record& counts) {
    // Looked up by key, as the record may have moved or been replaced since the lock was released.
    const uint64_t hash = zendo_key_hash(counts.type, counts.feature);
    if (zendo_stat_record* record = zendo_find_record(partition, hash, counts.type, counts.feature)) {
      zendo_give_back(*record, counts);
      return;
    }
    // A newer feature took its place meanwhile: it comes back as one of low rank.
    if (zendo_is_active(counts, false))
      partition.records.insert(static_cast<uint32_t>(hash), 0) = std::move(counts);
  }

  const Statistics& statistics_;
  StatTable& table_;
  const zendo_save_options& options_;
  StatFileWriter file_;
  StatPeriod shortTerm_, longTerm_;
  std::vector<Taken> taken_;
  bool isSafe_ = false;
};

// Saves into a new file of the statistics' folder, which is gone again when that fails.
int saveToFolder(const Statistics& statistics, StatTable& table, const zendo_save_options& options,
                 size_t firstPartition, size_t partitionCount) {
  if (statistics.folder.empty()) return ZENDO_NOTHING_TO_DO;
  std::string path =
      statistics.folder + (&table == statistics.main_table.get() ? "/mstat" : "/lstat") + "XXXXXXXX";
  const std::string_view suffix = statistics.options.compressed ? ".gz" : "";
  path += suffix;
  if (!zendo_mktemps(path, suffix.size())) {
    // Not posted: the table that it would go to may be the one that is full.
    zendo_log_error_nostat(false, __FILE__, __func__, __LINE__, errno, ZENDO_CANT_WRITE,
                           "Unable to create unique statistics file: %s", path.c_str());
    return ZENDO_CANT_WRITE;
  }
  // The TableSave ends with this statement, so after a failure the counts are back before the file
  // is removed.
  const int result = TableSave(statistics, table, options).run(firstPartition, partitionCount, path);
  if (result != ZENDO_OK) platform::removeFile(path);
  return result;
}

bool hasNews(StatTable& table) {
  for (size_t i = 0; i < table.partitionCount(); ++i)
    if (table.partition(i).read()->hasNews()) return true;
  return false;
}

void saveRegularly(const Statistics& statistics, bool isLong, const std::function<void()>& notify) {
  for (StatTable* table : {statistics.main_table.get(), statistics.local_table.get()}) {
    if (!table || table->options().only_at_stop || !hasNews(*table)) continue;
    if (notify) notify();
    zendo_save_options options = zendo_interval_options(*table, isLong);
    options.only_active = options.recalculate = options.reset = true;
    options.short_term_only = !isLong;
    // The result can be dropped: a failed save has given its counts back, and a later one takes
    // them along.
    saveToFolder(statistics, *table, options, 0, table->partitionCount());
  }
}

// The last save of the statistics, or of a table that waited for it.
int saveFinally(const Statistics& statistics, StatTable& table) {
  zendo_save_options options = zendo_interval_options(table, true);
  // Sets neither only_active nor recalculate: idle records are wanted too, and the indexes stay as
  // they are.
  options.reset = true;
  return saveToFolder(statistics, table, options, 0, table.partitionCount());
}

// ---- Loading ---------------------------------------------------------------

// User data of another length is left out, unless the loader takes it as it is.
int fitUserData(const Statistics& statistics, const zendo_load_options& options, std::string& data) {
  const size_t size = statistics.options.userdata_size;
  // With a size of 8, data of 0 or 8 bytes passes; 4 bytes are cleared, or kept if any length is
  // allowed; 12 bytes are cleared, or refused if any length is allowed. With a size of 0 any data
  // is an error.
  if (data.empty() || data.size() == size) return ZENDO_OK;
  if (size == 0) {
    ZENDO_LOG_ERROR(ZENDO_BAD_FILE_FORMAT, "Userdata not set but found in mstat!");
    return ZENDO_BAD_FILE_FORMAT;
  }
  if (!options.any_userdata_length && !statistics.options.any_userdata_length) {
    data.clear();
  } else if (data.size() > size) {
    ZENDO_LOG_ERROR(ZENDO_BAD_FILE_FORMAT,
                    "Can not ignore differences in userdata lengths. Too big length of userdata in mstat!");
    return ZENDO_BAD_FILE_FORMAT;
  }
  return ZENDO_OK;
}

// A SUMMARY is about all messages, not a feature of some.
void addSummary(StatPartition& partition, const zendo_stat_record& summary) {
  // The epoch makes the sum 64 bits wide, so the 32-bit seconds can't wrap.
  const int64_t start = summary.attributes.values[ZENDO_SUMMARY_START] + ZENDO_FILE_EPOCH;
  StatPeriod shortTerm{.start = start}, longTerm{.start = start};
  std::copy_n(summary.counters.begin(), shortTerm.messages.size(), shortTerm.messages.begin());
  std::copy_n(&summary.counters[ZENDO_MESSAGES_ALL], 3, longTerm.messages.begin());
  partition.shortTerm.merge(shortTerm);
  partition.longTerm.merge(longTerm);
}

int addRecord(const Statistics& statistics, const zendo_stat_record& record, bool& created) {
  StatTable* table = zendo_table_of(statistics, record.type);
  if (!table) return ZENDO_OK;
  const uint64_t hash = zendo_key_hash(record.type, record.feature);
  StatWriter writer(statistics, *table, table->partitionOf(hash));
  // A summary goes into the periods of its partition and doesn't become a record, so created stays
  // false.
  if (record.type + ZENDO_FEATURE_BASE != ZENDO_SUMMARY)
    return writer.add(hash, record.type, record.feature, record.counters, record.attributes, &created);
  addSummary(writer.partition(), record);
  return ZENDO_OK;
}

}  // namespace

int zendo_save_table(const Statistics& statistics, StatTable& table, const std::string& path,
                     const zendo_save_options& options) {
  return TableSave(statistics, table, options).run(0, table.partitionCount(), path);
}

int zendo_load_tables(const Statistics& statistics, const std::string& path,
                      const zendo_load_options& options) {
  StatFileReader file;
  int result = file.open(path);
  for (zendo_stat_record record; result == ZENDO_OK;) {
    result = file.next(record);
    if (result == ZENDO_NOTHING_TO_DO) return ZENDO_OK;
    // An error goes on to the loop's condition and ends it there, while an unwanted type leaves
    // ZENDO_OK and the next record follows. Records added before an error stay.
    if (result != ZENDO_OK || !options.types[record.type]) continue;
    const int answer = options.preprocess ? options.preprocess(record) : ZENDO_OK;
    if (answer == ZENDO_BREAK) return ZENDO_OK;
    // Other answers skip the record; an error among them is logged but doesn't stop the load.
    if (answer != ZENDO_OK) {
      if (answer != ZENDO_ALTERNATIVE) ZENDO_LOG_ERROR(answer, "Error preprocessing record!..");
      continue;
    }
    bool created = false;
    result = fitUserData(statistics, options, record.attributes.user_data);
    if (result == ZENDO_OK) result = addRecord(statistics, record, created);
    if (result == ZENDO_OK && options.postprocess) result = options.postprocess(record, created);
  }
  return result;
}

zendo_save_options zendo_interval_options(const StatTable& table, bool isLong) {
  const zendo_table_options& options = table.options();
  const size_t partitions = table.partitionCount();
  // Rounded up, so 1001 entries over 8 partitions allow 126 in each, 1008 together. A maximum of 0
  // stays 0, which means no limit.
  return {.record_limit = static_cast<unsigned>((options.max_entries[isLong] + partitions - 1) / partitions),
          .min_range = options.min_range,
          .types = options.saved[isLong]};
}

void zendo_save_full_partition(const Statistics& statistics, StatTable& table, size_t partition) {
  zendo_save_options options;
  // The reset also moves the records past keptRecords to range 0, which makes room. TableSave
  // takes the partition's lock itself, so the caller must not hold it.
  options.only_active = options.reset = true;
  saveToFolder(statistics, table, options, partition, 1);
}

int zendo_start_saving(Statistics& statistics, const std::string& folder, int interval, int long_interval,
                       std::function<void()> notify) {
  if (interval < 1 || folder.empty()) return ZENDO_BAD_PARAMETER;
  if (statistics.save_thread) return ZENDO_WRONG_SEQUENCE;
  return noThrow([&] {
    statistics.folder = folder;
    const bool mainWaits = !statistics.main_table || statistics.options.main.only_at_stop;
    const bool localWaits = !statistics.local_table || statistics.options.local.only_at_stop;
    // Tables that are saved only at the stop need no thread; the folder alone lets
    // zendo_stop_saving write them.
    if (mainWaits && localWaits) return int{ZENDO_OK};
    auto saveAll = [&statistics, notify = std::move(notify)](bool isLong) {
      // Runs on the save thread, where the outer noThrow no longer catches anything.
      noThrow([&] {
        saveRegularly(statistics, isLong, notify);
        return int{ZENDO_OK};
      });
    };
    statistics.save_thread =
        std::make_unique<SaveThread>(SaveSchedule(interval, long_interval), std::move(saveAll));
    return int{ZENDO_OK};
  });
}

int zendo_stop_saving(Statistics& statistics) {
  if (statistics.folder.empty()) return ZENDO_OK;
  return noThrow([&] {
    // The thread has to be gone before the folder is cleared, as its saves read it.
    statistics.save_thread.reset();
    int result = ZENDO_OK;
    for (StatTable* table : {statistics.main_table.get(), statistics.local_table.get()}) {
      const int saved = table ? saveFinally(statistics, *table) : ZENDO_OK;
      // The second table is saved even if the first fails; the first error is what the caller
      // gets.
      if (result == ZENDO_OK) result = saved;
    }
    statistics.folder.clear();
    return result;
  });
}

}  // namespace Quellex
