// A hash table of fixed capacity that forgets by rank. Every item belongs to a
// range. When the table is full, a new item takes the place of the oldest one of
// the lowest range in use, so owners put what they value into higher ranges.
//
// The owner computes hashes and compares keys, which are part of the item. One
// thread at a time.
#pragma once

#include <algorithm>
#include <bit>
#include <cstddef>
#include <cstdint>
#include <vector>

namespace Quellex {

template <class Item>
class SlotTable {
 public:
  // Ranges go from 0 to highestRange. Without one, the table takes more ranges
  // the more items it can hold.
  explicit SlotTable(uint32_t capacity, unsigned highestRange = 0)
      : capacity_(std::max(capacity, 1u)),
        buckets_(std::bit_ceil(capacity_), kNone),
        heads_((highestRange ? highestRange : rangesFor(capacity_)) + 1, kNone) {}

  // The highest range of a table that is not told one.
  static unsigned rangesFor(uint32_t capacity) {
    constexpr uint32_t kSteps[] = {769, 12289, 98317, 393241, 786433, 6291469, 25165843, 50331653};
    const auto step = std::ranges::upper_bound(kSteps, capacity) - std::begin(kSteps);
    return (8u << step) - 2;
  }

  uint32_t size() const { return size_; }
  uint32_t capacity() const { return capacity_; }
  bool full() const { return size_ == capacity_; }
  unsigned highestRange() const { return static_cast<unsigned>(heads_.size()) - 1; }

  // The item of this hash for which isEqual(item) holds; null when there is none.
  // Pointers to items stay valid until the next insert.
  template <class IsEqual>
  Item* find(uint32_t hash, IsEqual isEqual) {
    for (uint32_t at = bucket(hash); at != kNone; at = links_[at].nextInBucket)
      if (links_[at].hash == hash && isEqual(items_[at])) return &items_[at];
    return nullptr;
  }

  // A place for a new item, the newest of its range (the highest one if there is no
  // such range). The place holds an older item, whose memory can be used again, or an
  // empty one. An equal item is not looked for.
  Item& insert(uint32_t hash, unsigned range) {
    const uint32_t at = full() ? evict() : addPlace();
    links_[at].hash = hash;
    links_[at].nextInBucket = bucket(hash);
    bucket(hash) = at;
    append(at, range);
    return items_[at];
  }

  unsigned rangeOf(const Item& item) const { return links_[placeOf(item)].range; }

  // Makes the item the newest of a range, also when it is there already.
  void setRange(const Item& item, unsigned range) {
    const uint32_t at = placeOf(item);
    leaveRange(at);
    append(at, range);
  }

  // Calls visit(item) for the items of a range, the oldest first. It may set the
  // range of the item it is given, but change nothing else.
  template <class Visit>
  void visitRange(unsigned range, Visit visit) {
    if (heads_[range] == kNone) return;
    const uint32_t last = links_[heads_[range]].previous;
    for (uint32_t at = heads_[range], next;; at = next) {
      next = links_[at].next;
      visit(items_[at]);
      if (at == last) return;
    }
  }

  // All items, in no order of ranks. The same holds.
  template <class Visit>
  void visitAll(Visit visit) {
    for (uint32_t at = 0; at < size_; ++at) visit(items_[at]);
  }

  // Forgets all items, but keeps their memory for new ones.
  void clear() {
    if (size_ == 0) return;
    size_ = 0;
    std::ranges::fill(buckets_, kNone);
    std::ranges::fill(heads_, kNone);
  }

 private:
  static constexpr uint32_t kNone = ~0u;

  struct Links {
    uint32_t hash;
    uint32_t nextInBucket;
    uint32_t next, previous;  // a ring through the range; its head is the oldest
    uint32_t range;
  };

  uint32_t& bucket(uint32_t hash) { return buckets_[hash & (buckets_.size() - 1)]; }
  uint32_t placeOf(const Item& item) const { return static_cast<uint32_t>(&item - items_.data()); }

  uint32_t addPlace() {
    if (size_ == items_.size()) {
      items_.emplace_back();
      links_.resize(items_.size());
    }
    return size_++;
  }

  uint32_t evict() {
    const uint32_t at = *std::ranges::find_if(heads_, [](uint32_t head) { return head != kNone; });
    leaveRange(at);
    uint32_t* link = &bucket(links_[at].hash);
    while (*link != at) link = &links_[*link].nextInBucket;
    *link = links_[at].nextInBucket;
    return at;
  }

  void append(uint32_t at, unsigned range) {
    links_[at].range = std::min(range, highestRange());
    uint32_t& head = heads_[links_[at].range];
    if (head == kNone) {
      head = links_[at].next = links_[at].previous = at;
      return;
    }
    const uint32_t newest = links_[head].previous;
    links_[at].next = head;
    links_[at].previous = newest;
    links_[newest].next = links_[head].previous = at;
  }

  void leaveRange(uint32_t at) {
    const Links& links = links_[at];
    uint32_t& head = heads_[links.range];
    if (links.next == at) {
      head = kNone;
      return;
    }
    links_[links.previous].next = links.next;
    links_[links.next].previous = links.previous;
    if (head == at) head = links.next;
  }

  uint32_t capacity_;
  uint32_t size_ = 0;
  std::vector<Item> items_;
  std::vector<Links> links_;
  std::vector<uint32_t> buckets_;
  std::vector<uint32_t> heads_;
};

}  // namespace Quellex
