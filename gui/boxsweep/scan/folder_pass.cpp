#include "gui/boxsweep/scan/folder_pass.h"

#include <algorithm>
#include <cstdlib>
#include <ctime>
#include <utility>

#include "engine/base/text.h"
#include "gui/boxsweep/scan/processed_ids.h"
#include "gui/boxsweep/store/dbx.h"
#include "gui/boxsweep/store/message_digest.h"
#include "gui/common/console_log.h"
#include "gui/common/reg_op.h"

namespace Quellex {

const Pass PreviousFrom = {.name = "PreviousFrom",
                           .folder = 0,
                           .idFile = "oeinbox",
                           .cantOpen = "Unable to open Inbox",
                           .weight = -100,
                           .switchValue = "OEScanInbox",
                           .waitsADay = true,
                           .side = Pass::Side::sender};

const Pass ScanNewSentEmails = {.name = "ScanNewSentEmails",
                                .folder = 1,
                                .idFile = "oesent",
                                .cantOpen = "Unable to open Sent Items folder.",
                                .weight = -120,
                                .switchValue = "OEScanSent",
                                .takesRecipients = true};

const Pass ScanCaughtLegit = {
    .name = "ScanCaughtLegit",
    .folder = 2,
    .idFile = "oeapproved",
    .cantOpen = "Unable to open approve folder.",
    .weight = -200,
    .listing = Pass::Listing{ScanLists::Kind::approved, "Approved addresses added :", "oe_scan_approve",
                             "Still on the blocked list :"}};

const Pass ScanUncaughtSpam = {.name = "ScanUncaughtSpam",
                               .folder = 3,
                               .idFile = "oeblocked",
                               .cantOpen = "Unable to open block folder.",
                               .weight = 200,
                               .side = Pass::Side::none,
                               .listing = Pass::Listing{ScanLists::Kind::blocked, "Blocked addresses added :",
                                                        "oe_scan_block", "Still on the approved list :"}};

namespace {

bool isSwitchedOn(const Pass& pass) {
  if (pass.switchValue == nullptr) return true;
  const std::string value = textOf(RegOp::product().Value(pass.switchValue));
  return value == "1" || isBlank(value);
}

bool isADayOld(const CEmail& email) {
  const auto seconds = email.MailDate ? secondsSince1970(*email.MailDate) : std::nullopt;
  if (!seconds) throw RaisedError(13, "The message " + intToString(email.Id) + " has no date");
  return std::time(nullptr) / 3600 - *seconds / 3600 > 24;
}

bool isDigest(std::string_view text) {
  return text.size() == 32 && std::ranges::all_of(text, [](char c) { return hexDigitValue(c) >= 0; });
}

// The digests of a message. A store that qxfolders wrote has them in place of the Message-ID, and one where
// both are the same.
MessageDigests digestsOf(CDbx& dbx, const CEmail& email) {
  const std::vector<std::string> given = splitString(email.MessageID, " ");
  if (!given.empty() && std::ranges::all_of(given, isDigest)) return {given.front(), given.back()};
  return messageDigests(dbx.getBody(email.DataOffset, SIZE_MAX));
}

// The number of a message. Its lessons have the numbers behind it, one for each folder.
LessonKey numberOf(const std::string& digest) {
  return std::strtoull(digest.substr(0, 16).c_str(), nullptr, 16) / kFolders * kFolders;
}

// At the number of their folder.
const Pass* const kPasses[kFolders] = {&PreviousFrom, &ScanNewSentEmails, &ScanCaughtLegit,
                                       &ScanUncaughtSpam};

bool teachesSpam(const Pass& pass) { return pass.weight > 0; }

// The number by which a store notes that a later lesson to the contrary has replaced this one.
LessonKey replacedNote(LessonKey lesson) { return ~lesson; }

// Whether the engine holds the lesson of a message in that folder, and no later one has replaced it.
bool counts(const Pass& pass, LessonKey number, const Trainer& trainer) {
  const LessonKey lesson = number + pass.folder;
  return !trainer.lacks(lesson, pass.weight) && trainer.lacks(replacedNote(lesson), pass.weight);
}

class FolderPass {
 public:
  FolderPass(const Pass& pass, CDbx& dbx, const ScanContext& context)
      : pass_(pass), dbx_(dbx), context_(context), idFile_(context.confFolder + "/" + pass.idFile) {}

  void run() {
    std::optional<ProcessedIds> processed;
    try {
      processed.emplace(idFile_);
    } catch (const RaisedError& error) {
      LogError(pass_.name, error);
    }
    teachMessages(processed ? &*processed : nullptr);
    if (processed) listSenders(*processed);
  }

