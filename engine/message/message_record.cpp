#include "engine/message/message_record.h"

#include "engine/base/text.h"

namespace Quellex {

void MessageRecord::addToken(int code, Place place, bool isAnchor, std::string_view text) {
  tokens.push_back({static_cast<uint16_t>(code), place, isAnchor, static_cast<uint32_t>(tokenTexts.size()),
                    static_cast<uint32_t>(text.size())});
  tokenTexts += text;
}

const std::string* MessageRecord::header(std::string_view name) const {
  for (const auto& field : headers) {
    if (equalNoCase(field.name, name)) return &field.value;
  }
  return nullptr;
}

}  // namespace Quellex
