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
    hold(bytes);
    if (held_.size() + 4 >= kScoringTextSize) score();
  } else if (state_ == State::passing && !bytes.empty()) {
    output_(bytes);
  }
}

void MessageMarker::addToHeader(std::string_view& bytes) {
  while (const auto piece = lines_.next(bytes)) {
    const HeaderFields::Line line = header_.add(*piece, headerSize_);
    if (line == HeaderFields::Line::oldMark) continue;
    hold(piece->text);
    if (line == HeaderFields::Line::body) {
      state_ = State::waiting;
      return;
    }
    headerSize_ = held_.size();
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
  uint64_t place = std::min(found.position(), headerSize_);
  std::string lines = marks.lines;
  if (found.needsEmptyLine()) lines += "\r\n";
  if (hasLostLastCrLf()) {
    place = headerSize_;
  } else {
    replace_all(lines, "\r\n", found.lineEnd());
  }

  uint64_t sent = 0;
  const auto insert = [&](uint64_t position, std::string_view text) {
    send(sent, position);
    output_(text);
    sent = position;
  };
  bool marked = false;
  for (const uint64_t subject : header_.subjectStarts()) {
    if (!marked && subject > place) {
      insert(place, lines);
      marked = true;
    }
    insert(subject, marks.subjectPrefix);
  }
  if (!marked) insert(place, lines);
  send(sent, held_.size());
}

// True when the last CR LF before the end line was that of an old mark. A mail server sees the end line only
// behind a CR LF, so the marks have to bring one.
bool MessageMarker::hasLostLastCrLf() {
  char end[5];
  if (headerSize_ < 2 || held_.size() != headerSize_ + 3 || !held_.read(end, headerSize_ - 2, sizeof end))
    return false;
  return end[0] != '\r' && std::string_view(end, sizeof end).ends_with("\n.\r\n");
}

void MessageMarker::send(uint64_t from, uint64_t to) {
  std::string bytes;
  while (from < to) {
    bytes.resize(std::min<uint64_t>(to - from, 65'536));
    if (!held_.read(bytes.data(), from, bytes.size()))
      throw std::runtime_error("a stored header could not be read");
    output_(bytes);
    from += bytes.size();
  }
}

}  // namespace Quellex
