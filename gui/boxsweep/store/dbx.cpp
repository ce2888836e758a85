#include "gui/boxsweep/store/dbx.h"

#include <algorithm>
#include <ctime>

#include "engine/base/text.h"
#include "gui/common/console_log.h"
#include "platform/code_page.h"

namespace Quellex {
namespace {

constexpr int kNodeHeader = 24, kNodeEntry = 12, kRecordHeader = 12, kProperty = 4, kBlockHeader = 16;
constexpr int kDeepestIndex = 64;  // real ones have three or four levels
constexpr int64_t kLongestText = 65'536;

constexpr auto dbxErrNoItem = static_cast<int32_t>(0x80040200);
constexpr auto dbxErrBadFile = static_cast<int32_t>(0x80040201);
constexpr auto dbxErrBadIndex = static_cast<int32_t>(0x80040203);
constexpr auto dbxErrBadData = static_cast<int32_t>(0x80040207);

// Little-endian, of bytes that are there.
uint64_t numberAt(std::string_view bytes, size_t at, size_t size) {
  uint64_t number = 0;
  while (size-- > 0) number = number << 8 | static_cast<uint8_t>(bytes[at + size]);
  return number;
}

int32_t longAt(std::string_view bytes, size_t at) { return static_cast<int32_t>(numberAt(bytes, at, 4)); }

// A table of properties, and the data area into which those point whose value is not their own.
class Record {
 public:
  struct Property {
    uint8_t id;
    int32_t value;
  };

  Record(const StoreFile& file, int32_t offset) : file_(file) {
    const std::string header = file.getBytes(offset, kRecordHeader);
    const int64_t body = int64_t{offset} + kRecordHeader, length = longAt(header, 4);
    const int64_t tableSize = kProperty * numberAt(header, 10, 1);
    file.requireBytes(body, length);
    if (length < tableSize || length == 0) throw RaisedError(dbxErrBadData, "A record is too short");
    data_ = body + tableSize;
    dataSize_ = length - tableSize;

    const std::string table = file.getBytes(body, tableSize);
    for (size_t at = 0; at < table.size(); at += kProperty) {
      properties.push_back(
          {static_cast<uint8_t>(table[at]), static_cast<int32_t>(numberAt(table, at + 1, 3))});
    }
  }

  uint64_t readNumber(int32_t at, int size) const {
    if (at + size > dataSize_) throw RaisedError(dbxErrBadData, "A value lies outside its record");
    return numberAt(file_.getBytes(data_ + at, size), 0, size);
  }

  // Of the last property with this id.
  std::string readString(uint8_t id) const {
    const auto found = std::ranges::find(properties.rbegin(), properties.rend(), id, &Property::id);
    if (found == properties.rend() || found->value >= dataSize_) return {};
    const std::string bytes =
        file_.getBytes(data_ + found->value, std::min(dataSize_ - found->value, kLongestText));
    return platform::utf8FromWindows1252(bytes.c_str());
  }

  std::vector<Property> properties;

