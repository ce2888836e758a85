/*
 * Turns statistics records into the bytes of a statistics file and back. The table kAttributes
 * drives both sides: the writer puts a map of attribute numbers in the header and then writes the
 * fields of each record in the same order, while the reader turns that map into field lists and
 * follows them. A writer takes its add() calls and then one save() or finish(), which sets the end
 * mark. A reader needs a successful open() and then next() until ZENDO_NOTHING_TO_DO. Numbers are
 * stored with the lowest byte first.
 */
#include "engine/zendo/statistics/stat_file.h"

#include <algorithm>
#include <array>
#include <cerrno>
#include <iterator>
#include <optional>
#include <utility>

#include "engine/base/data_file.h"
#include "engine/kit/kit_log.h"
#include "engine/zendo/statistics/stat_record.h"
#include "platform/file.h"

// A file can't be reported to the statistics that it is made of.
#define STAT_FILE_ERROR(code, ...) \
  zendo_log_error_nostat(false, __FILE__, __func__, __LINE__, errno, code, __VA_ARGS__)

namespace Quellex {
namespace {

constexpr uint32_t kMagic = 0x4E1157A7;
// Attributes that name no newest version follow this one, so they stay in use when it rises.
// next() also compares with it to decide whether a file has message counters of its own, and that
// test must be looked at again with a new version.
constexpr uint32_t kVersion = 9;
constexpr uint32_t kFirstVersionWithMap = 3;
constexpr uint32_t kIpInEveryRecord = 2;  // the version that did so

// Which records have the attributes of a group.
enum GroupType : uint8_t { COMMON = 0, IP = 5, RULE = 88, RAW = 106, SUMMARY = 97, IP6 = 193 };
// COMMON has to be first, because readMap() takes the first group for the common one whatever its
// number. IP6 is not listed, as its records use the IP group.
constexpr GroupType kGroups[] = {COMMON, IP, RULE, RAW, SUMMARY};

constexpr uint8_t kBytes = 0;  // not a number, but a length and so many bytes
// Higher than any index of a counter or value, so readFields() reads such a field and then drops
// it.
constexpr uint8_t kIgnored = 255;

// One attribute of a record: its number and width in files, and where it goes: to
// a counter for the common ones, else to a value.
struct Attribute {
  // Equal to the record type, but for COMMON, which applies to each record, and IP, which serves
  // IP6 too.
  GroupType group;
  // Unique only within a group and a version: 7 is one attribute in COMMON and another in IP.
  uint8_t id;
  uint8_t width;
  uint8_t index;
  // Both limits are inclusive. Files older than this default have no map, and setOldFields()
  // describes them instead.
  uint8_t oldest = kFirstVersionWithMap;
  uint8_t newest = kVersion;
};

// In the order in which they are written.
constexpr Attribute kAttributes[] = {
    {COMMON, 1, 4, ZENDO_COUNT_SPAM},
    {COMMON, 2, 4, ZENDO_COUNT_HAM},
    {COMMON, 3, 4, ZENDO_COUNT_ALL},
    {COMMON, 4, 4, ZENDO_COUNT_NONEXISTENT},
    {COMMON, 5, 4, ZENDO_COUNT_SPAM_BAIT},
    {COMMON, 6, 4, ZENDO_COUNT_TRUSTED},
    {COMMON, 8, 4, ZENDO_MESSAGES_INDEX_ALL},
    {COMMON, 9, 4, ZENDO_MESSAGES_INDEX_SPAM},
    {COMMON, 10, 4, ZENDO_MESSAGES_INDEX_HAM},
    {COMMON, 60, 4, ZENDO_COUNT_INDEX_ALL},
    {COMMON, 61, 4, ZENDO_COUNT_INDEX_SPAM},
    {COMMON, 62, 4, ZENDO_COUNT_INDEX_HAM},
    {COMMON, 57, 4, ZENDO_MESSAGES_ALL},
    {COMMON, 58, 4, ZENDO_MESSAGES_SPAM},
    {COMMON, 59, 4, ZENDO_MESSAGES_HAM},
    {COMMON, 56, kBytes, kIgnored, 9},

    {IP, 32, 1, ZENDO_IP_PORT25_STATUS},
    {IP, 33, 1, ZENDO_IP_TCP_FLAGS},
    {IP, 34, 2, ZENDO_IP_ID},
    {IP, 35, 1, ZENDO_IP_TTL},
    {IP, 36, 2, ZENDO_IP_FLAGS},
    {IP, 37, 2, ZENDO_IP_TCP_WINDOW},
    {IP, 13, 4, ZENDO_IP_UNIQUE_IMAGES_INDEX},
    {IP, 15, 4, ZENDO_IP_GREY_SWITCH_INDEX},
    {IP, 14, 4, ZENDO_IP_TRAFFIC_INDEX},
    {IP, 16, 4, ZENDO_IP_GREY_INVOKED},
    {IP, 17, 4, ZENDO_IP_GREY_PASSED},
    {IP, 18, 4, ZENDO_IP_GREY_DELAYED},
    {IP, 19, 4, ZENDO_IP_GREY_WHITE_PASSED},
    {IP, 20, 4, ZENDO_IP_GREY_WHITE_EXPIRED},
    {IP, 21, 4, ZENDO_IP_GREY_SWITCHED},
    {IP, 22, 4, ZENDO_IP_UNIQUE_IMAGES},
    {IP, 23, 4, ZENDO_IP_IMAGES},
    {IP, 25, 4, ZENDO_IP_SPF_PASS},
    {IP, 26, 4, ZENDO_IP_SPF_SOFT_FAIL},
    {IP, 27, 4, ZENDO_IP_SPF_HARD_FAIL},
    {IP, 28, 4, ZENDO_IP_DK_GOOD},
    {IP, 29, 4, ZENDO_IP_DK_BAD},
    {IP, 30, 4, ZENDO_IP_DK_NONE},
    {IP, 31, 4, ZENDO_IP_SENDER},
    {IP, 42, 1, ZENDO_IP_PASSIVE_PORT25_STATUS},
    {IP, 43, 1, ZENDO_IP_PASSIVE_TCP_FLAGS},
    {IP, 44, 2, ZENDO_IP_PASSIVE_ID},
    {IP, 45, 1, ZENDO_IP_PASSIVE_TTL},
    {IP, 46, 2, ZENDO_IP_PASSIVE_FLAGS},
    {IP, 47, 2, ZENDO_IP_PASSIVE_TCP_WINDOW},
    {IP, 48, 2, ZENDO_IP_VMAP_STATUS},
    {IP, 49, 2, ZENDO_IP_THROTTLER_STATUS},
    {IP, 38, 4, ZENDO_IP_UNIQUE_IMAGES_LONG},
    {IP, 39, 4, ZENDO_IP_IMAGES_LONG},
    {IP, 40, 4, ZENDO_IP_GREY_INVOKED_LONG},
    {IP, 41, 4, ZENDO_IP_GREY_SWITCHED_LONG},

    {RULE, 50, 4, ZENDO_RULE_MIN},
    {RULE, 51, 4, ZENDO_RULE_MAX},
    {RULE, 52, 4, ZENDO_RULE_AVERAGE},
    {RULE, 53, kBytes, kIgnored},

    {RAW, 63, kBytes, kIgnored},

    {SUMMARY, 54, 4, ZENDO_SUMMARY_START},
    {SUMMARY, 55, 4, ZENDO_SUMMARY_SAVED},

    // No longer written.
    {COMMON, 7, 4, kIgnored, 3, 4},
    {COMMON, 11, 4, kIgnored, 3, 4},
    {COMMON, 12, 4, kIgnored, 3, 4},
    {IP, 7, 1, ZENDO_IP_PORT25_STATUS, 3, 4},
    {IP, 8, 1, ZENDO_IP_TCP_FLAGS, 3, 4},
    {IP, 9, 2, ZENDO_IP_ID, 3, 4},
    {IP, 10, 1, ZENDO_IP_TTL, 3, 4},
    {IP, 11, 2, ZENDO_IP_FLAGS, 3, 4},
    {IP, 12, 2, ZENDO_IP_TCP_WINDOW, 3, 4},
    {IP, 24, 4, kIgnored, 3, 4},
};

// Both the map and the records go by this answer. If they differed, the reader would take the
// bytes of one field for another.
bool isWritten(const Attribute& attribute, const zendo_file_form& form) {
  if (attribute.newest < kVersion) return false;
  // Without room for user data the attribute is left out of the map too, instead of being written
  // empty.
  if (attribute.group == COMMON && attribute.width == kBytes) return form.userdata_size > 0;
  // The test needs the four long indexes to be neighbours in their enumeration.
  const bool longIndex = attribute.group == IP && attribute.index >= ZENDO_IP_UNIQUE_IMAGES_LONG &&
                         attribute.index <= ZENDO_IP_GREY_SWITCHED_LONG;
  return !longIndex || form.long_indexes;
}

// A type without attributes of its own gives a value that matches no group, so its records have
// just the common fields.
GroupType groupOfType(int type) { return type == IP6 ? IP : static_cast<GroupType>(type); }

bool isCompressed(const std::string& path) { return path.size() > 3 && path.ends_with(".gz"); }

// Writes the lowest byte first and drops what does not fit the width: 0x1234 in two bytes becomes
// 34 12.
void put(std::string& bytes, uint32_t number, size_t width) {
  for (size_t i = 0; i < width; ++i) bytes += static_cast<char>(number >> 8 * i);
}

// The length always takes four bytes, as readFields() expects for a kBytes field.
void putText(std::string& bytes, std::string_view text) {
  put(bytes, static_cast<uint32_t>(text.size()), 4);
  bytes += text;
}

}  // namespace

// The reverse of put(), for at most four bytes. Missing bytes count as zero, and no bytes at all
// give 0. The cast to unsigned keeps bytes above 127 from spilling into the higher ones.
uint32_t zendo_stat_number(std::string_view bytes) {
  uint32_t number = 0;
  for (size_t i = 0; i < bytes.size(); ++i) number |= uint32_t{static_cast<uint8_t>(bytes[i])} << 8 * i;
  return number;
}

// ---- Writing ---------------------------------------------------------------

StatFileWriter::StatFileWriter(zendo_file_form form) : form_(form) {
  std::string map;
  for (GroupType group : kGroups) {
    std::string ids;
    for (const Attribute& attribute : kAttributes)
      if (attribute.group == group && isWritten(attribute, form_)) put(ids, attribute.id, 2);
    // A group is its number, the count of its attributes and their numbers, two bytes each. RAW
    // takes six bytes this way: 106, 1 and 63.
    put(map, group, 2);
    put(map, static_cast<uint32_t>(ids.size() / 2), 2);
    map += ids;
  }
  // Eight bytes stand before the map: the magic number, the version and the length of the map.
  put(bytes_, kMagic, 4);
  put(bytes_, kVersion, 2);
  put(bytes_, static_cast<uint32_t>(map.size()), 2);
  bytes_ += map;
}

void StatFileWriter::add(const zendo_stat_record& record, bool short_term_only) {
  // The length covers the type byte and the feature, so "abc" is stored as 4. It is therefore
  // never 0 for a record, which leaves 0 free as the end mark.
  put(bytes_, static_cast<uint32_t>(record.feature.size() + 1), 2);
  put(bytes_, record.type, 1);
  bytes_ += record.feature;
  for (const Attribute& attribute : kAttributes) {
    const uint8_t index = attribute.index;
    if (!isWritten(attribute, form_)) continue;
    if (attribute.group == COMMON) {
      // The message counters are written as zeros and not left out, because the map promises them
      // in each record.
      const bool left = short_term_only && index >= ZENDO_MESSAGES_ALL && index <= ZENDO_MESSAGES_SPAM;
      // Longer user data is cut to the size of the form; shorter data is not padded, as its length
      // is stored with it.
      if (attribute.width == kBytes)
        putText(bytes_, std::string_view(record.attributes.user_data).substr(0, form_.userdata_size));
      else
        put(bytes_, left ? 0 : record.counters[index], attribute.width);
    } else if (attribute.group == groupOfType(record.type)) {
      if (attribute.width == kBytes)
        putText(bytes_, record.attributes.data);
      else
        put(bytes_, record.attributes.values[index], attribute.width);
    }
  }
  ++recordCount_;
}

const std::string& StatFileWriter::finish() {
  // A length of 0 tells next() that the records are over. Each call adds another mark, so call
  // this or save(), and only once.
  put(bytes_, 0, 2);
  return bytes_;
}

int StatFileWriter::save(const std::string& path) {
  finish();
  bool opened, written;
  if (isCompressed(path)) {
    gzbf file;
    opened = file.openWrite(path, {.ownerOnly = true});
    // Closing, or committing below, is part of the success, since an error may show only then. The
    // chain stops at the first step that fails.
    written = opened && file.write(bytes_) && file.close();
  } else {
    platform::FileReplacement file(path, platform::kPrivateFile);
    opened = file.descriptor() >= 0;
    written = opened && file.write(bytes_) && file.commit();
  }
  if (written) return ZENDO_OK;
  // This tells a file that could not be opened from one that failed later.
  if (!opened) {
    STAT_FILE_ERROR(ZENDO_CANT_OPEN, "Unable to open statistics file for writing, path: %s", path.c_str());
    return ZENDO_CANT_OPEN;
  }
  STAT_FILE_ERROR(ZENDO_CANT_WRITE, "Unable to write trailer to statistics file: %s", path.c_str());
  return ZENDO_CANT_WRITE;
}

// ---- Reading ---------------------------------------------------------------

int StatFileReader::open(const std::string& path) {
  const auto status = platform::fileStatus(path);
  std::optional<std::string> bytes;
  if (status && status->size == 0) {
    // An empty file counts as read, so that the other open() reports it as empty and not as one
    // that can't be opened.
    bytes.emplace();
  } else if (status && status->size > gzbf::maxText) {
    // The limit is compared with the size on disk, for compressed files too.
    return ZENDO_NO_MEMORY;
  } else if (isCompressed(path)) {
    gzbf file;
    if (file.openRead(path, {})) bytes = file.readAll();
  } else {
    bytes = readFile(path);
  }
  if (!bytes) {
    ZENDO_LOG_ERROR(ZENDO_CANT_OPEN, "Unable to open statistics file for reading, path: %s", path.c_str());
    return ZENDO_CANT_OPEN;
  }
  return open(std::move(*bytes), path);
}

int StatFileReader::open(std::string bytes, std::string name) {
  // input_ only looks into bytes_, so the text must have its final place before input_ is made.
  bytes_ = std::move(bytes);
  name_ = std::move(name);
  // The lists of an earlier file would otherwise be taken for duplicates in readMap().
  groups_.clear();
  if (bytes_.empty()) {
    ZENDO_LOG_ERROR(ZENDO_EMPTY_FILE, "Can`t read data from statistics file, it is empty, path: %s",
                    name_.c_str());
    return ZENDO_EMPTY_FILE;
  }
  input_ = Input(bytes_);
  const uint32_t magic = input_.number(4);
  version_ = input_.number(2);
  // One check is enough for both numbers, for a failed input stays failed.
  if (input_.failed()) {
    ZENDO_LOG_ERROR(ZENDO_TRUNCATED_FILE, "Can`t read header from statistics file: %s", name_.c_str());
    return ZENDO_TRUNCATED_FILE;
  }
  if (magic != kMagic) return ZENDO_BAD_FILE_FORMAT;
  if (version_ > kVersion) {
    ZENDO_LOG_ERROR(ZENDO_BAD_FILE_FORMAT, "Invalid version of statistics file: %s", name_.c_str());
    return ZENDO_BAD_FILE_FORMAT;
  }
  if (version_ < kFirstVersionWithMap) {
    setOldFields();
    return ZENDO_OK;
  }
  // The map gets an input of its own, so that a wrong count in it runs into its end and not into
  // the records.
  const Input map(input_.text(input_.number(2)));
  if (!input_.failed() && readMap(map)) return ZENDO_OK;
  // A file that ends too soon is told apart from a map that is there but makes no sense.
  const int result = input_.failed() ? ZENDO_TRUNCATED_FILE : ZENDO_BAD_FILE_FORMAT;
  ZENDO_LOG_ERROR(result, "Unable to read attributes map from statistics file: %s", name_.c_str());
  return result;
}

bool StatFileReader::readMap(Input map) {
  for (bool first = true; !map.atEnd(); first = false) {
    const auto type = static_cast<int>(map.number(2));
    // The number of the first group is read but not used.
    const int group = first ? COMMON : groupOfType(type);
    const auto [fields, isNew] = groups_.try_emplace(group);
    // A group may come once. IP followed by IP6 is refused as well, since both stand for the same
    // group.
    if (!isNew) return false;
    for (uint32_t left = map.number(2); left > 0; --left) {
      const uint32_t id = map.number(2);
      // The version belongs to the search: IP attribute 7 is a port status of one byte in version
      // 4, but unknown in version 9.
      const auto known = std::ranges::find_if(kAttributes, [&](const Attribute& attribute) {
        return attribute.group == group && attribute.id == id && attribute.oldest <= version_ &&
               attribute.newest >= version_;
      });
      // Nothing could be read behind an attribute of unknown width.
      if (known == std::end(kAttributes)) return false;
      // Fields are kept in the order of the file's map, which need not be that of kAttributes.
      fields->second.push_back({known->width, known->index});
    }
  }
  return !map.failed() && groups_.contains(COMMON);
}

// Files without a map have a fixed layout: five common counters of four bytes, and for IP the six
// attributes 32 to 37, nine bytes together. Their order in kAttributes is the order in those
// files, so it must stay.
void StatFileReader::setOldFields() {
  for (uint8_t counter : {ZENDO_COUNT_SPAM, ZENDO_COUNT_HAM, ZENDO_COUNT_NONEXISTENT, ZENDO_COUNT_SPAM_BAIT,
                          ZENDO_COUNT_TRUSTED})
    groups_[COMMON].push_back({4, counter});
  for (const Attribute& attribute : kAttributes)
    if (attribute.group == IP && attribute.id >= 32 && attribute.id <= 37)
      groups_[IP].push_back({attribute.width, attribute.index});
}

int StatFileReader::next(zendo_stat_record& record) {
  const uint32_t length = input_.number(2);
  if (input_.failed()) {
    ZENDO_LOG_ERROR(ZENDO_TRUNCATED_FILE, "Unable to read token length from statistics file: %s",
                    name_.c_str());
    return ZENDO_TRUNCATED_FILE;
  }
  // The end mark; the record is left untouched.
  if (length == 0) return ZENDO_NOTHING_TO_DO;
  const uint32_t type = input_.number(1);
  // The type byte is part of the length, so 4 leaves three bytes of feature. A length of 1 gives
  // an empty feature, which is refused below.
  const std::string_view feature = input_.text(length - 1);
  if (input_.failed() || feature.empty() || feature.size() > ZENDO_LONGEST_TOKEN || type < 1 ||
      type > ZENDO_FEATURE_TYPE_COUNT) {
    ZENDO_LOG_ERROR(ZENDO_TRUNCATED_FILE, "Unable to read feature data from statistics file: %s",
                    name_.c_str());
    return ZENDO_TRUNCATED_FILE;
  }
  record.type = static_cast<uint8_t>(type);
  record.feature = feature;
  // The record may come from an earlier call, and older files do not fill each counter.
  record.counters.fill(0);
  record.attributes.data.clear();
  record.attributes.user_data.clear();
  // Sized before any field is read, because readFields() drops numbers that have no place.
  record.attributes.values.assign(zendo_value_count(record.type), 0);

  readFields(groups_[COMMON], record.counters, record.attributes.user_data);
  // Files before version 3 have no total, so it is made from ham and spam. Those from 3 to 8 take
  // the three message indexes as message counters.
  zendo_counters& counters = record.counters;
  if (version_ < kFirstVersionWithMap)
    counters[ZENDO_COUNT_ALL] = zendo_add_counts(counters[ZENDO_COUNT_HAM], counters[ZENDO_COUNT_SPAM]);
  else if (version_ < kVersion)  // the messages were not yet counted
    std::copy_n(&counters[ZENDO_MESSAGES_INDEX_ALL], 3, &counters[ZENDO_MESSAGES_ALL]);
  if (!input_.failed()) return readTypeFields(record);
  ZENDO_LOG_ERROR(ZENDO_TRUNCATED_FILE, "Unable to read common data (feature: %d) from statistics file: %s",
                  record.type, name_.c_str());
  return ZENDO_TRUNCATED_FILE;
}

int StatFileReader::readTypeFields(zendo_stat_record& record) {
  std::vector<uint32_t>& values = record.attributes.values;
  if (version_ == kIpInEveryRecord) {
    // In this version the IP fields follow each record and must be read for every type, or the
    // next record would start in the wrong place.
    readFields(groups_[IP], values, record.attributes.data);
  } else if (version_ >= kFirstVersionWithMap && (!values.empty() || record.type == RAW)) {
    // Types that come here need their group in the map, for without it the length of their data is
    // unknown.
    const auto group = groups_.find(groupOfType(record.type));
    if (group == groups_.end()) {
      ZENDO_LOG_ERROR(ZENDO_BAD_FILE_FORMAT, "Invalid %s map position in file: %s",
                      zendo_is_ip_type(record.type) ? "IP" : zendo_feature_type_name(record.type),
                      name_.c_str());
      return ZENDO_BAD_FILE_FORMAT;
    }
    readFields(group->second, values, record.attributes.data);
  }
  if (input_.failed()) {
    const char* what = zendo_is_ip_type(record.type) ? "extended IP data"
                       : record.type == SUMMARY      ? "summary"
                                                     : "rule data";
    ZENDO_LOG_ERROR(ZENDO_TRUNCATED_FILE, "Unable to read %s from statistics file: %s", what, name_.c_str());
    return ZENDO_TRUNCATED_FILE;
  }
  if (zendo_is_ip_type(record.type)) {
    // The period values are not in the file: messages start from the traffic index, and the four
    // long indexes are moved over and left at zero. Both sets of four must be neighbours in the
    // same order.
    values[ZENDO_IP_PERIOD_MESSAGES] = values[ZENDO_IP_TRAFFIC_INDEX];
    for (size_t i = 0; i < 4; ++i)
      values[ZENDO_IP_PERIOD_UNIQUE_IMAGES + i] = std::exchange(values[ZENDO_IP_UNIQUE_IMAGES_LONG + i], 0);
  }
  return ZENDO_OK;
}

void StatFileReader::readFields(const Fields& fields, std::span<uint32_t> numbers, std::string& text) {
  for (const Field& field : fields) {
    if (field.width == kBytes) {
      text = input_.text(input_.number(4));
    } else {
      // The number is read even if it is then dropped, as the next field starts behind it.
      const uint32_t number = input_.number(field.width);
      if (field.index < numbers.size()) numbers[field.index] = number;
    }
  }
}

uint32_t StatFileReader::Input::number(size_t width) { return zendo_stat_number(text(width)); }

std::string_view StatFileReader::Input::text(size_t length) {
  if (length > rest_.size()) {
    // Emptying the rest makes later reads fail too, apart from those of length 0, so callers can
    // read several fields and check failed() once. Nothing is returned of a text that is cut
    // short.
    failed_ = true;
    rest_ = {};
    return {};
  }
  const std::string_view result = rest_.substr(0, length);
  rest_.remove_prefix(length);
  return result;
}

}  // namespace Quellex
