#include "engine/rules/score_offsets.h"

#include <algorithm>
#include <vector>

#include "engine/base/clock.h"
#include "engine/base/php_serialize.h"
#include "engine/base/result.h"

namespace Quellex {
namespace {

// Every message without text has this fingerprint.
constexpr std::string_view kEmptyText = "d41d8cd98f00b204e9800998ecf8427e";

}  // namespace

void MessageOffsets::add(const MessageOffsets& learnt) {
  for (const auto& [fingerprint, entry] : learnt.entries) {
    Entry& own = entries[fingerprint];
    if (entry.lastSet >= own.lastSet) own = entry;
  }
}

void MessageOffsets::write(const TextSink& sink) const {
  std::string text;
  QXPhpWriter php(text);
  php.open(entries.size());
  for (const auto& [fingerprint, entry] : entries) {
    php.writeString(fingerprint);
    php.open(2);
    php.writeInt(0);
    php.writeInt(entry.offset);
    php.writeInt(1);
    php.writeInt(entry.lastSet);
    php.close();
  }
  php.close();
  sink(text);
}

bool MessageOffsets::read(std::string_view text) {
  QXPhpReader php(text);
  size_t count;
  if (!php.open(count)) return false;
  while (!php.close()) {
    std::string_view fingerprint;
    int32_t index;
    Entry entry;
    if (!php.readString(fingerprint) || !php.open(count) || !php.readInt(index) ||
        !php.readInt(entry.offset) || !php.readInt(index) || !php.readInt(entry.lastSet) || !php.close()) {
      return false;
    }
    entries[std::string(fingerprint)] = entry;
  }
  return true;
}

void MessageOffsets::trim(size_t limit) {
  if (entries.size() <= limit) return;
  const size_t surplus = entries.size() - limit + limit / 10;
  std::vector<int32_t> times;
  for (const auto& [fingerprint, entry] : entries) times.push_back(entry.lastSet);
  const auto last = times.begin() + static_cast<ptrdiff_t>(std::min(surplus, times.size()) - 1);
  std::nth_element(times.begin(), last, times.end());
  size_t removed = 0;
  std::erase_if(entries,
                [&](const auto& item) { return item.second.lastSet <= *last && removed++ < surplus; });
}

QXScoreOffsets::QXScoreOffsets(const std::filesystem::path& directory, QXLog& log)
    : store_(log, "qxso.bin.full"), addresses_(log) {
  store_.open(directory);
  addresses_.open(directory);
}

QXScoreOffsets::~QXScoreOffsets() { saveScoreOffsets(); }

void QXScoreOffsets::setOffset(std::string_view fingerprint, int32_t offset) {
  const MessageOffsets::Entry entry{offset, static_cast<int32_t>(getTimeOfDay().seconds / 60)};
  store_.learn([&](MessageOffsets& known, MessageOffsets& unsaved) {
    for (MessageOffsets* offsets : {&known, &unsaved}) {
      offsets->entries[std::string(fingerprint)] = entry;
      offsets->trim(static_cast<size_t>(std::max(limit_.load(), 1)));
    }
  });
}

int QXScoreOffsets::train(int32_t weight, const LearntMessage& message, int32_t flag) {
  if (message.fingerprint.empty() || message.fingerprint == kEmptyText) return QX_OK;
  setOffset(message.fingerprint, weight);
  if (flag) {
    for (const auto& address : message.recipients) addresses_.addSpamAddrTo(address, 1, 1);
  }
  return QX_OK;
}

int32_t QXScoreOffsets::getMessageOffset(std::string_view fingerprint) const {
  if (fingerprint == kEmptyText) return 0;
  const auto known = store_.read();
  const auto found = known->entries.find(fingerprint);
  return found == known->entries.end() ? 0 : found->second.offset;
}

int QXScoreOffsets::deleteMessage(std::string_view fingerprint) {
  // An offset of 0 also overrules what other processes have stored.
  if (getMessageOffset(fingerprint) != 0) setOffset(fingerprint, 0);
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