 private:
  const StoreFile& file_;
  int64_t data_ = 0;
  int64_t dataSize_ = 0;
};

// The numbers of a message's record. Only they can make a record fail, so they tell whether it can be read.
CEmail numbersOfEmail(const Record& record) {
  CEmail email;
  for (const auto& [id, value] : record.properties) {
    if (id == 0x80) email.Id = value;
    if (id == 0x81) email.Flag = value;
    if (id == 0x84) email.DataOffset = value;
    if (id == 0x01) email.Flag = static_cast<int32_t>(record.readNumber(value, 1));
    if (id == 0x04) email.DataOffset = static_cast<int32_t>(record.readNumber(value, 4));
    if (id == 0x12) email.MailDate = record.readNumber(value, 8);
  }
  return email;
}

CFolder numbersOfFolder(const Record& record) {
  CFolder folder;
  for (const auto& [id, value] : record.properties) {
    if (id == 0x80) folder.Id = value;
    if (id == 0x81) folder.ParentId = value;
  }
  return folder;
}

bool hasIdTwice(std::vector<CDbx::Item> items) {
  std::ranges::sort(items, {}, &CDbx::Item::Id);
  return std::ranges::adjacent_find(items, {}, &CDbx::Item::Id) != items.end();
}

}  // namespace

std::optional<int64_t> secondsSince1970(uint64_t fileTime) {
  constexpr int64_t kFrom1601To1970 = 11'644'473'600;
  if (fileTime > INT64_MAX) return std::nullopt;
  return static_cast<int64_t>(fileTime / 10'000'000) - kFrom1601To1970;
}

std::string fileTimeToString(uint64_t fileTime) {
  const std::optional<std::time_t> seconds = secondsSince1970(fileTime);
  std::tm time{};
  if (!seconds || !gmtime_r(&*seconds, &time)) return "0000-00-00 00:00:00";
  return formatString("%04d-%02d-%02d %02d:%02d:%02d", time.tm_year + 1900, time.tm_mon + 1, time.tm_mday,
                      time.tm_hour, time.tm_min, time.tm_sec);
}

// ---- Opening

bool CDbx::openFile(const std::string& path, const ScanLimit& limit) try {
  file_.loadBinary(path, limit);
  blocksLeft_ = 2 * file_.size() / kBlockHeader;
  readSignature();
  fileName_ = path;

  const bool holdsMail = type_ == dbxTypeEmail;
  std::vector<Item>& items = holdsMail ? emails_ : folders_;
  const std::vector<int32_t> offsets = getIndexes();
  items.reserve(offsets.size());
  for (const int32_t offset : offsets) {
    const Record record(file_, offset);
    items.push_back({holdsMail ? numbersOfEmail(record).Id : numbersOfFolder(record).Id, offset});
  }
  if (hasIdTwice(items)) throw RaisedError(457, "Two records have the same id");
  WriteTrace("No Exceptions");
  return true;
} catch (const RaisedError& error) {
  LogError("openFile", error);
  error_ = openFailed;
  return false;
}

void CDbx::readSignature() {
  constexpr uint32_t kStore = 0xFE12ADCF, kMessages = 0x6F74FDC5, kFolders = 0x6F74FDC6;
  constexpr uint64_t kEnding = 0xC0004E9A'11D1E366;
  const std::string signature = file_.getBytes(0, 16);
  WriteTrace("Len(signature) = 16");
  WriteTrace("sig(0) = " + std::to_string(numberAt(signature, 0, 1)));
  WriteTrace("Done with CopyMemory");

  const uint64_t kind = numberAt(signature, 0, 4) == kStore ? numberAt(signature, 4, 4) : 0;
  if (numberAt(signature, 8, 8) == kEnding && (kind == kMessages || kind == kFolders)) {
    type_ = kind == kMessages ? dbxTypeEmail : dbxTypeFolder;
    return WriteTrace(kind == kMessages ? "dbxTypeEmail" : "dbxTypeFolder");
  }
  if (kind == kFolders) type_ = dbxTypeVoid;
  WriteTrace(kind == kFolders ? "dbxTypeVoid" : "dbxErrBadFile");
  throw RaisedError(dbxErrBadFile, "Not a store file");
}

std::vector<int32_t> CDbx::getIndexes() const {
  WriteTrace("getIndexes");
  int32_t root = 0, count = 0;
  try {
    root = longAt(file_.getBytes(0xE4, 4), 0);
    count = longAt(file_.getBytes(0xC4, 4), 0);
    if (count < 0 || count > file_.size() / kNodeEntry) {
      throw RaisedError(dbxErrBadIndex, "The file can't hold as many records as it says");
    }
  } catch (const RaisedError& error) {
    LogError("getIndexes", error);
    throw;
  }
  Index index{.count = static_cast<size_t>(count)};
  readIndexNode(root, 0, index);
  if (index.records.size() < index.count) throw RaisedError(dbxErrBadIndex, "The index lacks records");
  std::ranges::reverse(index.records);
  return std::move(index.records);
}

// A failure ends only this node's walk: the count tells whether anything is missing.
void CDbx::readIndexNode(int32_t offset, int depth, Index& index) const try {
  const auto isFull = [&] { return index.records.size() == index.count; };
  if (isFull() || depth > kDeepestIndex || !index.nodes.insert(offset).second) return;
  const std::string header = file_.getBytes(offset, kNodeHeader);
  if (longAt(header, 0x14) > 0) readIndexNode(longAt(header, 0x08), depth + 1, index);

  const auto entries = static_cast<int64_t>(numberAt(header, 0x11, 1));
  for (int64_t k = 0; k < entries && !isFull(); ++k) {
    const std::string entry = file_.getBytes(k * kNodeEntry + kNodeHeader + offset, kNodeEntry);
    index.records.push_back(longAt(entry, 0));
    if (longAt(entry, 8) > 0) readIndexNode(longAt(entry, 4), depth + 1, index);
  }
} catch (const RaisedError&) {
}

// ---- Records and texts

CDbx::Item CDbx::item(int32_t id) const {
  const std::vector<Item>& items = type_ == dbxTypeEmail ? emails_ : folders_;
  const auto found = std::ranges::find(items, id, &Item::Id);
  if (found == items.end()) throw RaisedError(dbxErrNoItem, "Collection key or index is invalid");
  return *found;
}

CEmail CDbx::readEmail(Item item, bool retrieveBody) {
  const Record record(file_, item.offset);
  CEmail email = numbersOfEmail(record);
  for (const EmailText& text : kEmailTexts) email.*text.field = record.readString(text.id);
  // Blocks that overlap could make a text of any length.
  if (retrieveBody) email.Body = getBody(email.DataOffset, static_cast<size_t>(file_.size()));
  return email;
}

CFolder CDbx::readFolder(Item item) const {
  const Record record(file_, item.offset);
  CFolder folder = numbersOfFolder(record);
  folder.name = record.readString(0x02);
  folder.FileName = record.readString(0x03);
  return folder;
}

std::string CDbx::getBody(int32_t offset, size_t mostBytes) try {
  error_ = unreadableText;
  std::string text;
  std::unordered_set<int32_t> blocks;
  while (offset != 0 && text.size() < mostBytes) {
    if (!blocks.insert(offset).second || blocks.size() > mostBytes || --blocksLeft_ < 0) return {};
    const std::string header = file_.getBytes(offset, kBlockHeader);
    text += file_.getBytes(int64_t{offset} + kBlockHeader, static_cast<int16_t>(numberAt(header, 8, 2)));
    offset = longAt(header, 12);
  }
  text.resize(std::min(text.size(), mostBytes));
  error_ = noError;
  return text;
} catch (const RaisedError&) {
  return {};
}

}  // namespace Quellex
