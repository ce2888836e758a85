/*
 * Turns rule lines into the five sender stores. A loader fills a fresh store, and takeLine, chosen
 * by the store's type, picks the lines of its own kind and passes over the rest, so one file may
 * hold several kinds. The finished store then replaces the one in force by a change of pointer,
 * and whoever still holds the old one can go on reading it. The keeper runs its loaders in turn
 * and joins their outcomes.
 */
#include "engine/core/sender_store_keeper.h"

#include <algorithm>

namespace Quellex {
namespace {

// ---- What a line does to each store

void takeLine(Reputation& store, const RuleLine& line) {
  // A range whose start lies above its end is ignored. Points are narrowed to 8 bits, so 200 is
  // stored as 200 - 256 = -56.
  if (line.is("sip", 5) && line.address(3) <= line.address(4)) {
    if (line.adds())
      store.addresses.addRange(line.address(3), line.address(4), static_cast<int8_t>(line.number(2)));
    if (line.removes()) store.addresses.removeRange(line.address(3), line.address(4));
  } else if (line.is("from", 4)) {
    if (line.adds()) store.senders.add(line.field(3), line.number(2));
    if (line.removes()) store.senders.remove(line.field(3));
  }
}

void takeLine(QXDomainList& store, const RuleLine& line) {
  if (!line.is("dom", 4)) return;
  // Field 4 may be missing: +,dom,-1,.b.test gives the weight -1 and the second number 0.
  if (line.adds()) store.add(line.field(3), line.number(2), line.number(4));
  if (line.removes()) store.remove(line.field(3));
}

void takeLine(QXPinkDomain& store, const RuleLine& line) {
  if (!line.is("pink", 4)) return;
  if (line.adds()) store.add(line.field(3), line.number(2));
  if (line.removes()) store.remove(line.field(3));
}

void takeLine(QXSpoofCheck& store, const RuleLine& line) {
  if (!line.is("frip", 4)) return;
  if (line.adds()) store.addFrip(line.field(3), line.field(2), line.field(4));
  if (line.removes()) store.removeFrip(line.field(3));
}

void takeLine(QXSpfStore& store, const RuleLine& line) {
  if (!line.is("spf", 4)) return;
  const int32_t kind = line.number(3);
  if (line.adds()) store.add(line.field(2), kind, line.field(5), line.field(4));
  // Kind 0 removes all that the domain has; another number removes that kind alone.
  if (line.removes()) kind != 0 ? store.removeKind(line.field(2), kind) : store.removeDomain(line.field(2));
}

// ---- What a merge writes

template <class Store>
void writeLines(const Store& store, gzbf& file, const EngineSettings&) {
  store.writeText(file);
}
// Chosen over the template because a plain function wins when both fit equally well.
void writeLines(const QXSpfStore& store, gzbf& file, const EngineSettings& settings) {
  store.writeText(file, settings.sender);
}
void writeLines(const QXSpoofCheck&, gzbf&, const EngineSettings&) {}  // its files are never merged

template <class Store>
class LineLoader final : public CachedStoreLoader, private RuleLineSink {
 public:
  LineLoader(std::shared_ptr<const Store>& inForce, const Kind& kind)
      : CachedStoreLoader(kind), inForce_(inForce) {}

 private:
  // Comes before the other steps of a load, since putInForce moves next_ away and leaves it null.
  void prepare(StoreCache cache) override { next_ = std::make_shared<Store>(std::move(cache)); }
  RuleFileState read(const RuleFolders& folders, const std::string& name) override {
    return stream_rule_lines(folders, name, *this);
  }
  void line(const RuleLine& line) override { takeLine(*next_, line); }
  void writeText(gzbf& file, const EngineSettings& settings) const override {
    writeLines(*next_, file, settings);
  }
  void exportCdb(QXCdbWriter& writer) const override { next_->exportCdb(writer); }
  void putInForce() override { inForce_ = std::move(next_); }

  std::shared_ptr<const Store>& inForce_;
  std::shared_ptr<Store> next_;
};

}  // namespace

SenderStoreKeeper::SenderStoreKeeper() {
  using Kind = CachedStoreLoader::Kind;
  using Settings = const EngineSettings&;
  const auto add = [this]<class Store>(std::shared_ptr<const Store>& store, const Kind& kind) {
    loaders_.push_back(std::make_unique<LineLoader<Store>>(store, kind));
  };
  // A loader refers to its slot in stores_, which is declared before loaders_ and so outlives it.
  // A copied keeper would load into the first one's slots, so copying is ruled out. The options
  // are read through functions, because they can change between loads.
  add(stores_.reputation, {11, 7, [](Settings now) { return now.rules.extended_rules; }, Kind::whenDue});
  add(stores_.domains, {12, 8, [](Settings now) { return now.rules.enable_domain_cache; }, Kind::whenDue});
  add(stores_.newsletters,
      {13, 0, [](Settings now) { return now.rules.enable_newslettercheck_cache; }, Kind::never});
  add(stores_.pink, {9, 0, [](Settings now) { return now.rules.enable_legitrepute_cache; }, Kind::whenDue});
  add(stores_.spf, {15, 0, [](Settings now) { return now.sender.enable_spf; }, Kind::always});
}

CachedStoreLoader::Outcome SenderStoreKeeper::load(const RuleFolders& folders,
                                                   const EngineSettings& settings) {
  CachedStoreLoader::Outcome all;
  // A store that fails doesn't keep the later ones from loading; it only clears its flag in the
  // joint outcome.
  for (const auto& loader : loaders_) {
    const auto [complete, merged] = loader->load(folders, settings);
    all.complete &= complete;
    all.merged &= merged;
  }
  return all;
}

bool SenderStoreKeeper::isDue(const EngineSettings& settings) const {
  return std::ranges::any_of(loaders_, [&](const auto& loader) { return loader->isDue(settings); });
}

}  // namespace Quellex
