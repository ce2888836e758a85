/*
 * Fills, trims and answers questions about the record of one message. Tokens and marks hold an
 * offset and a length into the shared tokenTexts, which these methods only append to, so that
 * earlier offsets stay valid when tokens are removed.
 */
#include "engine/message/message_record.h"

#include <algorithm>
#include <set>

#include "engine/base/text.h"
#include "engine/zendo/digest/calculation.h"
#include "engine/zendo/text/feature_types.h"
#include "engine/zendo/tokens/received.h"

namespace Quellex {

void MessageRecord::addToken(int code, Place place, bool isAnchor, uint16_t part, std::string_view text) {
  // The offset is the size before the text is appended, so the order counts: with 10 bytes stored,
  // "spam" gets offset 10 and length 4.
  tokens.push_back({static_cast<uint16_t>(code), place, isAnchor, part,
                    static_cast<uint32_t>(tokenTexts.size()), static_cast<uint32_t>(text.size())});
  tokenTexts += text;
}

void MessageRecord::addMark(int code, Place place, uint16_t part, std::string_view text) {
  addToken(code, place, false, part, text);
  // Moves the new token over to the marks; its text stays in tokenTexts.
  marks.push_back(tokens.back());
  tokens.pop_back();
}

void MessageRecord::leaveOut(bool (*isUnread)(const MessagePart&)) {
  std::set<uint16_t> unread;
  for (auto& part : parts) {
    if (!isUnread(part)) continue;
    // The part itself stays, emptied, while its links and tokens go by its number.
    part.text.clear();
    unread.insert(part.number);
  }
  std::erase_if(links, [&](const Link& link) { return unread.contains(link.part); });
  if (!unread.empty()) std::erase_if(tokens, [&](const Token& token) { return unread.contains(token.part); });
}

std::string MessageRecord::fuzzyFingerprint() const {
  const auto found = std::ranges::find(digests, int{FL_METRIC_WORDS}, &FuzzyDigest::metric);
  return found == digests.end() ? std::string() : found->hex;
}

const std::string* MessageRecord::header(std::string_view name) const {
  for (const auto& field : headers) {
    // The first field of that name wins. The pointer holds only while headers is unchanged.
    if (equalNoCase(field.name, name)) return &field.value;
  }
  return nullptr;
}

std::string MessageRecord::heloName() const {
  const SendingHost* sender = senderHost();
  if (!sender) return {};
  // A negative index means that no header field names this host, so the envelope's HELO answers.
  if (sender->field < 0) return envelope.helo;
  ReceivedField field;
  zendo_parse_received(headers[static_cast<size_t>(sender->field)].value, field);
  const ReceivedField::Item& name = field.heloName();
  return name.kind == ReceivedField::HOST ? name.text : std::string();
}

std::string_view MessageRecord::fromAddress() const {
  const auto found = std::ranges::find_if(
      tokens, [](const Token& token) { return token.code == ZENDO_FROMEMAIL && token.place != Place::body; });
  return found == tokens.end() ? std::string_view() : text(*found);
}

std::map<std::string, int32_t> MessageRecord::linkDomains() const {
  std::map<std::string, int32_t> counts;
  for (const Link& link : links) ++counts[link.domain];
  return counts;
}

}  // namespace Quellex
