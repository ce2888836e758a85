// Random input for all that a rule server, or anybody in its place, can say: replies, rule files, update
// lists and engines.

#include <cstdint>
#include <cstdlib>
#include <optional>
#include <string>
#include <string_view>

#include "engine/base/data_file.h"
#include "engine/base/log.h"
#include "engine/base/site_settings.h"
#include "engine/update/engine_update.h"
#include "engine/update/offset_file.h"
#include "engine/update/rule_files.h"
#include "engine/update/xml_rpc_stream.h"
#include "engine/update/xml_rpc_text.h"

namespace Quellex {
namespace {

void require(bool condition) {
  if (!condition) std::abort();
}

// Bytes from 128 up stand for whole tags, which chance would hardly put together.
std::string withTags(std::string_view bytes) {
  constexpr std::string_view kTags[] = {"value",  "array", "data",    "struct", "member", "name",
                                        "string", "i4",    "boolean", "double", "base64", "dateTime.iso8601",
                                        "nil"};
  std::string text;
  for (const unsigned char byte : bytes) {
    const std::string tag(kTags[byte / 3 % std::size(kTags)]);
    const std::string forms[] = {"<" + tag + ">", "</" + tag + ">", "<" + tag + "/>"};
    text += byte < 128 ? std::string(1, static_cast<char>(byte)) : forms[byte % 3];
  }
  return text;
}

std::string streamed(std::string_view text, size_t pieceSize) {
  QXRpcValue root;
  std::vector<RpcTag> tags;
  std::vector<QXRpcValue*> values = {&root};
  size_t position = 0;
  for (size_t end = 0; end < text.size(); end += pieceSize) {
    if (!parseRpcValueStream(text.substr(0, end + pieceSize), position, tags, values)) return "failed";
  }
  return toXml(root);
}

void readReply(const std::string& text) {
  QXRpcValue value;
  std::string reply = "<methodResponse><params><param>" + text;
  if (parseMethodResponse(value, reply)) {
    size_t position = 0;
    const std::string written = toXml(value);
    fromXml(value, written, position);
    require(position <= written.size());
  }
  require(streamed(text, text.size() / 7 + 1) == streamed(text, text.size() + 1));
}

// The records of an offset file that comes in pieces; nothing when the file is not whole.
std::optional<std::string> offsetsIn(std::string_view text, size_t pieceSize) {
  std::string records;
  OffsetFileReader reader([&](const std::string& fingerprint, int32_t offset) {
    records += offsetFileRecord(fingerprint, std::to_string(offset));
  });
  for (size_t at = 0; at < text.size(); at += pieceSize) reader.take(text.substr(at, pieceSize));
  return reader.isWhole() ? std::optional(records) : std::nullopt;
}

// Reads the text in each place of an offset file: as all of it, between two good records, as an offset and as
// a fingerprint.
void readOffsets(const std::string& text) {
  const std::string start(kOffsetFileStart), end(kOffsetFileEnd), good = offsetFileRecord("good", "1");
  // An unfinished record is searched anew for each piece, so a long one comes in no more than a few dozen.
  const size_t pieceSize = text.size() % 61 + 1 + text.size() / 32;
  for (const std::string& file :
       {text, start + good + text + good + end, start + offsetFileRecord("x", text) + good + end})
    require(offsetsIn(file, pieceSize).has_value() == offsetsIn(file, file.size() + 1).has_value());
  const std::string records = good + offsetFileRecord("x" + text, "-2") + good;
  require(offsetsIn(start + records + end, pieceSize) == records);
}

void readFiles(std::string_view bytes) {
  static const SiteSettings site;
  static QXLog log;
  require(isWholeDataFile(bytes, site, false) == openDataFile(bytes, site, false).has_value());
  verify_rule_content("qx1.bin", bytes, site, log);
  verify_rule_content("qx5.bin", bytes, site, log);
  gunzip(std::string("\x1f\x8b\x08\0\0\0\0\0\0\0", 10) + std::string(bytes));
  offeredEngines(bytes, log);
  const std::string name = "qx5.bin.full." + std::string(bytes.substr(0, 19));
  require(!is_rule_file_name(name, "qx5.bin") || name.find('/') == std::string::npos);
}

}  // namespace
}  // namespace Quellex

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  const std::string_view bytes(reinterpret_cast<const char*>(data), size);
  const std::string text = Quellex::withTags(bytes);
  Quellex::readReply(text);
  Quellex::readOffsets(text);
  Quellex::readFiles(bytes);
  return 0;
}
