/*
 * Takes a Received field of a mail apart into its clauses and finds out who sent it. The date is
 * cut off first, then the words are read one by one; a clause word decides where the next ones go.
 * The words of the from clause, those in its comments included, are gathered as up to three items
 * of known kind. From their kinds and order, and from whether a HELO name was marked, sender()
 * later tells address and names apart.
 */
#include "engine/zendo/tokens/received.h"

#include <algorithm>

#include "engine/base/text.h"
#include "engine/kit/character_set.h"
#include "engine/zendo/text/address.h"
#include "engine/zendo/text/mail_date.h"

namespace Quellex {
namespace {

using Item = ReceivedField::Item;

// Tries addresses before host names, and they must fill the whole text. Something in square
// brackets that is no address becomes OTHER, never HOST.
Item itemOf(std::string_view text) {
  bool bracketed = text.size() > 2 && text.front() == '[' && text.back() == ']';
  if (bracketed) text = text.substr(1, text.size() - 2);
  std::string_view bare = text;
  if (bare.size() > 5 && equalNoCase(bare.substr(0, 5), "ipv6:")) bare.remove_prefix(5);
  zendo_ipv4 ipv4;
  if (zendo_ipv4_parse_strict(bare, ipv4, 10) == bare.size() && !bare.empty())
    return {ReceivedField::IPV4, zendo_ipv4_to_text(ipv4)};
  zendo_ipv6 ipv6;
  // An IPv4 address mapped into IPv6 counts as IPV4.
  if (bare.find(':') != std::string_view::npos && zendo_ipv6_parse(bare, ipv6) == bare.size())
    return {zendo_ipv6_is_mapped(ipv6) ? ReceivedField::IPV4 : ReceivedField::IPV6, zendo_ipv6_to_text(ipv6)};
  std::string name(text);
  bool host = !bracketed && zendo_normalise_host(name);
  return {host ? ReceivedField::HOST : ReceivedField::OTHER, std::move(name)};
}

constexpr CharacterSet kWordEnd(" \t();");

// Splits a value into words and the parentheses around comments.
class Words {
 public:
  explicit Words(std::string_view value) : rest_(value) {}

  int depth() const { return depth_; }
  std::string_view rest() const { return rest_; }

  // Empty at the end.
  std::string_view next() {
    while (!rest_.empty() && (isSpace(rest_[0]) || rest_[0] == '(' || rest_[0] == ')')) {
      if (rest_[0] == '(') ++depth_;
      // A closing parenthesis without an opening one is skipped, so the depth never falls below 0.
      if (rest_[0] == ')' && depth_ > 0) --depth_;
      rest_.remove_prefix(1);
    }
    // An empty word means the end, so a semicolon within a comment has to come as a word of its
    // own.
    if (!rest_.empty() && rest_[0] == ';') return take(1);
    return take(kWordEnd.countOut(rest_));
  }

 private:
  std::string_view take(size_t length) {
    std::string_view word = rest_.substr(0, length);
    rest_.remove_prefix(length);
    return word;
  }

