#include "engine/zendo/stat_save.h"

#include <cerrno>
#include <utility>
#include <vector>

#include "engine/zendo/context.h"
#include "engine/zendo/kit_log.h"
#include "engine/zendo/no_throw.h"
#include "engine/zendo/stat_file.h"
#include "engine/zendo/unique_file.h"
#include "platform/clock.h"
#include "platform/file.h"

namespace Quellex {
namespace {

int64_t now() { return platform::wallMicroseconds() / 1'000'000; }
uint32_t fileTime(int64_t time) { return static_cast<uint32_t>(time - ZENDO_FILE_EPOCH); }

// One save of a table: collects the file partition by partition, each under its
// lock, then writes it. What it takes out of the tables it keeps until the file is
// safe.
class TableSave {
 public:
  TableSave(const zendo_context& context, StatTable& table, const zendo_save_options& options)
      : context_(context),
        table_(table),
        options_(options),
        file_({context.scanner_count > 0, context.statistics.saved_userdata_size}) {}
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
    Taken& taken = taken_.emplace_back(Taken{index});
    auto partition = table_.partition(index).write();
    const bool hasNews = partition->hasNews();
    addPeriod(shortTerm_, partition->shortTerm, taken.shortTerm);
    if (!options_.short_term_only) addPeriod(longTerm_, partition->longTerm, taken.longTerm);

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
      records.setRange(record, zendo_range_of(context_, record, records.highestRange()));
      active |= zendo_is_active(record, options_.short_term_only);
    });
    return active;
  }

  int saveRecords(StatPartition& partition, Taken& taken, bool toFile) {
    const bool resets = options_.reset || options_.recalculate;
    const size_t kept = keptRecords();
    SlotTable<zendo_stat_record>& records = partition.records;
    std::vector<const zendo_stat_record*> demoted;
    if (resets && toFile) taken.records.reserve(records.size());
    size_t visited = 0, written = 0;
    int result = ZENDO_OK;
    for (unsigned range = records.highestRange() + 1; range-- > 0 && result == ZENDO_OK;) {
      records.visitRange(range, [&](zendo_stat_record& record) {
        if (result != ZENDO_OK) return;
        if (toFile && isWanted(record, range)) {
          const int answer = options_.presave ? options_.presave(record) : ZENDO_OK;
          if (answer == ZENDO_ALTERNATIVE) return;
          if (answer != ZENDO_OK) {
            result = ZENDO_FAILED;
            return;
          }
          if (options_.record_limit == 0 || written < options_.record_limit) {
            file_.add(record, options_.short_term_only);
            ++written;
          }
        }
        if (!resets) return;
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
    if (options_.min_range > 0 && range <= options_.min_range) return false;
    if (!options_.types[record.type]) return false;
    return !options_.only_active || zendo_is_active(record, options_.short_term_only);
  }

  // The records behind these make room for new ones.
  size_t keptRecords() const {
    const size_t partitions = table_.partitionCount();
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

    const bool hasRecords = file_.recordCount() > 0;
    const int answer = hasRecords && options_.presave ? options_.presave(summary) : ZENDO_OK;
    if (answer != ZENDO_OK && answer != ZENDO_ALTERNATIVE) {
      ZENDO_LOG_ERROR(ZENDO_FAILED, "presave_record() callback returned error");
      return ZENDO_FAILED;
    }
    const zendo_stat_options& statistics = context_.statistics;
    if (statistics.saving_time_callback &&
        statistics.saving_time_callback(statistics.file_user_value, start, saved) != 0) {
      ZENDO_LOG_ERROR(ZENDO_FAILED, "saving time callback returned error");
      return ZENDO_FAILED;
    }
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
    const uint64_t hash = zendo_key_hash(counts.type, counts.feature);
    if (zendo_stat_record* record = zendo_find_record(partition, hash, counts.type, counts.feature)) {
      zendo_give_back(*record, counts);
      return;
    }
    // A newer feature took its place meanwhile: it comes back as one of low rank.
    if (zendo_is_active(counts, false))
      partition.records.insert(static_cast<uint32_t>(hash), 0) = std::move(counts);
  }

  const zendo_context& context_;
  StatTable& table_;
  const zendo_save_options& options_;
  StatFileWriter file_;
  StatPeriod shortTerm_, longTerm_;
  std::vector<Taken> taken_;
  bool isSafe_ = false;
};

int save(const zendo_context& context, StatTable& table, const std::string& path,
         const zendo_save_options& options) {
  return TableSave(context, table, options).run(0, table.partitionCount(), path);
}

// Saves into a new file of the context's folder, which is gone again when that fails.
int saveToFolder(const zendo_context& context, StatTable& table, const zendo_save_options& options,
                 size_t firstPartition, size_t partitionCount) {
  if (context.statistics_folder.empty()) return ZENDO_NOTHING_TO_DO;
  std::string path =
      context.statistics_folder + (&table == context.main_table.get() ? "/mstat" : "/lstat") + "XXXXXXXX";
  const std::string_view suffix = context.statistics.compressed ? ".gz" : "";
  path += suffix;
  if (!zendo_mktemps(path, suffix.size())) {
    // Not posted: the table that it would go to may be the one that is full.
    zendo_log_error_nostat(false, __FILE__, __func__, __LINE__, errno, ZENDO_CANT_WRITE,
                           "Unable to create unique statistics file: %s", path.c_str());
    return ZENDO_CANT_WRITE;
  }
  const int result = TableSave(context, table, options).run(firstPartition, partitionCount, path);
  if (result != ZENDO_OK) platform::removeFile(path);
  return result;
}

// What the context's owner set for the regular or the long interval.
zendo_save_options optionsFor(const StatTable& table, bool isLong) {
  const zendo_table_options& options = table.options();
  const size_t partitions = table.partitionCount();
  return {.record_limit = static_cast<unsigned>((options.max_entries[isLong] + partitions - 1) / partitions),
          .min_range = options.min_range,
          .types = options.saved[isLong]};
}

bool hasNews(StatTable& table) {
  for (size_t i = 0; i < table.partitionCount(); ++i)
    if (table.partition(i).read()->hasNews()) return true;
  return false;
}

void saveRegularly(const zendo_context& context, bool isLong, const std::function<void()>& notify) {
  for (StatTable* table : {context.main_table.get(), context.local_table.get()}) {
    if (!table || table->options().only_at_stop || !hasNews(*table)) continue;
    if (notify) notify();
    zendo_save_options options = optionsFor(*table, isLong);
    options.only_active = options.recalculate = options.reset = true;
    options.short_term_only = !isLong;
    saveToFolder(context, *table, options, 0, table->partitionCount());
  }
}

// The last save of a context, or of a table that waited for it.
int saveFinally(const zendo_context& context, StatTable& table) {
  zendo_save_options options = optionsFor(table, true);
  options.reset = true;
  return saveToFolder(context, table, options, 0, table.partitionCount());
}

// ---- Loading ---------------------------------------------------------------

// User data of another length is left out, unless the loader takes it as it is.
int fitUserData(const zendo_context& context, const zendo_load_options& options, std::string& data) {
  const size_t size = context.statistics.userdata_size;
  if (data.empty() || data.size() == size) return ZENDO_OK;
  if (size == 0) {
    ZENDO_LOG_ERROR(ZENDO_BAD_FILE_FORMAT, "Userdata not set but found in mstat!");
    return ZENDO_BAD_FILE_FORMAT;
  }
  if (!options.any_userdata_length && !context.statistics.any_userdata_length) {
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
  const int64_t start = summary.attributes.values[ZENDO_SUMMARY_START] + ZENDO_FILE_EPOCH;
  StatPeriod shortTerm{.start = start}, longTerm{.start = start};
  std::copy_n(summary.counters.begin(), shortTerm.messages.size(), shortTerm.messages.begin());
  std::copy_n(&summary.counters[ZENDO_MESSAGES_ALL], 3, longTerm.messages.begin());
  partition.shortTerm.merge(shortTerm);
  partition.longTerm.merge(longTerm);
}

int addRecord(const zendo_context& context, const zendo_stat_record& record, bool& created) {
  StatTable* table = zendo_table_of(context, record.type);
  if (!table) return ZENDO_OK;
  const uint64_t hash = zendo_key_hash(record.type, record.feature);
  StatWriter writer(context, *table, table->partitionOf(hash));
  if (record.type + ZENDO_FEATURE_BASE != ZENDO_SUMMARY)
    return writer.add(hash, record.type, record.feature, record.counters, record.attributes, &created);
  addSummary(writer.partition(), record);
  return ZENDO_OK;
}

int load(const zendo_context& context, const std::string& path, const zendo_load_options& options) {
  StatFileReader file;
  int result = file.open(path);
  for (zendo_stat_record record; result == ZENDO_OK;) {
    result = file.next(record);
    if (result == ZENDO_NOTHING_TO_DO) return ZENDO_OK;
    if (result != ZENDO_OK || !options.types[record.type]) continue;
    const int answer = options.preprocess ? options.preprocess(record) : ZENDO_OK;
    if (answer == ZENDO_BREAK) return ZENDO_OK;
    if (answer != ZENDO_OK) {
      if (answer != ZENDO_ALTERNATIVE) ZENDO_LOG_ERROR(answer, "Error preprocessing record!..");
      continue;
    }
    bool created = false;
    result = fitUserData(context, options, record.attributes.user_data);
    if (result == ZENDO_OK) result = addRecord(context, record, created);
    if (result == ZENDO_OK && options.postprocess) result = options.postprocess(record, created);
  }
  return result;
}

}  // namespace

void zendo_save_full_partition(const zendo_context& context, StatTable& table, size_t partition) {
  zendo_save_options options;
  options.only_active = options.reset = true;
  saveToFolder(context, table, options, partition, 1);
}

int zendo_calculate_save_statistics(zendo_context* context, const std::string& path,
                                    const zendo_save_options& options) {
  if (!context->main_table) return ZENDO_NOTHING_TO_DO;
  return noThrow([&] { return save(*context, *context->main_table, path, options); });
}

int zendo_calculate_save_local_statistics(zendo_context* context, const std::string& path,
                                          const zendo_save_options& options) {
  if (!context->local_table) return ZENDO_NOTHING_TO_DO;
  return noThrow([&] { return save(*context, *context->local_table, path, options); });
}

int zendo_save_statistics(zendo_context* context, const std::string& path, bool reset,
                          const zendo_record_callback& presave) {
  if (!context->main_table) return ZENDO_NOTHING_TO_DO;
  zendo_save_options options = optionsFor(*context->main_table, false);
  options.reset = reset;
  options.presave = presave;
  return zendo_calculate_save_statistics(context, path, options);
}

int zendo_save_local_statistics(zendo_context* context, const std::string& path, bool reset,
                                const zendo_record_callback& presave) {
  if (!context->local_table) return ZENDO_NOTHING_TO_DO;
  zendo_save_options options = optionsFor(*context->local_table, false);
  options.reset = reset;
  options.presave = presave;
  return zendo_calculate_save_local_statistics(context, path, options);
}

int zendo_load_statistics(zendo_context* context, const std::string& path,
                          const zendo_load_options& options) {
  return noThrow([&] { return load(*context, path, options); });
}

int zendo_start_savethread(zendo_context* context, const std::string& folder, int interval, int long_interval,
                           std::function<void()> notify) {
  if (interval < 1 || folder.empty()) return ZENDO_BAD_PARAMETER;
  if (context->save_thread) return ZENDO_WRONG_SEQUENCE;
  return noThrow([&] {
    context->statistics_folder = folder;
    const bool mainWaits = !context->main_table || context->statistics.main.only_at_stop;
    const bool localWaits = !context->local_table || context->statistics.local.only_at_stop;
    if (mainWaits && localWaits) return int{ZENDO_OK};
    auto saveAll = [context, notify = std::move(notify)](bool isLong) {
      noThrow([&] {
        saveRegularly(*context, isLong, notify);
        return int{ZENDO_OK};
      });
    };
    context->save_thread =
        std::make_unique<SaveThread>(SaveSchedule(interval, long_interval), std::move(saveAll));
    return int{ZENDO_OK};
  });
}

int zendo_stop_savethread(zendo_context* context) {
  if (!context || context->statistics_folder.empty()) return ZENDO_OK;
  return noThrow([&] {
    context->save_thread.reset();
    int result = ZENDO_OK;
    for (StatTable* table : {context->main_table.get(), context->local_table.get()}) {
      const int saved = table ? saveFinally(*context, *table) : ZENDO_OK;
      if (result == ZENDO_OK) result = saved;
    }
    context->statistics_folder.clear();
    return result;
  });
}

}  // namespace Quellex
