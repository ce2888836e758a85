#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>

#include "apps/qxrelay/header_fields.h"
#include "apps/qxrelay/line_splitter.h"
#include "apps/qxrelay/message_end.h"
#include "apps/qxrelay/message_spool.h"
#include "apps/qxrelay/score_tagger.h"
#include "engine/base/limit.h"

namespace Quellex {

// Scores one message while it passes and writes the marks into its header.
//
// The message is held only until its header has ended and enough of it is there to be scored;
// then it goes on, and every later byte at once. But for the marks, and the dots that MessageEnd
// doubles, it leaves as it came.
class MessageMarker {
 public:
  // A message is scored by so many bytes from its beginning.
  static constexpr size_t kScoringTextSize = usualOrSmall(20'000, 200);

  using Judge = std::function<Marks(const HeaderFields& header, std::string_view scoringText)>;
  using Output = std::function<void(std::string_view bytes)>;

  // `judge` is asked once. A message that it scores at `refuseAt` or above goes nowhere; 0 lets
  // every message through.
  MessageMarker(MessageEnd end, Judge judge, Output output, int32_t refuseAt = 0);

  // Takes the message's share off the input. True when it has ended. Throws std::runtime_error
  // when a header too large for the memory can't be stored on disk either.
  bool take(std::string_view& input);

  bool refused() const { return state_ == State::refused; }

 private:
  enum class State { header, waiting, passing, refused };

  void add(std::string_view bytes);
  void addToHeader(std::string_view& bytes);
  void hold(std::string_view bytes);
  std::string build_scoring_text();
  void score();
  void sendMarked(const Marks& marks);
  void send(uint64_t from, uint64_t to);

  MessageEnd end_;
  const Judge judge_;
  const Output output_;
  const int32_t refuseAt_;

  State state_ = State::header;
  std::string arrived_;  // what the last call took; a member so that its memory is used again
  LineSplitter lines_;
  HeaderFields header_;
  MessageSpool held_;        // the header without old marks, then the body
  uint64_t headerSize_ = 0;  // the part of `held_` that is header
  bool endsInCrLf_ = true;   // whether that header does
  bool lostCrLf_ = false;    // it doesn't, but an old mark behind it did, and was left out
};

}  // namespace Quellex
