#pragma once

#include <cstdint>
#include <filesystem>
#include <memory>
#include <string>
#include <string_view>

namespace Quellex {

class QXLog;

// What the engine remembers of each mail address: offsets given by the user's own
// actions, and the scores of earlier messages. Any thread may call anything.
class QXAddressScores {
 public:
  explicit QXAddressScores(QXLog& log);
  ~QXAddressScores();

  bool load(const std::filesystem::path& file);
  // Writes the file when something changed; false when that failed.
  bool save();

  // A new address gets an entry with the offset. For a known one the offset is added
  // when the low byte of `accumulate` is not zero, else replaced.
  void addSpamAddrTo(std::string_view address, int32_t offset, int32_t accumulate);
  void addSpamAddrFrom(std::string_view address, int32_t offset, int32_t accumulate);

  // The sender-side offset, 0 for an address without entry.
  int32_t getSpamAddrFrom(std::string_view address) const;
  // Both offsets together, 0 for an address without entry.
  int32_t getOffset(std::string_view address) const;
  bool remove(std::string_view address);

  // The given score when neither the address nor its domain is known, else a blend with the
  // scores recorded for it, from 1 to 99. Records the score for the address.
  int32_t lookup(std::string_view address, int32_t score);

  // A line of the old address file: address, two numbers and a remainder, separated by
  // single blanks. A line without a blank is ignored.
  void importLine(std::string_view line);

 private:
  class Body;
  std::unique_ptr<Body> body_;
};

}  // namespace Quellex
