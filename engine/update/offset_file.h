// The text of a file of global score offsets: an XML-RPC array with a struct for each fingerprint.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/update/xml_rpc_stream.h"

namespace Quellex {

// To write one: the start, any number of records, the end.
inline constexpr std::string_view kOffsetFileStart = "<value><array><data>";
std::string offsetFileRecord(std::string_view fingerprint, std::string_view offset);
inline constexpr std::string_view kOffsetFileEnd = "\n</data></array></value>\n";

// Reads one piece by piece, without ever holding all of it. Records that lack a member are passed over.
class OffsetFileReader {
 public:
  using Sink = std::function<void(const std::string& fingerprint, int32_t offset)>;

  explicit OffsetFileReader(Sink sink) : sink_(std::move(sink)) {}
  OffsetFileReader(const OffsetFileReader&) = delete;
  OffsetFileReader& operator=(const OffsetFileReader&) = delete;

  void take(std::string_view piece);
  // Whether the array was read to its end.
  bool isWhole() const { return !broken_ && open_.empty(); }

 private:
  size_t endOfLastRecord() const;
  void parse(std::string_view text, size_t& position);

  const Sink sink_;
  std::string text_;  // not read yet
  QXRpcValue records_;
  std::vector<RpcTag> tags_;
  std::vector<QXRpcValue*> open_{&records_};
  size_t heldBytes_ = 0;  // taken since a record was last handed over
  bool broken_ = false;
};

}  // namespace Quellex
