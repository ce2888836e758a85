/*
 * Takes a message through four states. In header, lines are sorted by HeaderFields and stored in
 * held_ without old marks; in waiting, the body joins them until enough is there; score() then
 * asks the judge once and moves on to passing or refused. In passing, bytes go straight to the
 * output; in refused they are dropped while take() still looks for the end.
 */
#include "apps/qxrelay/message_marker.h"

#include <algorithm>
#include <stdexcept>
#include <utility>

#include "apps/common/text_edits.h"

namespace Quellex {

MessageMarker::MessageMarker(MessageEnd end, Judge judge, Output output, int32_t refuseAt)
    : end_(std::move(end)), judge_(std::move(judge)), output_(std::move(output)), refuseAt_(refuseAt) {}

bool MessageMarker::take(std::string_view& input) {
  arrived_.clear();
  const bool ended = end_.take(input, arrived_);
  add(arrived_);
  if (ended && state_ == State::waiting) score();
  return ended;
}

void MessageMarker::add(std::string_view bytes) {
  if (state_ == State::header) addToHeader(bytes);
  if (state_ == State::waiting) {
    const std::string_view judged =
        bytes.substr(0, kScoringTextSize - std::min(held_.size(), kScoringTextSize));
    hold(judged);
    bytes.remove_prefix(judged.size());
    // The 4 is the CR LF CR LF that build_scoring_text() puts between header and body: with no
    // dots taken out, 19'996 held bytes give 20'000.
    if (held_.size() + 4 >= kScoringTextSize) score();
  }
  if (state_ == State::passing && !bytes.empty()) output_(bytes);
}

void MessageMarker::addToHeader(std::string_view& bytes) {
  while (const auto piece = lines_.next(bytes)) {
    // headerSize_ is where this piece will stand in held_, so the positions HeaderFields collects
    // skip old marks and can be used in sendMarked().
    switch (header_.add(*piece, headerSize_)) {
      case HeaderFields::Line::oldMark:
        lostCrLf_ = !endsInCrLf_;
        break;
      case HeaderFields::Line::header:
        hold(piece->text);
        headerSize_ = held_.size();
        endsInCrLf_ = piece->text.ends_with("\r\n");
        lostCrLf_ = false;
        break;
      case HeaderFields::Line::body:
        // An old mark that was left out may have had the CR LF that a mail server needs in front of the end
        // line.
        if (lostCrLf_ && piece->text == ".\r\n") hold("\r\n");
        hold(piece->text);
        state_ = State::waiting;
        return;
    }
  }
}

void MessageMarker::hold(std::string_view bytes) {
  if (!held_.append(bytes)) throw std::runtime_error("a message's header could not be stored");
}

// The header, an empty line and the body, without the end line of the protocol.
std::string MessageMarker::build_scoring_text() {
  const size_t header = std::min<uint64_t>(headerSize_, kScoringTextSize);
  std::string text(header, '\0');
  held_.read(text.data(), 0, header);
  // A leading dot must not hide a field from the engine.
  if (text.starts_with('.')) text.erase(0, 1);
  replace_all(text, "\n.", "\n");
  text += "\r\n\r\n";
  if (text.size() < kScoringTextSize) {
    const size_t body = std::min<uint64_t>(held_.size() - headerSize_, kScoringTextSize - text.size());
    text.resize(text.size() + body);
    held_.read(text.data() + text.size() - body, headerSize_, body);
  }
  text.resize(std::min(text.size(), kScoringTextSize));
  // Takes off the end line but leaves the line feed before it. A text without the end line loses
  // its last byte, so a cut one has 19'999. The four bytes added above keep the subtraction from
  // going below zero.
  text.resize(text.size() - (text.ends_with("\n.\r\n") ? 3 : 1));
  return text;
}

void MessageMarker::score() {
  const Marks marks = judge_(header_, build_scoring_text());
  if (refuseAt_ > 0 && marks.score >= refuseAt_) {
    state_ = State::refused;
    held_.clear();
    return;
  }
  state_ = State::passing;
  sendMarked(marks);
  held_.clear();
}

void MessageMarker::sendMarked(const Marks& marks) {
  const MarksPlace& found = header_.marksPlace();
  const uint64_t place = std::min(found.position(), headerSize_);
  std::string lines = marks.lines;
  if (found.needsEmptyLine()) lines += "\r\n";
  replace_all(lines, "\r\n", found.lineEnd());

  uint64_t sent = 0;
  // Positions must come in rising order: a lower one would set sent back and repeat bytes.
  const auto insert = [&](uint64_t position, std::string_view text) {
    send(sent, position);
    output_(text);
    sent = position;
  };
  bool marked = false;
  for (const uint64_t subject : header_.subjectStarts()) {
    // With the lines "Subject: a", "To : b" and "Subject: c", place is 12 and the subjects are at
    // 9 and 29: prefix, marks, prefix.
    if (!marked && subject > place) {
      insert(place, lines);
      marked = true;
    }
    insert(subject, marks.subjectPrefix);
  }
  if (!marked) insert(place, lines);
  send(sent, held_.size());
}

void MessageMarker::send(uint64_t from, uint64_t to) {
  std::string bytes;
  // Goes in blocks of 64 KiB, so a large header doesn't need one buffer of its size.
  while (from < to) {
    bytes.resize(std::min<uint64_t>(to - from, 65'536));
    if (!held_.read(bytes.data(), from, bytes.size()))
      throw std::runtime_error("a stored header could not be read");
    output_(bytes);
    from += bytes.size();
  }
}

}  // namespace Quellex
