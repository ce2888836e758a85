#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string_view>

#include "engine/base/text.h"
#include "engine/rules/shared_store.h"

namespace Quellex {

// What is known of mail addresses; a Content of SharedStore. Every number sums up.
struct AddressCounts {
  struct Entry {
    int32_t toOffset = 0;    // points for mail from somebody the user writes to
    int32_t fromOffset = 0;  // points given to the sender
    int32_t messages = 0;
    int32_t scores = 0;  // of all these messages together
  };
  TextMap<Entry> entries;

  void add(const AddressCounts& learnt);
  void write(const TextSink& sink) const;
  bool read(std::string_view text);
};

// What the engine remembers of each mail address: offsets given by the user's own actions,
// and the scores of earlier messages. Addresses are told apart without regard to case. Any
// thread may call anything.
class QXAddressScores {
 public:
  explicit QXAddressScores(QXLog& log) : store_(log, "qxas.bin.full") {}

  bool open(const std::filesystem::path& directory) { return store_.open(directory); }
  bool save() { return store_.save(); }
  void keepUp() { store_.keepUp(); }

  // A new address gets an entry with the offset. For a known one the offset is added when
  // the low byte of `accumulate` is not zero, else it replaces the old one.
  void addSpamAddrTo(std::string_view address, int32_t offset, int32_t accumulate);
  void addSpamAddrFrom(std::string_view address, int32_t offset, int32_t accumulate);

  // The sender-side offset, 0 for an address without entry.
  int32_t getSpamAddrFrom(std::string_view address) const;
  // Both offsets together.
  int32_t getOffset(std::string_view address) const;
  void remove(std::string_view address);

  // The score, moved towards those recorded for the address (else its domain), from 1 to
  // 99; just the score when neither is known. Records the score for the address.
  int32_t lookup(std::string_view address, int32_t score);

  // A line of the old address file: address, the two offsets and a remainder, separated by
  // single blanks. A line without a blank is ignored.
  void importLine(std::string_view line);

 private:
  using Offset = int32_t AddressCounts::Entry::*;
  void setOffset(std::string_view address, Offset which, int32_t offset, bool accumulate);
  std::optional<AddressCounts::Entry> find(std::string_view address) const;

  SharedStore<AddressCounts> store_;
};

}  // namespace Quellex
