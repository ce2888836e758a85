#pragma once

#include <cstdint>
#include <map>
#include <span>
#include <stdexcept>
#include <string>
#include <string_view>
#include <vector>

#include "platform/file.h"

namespace Quellex {

// What errno says about a file.
std::runtime_error fileFailure(const std::string& path);

// What is wrong with one folder alone: the others can still be written.
struct FolderFailure : std::runtime_error {
  using std::runtime_error::runtime_error;
};

// Writes one store file in the form of Outlook Express 5 and 6, for its owner's eyes only. It takes the
// place of an older one at commit(), but never of a file that comes from elsewhere, such as the mail
// program's own. Failures throw std::runtime_error, a store that grows too large a FolderFailure. Texts of
// records are UTF-8.
class StoreWriter {
 public:
  enum class Kind { messages, folders };
  static constexpr uint32_t kHighestId = 0xffffff;

  struct Envelope {
    std::string senders, recipients;  // addresses with ";" between them
    int64_t date = 0;                 // seconds since 1970
    std::string messageId = "";
  };

  StoreWriter(std::string path, Kind kind);
  // Whether the file was written by this class.
  static bool hasWritten(const std::string& path);

  // Records may come in any order of their ids.
  void addMessage(uint32_t id, const Envelope& envelope, std::string_view text);
  void addFolder(uint32_t id, const std::string& name, const std::string& fileName);
  void commit();

 private:
  struct Property {
    uint8_t id;
    std::string data;
  };

  uint32_t append(std::string_view bytes);
  uint32_t writeText(std::string_view text);
  void writeRecord(uint32_t id, const std::vector<Property>& properties);
  uint32_t writeIndex(std::span<const uint32_t> records);

  const std::string path_;
  const Kind kind_;
  platform::FileReplacement file_;
  uint64_t size_ = 0;
  std::map<uint32_t, uint32_t> records_;  // their offsets by their ids
};

}  // namespace Quellex
