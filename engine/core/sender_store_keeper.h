#pragma once

#include <memory>
#include <vector>

#include "engine/core/cached_store_loader.h"
#include "engine/sender/sender_policy.h"

namespace Quellex {

// Loads the five stores that rule files fill about senders. One thread at a time may call.
class SenderStoreKeeper {
 public:
  SenderStoreKeeper();
  SenderStoreKeeper(const SenderStoreKeeper&) = delete;

  // Gives the worst outcome of the five.
  CachedStoreLoader::Outcome load(const RuleFolders& folders, const EngineSettings& settings);
  bool isDue(const EngineSettings& settings) const;

  const SenderStores& stores() const { return stores_; }

 private:
  SenderStores stores_;
  std::vector<std::unique_ptr<CachedStoreLoader>> loaders_;
};

}  // namespace Quellex
