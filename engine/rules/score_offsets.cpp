#include "engine/rules/score_offsets.h"

#include <algorithm>

#include "engine/base/clock.h"
#include "engine/base/result.h"
#include "engine/base/text.h"

namespace Quellex {
namespace {

// Every message without text has this fingerprint.
constexpr std::string_view kEmptyText = "d41d8cd98f00b204e9800998ecf8427e";

// The fingerprint that only a copy with the same text and the same links has.
std::string_view ownOf(const LearntMessage& message) {
  return message.linkedFingerprint.empty() ? message.fingerprint : message.linkedFingerprint;
}

bool hasText(const LearntMessage& message) {
  return !message.fingerprint.empty() && message.fingerprint != kEmptyText;
}

}  // namespace

QXScoreOffsets::QXScoreOffsets(const std::filesystem::path& directory, QXLog& log)
    : store_(log, "qxso.bin.full"), addresses_(log) {
  store_.open(directory);
  addresses_.open(directory);
}

QXScoreOffsets::~QXScoreOffsets() { saveScoreOffsets(); }

void QXScoreOffsets::setMaxScoreOffsets(int32_t entries) {
  limit_ = static_cast<size_t>(std::max(entries, 1));
  addresses_.setLimit(limit_);
}

void QXScoreOffsets::moveTo(const std::filesystem::path& directory) {
  store_.moveTo(directory);
  addresses_.moveTo(directory);
}

// Gives this minute to all that is dated later. A clock that was ahead has dated it, and since the oldest go
// first, it would stay for good.
void QXScoreOffsets::setBackTo(int32_t minute, Offsets& offsets) {
  for (auto& [fingerprint, row] : offsets.rows()) row[kMinute].set(std::min(minute, row[kMinute].all()));
}

void QXScoreOffsets::setOffset(std::string_view fingerprint, int32_t offset) {
  const auto now = static_cast<int32_t>(getTimeOfDay().seconds / 60);
  store_.learn([&](Offsets& offsets) {
    auto& row = offsets[fingerprint];
    if (offsets.rows().size() > limit_) setBackTo(now - 1, offsets);
    row[kOffset].set(offset);
    row[kMinute].set(now);
    offsets.trim(limit_, [](const auto& counts) { return counts[kMinute].all(); });
  });
}

int QXScoreOffsets::train(int32_t weight, const LearntMessage& message, int32_t flag) {
  const bool isLesson = message.lesson != kNoLesson;
  if (isLesson && store_.holdsLesson(message.lesson)) return QX_OK;
  if (hasText(message)) correct(weight, message, flag);
  if (isLesson) store_.setLesson(message.lesson, true);  // noted last: storing an offset twice does no harm
  return QX_OK;
}

void QXScoreOffsets::correct(int32_t weight, const LearntMessage& message, int32_t flag) {
  deleteMessage(message);
  // Spam is stored by both fingerprints. The fuzzy one takes in the subject and ends early, so a copy that
  // the proxy has marked has another one than the same mail when it arrives.
  if (weight > 0 && !message.fuzzyFingerprint.empty()) setOffset(message.fuzzyFingerprint, weight);
  setOffset(weight > 0 ? message.fingerprint : ownOf(message), weight);
  if (flag) {
    for (const auto& address : message.recipients) addresses_.addSpamAddrTo(address, 1, 1);
  }
}

int32_t QXScoreOffsets::offsetOf(std::string_view fingerprint) const {
  const auto offsets = store_.read();
  const auto* row = offsets->find(fingerprint);
  return row ? (*row)[kOffset].all() : 0;
}

int32_t QXScoreOffsets::getMessageOffset(const LearntMessage& message) const {
  if (!hasText(message)) return 0;
  if (const int32_t own = offsetOf(ownOf(message))) return own;
  return std::max({offsetOf(message.fingerprint), offsetOf(message.fuzzyFingerprint), 0});
}

int QXScoreOffsets::deleteMessage(const LearntMessage& message) {
  // An offset of 0 also overrules what other processes have stored.
  for (const auto* key : {&message.fingerprint, &message.linkedFingerprint, &message.fuzzyFingerprint}) {
    if (offsetOf(*key) != 0) setOffset(*key, 0);
  }
  return QX_OK;
}

int QXScoreOffsets::addAddress(int32_t kind, std::string_view address) {
  if (isBlank(address)) return QX_ERR_NULL_HANDLE;
  if (kind == 1) {
    addresses_.addSpamAddrFrom(address, 1, 1);
  } else {
    addresses_.addSpamAddrTo(address, 1, 1);
  }
  return QX_OK;
}

int QXScoreOffsets::deleteAddress(std::string_view address) {
  if (isBlank(address)) return QX_ERR_NULL_HANDLE;
  addresses_.remove(address);
  return QX_OK;
}

int QXScoreOffsets::saveScoreOffsets() {
  const bool messages = store_.save();
  return addresses_.save() && messages ? QX_OK : QX_ERR_NULL_HANDLE;
}

void QXScoreOffsets::keepUp() {
  store_.keepUp();
  addresses_.keepUp();
}

}  // namespace Quellex
