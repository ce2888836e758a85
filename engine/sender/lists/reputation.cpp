#include "engine/sender/lists/reputation.h"

#include <algorithm>
#include <cstdio>

#include "engine/base/data_file.h"
#include "engine/base/name_forms.h"
#include "engine/base/text.h"

namespace Quellex {
namespace {

// One key for each: under one key for all, the database would take quadratic time to build.
std::string keyOfWideRange(size_t index) { return "\nwide " + std::to_string(index); }
std::string keyOf(uint32_t address) { return intToString(static_cast<int32_t>(address)); }

// In the cache such a key is an IP address's. Mail from "x@1234" must not borrow its reputation.
bool isNumber(std::string_view key) { return key.find_first_not_of("-0123456789") == key.npos; }

}  // namespace

bool QXSenderRep::add(std::string_view sender, int32_t value) {
  if (isNumber(sender)) return false;
  table_.set(lowered(sender), intToString(value));
  return true;
}

bool QXSenderRep::remove(std::string_view sender) {
  return !isNumber(sender) && table_.erase(lowered(sender));
}

std::optional<int32_t> QXSenderRep::lookup(std::string_view sender, bool exact) const {
  if (table_.unused()) return {};
  const std::string address = lowered(sender);
  for (const std::string_view form : formsOf(address)) {
    if (const auto value = isNumber(form) ? std::nullopt : table_.find(form)) return leadingInt(*value);
    if (exact) break;
  }
  return {};
}

int32_t QXSenderRep::lookupAddresses(const std::vector<std::string>& addresses, std::string& found) const {
  for (const std::string& address : addresses) {
    if (const auto value = lookup(address)) {
      found = address;
      return -std::max(*value, -INT32_MAX);
    }
  }
  found = "none";
  return 0;
}

void QXSenderRep::writeText(gzbf& file) const {
  table_.forEach([&](const std::string& sender, const std::string& value) {
    file.write("+,from," + value + ',' + sender + '\n');
  });
}

QXSenderIPRep::QXSenderIPRep(StoreCache cache) : cache_(std::move(cache)) {
  for (size_t index = 0; cache_; ++index) {
    const auto values = cache_->findAll(keyOfWideRange(index));
    IpRange range{};
    if (values.empty() ||
        std::sscanf(values[0].c_str(), "%u,%u,%hhd", &range.start, &range.end, &range.code) != 3)
      break;
    wide_.insert(wide_.end(), range);
  }
}

void QXSenderIPRep::addRange(uint32_t start, uint32_t end, int8_t value) {
  if (start != 0) paint(isNarrow(start, end) ? narrow_ : wide_, {start, end, value});
}

void QXSenderIPRep::removeRange(uint32_t start, uint32_t end) {
  takeOut(narrow_, start, end);
  takeOut(wide_, start, end);
  if (cache_) paint(removed_, {start, end, 0});
}

std::optional<int32_t> QXSenderIPRep::lookup(uint32_t address) const {
  if (const auto found = findRangeContaining(narrow_, address); found != narrow_.end()) return found->code;
  if (cache_ && findRangeContaining(removed_, address) == removed_.end()) {
    if (const auto values = cache_->findAll(keyOf(address)); !values.empty())
      return leadingInt(values.back());
  }
  if (const auto found = findRangeContaining(wide_, address); found != wide_.end()) return found->code;
  return {};
}

void QXSenderIPRep::writeText(gzbf& file) const {
  // The wide ones first: what a removal left of one may be read back as narrow.
  for (const IpRanges* ranges : {&wide_, &narrow_}) {
    for (const IpRange& range : *ranges)
      file.write(formatString("+,sip,%d,%u,%u\n", range.code, range.start, range.end));
  }
}

void QXSenderIPRep::exportCdb(QXCdbWriter& writer) const {
  for (const IpRange& range : narrow_) {
    const std::string value = intToString(range.code);
    for (uint64_t address = range.start; address <= range.end; ++address) {
      writer.add(keyOf(static_cast<uint32_t>(address)), value);
    }
  }
  for (size_t index = 0; const IpRange& range : wide_) {
    writer.add(keyOfWideRange(index++), formatString("%u,%u,%d", range.start, range.end, range.code));
  }
}

}  // namespace Quellex
