/*
 * Turns header field values and SMTP envelope lines into tokens for the sink, with names and loose
 * words going through TextTokens. take chooses the reader by the kind of field. A Received field
 * needs two calls in order: take parses it into received_ and posts the receiving side, then
 * postSender posts the sending side from the same record. The first sender address that the sink
 * accepts sets senderFixed_, whether it comes from postSender or setSender; later addresses are
 * posted as plain ones until startMessage clears the flag.
 */
#include "engine/zendo/tokens/field_tokens.h"

#include <algorithm>
#include <cstring>

#include "engine/base/clock.h"
#include "engine/base/text.h"
#include "engine/kit/character_set.h"
#include "engine/kit/kit_log.h"
#include "engine/zendo/text/address.h"
#include "engine/zendo/text/mail_date.h"

namespace Quellex {
namespace {

// A time travels as the raw bytes of an int64_t, in the byte order of the machine; postTime writes
// them and zendo_token_time reads them back.
constexpr size_t kTimeLength = sizeof(int64_t);

constexpr CharacterSet kAroundAddresses(" \t\r\n,;<>()\"");
constexpr CharacterSet kAroundIps(" \t\r\n,;[]()");

// What stands between < and >, empty without them.
std::string_view betweenAngles(std::string_view text) {
  size_t open = text.find('<');
  // The search starts at the opening bracket, so a > before it does not count. Without a < it
  // starts at npos and finds nothing. The result for "<>" is empty as well, so callers cannot tell
  // the two apart.
  size_t close = text.find('>', open);
  return close == std::string_view::npos ? std::string_view() : text.substr(open + 1, close - open - 1);
}

// Where the first of the characters stands outside of quotes, comments and angle
// brackets.
size_t findOutside(std::string_view text, std::string_view characters) {
  int comments = 0;
  bool quoted = false;
  bool angle = false;
  for (size_t i = 0; i < text.size(); ++i) {
    char c = text[i];
    if (c == '\\')
      ++i;
    else if (c == '"' && comments == 0)
      quoted = !quoted;
    else if (quoted)
      continue;
    else if (c == '(')
      ++comments;
    else if (c == ')' && comments > 0)
      --comments;
    else if (comments > 0)
      continue;
    else if (!angle && characters.find(c) != std::string_view::npos)
      return i;
    else if (c == '<' || c == '>')
      angle = c == '<';
  }
  return std::string_view::npos;
}

// Calls take for each run of characters between separators. Separators at the start, at the end or
// in a row yield no empty words.
template <typename Take>
void forEachWord(std::string_view text, const CharacterSet& separators, Take take) {
  for (;;) {
    text.remove_prefix(separators.countIn(text));
    if (text.empty()) return;
    size_t length = separators.countOut(text);
    take(text.substr(0, length));
    text.remove_prefix(length);
  }
}

}  // namespace

int64_t zendo_token_time(std::string_view text) {
  int64_t time = -1;
  // A token of any other length gives -1, the value that also stands for an unreadable date in
  // this file.
  if (text.size() == kTimeLength) std::memcpy(&time, text.data(), kTimeLength);
  return time;
}

void FieldTokens::startMessage() {
  searchReceived_ = true;
  senderFixed_ = false;
}

size_t FieldTokens::take(const KnownField& field, std::string_view value, bool last) {
  // Only a list of mailboxes can be used up in pieces. For other fields 0 tells the caller that
  // nothing was used, and the value has to come whole.
  if (!last && field.value != FieldValue::mailboxes) return 0;
  switch (field.value) {
    case FieldValue::mailboxes:
      return takeMailboxes(field.code, value, last);
    case FieldValue::address:
      takeAddresses(field.code, value);
      break;
    case FieldValue::links:
      takeLinks(field, value);
      break;
    case FieldValue::listId:
    case FieldValue::messageId:
      if (std::string_view id = betweenAngles(value); !id.empty()) sink_.post({field.code, id, value});
      break;
    case FieldValue::ipAddress:
      takeIpAddress(field.code, value);
      break;
    case FieldValue::date:
      takeDate(value);
      break;
    case FieldValue::received:
      takeReceived(field, value);
      break;
    default:
      break;
  }
  return value.size();
}

size_t FieldTokens::takeMailboxes(int code, std::string_view value, bool last) {
  size_t used = 0;
  while (used < value.size() && !sink_.halted()) {
    std::string_view rest = value.substr(used);
    size_t end = findOutside(rest, ",;");
    if (end == std::string_view::npos) {
      if (!last) return used;
      end = rest.size();
    }
    takeMailbox(code, trimmed(rest.substr(0, end)));
    // Steps over the separator too; the last mailbox has none, hence the minimum.
    used += std::min(end + 1, rest.size());
  }
  return used;
}

// "Joe Doe" <joe@example.com>, or joe@example.com (Joe Doe), or a name alone. An
// address within the name is no address of the mailbox.
void FieldTokens::takeMailbox(int code, std::string_view mailbox) {
  // A < inside a quoted name or a comment does not open the address.
  size_t open = findOutside(mailbox, "<");
  if (open != std::string_view::npos) {
    text_.takeWhole(mailbox.substr(0, open));
    std::string_view address = betweenAngles(mailbox.substr(open));
    // What stands in the brackets but is no address is still worth its words. Text behind the
    // closing bracket is not taken.
    if (!takeAddress(code, address)) text_.takeWhole(address);
    return;
  }
  size_t end = std::min(mailbox.find_first_of(" \t("), mailbox.size());
  std::string_view address = mailbox.substr(0, end);
  if (address.find('@') != std::string_view::npos && address.front() != '"' && takeAddress(code, address))
    mailbox.remove_prefix(end);
  text_.takeWhole(mailbox);
}

void FieldTokens::takeAddresses(int code, std::string_view value) {
  // The brackets are separators below, so the empty address would vanish there without a token.
  if (trimmed(value) == "<>") {
    sink_.post(code, "<>");
    return;
  }
  forEachWord(value, kAroundAddresses, [&](std::string_view word) {
    if (word.find('@') != std::string_view::npos) takeAddress(code, word);
  });
}

bool FieldTokens::takeAddress(int code, std::string_view text) {
  // The last @ parts the address, as a quoted local part may hold one itself.
  size_t at = text.rfind('@');
  if (at == std::string_view::npos || at == 0 || code == 0) return false;
  if (text.size() > ZENDO_LONGEST_TOKEN) {
    ZENDO_LOG_INFO("email %.*s is too long", static_cast<int>(ZENDO_LONGEST_TOKEN), text.data());
    // True although nothing is posted: the text was recognised as an address, and takeMailbox
    // would otherwise post it as words.
    return true;
  }
  std::string domain(text.substr(at + 1));
  bool literal = domain.size() > 2 && domain.front() == '[' && domain.back() == ']';
  if (zendo_ip_version(literal ? domain.substr(1, domain.size() - 2) : domain) == 0 &&
      !zendo_normalise_host(domain))
    return false;
  std::string address(text.substr(0, at + 1));
  toLower(address);
  text_.postEmail(code, address + domain, text);
  return true;
}

void FieldTokens::takeLinks(const KnownField& field, std::string_view value) {
  forEachWord(value, kAroundAddresses, [&](std::string_view word) {
    size_t colon = word.find(':');
    if (colon != std::string_view::npos && colon + 1 < word.size())
      text_.postLink(word, field.code, field.urlCode);
    else if (word.find('@') != std::string_view::npos)
      takeAddress(field.code, word);
  });
}

void FieldTokens::takeIpAddress(int code, std::string_view value) {
  forEachWord(value, kAroundIps, [&](std::string_view word) {
    zendo_ipv4 address;
    if (zendo_ipv4_parse(word, address) != word.size() || zendo_ipv4_is_special(address)) return;
    sink_.post({code, zendo_ipv4_to_text(address), word});
  });
}

void FieldTokens::takeDate(std::string_view value) {
  std::string_view date = zendo_find_date(value);
  if (date.empty()) return;
  int64_t time = zendo_parse_date(date);
  // A date that was found but cannot be read is posted as its text, under the same code as a
  // readable one.
  if (time == -1)
    sink_.post(ZENDO_DATE, date);
  else
    postTime(ZENDO_DATE, time);
}

bool FieldTokens::postTime(int code, int64_t time) {
  char bytes[kTimeLength];
  std::memcpy(bytes, &time, kTimeLength);
  zendo_action action = sink_.postPlace(code, {bytes, kTimeLength});
  // False tells postSender to leave out the names that would follow the time.
  return action != ZENDO_SKIP && action != ZENDO_ABORT && !sink_.halted();
}

// ---- Received --------------------------------------------------------------

void FieldTokens::takeReceived(const KnownField& field, std::string_view value) {
  if (!searchReceived_) return;
  // received_ keeps the result for postSender, so that must run before the next Received field is
  // taken.
  zendo_parse_received(value, received_);
  // A field with a code of its own uses the XRECEIVED codes, one with code 0 the RECEIVED codes;
  // postSender decides in the same way.
  const bool x = field.code != 0;
  const ReceivedField::Item& by = received_.by;
  zendo_ipv4 address;
  size_t offset;
  if (by.kind == ReceivedField::IPV4) {
    if (zendo_ipv4_from_text(by.text, address) && !zendo_ipv4_is_special(address))
      sink_.post(x ? ZENDO_XRECEIVED_BY_IP : ZENDO_RECEIVED_BY_IP, by.text);
  } else if (by.kind == ReceivedField::HOST) {
    // Only the return value counts: a host without a registered domain gives no token. The offset
    // is not used.
    if (zendo_registered_domain(options_, by.text, offset) == 0)
      sink_.post(x ? ZENDO_XRECEIVED_BY_HOST : ZENDO_RECEIVED_BY_HOST, by.text);
  } else if (by.kind != ReceivedField::NOTHING) {
    sink_.post(x ? ZENDO_XRECEIVED_BY_OTHER : ZENDO_RECEIVED_BY_OTHER, by.text);
  }
  auto post = [&](int code, std::string_view word) {
    if (!word.empty()) sink_.post({code, word, word});
  };
  post(x ? ZENDO_XRECEIVED_VIA : ZENDO_RECEIVED_VIA, received_.via);
  post(x ? ZENDO_XRECEIVED_WITH : ZENDO_RECEIVED_WITH, received_.with);
  post(x ? ZENDO_XRECEIVED_ID : ZENDO_RECEIVED_ID, received_.id);
  // A field without a "for" part has no @ here, and takeAddress then posts nothing.
  takeAddress(x ? ZENDO_XRECEIVED_FOR : ZENDO_RECEIVED_FOR, received_.for_address);
}

void FieldTokens::postSender(const KnownField& field) {
  // With the search off, takeReceived has not parsed this field, and received_ would still
  // describe an earlier one.
  if (!searchReceived_ || sink_.halted()) return;
  const bool x = field.code != 0;
  const ReceivedField::Sender sender = received_.sender();
  const int64_t time = received_.date.empty() ? -1 : zendo_parse_date(received_.date);
  // A negative item means that the sender has no such name.
  auto postName = [&](int code, int item) {
    if (item >= 0 && !received_.from[item].text.empty()) sink_.post(code, received_.from[item].text);
  };
  auto refused = [](zendo_action action) { return action == ZENDO_SKIP || action == ZENDO_ABORT; };

  bool sent;
  if (x) {
    if (refused(sink_.postPlace(sender.address >= 0 ? ZENDO_XRECEIVED_HAS_IP : ZENDO_XRECEIVED_NO_IP)))
      return;
    sent = true;
  } else if (sender.address >= 0) {
    // True only if this address has just become the sender's. If the sender is already fixed, or
    // the address is special or refused, the names and time below are posted as those of some
    // other host.
    sent = postSenderAddress(received_.from[sender.address].text) == ZENDO_OK;
  } else {
    if (refused(sink_.postPlace(ZENDO_NO_SENDER_IP))) return;
    sent = false;
  }
  if (sent) {
    // The time comes before the names here, so that a refused time drops them. In the other branch
    // the names come first and do not depend on it.
    if (time != -1 && !postTime(x ? ZENDO_XRECEIVED_TIME : ZENDO_SENDER_TIME, time)) return;
    postName(x ? int{ZENDO_XRECEIVED_DOMAIN1} : int{ZENDO_RFDOMAIN1}, sender.name1);
    postName(x ? int{ZENDO_XRECEIVED_DOMAIN2} : int{ZENDO_RFDOMAIN2}, sender.name2);
  } else {
    postName(ZENDO_RFDOMAINX1, sender.name1);
    postName(ZENDO_RFDOMAINX2, sender.name2);
    if (time != -1) postTime(ZENDO_RECEIVED_TIME, time);
  }
}

// Posts the address of a sending host. Returns 0 when it is now the sender's, 15 when another one is or the
// callbacks refuse it, and 7 when it is none of the Internet.
int FieldTokens::postSenderAddress(std::string_view address) {
  zendo_ipv4 ipv4;
  zendo_ipv6 ipv6;
  std::string text;
  // IPv6 is tried only for what is no IPv4 address, so a special IPv4 address ends in
  // ZENDO_BAD_PARAMETER at once.
  bool isIpv4 = zendo_ipv4_from_text(address, ipv4);
  if (isIpv4 && !zendo_ipv4_is_special(ipv4))
    text = zendo_ipv4_to_text(ipv4);
  else if (!isIpv4 && zendo_ipv6_parse(address, ipv6) == address.size() && !zendo_ipv6_is_special(ipv6))
    text = zendo_ipv6_to_text(ipv6);
  else
    return ZENDO_BAD_PARAMETER;
  if (senderFixed_) {
    sink_.post(isIpv4 ? ZENDO_IP : ZENDO_IP6, text);
    return ZENDO_ALTERNATIVE;
  }
  if (!sink_.post(isIpv4 ? ZENDO_SENDER_IP : ZENDO_SENDER_IP6, text)) return ZENDO_ALTERNATIVE;
  // Set only after the sink has accepted the address. After a refusal the next Received field can
  // still name the sender.
  senderFixed_ = true;
  return ZENDO_OK;
}

int FieldTokens::setSender(std::string_view address, int64_t time, std::string_view name1,
                           std::string_view name2) {
  // A sender can be set only while none is fixed, so this has to come after startMessage and
  // before a Received field has named one.
  if (address.empty() || senderFixed_) return ZENDO_BAD_PARAMETER;
  // A refusal by the sink does not stop here: time and names are still posted, and the error of
  // the sink is returned at the end. A time of 0 means now.
  if (int result = postSenderAddress(address); result == ZENDO_BAD_PARAMETER) return result;
  postTime(ZENDO_SENDER_TIME, time != 0 ? time : getTimeOfDay().seconds);
  if (!name1.empty()) sink_.post(ZENDO_RFDOMAIN1, name1);
  if (!name2.empty()) sink_.post(ZENDO_RFDOMAIN2, name2);
  return sink_.error();
}

// ---- SMTP ------------------------------------------------------------------

bool FieldTokens::takeEnvelopeLine(std::string_view line) {
  auto postPath = [&](int emailCode, int userCode, std::string_view path) {
    std::string_view address = trimmed(path);
    if (startsWithNoCase(address, "<")) address = betweenAngles(address);
    address = address.substr(0, address.find_first_of(" \t"));
    // A source route: <@relay.example,@other.example:joe@example.com>
    if (!address.empty() && address[0] == '@')
      address.remove_prefix(std::min(address.find(':') + 1, address.size()));
    // The empty path of MAIL FROM:<> gets a token of its own, and so does a line with nothing
    // behind the colon.
    if (address.empty()) {
      sink_.post(emailCode, "<>");
    } else if (address.find('@') != std::string_view::npos) {
      takeAddress(emailCode, address);
    } else {
      // Without an @ it is a local user name: the token is in lower case, while the original
      // spelling goes along as its source.
      std::string user(address);
      toLower(user);
      sink_.post({userCode, user, address});
    }
  };
  if (startsWithNoCase(line, "helo ")) {
    std::string_view name = trimmed(line.substr(5));
    if (!name.empty()) sink_.post({ZENDO_HELO, name, name});
  } else if (startsWithNoCase(line, "mail from:")) {
    postPath(ZENDO_SMTPFROMEMAIL, ZENDO_SMTPFROMUSER, line.substr(10));
  } else if (startsWithNoCase(line, "rcpt to:")) {
    postPath(ZENDO_RCPTTOEMAIL, ZENDO_RCPTTOUSER, line.substr(8));
  } else {
    // DATA counts only when it stands alone; with anything but blanks behind it the answer is
    // false, as for the other commands.
    return startsWithNoCase(line, "data") && trimmed(line.substr(4)).empty();
  }
  return false;
}

}  // namespace Quellex
