#include "apps/qxrelay/header_fields.h"

#include <algorithm>

#include "apps/qxrelay/rfc822_address.h"
#include "engine/base/limit.h"
#include "engine/base/text.h"

namespace Quellex {

namespace {

// The most bytes of senders and of a date, and the most subjects, that are kept. No real mail has so many.
constexpr size_t kMostKept = usualOrSmall(100'000, 300);

// A field's name, blanks and a colon, or the continuation of a field.
bool isHeaderLine(std::string_view line) {
  // A line of blanks goes on with its field, too. Mail programs read on behind it, and a spammer
  // could hide the sender or forged marks there.
  if (line.front() == ' ' || line.front() == '\t') return true;
  if (isSpace(line.front())) return !isBlank(line);
  size_t i = 1;
  while (i < line.size() && line[i] != ':' && !isSpace(line[i])) ++i;
  while (i < line.size() && isSpace(line[i])) ++i;
  return i < line.size() && line[i] == ':';
}

// Whether a line is the one that mailbox files have above each message. Some programs send it along.
bool isMailboxLine(std::string_view line) { return line.starts_with("From ") || line.starts_with(">From "); }

bool isAt(const Rfc822Token& token) { return token.type == Rfc822Token::Type::special && token.text == "@"; }

// The last address with an "@". It is neither "nobody", nor the friend's address that a forger takes as his
// name in "Ann <ann@x.org> <eve@y.org>".
std::string lastAddress(const std::vector<Rfc822Token>& tokens) {
  std::string address;
  for (const Rfc822Address& entry : rfc822_parse_addresses(tokens)) {
    if (std::ranges::any_of(entry.address, isAt)) address = rfc822_get_address(entry);
  }
  return address;
}

// Leaves out all authors but the first. A comma in front of his address, as in "Lee, Ann <ann@example.org>",
// belongs to his name.
void keepFirstAuthor(std::vector<Rfc822Token>& tokens) {
  bool hasAddress = false, inBrackets = false;
  const auto end = std::ranges::find_if(tokens, [&](const Rfc822Token& token) {
    if (token.type != Rfc822Token::Type::special) return false;
    hasAddress |= token.text == "@";
    inBrackets = token.text == "<" || (inBrackets && token.text != ">");
    return hasAddress && !inBrackets && (token.text == "," || token.text == ";");
  });
  tokens.erase(end, tokens.end());
}

std::string_view behindColon(std::string_view line) { return line.substr(line.find(':') + 1); }

}  // namespace

HeaderFields::Field HeaderFields::beginField(std::string_view line, uint64_t position) {
  if (startsWithNoCase(line, "x-quellex")) return Field::oldMark;
  const std::string_view name = line.substr(0, line.find(':'));
  if (equalNoCase(name, "from") || equalNoCase(name, "reply-to")) {
    if (senderBytes_ >= kMostKept) return Field::other;
    senderFields_.emplace_back();
    return Field::sender;
  }
  if (equalNoCase(name, "date")) return dateLine_.empty() ? Field::date : Field::other;
  if (equalNoCase(name, "subject") && subjectStarts_.size() < kMostKept) {
    const std::string_view text = behindColon(line);
    const size_t blanks = std::min(text.find_first_not_of(" \t"), text.size());
    subjectStarts_.push_back(position + name.size() + 1 + blanks);
  }
  return Field::other;
}

HeaderFields::Line HeaderFields::add(LinePiece piece, uint64_t position) {
  const uint64_t start = position;
  if (piece.begins && piece.text.starts_with('.')) {
    piece.text.remove_prefix(1);
    ++position;
  }
  if (piece.begins) {
    if (!isHeaderLine(piece.text)) {
      if (start == 0 && isMailboxLine(piece.text)) {
        field_ = Field::other;
        return Line::header;
      }
      marksPlace_.read(piece, start);
      return Line::body;
    }
    if (!isSpace(piece.text.front())) {
      field_ = beginField(piece.text, position);
    } else if (field_ == Field::date) {
      field_ = Field::other;  // the digest is made of the first line alone
    }
  }
  if (field_ == Field::oldMark) return Line::oldMark;
  marksPlace_.read(piece, start);
  if (field_ == Field::date && dateLine_.size() < kMostKept) dateLine_ += piece.text;
  if (field_ == Field::sender && senderBytes_ < kMostKept) {
    senderFields_.back() += piece.text;
    senderBytes_ += piece.text.size();
  }
  return Line::header;
}

std::string HeaderFields::extract_senders() const {
  std::string sender;
  for (const std::string& field : senderFields_) {
    const bool replyTo = startsWithNoCase(field, "reply-to");
    if (!replyTo && !sender.empty()) continue;
    if (std::string address = lastAddress(rfc822_tokenize(field)); !address.empty()) sender = address;
  }
  toLower(sender);
  return sender;
}

std::string HeaderFields::first_author() const {
  for (const std::string& field : senderFields_) {
    if (startsWithNoCase(field, "reply-to")) continue;
    std::vector<Rfc822Token> tokens = rfc822_tokenize(field);
    keepFirstAuthor(tokens);
    if (const std::string address = lastAddress(tokens); !address.empty()) return lowered(address);
  }
  return {};
}

std::string HeaderFields::date() const { return std::string(trimmed(behindColon(dateLine_))); }

}  // namespace Quellex
