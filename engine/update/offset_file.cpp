#include "engine/update/offset_file.h"

#include "engine/update/xml_rpc_text.h"

namespace Quellex {
namespace {

// A record has some 150 bytes. One without end would fill the memory, and be searched anew for each piece.
constexpr size_t kLongestRecord = 1 << 20;

}  // namespace

std::string offsetFileRecord(std::string_view fingerprint, std::string_view offset) {
  return "\n<value><struct><member><name>fprint</name><value><string>" + escapeXmlText(fingerprint) +
         "</string></value></member><member><name>offset</name><value><i4>" + std::string(offset) +
         "</i4></value></member></struct></value>";
}

void OffsetFileReader::take(std::string_view piece) {
  if (broken_ || open_.empty()) return;
  text_ += piece;
  heldBytes_ += piece.size();
  size_t position = 0;
  // Records can be taken out only between two of them.
  parse(std::string_view(text_).substr(0, endOfLastRecord()), position);
  parse(text_, position);
  text_.erase(0, position);
  if (!open_.empty() && heldBytes_ > kLongestRecord) broken_ = true;
}

size_t OffsetFileReader::endOfLastRecord() const {
  constexpr std::string_view kEnd = "</value>";
  size_t end = text_.rfind("</struct>", text_.rfind(kEnd));
  if (end != std::string::npos) end = text_.find(kEnd, end);
  return end == std::string::npos ? 0 : end + kEnd.size();
}

void OffsetFileReader::parse(std::string_view text, size_t& position) {
  broken_ = broken_ || !parseRpcValueStream(text, position, tags_, open_);
  if (broken_ || open_.size() > 1 || records_.getType() != QXRpcValue::Array) return;
  for (QXRpcValue& record : records_.asArray()) {
    const std::string* fingerprint = record.member("fprint").peek<std::string>();
    const int32_t* offset = record.member("offset").peek<int32_t>();
    if (fingerprint && offset && !fingerprint->starts_with('\n')) sink_(*fingerprint, *offset);
    heldBytes_ = 0;
  }
  records_.asArray().clear();
}

}  // namespace Quellex
