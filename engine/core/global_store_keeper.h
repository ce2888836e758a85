#pragma once

#include <memory>
#include <optional>

#include "engine/core/cached_store_loader.h"
#include "engine/message/checks/engine_services.h"
#include "platform/file.h"

namespace Quellex {

// Loads what the rule server has learnt for everybody: the offsets of set 10, else 4, and the word history
// of set 6. One thread at a time may call.
class GlobalStoreKeeper {
 public:
  GlobalStoreKeeper();
  GlobalStoreKeeper(const GlobalStoreKeeper&) = delete;

  CachedStoreLoader::Outcome load(const RuleFolders& folders, const EngineSettings& settings);
  bool isDue(const EngineSettings& settings) const;

  const GlobalStores& stores() const { return stores_; }

 private:
  bool loadWords(const RuleFolders& folders);

  GlobalStores stores_;
  std::unique_ptr<CachedStoreLoader> offsetLoader_;
  bool wantsWords_ = false;
  std::optional<platform::FileStatus> wordFile_;  // that was read last
};

}  // namespace Quellex
