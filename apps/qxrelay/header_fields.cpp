#include "apps/qxrelay/header_fields.h"

#include <algorithm>

#include "apps/qxrelay/rfc822_address.h"
#include "engine/base/text.h"

namespace Quellex {

namespace {

// The most bytes of senders and of a date, and the most subjects, that are kept. No real mail has so many.
constexpr size_t kMostKept = 100'000;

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

// Mailbox files have it above each message, and some programs send it along.
bool isMailboxLine(std::string_view line) { return line.starts_with("From ") || line.starts_with(">From "); }

// Those with an "@", so neither "nobody" nor the first half of "Lee, Ann <ann@example.org>".
std::vector<std::string> addressesOf(std::string_view field) {
  const auto isAt = [](const Rfc822Token& token) {
    return token.type == Rfc822Token::Type::special && token.text == "@";
  };
  std::vector<std::string> addresses;
  for (const Rfc822Address& entry : rfc822_parse_addresses(rfc822_tokenize(field))) {
    if (std::ranges::any_of(entry.address, isAt)) addresses.push_back(rfc822_get_address(entry));
  }
  return addresses;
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
    if (start == 0 && isMailboxLine(piece.text)) {
      field_ = Field::other;
      return Line::header;
    }
    if (!isHeaderLine(piece.text)) {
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
    const std::vector<std::string> addresses = addressesOf(field);
    const bool replyTo = startsWithNoCase(field, "reply-to");
    if (!addresses.empty() && (replyTo || sender.empty())) sender = addresses.back();
  }
  toLower(sender);
  return sender;
}

std::string HeaderFields::first_author() const {
  for (const std::string& field : senderFields_) {
    if (startsWithNoCase(field, "reply-to")) continue;
    const std::vector<std::string> addresses = addressesOf(field);
    if (!addresses.empty()) return lowered(addresses.front());
  }
  return {};
}

std::string HeaderFields::date() const { return std::string(trimmed(behindColon(dateLine_))); }

}  // namespace Quellex