  std::string_view rest_;
  int depth_ = 0;
};

// In the order of the enum below, whose NONE is also their number.
constexpr std::string_view kClauses[] = {"from", "by", "via", "with", "id", "for"};
enum Clause { FROM, BY, VIA, WITH, ID, FOR, NONE };

Clause clauseOf(std::string_view word) {
  for (int i = 0; i < NONE; ++i)
    if (equalNoCase(word, kClauses[i])) return static_cast<Clause>(i);
  return NONE;
}

// Adds a word of the from clause to the items, or leaves it out. The marks helo= and a separate
// helo or ehlo set the flag, and the next item kept is the HELO name.
void addSender(ReceivedField& field, std::string_view word) {
  if (field.from_count == field.from.size() || startsWithNoCase(word, "ident=")) return;
  constexpr std::string_view kHelo = "helo=";
  if (word.size() >= kHelo.size() && equalNoCase(word.substr(0, kHelo.size()), kHelo)) {
    field.helo = true;
    word.remove_prefix(kHelo.size());
  } else if (field.from_count > 0 && (equalNoCase(word, "helo") || equalNoCase(word, "ehlo"))) {
    field.helo = true;
    return;
  }
  // The user that ident named: nobody@[1.2.3.4]
  if (size_t at = word.rfind('@'); at != std::string_view::npos) word.remove_prefix(at + 1);
  if (word.empty() && !field.helo) return;
  // A port may follow the address: [1.2.3.4]:25
  if (size_t close = word.find(']'); word.starts_with('[') && close != std::string_view::npos)
    word = word.substr(0, close + 1);
  Item item = itemOf(word);
  if (field.helo && field.named_helo.kind == ReceivedField::NOTHING) {
    // A greeting that looks like an address must not pass for the sender's. The item itself
    // changes, so it enters the list as OTHER too.
    if (item.isAddress()) item.kind = ReceivedField::OTHER;
    field.named_helo = item;
  }
  // Behind the first item only names and addresses count, not the words of a comment.
  bool plainWord =
      item.kind == ReceivedField::OTHER && !equalNoCase(word, "localhost") && !equalNoCase(word, "unknown");
  if (field.from_count > 0 && plainWord && !field.helo) return;
  // The third place is kept for an address, so further names can't fill it.
  if (field.from_count == 2 && !item.isAddress()) return;
  field.from[field.from_count++] = std::move(item);
}

std::string_view withoutAngles(std::string_view text) {
  if (text.size() > 2 && text.front() == '<' && text.back() == '>') return text.substr(1, text.size() - 2);
  return text;
}

}  // namespace

// A clause takes one word, except from, which goes on until the next clause word outside
// parentheses. Comments in other clauses are skipped.
void zendo_parse_received(std::string_view value, ReceivedField& field) {
  field = {};
  // The date stands behind the last semicolon; comments may hold others.
  if (size_t semicolon = value.rfind(';'); semicolon != std::string_view::npos) {
    field.date = zendo_find_date(value.substr(semicolon + 1));
    value = value.substr(0, semicolon);
  }
  Words words(value);
  Clause clause = NONE;
  for (std::string_view word = words.next(); !word.empty(); word = words.next()) {
    // The parentheses before a word are consumed with it, so this is the depth of the word itself.
    if (words.depth() == 0) {
      // "from by (host [address])": a sender that greets with the word of a clause
      const bool isGreeting =
          clause == FROM && field.from_count == 0 && trimmed(words.rest()).starts_with('(');
      // Within a comment this isn't asked, so a host called by or id there stays part of the
      // sender.
      if (Clause next = clauseOf(word); next != NONE && !isGreeting) {
        clause = next;
        continue;
      }
    } else if (clause != FROM) {
      continue;
    }
    switch (clause) {
      case FROM:
        addSender(field, word);
        continue;
      case BY:
        field.by = itemOf(word);
        break;
      case VIA:
        field.via = word;
        break;
      case WITH:
        field.with = word;
        break;
      case ID:
        field.id = word;
        break;
      case FOR:
        field.for_address = withoutAngles(word);
        break;
      case NONE:
        break;
    }
    clause = NONE;  // one word each
  }
}

ReceivedField::Sender ReceivedField::sender() const {
  Sender result;
  // From the back, so the last address wins over one that stands in front of the comment.
  for (int i = 2; i >= 0 && result.address < 0; --i)
    if (from[i].isAddress()) result.address = i;

  auto name = [&](int i) { return from[i].isName() ? i : -1; };
  auto any = [&](int i) { return from[i].kind != NOTHING ? i : -1; };
  switch (result.address) {
    case 0:
      (helo ? result.name1 : result.name2) = name(1);
      break;
    case 1:
      result.name1 = any(0);
      break;
    case 2:
      // For a (b [address]) the name in front is the HELO name and b the reverse name. With a
      // (HELO b) and the address behind it, they change places.
      result.name1 = helo ? name(1) : any(0);
      result.name2 = helo ? any(0) : any(1);
      break;
    default:
      // Without an address the first two items serve as names, in their order.
      for (int i = 0; i < 3; ++i) {
        if (from[i].kind == NOTHING) continue;
        (result.name1 < 0 ? result.name1 : result.name2) = i;
        if (result.name2 >= 0) break;
      }
  }
  return result;
}

}  // namespace Quellex
