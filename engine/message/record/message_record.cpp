/*
 * Builds up the record of one message, shortens it and answers questions about it. Tokens hold
 * only an offset and a length into one shared string, so tokens can be removed without moving the
 * texts of the others. Part numbers tie tokens and links to their parts, which is how a cut in a
 * part's text finds the tokens that must go with it.
 */
#include "engine/message/record/message_record.h"

#include <algorithm>
#include <set>

#include "engine/base/limit.h"
#include "engine/base/text.h"
#include "engine/zendo/digest/calculation.h"
#include "engine/zendo/text/feature_types.h"
#include "engine/zendo/tokens/received.h"

namespace Quellex {
namespace {

bool isContinuation(char c) { return (static_cast<uint8_t>(c) & 0xc0) == 0x80; }

// The number of letters and digits, where every character beyond ASCII counts as a letter.
ptrdiff_t lettersIn(std::string_view text) {
  return std::ranges::count_if(text, [](char c) {
    // UTF-8 characters are counted by their first byte alone, and a difference between lower and
    // upper case marks an ASCII letter.
    return static_cast<uint8_t>(c) >= 0xc0 || (c >= '0' && c <= '9') || lowerCase(c) != upperCase(c);
  });
}

bool standsInText(const MessageRecord::Token& token) {
  return isWordOrNumber(token.code) ||
         (token.linkKind == 0 && (token.code == ZENDO_URL || token.code == ZENDO_EMAIL));
}

}  // namespace

bool isWordOrNumber(int code) {
  constexpr int kOthers[] = {ZENDO_SUSPECT, ZENDO_WORD,       ZENDO_XWORD, ZENDO_NoneSpNum,
                             ZENDO_MONEY,   ZENDO_NUMBER,     ZENDO_TIME,  ZENDO_PHRASE,
                             ZENDO_XNUMBER, ZENDO_NumbersSeq, ZENDO_COLUMN};
  // The range holds only while the codes between these two stay consecutive and all mean words or
  // numbers.
  return (code >= ZENDO_LatinNum && code <= ZENDO_LatinDigit) || std::ranges::count(kOthers, code) > 0;
}

void MessagePart::cutText(size_t bytes) {
  // The caller must not pass more than the text's size, or resize() would lengthen it with zero
  // bytes.
  text.resize(bytes);
  written.resize(std::min(written.size(), bytes));
  if (bytes == 0) disguisedWords = 0;
}

void MessageRecord::reserveFor(size_t bytes) {
  constexpr size_t kMostBytes = usualOrSmall(32'000, 300);  // more are mostly attachments
  constexpr size_t kBytesPerToken = 6;
  constexpr size_t kFields = 40;
  // This bounds only the memory set aside at the start; longer messages still grow. At 32,000
  // bytes there is room for 5,333 tokens.
  bytes = std::min(bytes, kMostBytes);
  tokens.reserve(bytes / kBytesPerToken);
  tokenTexts.reserve(bytes);
  headers.reserve(kFields);
}

void MessageRecord::addToken(int code, Place place, bool isAnchor, uint16_t part, std::string_view text) {
  // The offset is the string's size before the text is appended, so the order of these two steps
  // matters.
  tokens.push_back({static_cast<uint16_t>(code), place, isAnchor, part,
                    static_cast<uint32_t>(tokenTexts.size()), static_cast<uint32_t>(text.size())});
  tokenTexts += text;
}

void MessageRecord::addMark(int code, Place place, uint16_t part, std::string_view text) {
  addToken(code, place, false, part, text);
  // A mark borrows addToken() to store its text and then moves from the tokens to the marks. Code
  // that walks or cuts the tokens therefore doesn't meet it.
  marks.push_back(tokens.back());
  tokens.pop_back();
}

void MessageRecord::leaveOut(bool (*isUnread)(const MessagePart&)) {
  std::set<uint16_t> unread;
  for (auto& part : parts) {
    if (!isUnread(part)) continue;
    // The part stays in the list, emptied, while its links and tokens are removed below.
    part.cutText(0);
    unread.insert(part.number);
  }
  std::erase_if(links, [&](const Link& link) { return unread.contains(link.part); });
  if (!unread.empty()) std::erase_if(tokens, [&](const Token& token) { return unread.contains(token.part); });
}

void MessageRecord::cutText(size_t bytes) {
  auto cut = parts.begin();
  // The limit is used up part by part: with parts of 300 and 500 bytes and a limit of 400, the
  // second is cut at 100. The loop stops at a part longer than what remains, so reading the byte
  // at the cut is within its text.
  for (; cut != parts.end() && cut->text.size() <= bytes; ++cut) bytes -= cut->text.size();
  if (cut == parts.end()) return;
  while (bytes > 0 && isContinuation(cut->text[bytes])) --bytes;
  cut->cutText(bytes);
  for (auto later = cut + 1; later != parts.end(); ++later) later->cutText(0);

  // Tokens don't know their place in the text, but they use up its letters.
  ptrdiff_t letters = lettersIn(cut->text);
  auto first = tokens.begin();
  // The first token that needs more letters than are left is where removal starts. If "buy now" is
  // kept, its 6 letters cover "buy" and "now", and a following "pills" goes. The walk expects
  // tokens in the order of their parts.
  for (; first != tokens.end() && first->part <= cut->number; ++first) {
    if (first->part == cut->number && standsInText(*first)) letters -= lettersIn(text(*first));
    if (letters < 0) break;
  }
  // Tokens from outside the body stay, even behind the cut.
  tokens.erase(
      std::remove_if(first, tokens.end(), [](const Token& token) { return token.place == Place::body; }),
      tokens.end());
}

std::string MessageRecord::fuzzyFingerprint() const {
  const auto found = std::ranges::find(digests, int{FL_METRIC_WORDS}, &FuzzyDigest::metric);
  return found == digests.end() ? std::string() : found->hex;
}

const std::string* MessageRecord::header(std::string_view name) const {
  for (const auto& field : headers) {
    // The first field of that name wins. The pointer leads into the headers, so it ends when they
    // change.
    if (equalNoCase(field.name, name)) return &field.value;
  }
  return nullptr;
}

std::string MessageRecord::heloName() const {
  const SendingHost* sender = senderHost();
  if (!sender) return {};
  // A negative index means that the host comes from the envelope and not from a Received field.
  if (sender->field < 0) return envelope.helo;
  ReceivedField field;
  zendo_parse_received(headers[static_cast<size_t>(sender->field)].value, field);
  const ReceivedField::Item& name = field.heloName();
  return name.kind == ReceivedField::HOST ? name.text : std::string();
}

std::string_view MessageRecord::fromAddress() const {
  // An address in the body, as in a quoted message, is passed over.
  const auto found = std::ranges::find_if(
      tokens, [](const Token& token) { return token.code == ZENDO_FROMEMAIL && token.place != Place::body; });
  return found == tokens.end() ? std::string_view() : text(*found);
}

std::map<std::string, int32_t> MessageRecord::linkDomains() const {
  std::map<std::string, int32_t> counts;
  for (const Link& link : links) ++counts[link.domain];
  // The counts go to the rule server. Pseudo-domains stay here: that server makes the rules for them, and
  // could have them hold whole links.
  for (const std::string& domain : findings.pseudoDomains) counts.erase(domain);
  return counts;
}

}  // namespace Quellex
