#pragma once

#include <optional>
#include <stop_token>
#include <string>

#include "gui/boxsweep/scan/scan_lists.h"
#include "gui/boxsweep/scan/trainer.h"
#include "gui/boxsweep/store/store_file.h"

namespace Quellex {

// What a folder's messages mean, and how the scan of it is told.
struct Pass {
  // Of the two folders into which the user sorts.
  struct Listing {
    ScanLists::Kind list;
    const char* countLine;
    const char* countValue;   // of the product's key
    const char* opposedLine;  // for a sender who stays on the opposite list
  };

  const char* name;
  const char* idFile;
  const char* cantOpen;
  int weight;
  const char* switchValue = nullptr;  // of the product's key: the pass runs while that is blank or "1"
  bool waitsADay = false;             // for the user to sort out what is spam
  bool takesRecipients = false;       // in place of the senders
  void (Trainer::*note)(const std::string& address) = nullptr;
  std::optional<Listing> listing = {};
  bool mayForget = true;  // an empty folder empties the id file

  // Else the engine keeps nothing of a message but its score offset.
  bool teaches() const { return weight >= 100 || weight < -100; }
};

extern const Pass PreviousFrom, ScanNewSentEmails, ScanCaughtLegit, ScanUncaughtSpam;

// What the passes of one run work with.
struct ScanContext {
  std::string confFolder;
  ScanLimit limit;  // and the way to the status lines
  Trainer& trainer;
  ScanLists& lists;
  std::stop_token stop;
};

// Learns the messages of a store file that no earlier pass has. A message is recorded only when its lesson
// is on disk and its sender on the list, so a kill loses nothing and repeats one batch at most. Failures are
// logged; only EngineFailure comes out.
void runPass(const Pass& pass, const std::string& path, const ScanContext& context);

}  // namespace Quellex
