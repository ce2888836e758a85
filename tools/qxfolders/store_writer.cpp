#include "tools/qxfolders/store_writer.h"

#include <unistd.h>

#include <cstring>

#include "platform/code_page.h"

namespace Quellex {
namespace {

constexpr size_t kHeaderSize = 0x100, kSignatureSize = 16, kCountAt = 0xC4, kRootAt = 0xE4;
constexpr size_t kBlockText = 512, kBlockHeader = 16, kMostEntries = 255;
constexpr uint32_t kStoreFile = 0xFE12ADCF;

// Little-endian.
std::string bytesOf(uint64_t number, size_t size = 4) {
  std::string bytes;
  for (; bytes.size() < size; number >>= 8) bytes += static_cast<char>(number);
  return bytes;
}

std::string storedText(std::string_view text) {
  constexpr size_t kLongest = 1 << 20;  // the values behind it must stay within reach of 24 bits
  return platform::windows1252FromUtf8(text.substr(0, kLongest)) + '\0';
}

// The path, once nothing of somebody else's is in the way.
std::string cleared(std::string path) {
  if (platform::fileStatus(path) && !StoreWriter::hasWritten(path))
    throw std::runtime_error(path + " was not made by qxfolders: choose another folder for the store");
  platform::removeSiblings(path);  // a killed run leaves up to 2 GB
  return path;
}

}  // namespace

std::runtime_error fileFailure(const std::string& path) {
  return std::runtime_error(path + ": " + std::strerror(errno));
}

StoreWriter::StoreWriter(std::string path, Kind kind)
    : path_(cleared(std::move(path))), kind_(kind), file_(path_, platform::kPrivateFile) {
  append(std::string(kHeaderSize, '\0'));
}

// A file of ours has only zeros between its signature and the number of records; Outlook Express itself
// writes something there.
bool StoreWriter::hasWritten(const std::string& path) {
  std::string start(kCountAt, '\0');
  const platform::Descriptor file = platform::openFile(path, platform::Access::read);
  return file && ::pread(file.get(), start.data(), kCountAt, 0) == kCountAt &&
         start.starts_with(bytesOf(kStoreFile)) &&
         start.find_first_not_of('\0', kSignatureSize) == std::string::npos;
}

uint32_t StoreWriter::append(std::string_view bytes) {
  if (size_ + bytes.size() > INT32_MAX) throw FolderFailure("more than the 2 GB that a store can hold");
  if (!file_.write(bytes)) throw fileFailure(path_);
  size_ += bytes.size();
  return static_cast<uint32_t>(size_ - bytes.size());
}

void StoreWriter::addMessage(uint32_t id, const Envelope& envelope, std::string_view text) {
  constexpr int64_t kFrom1601To1970 = 11'644'473'600;
  writeRecord(id, {{0x04, bytesOf(writeText(text))},
                   {0x12, bytesOf(static_cast<uint64_t>(envelope.date + kFrom1601To1970) * 10'000'000, 8)},
                   {0x07, storedText(envelope.messageId)},
                   {0x0E, storedText(envelope.senders)},
                   {0x14, storedText(envelope.recipients)}});
}

void StoreWriter::addFolder(uint32_t id, const std::string& name, const std::string& fileName) {
  writeRecord(id, {{0x02, storedText(name)}, {0x03, storedText(fileName)}});
}

// Writes a text as a chain of blocks. Gives the offset of the first, 0 for none.
uint32_t StoreWriter::writeText(std::string_view text) {
  if (text.empty()) return 0;
  std::string chain;
  while (!text.empty()) {
    const std::string_view piece = text.substr(0, kBlockText);
    text.remove_prefix(piece.size());
    const uint64_t here = size_ + chain.size(), next = text.empty() ? 0 : here + kBlockHeader + piece.size();
    chain.append(bytesOf(here) + bytesOf(piece.size()) + bytesOf(piece.size()) + bytesOf(next)).append(piece);
  }
  return append(chain);
}

void StoreWriter::writeRecord(uint32_t id, const std::vector<Property>& properties) {
  std::string table = bytesOf(0x80, 1) + bytesOf(id, 3), data;
  for (const Property& property : properties) {
    table += bytesOf(property.id, 1) + bytesOf(data.size(), 3);
    data += property.data;
  }
  const std::string header = bytesOf(size_) + bytesOf(table.size() + data.size()) + bytesOf(0, 2) +
                             bytesOf(properties.size() + 1, 2);
  records_.emplace(id, append(header + table + data));
}

// Writes a node of the index and all below it, and gives its offset. Each entry names one record, and a child
// with those up to the next entry's.
uint32_t StoreWriter::writeIndex(std::span<const uint32_t> records) {
  if (records.empty()) return 0;
  const size_t perEntry = (records.size() + kMostEntries - 1) / kMostEntries;
  std::string entries;
  size_t count = 0;
  for (; !records.empty(); ++count) {
    const auto below = records.subspan(1, std::min(perEntry, records.size()) - 1);
    entries += bytesOf(records.front()) + bytesOf(writeIndex(below)) + bytesOf(below.size());
    records = records.subspan(1 + below.size());
  }
  return append(bytesOf(size_) + bytesOf(0, 13) + bytesOf(count, 1) + bytesOf(0, 6) + entries);
}

void StoreWriter::commit() {
  std::vector<uint32_t> records;
  for (const auto& [id, offset] : records_) records.push_back(offset);
  std::string header = bytesOf(kStoreFile) + bytesOf(kind_ == Kind::messages ? 0x6F74FDC5 : 0x6F74FDC6) +
                       bytesOf(0x11D1E366) + bytesOf(0xC0004E9A);
  header.resize(kHeaderSize);
  header.replace(kCountAt, 4, bytesOf(records.size()));
  header.replace(kRootAt, 4, bytesOf(writeIndex(records)));
  if (::pwrite(file_.descriptor(), header.data(), header.size(), 0) != std::ssize(header)) file_.fail();
  if (!file_.commit()) throw fileFailure(path_);
}

}  // namespace Quellex
