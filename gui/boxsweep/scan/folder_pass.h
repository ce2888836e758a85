#pragma once

#include <array>
#include <optional>
#include <set>
#include <stop_token>
#include <string>

#include "gui/boxsweep/scan/scan_lists.h"
#include "gui/boxsweep/scan/trainer.h"
#include "gui/boxsweep/store/store_file.h"

namespace Quellex {

// What a folder's messages mean, and how the scan of it is told.
struct Pass {
  // The list that a folder fills; only the two folders into which the user sorts have one.
  struct Listing {
    ScanLists::Kind list;
    const char* countLine;
    const char* countValue;   // of the product's key
    const char* opposedLine;  // for a sender who stays on the opposite list
  };

  const char* name;
  LessonKey folder;  // below kFolders; a message in another one is another lesson
  const char* idFile;
  const char* cantOpen;
  int weight;
  const char* switchValue = nullptr;  // of the product's key: the pass runs while that is blank or "1"
  bool waitsADay = false;             // for the user to sort out what is spam
  bool takesRecipients = false;       // in place of the senders
  enum class Side { none, sender, recipient } side = Side::recipient;  // on which the engine notes them
  std::optional<Listing> listing = {};
  bool mayForget = true;  // an empty folder empties the id file
};

inline constexpr LessonKey kFolders = 4;

extern const Pass PreviousFrom, ScanNewSentEmails, ScanCaughtLegit, ScanUncaughtSpam;

// What the passes of one run work with.
struct ScanContext {
  std::string confFolder;
  ScanLimit limit;  // and the way to the status lines
  Trainer& trainer;
  ScanLists& lists;
  std::stop_token stop;
  // The messages that this run has found, by Pass::folder, and the folders that it has read to their end. One
  // that the user has deleted is among these, too.
  std::array<std::set<LessonKey>, kFolders>& found;
  std::set<LessonKey>& readFolders;
};

// Teaches the messages of a store file that the engine lacks, and puts senders on the list that no earlier
// pass has. Neither waits for the other: a list or an id file that can't be written is tried again by the
// next run, and no lesson counts twice for it. Failures are logged.
void runPass(const Pass& pass, const std::string& path, const ScanContext& context);

// After the passes. A message that has left the block folder and is taught as wanted elsewhere is a new
// lesson when it comes back, and so the other way round. The replaced lesson is kept only as long as a copy
// lies in its folder, where a mail program may leave one for a while: that is not to be taught again.
void forgetReplaced(const ScanContext& context);

}  // namespace Quellex
