#include "engine/message/reading/message_facts.h"

#include <algorithm>
#include <array>
#include <utility>

#include "engine/base/limit.h"
#include "engine/base/text.h"
#include "engine/message/content/message_classes.h"
#include "engine/zendo/html/html_grammar.h"
#include "engine/zendo/zendo.h"

namespace Quellex {
namespace {

using Number = double (*)(const MessageRecord&);
using Test = bool (*)(const MessageRecord&);

double countTags(const MessageRecord& record, html_tag tag) {
  return static_cast<double>(std::ranges::count(record.tags, static_cast<uint8_t>(tag)));
}

double countTokens(const MessageRecord& record, int code) {
  return static_cast<double>(
      std::ranges::count_if(record.tokens, [code](const auto& token) { return token.code == code; }));
}

bool hasPart(const MessageRecord& record, int kind) {
  return std::ranges::any_of(record.parts, [kind](const auto& part) { return part.kind == kind; });
}

double textLength(const MessageRecord& record) {
  size_t longest = 0;  // the parts of a multipart tell the same more than once
  for (const auto& part : record.parts) longest = std::max(longest, part.text.size());
  return static_cast<double>(longest);
}

// The share of letters that the HTML holds, but doesn't show, in percent. Newsletters hide a line
// that introduces them in a list of mails, a few blocks for other screens and comments for one program.
double hiddenText(const MessageRecord& record) {
  constexpr size_t kUsual = usualOrSmall(3000, 60);
  if (record.hiddenText < kUsual) return 0;
  const auto hidden = static_cast<double>(record.hiddenText);
  return 100 * hidden / (hidden + textLength(record));
}

double disguisedWords(const MessageRecord& record) {
  double most = 0;
  for (const auto& part : record.parts) most = std::max(most, part.disguisedWords);
  return most;
}

double phraseProbability(const MessageRecord& record) {
  double sum = kUndecidedScore;
  for (const Findings::Phrase& phrase : record.findings.phrases) sum += phrase.points;
  return std::clamp(sum, 0.0, 100.0);
}

double headerLength(const MessageRecord& record) {
  size_t length = 0;
  for (const auto& field : record.headers) length += field.name.size() + field.value.size();
  return static_cast<double>(length);
}

bool hasAttached(const MessageRecord& record, std::initializer_list<std::string_view> endings) {
  return std::ranges::any_of(record.parts, [&](const MessagePart& part) {
    const std::string_view name = trimmed(part.name);
    const size_t dot = name.rfind('.');
    return dot != name.npos && std::ranges::any_of(endings, [&](std::string_view ending) {
             return equalNoCase(name.substr(dot + 1), ending);
           });
  });
}

// The share of capitals among the letters, in percent.
double capitals(std::string_view text) {
  size_t letters = 0;
  size_t upper = 0;
  for (const char c : text) {
    if (lowerCase(c) >= 'a' && lowerCase(c) <= 'z') ++letters;
    if (c >= 'A' && c <= 'Z') ++upper;
  }
  return letters ? 100.0 * static_cast<double>(upper) / static_cast<double>(letters) : 0;
}

std::string_view header(const MessageRecord& record, std::string_view name) {
  const std::string* value = record.header(name);
  return value ? std::string_view(*value) : std::string_view();
}

double hoursAhead(const MessageRecord& record) {
  if (record.date < 0 || record.received < 0) return 0;
  return static_cast<double>(record.date - record.received) / 3600;
}

std::string_view firstAddress(const MessageRecord& record, int code) {
  const auto found =
      std::ranges::find_if(record.tokens, [code](const auto& token) { return token.code == code; });
  return found == record.tokens.end() ? std::string_view() : record.text(*found);
}

std::string_view domainOf(std::string_view address) { return address.substr(address.find('@') + 1); }

// Whether the text of some link is itself the name of a place, but of another one. The link, its
// host and what the text begins with come as neighbours.
bool hasDisguisedLink(const MessageRecord& record) {
  const auto& tokens = record.tokens;
  for (size_t i = 0; i + 2 < tokens.size(); ++i) {
    if (!tokens[i].isAnchor || tokens[i].code != ZENDO_URL) continue;
    const auto& target = tokens[i + 1];
    size_t shown = i + 2;
    if (tokens[shown].code == ZENDO_URL && !tokens[shown].isAnchor) ++shown;  // its host follows
    if (shown == tokens.size() || tokens[shown].code != ZENDO_DOMAIN) continue;
    if (record.text(tokens[shown]) != record.text(target)) return true;
  }
  return false;
}

constexpr std::array<std::pair<std::string_view, Number>, 16> kNumbers = {{
    {"text_length", textLength},
    {"text_capitals",
     [](const MessageRecord& record) {
       double most = 0;
       for (const auto& part : record.parts) most = std::max(most, capitals(part.text));
       return most;
     }},
    {"subject_capitals", [](const MessageRecord& record) { return capitals(header(record, "Subject")); }},
    {"links", [](const MessageRecord& record) { return countTokens(record, ZENDO_URL); }},
    {"money", [](const MessageRecord& record) { return countTokens(record, ZENDO_MONEY); }},
    {"phone_numbers", [](const MessageRecord& record) { return countTokens(record, ZENDO_PHONE); }},
    {"disguised_addresses",
     [](const MessageRecord& record) {
       return static_cast<double>(std::ranges::count_if(record.tokens, &MessageRecord::Token::isDisguised));
     }},
    {"images", [](const MessageRecord& record) { return countTags(record, HTML_IMG); }},
    {"parts", [](const MessageRecord& record) { return static_cast<double>(record.parts.size()); }},
    {"recipients", [](const MessageRecord& record) { return countTokens(record, ZENDO_RCPTTOEMAIL); }},
    {"hours_ahead", hoursAhead},
    {"hidden_text", hiddenText},
    {"disguised_words", disguisedWords},
    {"header_length", headerLength},
    {"qx18probability", phraseProbability},
    {"link_schemes",
     [](const MessageRecord& record) { return static_cast<double>(record.findings.linkSchemes); }},
}};

// Whether the subject or the beginning of the text holds the first recipient's address or, when it can't be a
// name, what stands before its "@". Spammers greet so: they know nothing but the address.
bool hasAddressOnTop(const MessageRecord& record) {
  constexpr size_t kTop = usualOrSmall(300, 30);
  const std::string_view address = firstAddress(record, ZENDO_RCPTTOEMAIL);
  std::string_view called = address.substr(0, address.find('@'));
  if (std::ranges::all_of(called, [](char c) { return lowerCase(c) >= 'a' && lowerCase(c) <= 'z'; })) {
    called = address;
  }
  if (called.empty()) return false;
  const auto holds = [called](std::string_view text) { return findNoCase(text, called) != text.npos; };
  return holds(header(record, "Subject")) || std::ranges::any_of(record.parts, [&](const auto& part) {
           return holds(std::string_view(part.text).substr(0, kTop));
         });
}

// Whether the sender's name holds the domain of the reader, but his address doesn't: who wants the password
// of a mailbox writes as "example.org support".
bool isCalledAsReader(const MessageRecord& record) {
  const std::string_view reader = firstAddress(record, ZENDO_RCPTTOEMAIL);
  const std::string_view from = header(record, "From");
  const size_t nameEnd = from.rfind('<');
  return !reader.empty() && nameEnd != from.npos && domainOf(reader) != domainOf(record.fromAddress()) &&
         findNoCase(from.substr(0, nameEnd), domainOf(reader)) != from.npos;
}

constexpr std::array<std::pair<std::string_view, Test>, 13> kTests = {{
    {"called_as_reader", isCalledAsReader},
    {"address_on_top", hasAddressOnTop},
    {"disguised_link", hasDisguisedLink},
    {"program_attached",
     [](const MessageRecord& record) {
       return hasAttached(record,
                          {"exe", "scr", "com", "pif", "bat", "cmd", "js",  "jse", "vbs", "vbe", "wsf",
                           "hta", "lnk", "jar", "ps1", "msi", "cpl", "iso", "img", "vhd", "one"});
     }},
    {"page_attached",
     [](const MessageRecord& record) {
       return hasAttached(record, {"html", "htm", "shtml", "xhtml", "svg"});
     }},
    {"html_only",
     [](const MessageRecord& record) {
       return hasPart(record, ZENDO_KIND_HTML) && !hasPart(record, ZENDO_KIND_PLAIN) &&
              !hasPart(record, ZENDO_KIND_NONE);
     }},
    {"header_goes_on", [](const MessageRecord& record) { return record.headerGoesOn; }},
    {"no_date",
     [](const MessageRecord& record) {
       return record.lacks("Date") || (record.header("Date") && record.date < 0);
     }},
    {"html_form", [](const MessageRecord& record) { return countTags(record, HTML_FORM) > 0; }},
    {"html_script", [](const MessageRecord& record) { return countTags(record, HTML_SCRIPT) > 0; }},
    {"link_to_number",
     [](const MessageRecord& record) {
       return std::ranges::any_of(record.tokens, [&](const auto& token) {
         return token.code == ZENDO_IPDOMAIN && token.place == MessageRecord::Place::body;
       });
     }},
    {"reply_elsewhere",
     [](const MessageRecord& record) {
       const auto reply = firstAddress(record, ZENDO_HREPLYTOEMAIL);
       return !reply.empty() && domainOf(reply) != domainOf(firstAddress(record, ZENDO_FROMEMAIL));
     }},
    {"sent_to_sender",
     [](const MessageRecord& record) {
       const auto from = firstAddress(record, ZENDO_FROMEMAIL);
       return !from.empty() && from == firstAddress(record, ZENDO_RCPTTOEMAIL);
     }},
}};

template <class Result, class Table>
std::optional<Result> look(const Table& table, std::string_view name, const MessageRecord& record) {
  const auto found = std::ranges::find(table, name, [](const auto& row) { return row.first; });
  if (found == table.end()) return {};
  return found->second(record);
}

}  // namespace

std::optional<double> messageNumber(const MessageRecord& record, std::string_view name) {
  return look<double>(kNumbers, name, record);
}

std::optional<bool> messageTest(const MessageRecord& record, std::string_view name) {
  if (std::ranges::find(record.traits, name) != record.traits.end()) return true;
  if (const auto asked = messageClassOf(name)) return record.findings.classes[*asked] != 0;
  return look<bool>(kTests, name, record);
}

}  // namespace Quellex
