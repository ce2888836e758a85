#include "engine/message/reading/learnt_words.h"

#include <algorithm>
#include <array>
#include <utility>

#include "engine/base/checksummed_text.h"
#include "engine/base/limit.h"
#include "engine/base/text.h"
#include "engine/message/reading/learnt_build.h"
#include "engine/zendo/text/utf8.h"
#include "engine/zendo/zendo.h"

namespace Quellex {
namespace {

constexpr std::string_view kOwnFields = "x-quellex";
// Mail programs add these when they store a message, so they tell where it was learnt from.
constexpr std::array<std::string_view, 8> kStorageFields = {
    "status", "x-status", "x-keywords", "x-uid", "content-length", "lines", "x-mozilla-", "x-uidl"};
// The subject of a marked message begins with "[quellex] " or "[quellex] phish".
constexpr std::string_view kOwnSubjectPrefix = "quellex";
constexpr std::string_view kPhishingPrefix = "phish";
constexpr size_t kLongestWord = 40;  // anything longer is no word but data
constexpr size_t kLongestList = usualOrSmall(100, 12);
constexpr size_t kFingerprintBytes = usualOrSmall(5000, 64);

bool isWord(int code) {
  return code == ZENDO_WORD || code == ZENDO_XWORD || code == ZENDO_MONEY || code == ZENDO_LatinNum ||
         code == ZENDO_LatinDigit || code == ZENDO_COLUMN ||
         (code >= ZENDO_LatinENum && code <= ZENDO_EncldAlphanum);
}

// Whether the script has no blanks between words: what comes as one word may be a sentence.
bool runsOn(int code) {
  switch (code) {
    case ZENDO_HanIdeograph:
    case ZENDO_Hiragana:
    case ZENDO_Katakana:
    case ZENDO_Thai:
    case ZENDO_Lao:
    case ZENDO_Khmer:
    case ZENDO_Myanmar:
      return true;
    default:
      return false;
  }
}

// Adds every two characters that follow each other: most Chinese words have two.
void addPairsOfCharacters(WordSet& words, WordPlace place, std::string_view text) {
  std::string_view second = zendo_utf8_next_char(text);
  if (second.empty()) words.add(place, text);
  while (!second.empty()) {
    const std::string_view third = zendo_utf8_next_char(second);
    words.add(place, text.substr(0, text.size() - third.size()));
    text = std::exchange(second, third);
  }
}

bool isLinkHost(int code) { return code == ZENDO_DOMAIN || code == ZENDO_IPDOMAIN || code == ZENDO_IPTEXT; }

// Addresses and domains of the header, by whom they name.
enum class Party { none, sender, recipient, relay };

Party partyOf(int code) {
  switch (code) {
    case ZENDO_FROMEMAIL:
    case ZENDO_HFROMDOMAIN:
    case ZENDO_SENDEREMAIL:
    case ZENDO_HSENDERDOMAIN:
    case ZENDO_HREPLYTOEMAIL:
    case ZENDO_HREPLYTODOMAIN:
    case ZENDO_HRETPATHEMAIL:
    case ZENDO_HRETPATHDOMAIN:
      return Party::sender;
    case ZENDO_HEADERTOEMAIL:
    case ZENDO_RCPTTOEMAIL:
    case ZENDO_RCPTTODOMAIN:
    case ZENDO_HTODOMAIN:
      return Party::recipient;
    case ZENDO_RFDOMAIN1:
    case ZENDO_RFDOMAIN2:
    case ZENDO_RFDOMAINX1:
    case ZENDO_RFDOMAINX2:
    case ZENDO_RECEIVED_BY_HOST:
      return Party::relay;
    default:
      return Party::none;
  }
}

bool isTelling(std::string_view fieldName) {
  return !startsWithNoCase(fieldName, kOwnFields) && fieldName.size() <= kLongestWord &&
         std::ranges::none_of(kStorageFields,
                              [&](std::string_view stored) { return startsWithNoCase(fieldName, stored); });
}

// How a message is built and labelled depends on the program that sent it.
constexpr std::array<std::string_view, 7> kLabels = {
    "content-type", "content-transfer-encoding", "mime-version", "precedence", "importance",
    "x-priority",   "x-msmail-priority"};

std::string_view labelOf(const HeaderField& field) {
  constexpr size_t kLongestLabel = 30;
  const bool isLabel =
      std::ranges::any_of(kLabels, [&](std::string_view name) { return equalNoCase(name, field.name); });
  if (!isLabel) return {};
  // The boundary of a multipart is left out: it never comes again.
  constexpr std::string_view kBoundary = "boundary";
  const std::string_view value = field.value;
  const size_t behind = findNoCase(value, kBoundary);
  const size_t length = behind == std::string_view::npos ? value.size() : behind - kBoundary.size();
  return trimmed(value.substr(0, std::min(length, kLongestLabel)));
}

bool isAddress(std::string_view text) { return text.find('@') != std::string_view::npos; }

void addOnce(std::vector<std::string>& list, std::string_view text) {
  if (std::ranges::find(list, text) == list.end()) list.emplace_back(text);
}

// Whether no server has written into the message. The last one writes into all mail that arrives, so nobody
// can pass his spam off as a draft.
bool isDraft(const MessageRecord& record) {
  constexpr std::array<std::string_view, 7> kOfServers = {
      "Received",     "Return-Path",    "Delivered-To", "Authentication-Results",
      "Received-SPF", "DKIM-Signature", "ARC-Seal"};
  return record.envelope.recipient.empty() &&
         std::ranges::none_of(kOfServers, [&](std::string_view field) { return record.header(field); });
}

MailSort sortOf(const MessageRecord& record) {
  if (isDraft(record)) return MailSort::draft;
  for (const std::string_view field : {"In-Reply-To", "References", "List-Post"}) {
    if (record.header(field)) return MailSort::conversation;
  }
  const bool hasHtml =
      std::ranges::any_of(record.parts, [](const auto& part) { return part.kind == ZENDO_KIND_HTML; });
  return hasHtml ? MailSort::html : MailSort::plain;
}

// The name by which a mailing list is known. Its title may change, what stands behind that in brackets
// doesn't.
std::string listOf(const MessageRecord& record) {
  const std::string* field = record.header("List-Id");
  if (!field) field = record.header("List-Post");
  if (!field) return {};
  std::string list(trimmed(std::string_view(*field).substr(std::min(field->rfind('<'), field->size()))));
  if (list.empty()) list = trimmed(*field);
  toLower(list);
  return list.substr(0, kLongestList);
}

WordSet saidIn(const WordSet& words) {
  WordSet said;
  for (const WordSet::Word& word : words.words()) {
    const std::string_view text = words.text(word);
    if (isSaid(word.place)) said.add(word.place, text.substr(text.find(':') + 1));
  }
  return said;
}

std::string linkedFingerprintOf(const MessageRecord& record, const std::string& fingerprint) {
  std::string links;
  for (const auto& token : record.tokens) {
    const bool isLink = token.code == ZENDO_URL || token.code == ZENDO_INVURL || token.code == ZENDO_EMAIL;
    if (isLink && token.place == MessageRecord::Place::body) links.append(1, '\n').append(record.text(token));
  }
  return links.empty() ? "" : md5Hex(fingerprint + links);
}

}  // namespace

LearntMessage learnableContent(const MessageRecord& record, bool easyFields) {
  using Place = MessageRecord::Place;
  LearntMessage message;
  WordSet& words = message.words;

  std::string_view previous;  // the word before, when the next one follows it
  Place previousPlace = Place::headerField;
  bool isPrefix = false;  // the last word of the subject was ours
  for (const auto& token : record.tokens) {
    const std::string_view text = record.text(token);
    if (runsOn(token.code) && (token.place == Place::subject || token.place == Place::body)) {
      addPairsOfCharacters(words, token.place == Place::subject ? WordPlace::subject : WordPlace::text, text);
      previous = {};
      continue;
    }
    if (text.size() > kLongestWord && !isAddress(text)) continue;

    if (isWord(token.code)) {
      // In the header only people's names come as words.
      if (token.place == Place::headerField || token.place == Place::recipientField) {
        words.add(token.place == Place::headerField ? WordPlace::sender : WordPlace::recipient, text);
        continue;
      }
      const bool inSubject = token.place == Place::subject;
      const bool behindPrefix = std::exchange(isPrefix, inSubject && text == kOwnSubjectPrefix);
      if (isPrefix || (behindPrefix && text.starts_with(kPhishingPrefix))) continue;
      words.add(inSubject ? WordPlace::subject : WordPlace::text, text);
      if (!previous.empty() && previousPlace == token.place) {
        words.add(inSubject ? WordPlace::subject : WordPlace::pair, previous, text);
      }
      previous = text;
      previousPlace = token.place;
      continue;
    }
    if (token.place == Place::body) {
      if (isLinkHost(token.code)) words.add(WordPlace::link, text);
      continue;
    }
    switch (partyOf(token.code)) {
      case Party::sender:
        words.add(WordPlace::sender, text);
        if (isAddress(text)) addOnce(message.senders, text);
        break;
      case Party::recipient:
        words.add(WordPlace::recipient, text);
        if (isAddress(text)) addOnce(message.recipients, text);
        break;
      case Party::relay:
        words.add(WordPlace::relay, text);
        break;
      case Party::none:
        break;
    }
  }

  for (const auto& field : record.headers) {
    if (!easyFields || !isTelling(field.name)) continue;
    words.add(WordPlace::field, field.name);
    if (const auto label = labelOf(field); !label.empty()) words.add(WordPlace::field, field.name, label);
  }
  for (const auto& domain : record.findings.pseudoDomains) words.add(WordPlace::link, domain);
  for (const auto& charset : record.charsets) words.add(WordPlace::charset, charset);
  addBuild(words, record, easyFields);

  message.list = listOf(record);
  if (!message.list.empty()) words.add(WordPlace::field, "list", message.list);

  message.sort = sortOf(record);
  // A draft teaches only what it says. Else all that only servers write would look like spam beside a
  // person's own letters.
  if (message.sort == MailSort::draft) words = saidIn(words);
  message.from = record.fromAddress();
  toLower(message.from);
  message.fingerprint = fingerprintOf(record);
  message.linkedFingerprint = linkedFingerprintOf(record, message.fingerprint);
  message.fuzzyFingerprint = record.fuzzyFingerprint();
  return message;
}

// The digest of the text's beginning, in lower case and with one blank for each run of white space.
std::string fingerprintOf(const MessageRecord& record) {
  static constexpr auto kPlain = [] {
    std::array<char, 256> plain{};
    for (size_t i = 0; i < plain.size(); ++i) {
      const auto c = static_cast<char>(i);
      plain[i] = isSpace(c) ? ' ' : lowerCase(c);
    }
    return plain;
  }();
  std::array<char, kFingerprintBytes> text;
  size_t length = 0;
  bool behindBlank = true;
  for (const auto& part : record.parts) {
    for (const char c : part.text) {
      if (length == text.size()) return md5Hex({text.data(), length});
      text[length] = kPlain[static_cast<uint8_t>(c)];
      const bool isBlank = text[length] == ' ';
      length += !(isBlank & behindBlank);  // a branch would be guessed wrong at every word
      behindBlank = isBlank;
    }
  }
  return md5Hex(trimmed({text.data(), length}));
}

}  // namespace Quellex
