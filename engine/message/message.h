#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "engine/message/record/evidence.h"
#include "engine/message/record/message_record.h"
#include "engine/message/record/sender_findings.h"
#include "engine/rules/learnt_message.h"

namespace Quellex {

class EngineServices;
struct EngineSettings;
struct Hearing;
struct SenderPolicy;
struct RuleCopy;

inline constexpr unsigned kShortestMessage = 4;

// One raw message of a header text and a body.
std::string joinMessage(const char* headers, std::string_view body);

// One message on its way through the engine: read once, then judged. Belongs to one
// thread; any number of messages may be scored at once. The engine must outlive it.
class QXMessage {
 public:
  explicit QXMessage(EngineServices& engine);

  // Scores a raw message, from 0 to 100. Returns 0; 1001 when the engine is not initialised;
  // 1009 for a message shorter than 4 bytes (score 0); 10016, with a score, when the network left a question
  // open. Without `autoTrain` the engine remembers nothing of the message.
  int computeScore(const char* text, unsigned length, unsigned* score, bool autoTrain = true);

  // Scores a raw message that will be learnt. With `autoTrain` the engine may learn it on
  // its own as after an ordinary scoring.
  int computeScoreForTraining(const char* text, unsigned length, unsigned* score, bool autoTrain);

  // After a scoring: getExtraInfo() no longer names what the engine has learnt from the user's mail. For
  // callers who may know the score, but not the lessons.
  void hideLearnt() { Quellex::hideLearnt(verdict_); }

  // Reads the message without scoring it. 1001 for a negative length, else 0.
  int preparse(const char* text, int length);

  // Reads the message and returns its fingerprint; empty before initialisation.
  std::string getFingerprint(const char* text, unsigned length);

  // Of the message that was read last: the digest of the domains to which it links. Empty without
  // any, and before initialisation.
  std::string getUrlFingerprint() const;

  // One of the message's information items by name, in any letter case, zero-terminated.
  // `*length` is the buffer's size and becomes the size needed. 0; 1002 for a null length or
  // an unknown name; 1003 for a null buffer that the length claims to be big enough; 1004 when
  // the buffer is too small: it then holds the beginning (nothing when its size is 0).
  int getExtraInfo(const char* name, char* buffer, unsigned* length) const;

  // Only "spam_threshold"; 1002 for any other name.
  int setOption(const char* name, const char* value);
  int getOption(const char* name, char* buffer, unsigned* length) const;

  // The host that delivers the message, as far as the caller knows.
  int setSmtpIPaddr(const char* address);
  // The SMTP lines before the message.
  int setSmtpEnvelope(const char* envelope);

  // Asks the greylist about that host and the envelope's sender and first recipient: 1 when they have come
  // back after the delay, or greylisting is off; 0 when not; 3 when the list is full; 1001 without host or
  // envelope.
  int greylistCheck();
  // Reads the message. `*result` becomes the offset of a known sender of newsletters, -1 when that sender
  // doesn't send from this host, else 0. Returns 0; 1001 before initialisation.
  int newsletterCheck(const char* text, unsigned length, int* result);
  // See QXDkimGlue::sign.
  int dkimSign(const char* text, unsigned length, const char* privateKey, const char* selector,
               const char* domain, unsigned relaxedHeader, unsigned relaxedBody, unsigned sha256,
               int bodyLimit, char* buffer, int* size);

  // The result of the last scoring.
  unsigned finalScore() const { return verdict_.score; }
  const Verdict& verdict() const { return verdict_; }
  // What the learning stores want to know of the message that was read last.
  const LearntMessage& learntMessage() const { return learnt_; }
  const MessageRecord& record() const { return record_; }

 private:
  enum class Purpose { scoring, training };

  void read(std::string_view whole, const EngineSettings& settings, const SenderPolicy& policy,
            const RuleCopy& rules);
  void readAlone(std::string_view text);
  MessageRecord scan(std::string_view text, const EngineSettings& settings, bool withDigests) const;
  std::string blueprint() const;
  void dropIgnoredHosts(const SenderPolicy& policy, const RuleCopy& rules);
  int judgeMessage(std::string_view text, Purpose purpose, bool autoTrain, unsigned* score);
  bool isSpam() const { return static_cast<int32_t>(verdict_.score) >= spamThreshold_; }
  void postAssertions(const Hearing& hearing);
  void noteRelay() const;
  void countForStatistics(const EngineSettings& settings) const;
  void teachEngine(const EngineSettings& settings, int32_t score);

  EngineServices& engine_;
  std::string clientAddress_;
  std::string envelope_;
  int32_t spamThreshold_;

  MessageRecord record_;
  std::string undigested_;  // the text, where the record lacks its digests
  LearntMessage learnt_;
  Verdict verdict_;
  SenderFindings senderFindings_;
  bool phishing_ = false;
};

}  // namespace Quellex
