#include "engine/rules/address_scores.h"

#include <algorithm>
#include <utility>

#include "engine/base/text.h"

namespace Quellex {
namespace {

std::string keyOf(std::string_view address) {
  std::string key(trimmed(address));
  toLower(key);
  return key;
}

}  // namespace

void QXAddressScores::setOffset(std::string_view address, Column column, int32_t offset, bool accumulate) {
  const std::string key = keyOf(address);
  if (key.empty()) return;
  store_.learn([&](auto& counts) {
    Count& old = counts[key][column];
    accumulate ? old.add(offset) : old.set(offset);
    trim(counts);
  });
}

void QXAddressScores::trim(NamedCounts<kColumns>& counts) const {
  counts.trim(limit_, [](const auto& row) {
    return std::pair(row[kToOffset].all() != 0 || row[kFromOffset].all() != 0, row[kMessages].all());
  });
}

void QXAddressScores::addSpamAddrTo(std::string_view address, int32_t offset, int32_t accumulate) {
  setOffset(address, kToOffset, offset, accumulate & 0xff);
}

void QXAddressScores::addSpamAddrFrom(std::string_view address, int32_t offset, int32_t accumulate) {
  setOffset(address, kFromOffset, offset, accumulate & 0xff);
}

void QXAddressScores::learn(LessonKey lesson, const std::vector<std::string>& addresses, bool asSenders) {
  const auto note = [&](auto& counts) {
    for (const std::string& address : addresses) {
      Count& offset = counts[keyOf(address)][asSenders ? kFromOffset : kToOffset];
      if (!asSenders || offset.all() == 0) offset.add(1);
    }
    trim(counts);
  };
  store_.learn(note, lesson);
}

std::optional<QXAddressScores::Numbers> QXAddressScores::find(std::string_view address) const {
  const auto counts = store_.read();
  const auto* row = counts->find(keyOf(address));
  if (!row) return {};
  Numbers numbers{};
  std::ranges::transform(*row, numbers.begin(), &Count::all);
  return numbers;
}

int32_t QXAddressScores::getSpamAddrFrom(std::string_view address) const {
  return find(address).value_or(Numbers())[kFromOffset];
}

int32_t QXAddressScores::getOffset(std::string_view address) const {
  const Numbers numbers = find(address).value_or(Numbers());
  Count sum(numbers[kToOffset]);
  sum.add(numbers[kFromOffset]);
  return sum.all();
}

void QXAddressScores::remove(std::string_view address) {
  if (!find(address)) return;
  // The row stays, with zeros. Without it the old offsets would come back from a file that another process
  // has written meanwhile.
  store_.learn([&](auto& counts) {
    for (Count& number : counts[keyOf(address)]) number.set(0);
  });
}

int32_t QXAddressScores::lookup(std::string_view address, int32_t score, bool mayTeach) {
  const std::string key = keyOf(address);
  const auto hasScores = [](const auto& numbers) { return numbers && (*numbers)[kMessages] > 0; };
  auto known = find(key);
  if (!hasScores(known)) known = find(std::string_view(key).substr(key.find('@') + 1));

  if (mayTeach && !key.empty()) {
    store_.learn([&](auto& counts) {
      auto& row = counts[key];
      row[kMessages].add(1);
      row[kScores].add(score);
      trim(counts);
    });
  }
  if (!hasScores(known)) return score;
  // The more messages of the address are known, the nearer the score moves to their mean, up to half of the
  // way.
  const int32_t messages = (*known)[kMessages];
  const int32_t mean = (*known)[kScores] / messages;
  return std::clamp(score + (mean - score) * messages / (2 * (messages + 1)), 1, 99);
}

void QXAddressScores::importLine(std::string_view line) {
  const auto fields = splitViews(line, " ");
  if (fields.size() < 2) return;
  addSpamAddrTo(fields[0], leadingInt(fields[1]), 0);
  if (fields.size() > 2) addSpamAddrFrom(fields[0], leadingInt(fields[2]), 0);
}

}  // namespace Quellex