 private:
  // Teaches the messages of the folder. Without `processed` nobody knows whose senders were listed before, so
  // none is listed.
  void teachMessages(const ProcessedIds* processed) {
    const bool traced = &pass_ == &ScanUncaughtSpam;
    if (traced) WriteTrace("dbx.EMails.Count = " + std::to_string(dbx_.EMails().size()));
    const OlderNotes notes(idFile_, processed ? processed->all() : std::vector<int32_t>());

    size_t position = 0;
    for (const CDbx::Item item : dbx_.EMails()) {
      ++position;
      if (context_.stop.stop_requested()) return;
      const bool isNew = processed && !processed->contains(item.Id);
      if (traced && isNew) WriteTrace("email_index: " + std::to_string(position));
      try {
        const CEmail email = dbx_.readEmail(item);
        const MessageDigests digests = digestsOf(dbx_, email);
        const LessonKey number = numberOf(digests.current), lesson = number + pass_.folder;
        context_.found[pass_.folder].insert(number);
        renumber(numberOf(digests.older), number);
        for (const LessonKey store : notes.storesWith(item.Id)) context_.trainer.takeOver(lesson, store);
        // Its lesson was replaced before this copy was found, which a mail program has left here.
        if (countsOnOtherSide(number)) context_.trainer.takeOver(lesson, replacedNote(lesson));
        const bool isDue = context_.trainer.lacks(lesson, pass_.weight);
        if ((!isNew && !isDue) || (pass_.waitsADay && !isADayOld(email))) continue;
        const std::vector<std::string> addresses = isNew ? addressesOf(email) : std::vector<std::string>();
        if (isDue) {
          const std::string text = dbx_.getBody(email.DataOffset, kLongestLesson);
          if (dbx_.hasChanged())
            return WriteLog(pass_.name + std::string(" : The folder has changed; the next scan goes on."));
          replaceContrary(number);
          context_.trainer.forget(replacedNote(lesson));
          const bool isNoted = pass_.side != Pass::Side::none;
          context_.trainer.teach(lesson, text, pass_.weight, isNoted ? addresses : std::vector<std::string>(),
                                 pass_.side == Pass::Side::sender);
        }
        if (isNew) newIds_.push_back(item.Id);
        newSenders_.insert(addresses.begin(), addresses.end());
      } catch (const RaisedError& error) {
        LogError(pass_.name, error);
      }
    }
    context_.readFolders.insert(pass_.folder);
  }

  // At the first sight of a message: an older release may have known it by another number.
  void renumber(LessonKey older, LessonKey number) const {
    if (older == number || !context_.trainer.lacks(number + pass_.folder, pass_.weight)) return;
    for (LessonKey folder = 0; folder < kFolders; ++folder) {
      context_.trainer.takeOver(number + folder, older + folder);
      context_.trainer.forget(older + folder);
    }
  }

  // A copy there that isn't taught, or whose lesson was replaced, tells nothing: Inbox may always have one.
  bool countsOnOtherSide(LessonKey number) const {
    return std::ranges::any_of(kPasses, [&](const Pass* other) {
      return teachesSpam(*other) != teachesSpam(pass_) && context_.found[other->folder].contains(number) &&
             counts(*other, number, context_.trainer);
    });
  }

  // Before a message is taught, so that no end of a run comes between the two. It counts as gone from a
  // folder in which this run has found no copy yet.
  void replaceContrary(LessonKey number) const {
    for (const Pass* other : kPasses) {
      if (teachesSpam(*other) == teachesSpam(pass_)) continue;
      const LessonKey lesson = number + other->folder;
      context_.trainer.takeOver(replacedNote(lesson), lesson);
      if (!context_.found[other->folder].contains(number)) context_.trainer.forget(lesson);
    }
  }

  std::vector<std::string> addressesOf(const CEmail& email) const {
    std::vector<std::string> addresses;
    for (const auto part :
         splitViews(pass_.takesRecipients ? email.RecipientEMail : email.SenderEMail, ";")) {
      if (std::string address = FormatEmail(part); !address.empty()) addresses.push_back(std::move(address));
    }
    return addresses;
  }

  void listSenders(ProcessedIds& processed) {
    if (dbx_.EMails().empty() && pass_.mayForget) processed.clear();
    std::vector<std::string> opposed;
    if (!newIds_.empty()) {
      // The id file is written once on trial before anybody is listed. If it can't be written, the next scan
      // would list senders again whom the user has taken off the list.
      processed.add({});
      if (pass_.listing)
        opposed = context_.lists.addSenders(pass_.listing->list, {newSenders_.begin(), newSenders_.end()});
      processed.add(newIds_);
    }
    if (!pass_.listing) return;
    const auto count = static_cast<int32_t>(newSenders_.size());
    context_.limit.ToList(pass_.listing->countLine + (" " + intToString(count)));
    for (const std::string& sender : opposed)
      context_.limit.ToList(pass_.listing->opposedLine + (" " + sender));
    RegOp::product().Value(pass_.listing->countValue, count);
  }

  const Pass& pass_;
  CDbx& dbx_;
  const ScanContext& context_;
  const std::string idFile_;
  std::vector<int32_t> newIds_;
  TextSet newSenders_;
};

}  // namespace

void runPass(const Pass& pass, const std::string& path, const ScanContext& context) try {
  if (!isSwitchedOn(pass) || context.stop.stop_requested()) return;
  WriteTrace(pass.name + (" : dbx_file = " + path));
  CDbx dbx;
  if (!dbx.openFile(path, context.limit)) {
    context.limit.ToList(pass.cantOpen);
    return WriteLog(pass.cantOpen);
  }
  FolderPass(pass, dbx, context).run();
} catch (const RaisedError& error) {
  LogError(pass.name, error);
}

void forgetReplaced(const ScanContext& context) {
  for (const LessonKey folder : context.readFolders) {
    const Pass& left = *kPasses[folder];
    for (const Pass* here : kPasses) {
      const bool isContrary = teachesSpam(*here) != teachesSpam(left);
      for (const LessonKey number : context.found[here->folder]) {
        if (context.found[folder].contains(number)) continue;
        // Where both count, an older release has left no note. Then the one whose copy is still there stays.
        const bool isReplaced = isContrary && counts(*here, number, context.trainer);
        if (counts(left, number, context.trainer) && !isReplaced) continue;
        context.trainer.forget(number + folder);
        context.trainer.forget(replacedNote(number + folder));
      }
    }
  }
}

}  // namespace Quellex
