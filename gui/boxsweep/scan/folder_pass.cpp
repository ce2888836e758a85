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

bool teachesSpam(LessonKey folder) { return folder == ScanUncaughtSpam.folder; }

// The number under which the stores that hold a lesson know it while it is set aside.
LessonKey asideOf(LessonKey lesson) { return ~lesson; }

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

    std::set<LessonKey> seen;
    size_t position = 0;
    for (const CDbx::Item item : dbx_.EMails()) {
      ++position;
      if (context_.stop.stop_requested()) return;
      const bool isNew = processed && !processed->contains(item.Id);
      if (traced && isNew) WriteTrace("email_index: " + std::to_string(position));
      try {
        const CEmail email = dbx_.readEmail(item);
        const MessageDigests digests = digestsOf(dbx_, email);
        const LessonKey number = numberOf(digests.current), older = numberOf(digests.older);
        const LessonKey lesson = number + pass_.folder;
        seen.insert({number, older});
        context_.trainer.takeOver(lesson, older + pass_.folder);
        for (const LessonKey store : notes.storesWith(item.Id)) context_.trainer.takeOver(lesson, store);
        for (const LessonKey known : {lesson, older + pass_.folder}) {
          if (context_.replaced.contains(known)) context_.trainer.takeOver(lesson, asideOf(known));
        }
        const bool isDue = context_.trainer.lacks(lesson, pass_.weight);
        if ((!isNew && !isDue) || (pass_.waitsADay && !isADayOld(email))) continue;
        const std::vector<std::string> addresses = isNew ? addressesOf(email) : std::vector<std::string>();
        if (isDue) {
          const std::string text = dbx_.getBody(email.DataOffset, kLongestLesson);
          if (dbx_.hasChanged())
            return WriteLog(pass_.name + std::string(" : The folder has changed; the next scan goes on."));
          setOppositeAside({number, older});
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
    context_.seen[pass_.folder].merge(seen);
  }

  // Before a message is taught. A folder that this run can't read counts as left.
  void setOppositeAside(const std::set<LessonKey>& numbers) const {
    for (LessonKey folder = 0; folder < kFolders; ++folder) {
      if (teachesSpam(folder) == teachesSpam(pass_.folder)) continue;
      for (const LessonKey number : numbers) {
        if (context_.seen.contains(folder) && context_.seen.at(folder).contains(number)) continue;
        const LessonKey lesson = number + folder;
        context_.trainer.takeOver(asideOf(lesson), lesson);
        context_.trainer.forget(lesson);
        context_.replaced.insert(lesson);
      }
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
  for (const LessonKey lesson : context.replaced) context.trainer.forget(asideOf(lesson));
}

}  // namespace Quellex
