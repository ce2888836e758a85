#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/text.h"
#include "gui/boxsweep/store/message_digest.h"
#include "platform/file.h"
#include "tools/qxfolders/older_ids.h"

namespace Quellex {

// Waits until no other run of this user is under way. Hold the lock as long as yours is.
platform::FileLock waitForTurn();

// Gives messages the ids by which the scanner knows whose sender it has put on a list. One counter serves all
// folders and stores of a user, so that no message passes for another, and the given ids are kept beside his
// settings: they go where those go, and a store may come and go.
//
// A message is known by its digest, for mail programs rename files and use their names again. In another
// folder it is another message, and a new one when it comes back: each time the user has sorted it.
//
// Failures throw std::runtime_error.
class MessageIds {
 public:
  // For a run that writes these folders into this store. It takes over the ids of messages that an older
  // release had learnt from the store.
  MessageIds(const std::vector<std::string>& folders, const std::filesystem::path& store);

  // The next messages lie in this folder.
  void enter(const std::string& folder);
  // The id of a message in this folder, by its digests. Nothing when the folder has had the same one already.
  std::optional<uint32_t> idOf(std::string_view message, const MessageDigests& digests);
  // Call it before the scanner can see new ids: one that is not kept would be given again.
  void save();
  // Call it when the last folder is written: a message that has left a folder is a new one when it comes
  // back.
  void forgetMoved();

 private:
  struct Place {
    std::string folder;
    uint32_t id;
    bool seen = false;  // in this run
  };

  void readIds();
  void readLists();
  void takeOver(const OlderIds& older);
  void saveIds() const;
  Place* find(std::vector<Place>& places) const;

  const std::filesystem::path store_;
  TextMap<std::vector<Place>> places_;  // by the digest of the text
  uint32_t highest_ = 0;                // that was ever given
  uint32_t highestOlder_ = 0;           // that an older release may have given
  bool changed_ = false;
  TextSet folders_;

  // Of the present folder:
  std::string folder_;
  std::filesystem::path olderList_;
  std::set<uint32_t> used_;
};

}  // namespace Quellex
