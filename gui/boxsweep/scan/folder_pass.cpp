#include "gui/boxsweep/scan/folder_pass.h"

#include <ctime>

#include "engine/base/text.h"
#include "gui/boxsweep/scan/processed_ids.h"
#include "gui/boxsweep/store/dbx.h"
#include "gui/common/console_log.h"
#include "gui/common/reg_op.h"

namespace Quellex {

const Pass PreviousFrom = {.name = "PreviousFrom",
                           .idFile = "oeinbox",
                           .cantOpen = "Unable to open Inbox",
                           .weight = -100,
                           .switchValue = "OEScanInbox",
                           .waitsADay = true,
                           .note = &Trainer::noteSender};

const Pass ScanNewSentEmails = {.name = "ScanNewSentEmails",
                                .idFile = "oesent",
                                .cantOpen = "Unable to open Sent Items folder.",
                                .weight = -120,
                                .switchValue = "OEScanSent",
                                .takesRecipients = true,
                                .note = &Trainer::noteRecipient};

const Pass ScanCaughtLegit = {
    .name = "ScanCaughtLegit",
    .idFile = "oeapproved",
    .cantOpen = "Unable to open approve folder.",
    .weight = -200,
    .note = &Trainer::noteRecipient,
    .listing = Pass::Listing{ScanLists::Kind::approved, "Approved addresses added :", "oe_scan_approve"}};

const Pass ScanUncaughtSpam = {
    .name = "ScanUncaughtSpam",
    .idFile = "oeblocked",
    .cantOpen = "Unable to open block folder.",
    .weight = 200,
    .listing = Pass::Listing{ScanLists::Kind::blocked, "Blocked addresses added :", "oe_scan_block"}};

namespace {

constexpr size_t kLargestBatch = 5'000;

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

class FolderPass {
 public:
  FolderPass(const Pass& pass, CDbx& dbx, const ScanContext& context)
      : pass_(pass), dbx_(dbx), context_(context), processed_(context.confFolder + "/" + pass.idFile) {}

  void run() {
    // Before any lesson: one whose senders can't be listed would be repeated at every run.
    if (pass_.listing) context_.lists.refresh();
    if (dbx_.EMails().empty() && pass_.mayForget) processed_.clear();
    learnNewMessages();
    finishBatch();
    if (!pass_.listing) return;
    const auto count = static_cast<int32_t>(senders_.size());
    context_.limit.ToList(pass_.listing->countLine + (" " + intToString(count)));
    RegOp::product().Value(pass_.listing->countValue, count);
  }

 private:
  struct Lesson {
    std::string addresses;
    std::string text;
  };

  void learnNewMessages() {
    const bool traced = &pass_ == &ScanUncaughtSpam;
    if (traced) WriteTrace("dbx.EMails.Count = " + std::to_string(dbx_.EMails().size()));
    size_t position = 0;
    for (const CDbx::Item item : dbx_.EMails()) {
      ++position;
      if (processed_.contains(item.Id)) continue;
      if (context_.stop.stop_requested()) return;
      if (traced) WriteTrace("email_index: " + std::to_string(position));

      const std::optional<Lesson> lesson = read(item);
      if (dbx_.hasChanged())
        return WriteLog(pass_.name + std::string(" : The folder has changed; the next scan goes on."));
      if (!lesson) continue;
      learn(*lesson);
      batchIds_.push_back(item.Id);
      if (batchIds_.size() == kLargestBatch) finishBatch();
    }
  }

  // Nothing for a message that is too young, or can't be judged.
  std::optional<Lesson> read(CDbx::Item item) try {
    const CEmail email = dbx_.readEmail(item);
    if (pass_.waitsADay && !isADayOld(email)) return std::nullopt;
    return Lesson{.addresses = pass_.takesRecipients ? email.RecipientEMail : email.SenderEMail,
                  .text = dbx_.getBody(email.DataOffset, Trainer::kLongestText)};
  } catch (const RaisedError& error) {
    LogError(pass_.name, error);
    return std::nullopt;
  }

  void learn(const Lesson& lesson) {
    for (const std::string_view part : splitViews(lesson.addresses, ";")) {
      const std::string address = FormatEmail(part);
      if (address.empty()) continue;
      if (pass_.note) (context_.trainer.*pass_.note)(address);
      if (pass_.listing && senders_.insert(address).second) batchSenders_.push_back(address);
    }
    context_.trainer.teach(lesson.text, pass_.weight);
  }

  void finishBatch() {
    if (batchIds_.empty()) return;
    context_.trainer.save();
    if (pass_.listing) context_.lists.addSenders(pass_.listing->list, std::exchange(batchSenders_, {}));
    processed_.add(std::exchange(batchIds_, {}));
  }

  const Pass& pass_;
  CDbx& dbx_;
  const ScanContext& context_;
  ProcessedIds processed_;
  TextSet senders_;  // of all new messages
  std::vector<int32_t> batchIds_;
  std::vector<std::string> batchSenders_;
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

}  // namespace Quellex
