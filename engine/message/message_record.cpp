#include "engine/message/message_record.h"

#include <algorithm>
#include <set>

#include "engine/base/text.h"

namespace Quellex {

void MessageRecord::addToken(int code, Place place, bool isAnchor, uint16_t part, std::string_view text) {
  tokens.push_back({static_cast<uint16_t>(code), place, isAnchor, part,
                    static_cast<uint32_t>(tokenTexts.size()), static_cast<uint32_t>(text.size())});
  tokenTexts += text;
}

void MessageRecord::addMark(int code, Place place, uint16_t part, std::string_view text) {
  addToken(code, place, false, part, text);
  marks.push_back(tokens.back());
  tokens.pop_back();
}

void MessageRecord::leaveOut(bool (*isUnread)(const MessagePart&)) {
  std::set<uint16_t> unread;
  for (auto& part : parts) {
    if (!isUnread(part)) continue;
    part.text.clear();
    unread.insert(part.number);
  }
  if (!unread.empty()) std::erase_if(tokens, [&](const Token& token) { return unread.contains(token.part); });
}

const std::string* MessageRecord::header(std::string_view name) const {
  for (const auto& field : headers) {
    if (equalNoCase(field.name, name)) return &field.value;
  }
  return nullptr;
}

}  // namespace Quellex
