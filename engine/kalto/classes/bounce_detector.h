#pragma once

#include <array>
#include <bitset>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "engine/base/blowfish.h"
#include "engine/kalto/classes/class_terms.h"

namespace Quellex {

// The share of bounce wording among some words. The last words are remembered in a ring, so that a word
// counts once however many phrases hold it.
class WordingShare {
 public:
  static constexpr size_t kLargestRing = 1016;
  explicit WordingShare(size_t ring) : size_(ring) {}

  void restart();
  void addWord(bool isWording);
  // The last words are wording.
  void mark(size_t words);
  int percent() const;

 private:
  size_t size_;
  std::bitset<kLargestRing> ring_;
  size_t last_ = 0;  // the place of the last word
  size_t words_ = 0;
  size_t hits_ = 0;  // that have left the ring
};

// Tells reports about the delivery of a message: by their wording, their sender and their status part.
class BounceDetector {
 public:
  // No token is valid without both a key and a tag.
  BounceDetector(size_t ring, std::string_view key, std::string_view tag);
  void reset();

  void token(const cnt_token& token, cnt_state state);
  void header(int nameType, int valueType, std::string_view value);
  void part(int kind);
  // The subject's first colon: when all before it is bounce wording, the whole subject counts as that.
  void colon();

  cnt_verdict verdict() const;
  bool foundToken() const { return seen_.foundToken; }

 private:
  enum class Part { other, file, status, returnedMessage };
  enum class Next { anything, tokenField, spamField, action, status };
  enum class Action { none, delivered, other };

  void structure(int code, cnt_state state);
  void phrase(const cnt_token& token, cnt_state state);
  void word(const cnt_token& token, cnt_state state);
  void sender(const cnt_token& token);
  void statusField(const cnt_token& token);
  void quotedField(int type);
  void status(std::string_view code);
  bool countsWords(cnt_state state) const;
  int& phrasesOf(int id) { return seen_.phrases[id - CNT_BOUNCE_GENERAL]; }
  int wordingScore() const;
  int spamScore() const;

  std::shared_ptr<const BlowfishCipher> key_;
  std::string tag_;
  WordingShare share_;

  struct Seen {
    std::optional<int> subjectShare, bodyShare;  // of the first of each
    std::optional<bool> labelIsWording;
    std::array<int, 8> phrases{};  // by class
    bool inReturnedText = false;
    bool isReport = false;
    bool emptySender = false, machineSender = false;
    bool spamSubject = false, spamField = false;
    bool foundToken = false;
    Part part = Part::other;
    int depth = 1;  // above 1 once a body has begun
    Next next = Next::anything;
    int statusClass = CNT_NOT_BOUNCE;
    Action action = Action::none;
    std::string recipient, innerSender;
  } seen_;
};

}  // namespace Quellex
