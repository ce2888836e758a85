/*
 * Writes statistics as lines of text, either from the tables in memory or from a statistics file.
 * Both ways start with the same header, offer each record to an optional filter and format it with
 * lineOf(), whose columns follow two order arrays. For the tables, the records of a partition are
 * first copied out, and may be reset in the same step, so the text shows the counts from before
 * the reset.
 */
#include "engine/zendo/statistics/stat_export.h"

#include <cstring>
#include <string>
#include <vector>

#include "engine/base/clock.h"
#include "engine/kit/kit_log.h"
#include "engine/kit/no_throw.h"
#include "engine/zendo/statistics/stat_file.h"
#include "engine/zendo/statistics/stat_table.h"

namespace Quellex {
namespace {

// The numbers in brackets are column positions in a line, so this text has to change together with
// kCounterOrder, kIpOrder and the branches of lineOf().
constexpr char kHeader[] =
    "# Format of this file is following for the most of features: \n"
    "# (1)  Feature type, \\\n"
    "#      UTF-8 feature string, \\\n"
    "# (3)  Ham short-term count, \\\n"
    "#      Spam short-term count, \\\n"
    "#      Total short-term count, \\\n"
    "#      Non-existent count, \\\n"
    "#      Spam-Bait count, \\\n"
    "#      Trusted source count, \\\n"
    "# (9)  Common traffic index, \\\n"
    "#      Common spam index, \\\n"
    "#      Common ham index\n"
    "# (12) Common traffic short-term index, \\\n"
    "#      Common spam short-term index, \\\n"
    "#      Common ham short-term index\n"
    "# (15) Common ham long-term count, \\\n"
    "#      Common spam long-term count, \\\n"
    "#      Common traffic long-term count\n"
    "#\n"
    "# IP feature has extended list of attributes in addition to common: \n"
    "# (18) 25 port status, \\\n"
    "#      TCP flags, \\\n"
    "#      IP ID, \\\n"
    "#      IP TTL, \\\n"
    "#      IP Flags, \\\n"
    "#      TCP Window size, \\\n"
    "# (24) Unique images index, \\\n"
    "#      GREY PASS or FAIL switch index, \\\n"
    "#      IP specific traffic index\\\n"
    "# (27) GREY invoked, \\\n"
    "#      GREY temp fail during delay, \\\n"
    "#      GREY passed, \\\n"
    "#      GREY auto white passed, \\\n"
    "#      GREY auto white expired, \\\n"
    "#      GREY switched count, \\\n"
    "# (33) Messages with unique image, \\\n"
    "#      Messages with image, \\\n"
    "# (35) SPF_PASSED, \\\n"
    "#      SPF_SFAIL, \\\n"
    "#      SPF_HFAIL, \\\n"
    "# (38) DK_STAT_OK, \\\n"
    "#      DK_STAT_BADSIG, \\\n"
    "#      DK_STAT_NOSIG, \\\n"
    "# (41) IS_SENDER\n"
    "# (42) 25 port status (passive), \\\n"
    "#      TCP flags (passive), \\\n"
    "#      IP ID (passive), \\\n"
    "#      IP TTL (passive), \\\n"
    "#      IP Flags (passive), \\\n"
    "#      TCP Window size (passive), \\\n"
    "# (48) vmap status, \\\n"
    "#      throttler status \\\n"
    "#\n"
    "# Rule feature has extended list of attributes in addition to common: \n"
    "# (18) min, \\\n"
    "#      max, \\\n"
    "#      avg, \\\n"
    "#      binarylen \\\n"
    "#\n"
    "# Raw feature has extended list of attributes in addition to common: \n"
    "# (18) arbitrary data printed by user\\\n"
    "#\n"
    "# Summary feature has extended list of attributes in addition to common: \n"
    "# (18) start time of processing, \\\n"
    "#      finish time of procesing \\\n";

// These fifteen counters fill columns 3 to 17, behind the type and the feature. One more of them
// would move the columns of the single types, which start at 18.
constexpr zendo_counter kCounterOrder[] = {
    ZENDO_COUNT_HAM,          ZENDO_COUNT_SPAM,      ZENDO_COUNT_ALL,          ZENDO_COUNT_NONEXISTENT,
    ZENDO_COUNT_SPAM_BAIT,    ZENDO_COUNT_TRUSTED,   ZENDO_MESSAGES_INDEX_ALL, ZENDO_MESSAGES_INDEX_SPAM,
    ZENDO_MESSAGES_INDEX_HAM, ZENDO_COUNT_INDEX_ALL, ZENDO_COUNT_INDEX_SPAM,   ZENDO_COUNT_INDEX_HAM,
    ZENDO_MESSAGES_HAM,       ZENDO_MESSAGES_SPAM,   ZENDO_MESSAGES_ALL,
};

// Columns 18 to 49 of an IP line. Delayed stands before passed here, as in the header, though the
// statistics file has them the other way round. A value that is not listed, such as the long
// indexes, is not printed.
constexpr zendo_ip_value kIpOrder[] = {
    ZENDO_IP_PORT25_STATUS,
    ZENDO_IP_TCP_FLAGS,
    ZENDO_IP_ID,
    ZENDO_IP_TTL,
    ZENDO_IP_FLAGS,
    ZENDO_IP_TCP_WINDOW,
    ZENDO_IP_UNIQUE_IMAGES_INDEX,
    ZENDO_IP_GREY_SWITCH_INDEX,
    ZENDO_IP_TRAFFIC_INDEX,
    ZENDO_IP_GREY_INVOKED,
    ZENDO_IP_GREY_DELAYED,
    ZENDO_IP_GREY_PASSED,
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
    ZENDO_IP_PASSIVE_PORT25_STATUS,
    ZENDO_IP_PASSIVE_TCP_FLAGS,
    ZENDO_IP_PASSIVE_ID,
    ZENDO_IP_PASSIVE_TTL,
    ZENDO_IP_PASSIVE_FLAGS,
    ZENDO_IP_PASSIVE_TCP_WINDOW,
    ZENDO_IP_VMAP_STATUS,
    ZENDO_IP_THROTTLER_STATUS,
};

// The record must hold as many values as its type calls for, since they are indexed without a
// check. Types without a branch of their own end after column 17.
std::string lineOf(const zendo_stat_record& record) {
  const int code = record.type + ZENDO_FEATURE_BASE;
  // The feature of these types is a binary number and not text.
  const bool isNumber =
      code == ZENDO_RULE || code == ZENDO_PHRASEID || code == ZENDO_IPRANGEID || code == ZENDO_OTHERID;
  std::string line = zendo_feature_type_name(code);
  // A file may have cut such a number short.
  const std::string_view feature = record.feature;
  line += ", ";
  // Up to four bytes are read, lowest first: 01 02 00 00 is printed as 513.
  line += isNumber ? std::to_string(zendo_stat_number(feature.substr(0, 4))) : feature;
  auto add = [&line](const std::string& text) { line += ", " + text; };
  for (zendo_counter counter : kCounterOrder) add(std::to_string(record.counters[counter]));

  const std::vector<uint32_t>& values = record.attributes.values;
  const std::string dataLength = std::to_string(record.attributes.data.size());
  if (zendo_is_ip_type(record.type)) {
    for (zendo_ip_value value : kIpOrder) add(std::to_string(values[value]));
  } else if (code == ZENDO_RULE) {
    // This needs the minimum, maximum and average to have neighbouring indexes, in the order of
    // the header.
    for (size_t i = ZENDO_RULE_MIN; i <= ZENDO_RULE_AVERAGE; ++i) add(std::to_string(values[i]));
    add(dataLength);
  } else if (code == ZENDO_RAW) {
    // Only the length is shown, for the bytes themselves could break the line.
    add(dataLength + " bytes of binary data");
  } else if (code == ZENDO_SUMMARY) {
    // Times are stored relative to ZENDO_FILE_EPOCH, which has to be added back before they are
    // formatted.
    for (uint32_t time : values) add(timeText(time + ZENDO_FILE_EPOCH));
  }
  return line + '\n';
}

// A partial write counts as a failure. The stream is neither flushed nor closed here; that stays
// with its owner.
int write(std::FILE* stream, std::string_view text) {
  return std::fwrite(text.data(), 1, text.size(), stream) == text.size() ? ZENDO_OK : ZENDO_CANT_WRITE;
}

int exportRecord(std::FILE* stream, const zendo_stat_record& record, const zendo_record_callback& filter) {
  // Without a filter every record is written. ZENDO_ALTERNATIVE skips a record and lets the export
  // go on; any other answer but ZENDO_OK ends it with ZENDO_CANT_WRITE, whatever the filter had
  // said.
  const int answer = filter ? filter(record) : ZENDO_OK;
  if (answer == ZENDO_OK) return write(stream, lineOf(record));
  if (answer == ZENDO_ALTERNATIVE) return ZENDO_OK;
  ZENDO_LOG_ERROR(ZENDO_CANT_WRITE, "Error while exporting record");
  return ZENDO_CANT_WRITE;
}

// The records of a partition if any is new.
std::vector<zendo_stat_record> takeRecords(StatPartition& partition, zendo_export_reset reset) {
  std::vector<zendo_stat_record> records;
  // A partition without changes gives no lines at all, even if it holds records.
  if (partition.changed == 0) return records;
  partition.visitByRange([&](zendo_stat_record& record) {
    // The copy has to come before the reset, which would otherwise show in the export.
    records.push_back(record);
    if (reset != ZENDO_EXPORT_KEEP) zendo_reset_counts(record, true);
  });
  // Only this mode clears the mark of change, so after the others the same partition is exported
  // again next time. The ranges are set in a pass of their own, once the visit that goes by them
  // is over.
  if (reset == ZENDO_EXPORT_RESET_ALL) {
    partition.changed = 0;
    partition.records.visitAll([&](zendo_stat_record& record) { partition.records.setRange(record, 0); });
  }
  return records;
}

}  // namespace

int zendo_export_tables(const Statistics& statistics, std::FILE* stream, zendo_export_reset reset,
                        const zendo_record_callback& filter) {
  return noThrow([&] {
    int result = write(stream, kHeader);
    // Either table may be absent. A failed write does not end the walk: the remaining partitions
    // are still taken and reset as asked, and only their output is skipped.
    for (StatTable* table : {statistics.main_table.get(), statistics.local_table.get()})
      for (size_t i = 0; table && i < table->partitionCount(); ++i)
        for (const zendo_stat_record& record : takeRecords(*table->partition(i).write(), reset))
          if (result == ZENDO_OK) result = exportRecord(stream, record, filter);
    return result;
  });
}

int zendo_export_file(const std::string& path, std::FILE* stream, const zendo_record_callback& filter) {
  return noThrow([&] {
    StatFileReader file;
    int result = file.open(path);
    if (result == ZENDO_OK) result = write(stream, kHeader);
    // One record serves all rounds, as next() overwrites or clears what the last one left in it.
    for (zendo_stat_record record; result == ZENDO_OK;) {
      result = file.next(record);
      if (result == ZENDO_OK) result = exportRecord(stream, record, filter);
    }
    // The end mark of the file is the normal way out and becomes success; a cut or bad file keeps
    // its own error, after the lines already written.
    return result == ZENDO_NOTHING_TO_DO ? int{ZENDO_OK} : result;
  });
}

}  // namespace Quellex
