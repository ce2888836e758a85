#include "gui/boxsweep/scan/folder_pass.h"

#include <algorithm>
#include <array>
#include <ctime>
#include <utility>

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
    .listing = Pass::Listing{ScanLists::Kind::approved, "Approved addresses added :", "oe_scan_approve",
                             "Still on the blocked list :"}};

const Pass ScanUncaughtSpam = {.name = "ScanUncaughtSpam",
                               .idFile = "oeblocked",
                               .cantOpen = "Unable to open block folder.",
                               .weight = 200,
                               .listing = Pass::Listing{ScanLists::Kind::blocked, "Blocked addresses added :",
                                                        "oe_scan_block", "Still on the approved list :"}};

namespace {

constexpr size_t kLargestBatch = 5'000;
constexpr std::array kLearntEndings = {".words", ".rules"};  // in the order of kLearningStores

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
      : pass_(pass), dbx_(dbx), context_(context), processed_(context.confFolder + "/" + pass.idFile) {
    if (!pass.teaches()) return;
    for (const char* ending : kLearntEndings)
      learnt_.emplace_back(context.confFolder + "/" + pass.idFile + ending, processed_);
  }

  void run() {
    // Before any lesson: one whose senders can't be listed would be repeated at every run.
    if (pass_.listing) context_.lists.refresh();
    if (dbx_.EMails().empty() && pass_.mayForget) forgetProcessed();
    rememberProcessed();
    learnMessages();
    finishBatch();
    repeatLostLessons();
    if (!pass_.listing) return;
    const auto count = static_cast<int32_t>(senders_.size());
    context_.limit.ToList(pass_.listing->countLine + (" " + intToString(count)));
    for (const std::string& sender : opposed_)
      context_.limit.ToList(pass_.listing->opposedLine + (" " + sender));
    RegOp::product().Value(pass_.listing->countValue, count);
  }

 private:
  struct Lesson {
    std::string addresses;
    std::string text;
  };

  // The stores still hold the lessons, and an installation of an older release has noted those nowhere else.
  void forgetProcessed() {
    if (!processed_.all().empty()) std::ranges::for_each(learnt_, &LearntIds::save);
    processed_.clear();
  }

  // For the id file may have been emptied by another folder in this one's place.
  void rememberProcessed() {
    std::vector<int32_t> ids;
    for (const CDbx::Item item : dbx_.EMails()) {
      const auto holds = [&](const LearntIds& learnt) { return learnt.contains(item.Id); };
      if (!processed_.contains(item.Id) && std::ranges::any_of(learnt_, holds)) ids.push_back(item.Id);
    }
    if (!ids.empty()) processed_.add(ids);
  }

  // A store that was lost, or learnt nothing for a while, gets the lessons that it lacks, and nothing else
  // gets them again.
  void repeatLostLessons() {
    if (learnt_.empty() || processed_.all().empty()) return;
    std::vector<size_t> lacking;  // asked of an engine that has all stores
    for (size_t store = 0; store < learnt_.size(); ++store) {
      const auto isLost = [&](CDbx::Item item) { return lacksLesson(store, item.Id); };
      if (std::ranges::any_of(dbx_.EMails(), isLost)) lacking.push_back(store);
    }
    for (const size_t store : lacking) {
      repeated_ = store;
      context_.trainer.teachOnly(kLearningStores[store]);
      learnMessages();
      finishBatch();
    }
    repeated_.reset();
    context_.trainer.teachOnly({});
  }

  bool lacksLesson(size_t store, int32_t id) const {
    return processed_.contains(id) &&
           learnt_[store].lacks(id, context_.trainer.identityOf(kLearningStores[store]));
  }

  bool isDue(int32_t id) const { return repeated_ ? lacksLesson(*repeated_, id) : !processed_.contains(id); }

  void learnMessages() {
    const bool traced = &pass_ == &ScanUncaughtSpam;
    if (traced && !repeated_) WriteTrace("dbx.EMails.Count = " + std::to_string(dbx_.EMails().size()));
    size_t position = 0;
    for (const CDbx::Item item : dbx_.EMails()) {
      ++position;
      if (!isDue(item.Id)) continue;
      if (context_.stop.stop_requested()) return;
      if (traced) WriteTrace("email_index: " + std::to_string(position));

      const std::optional<Lesson> lesson = read(item);
      if (dbx_.hasChanged())
        return WriteLog(pass_.name + std::string(" : The folder has changed; the next scan goes on."));
      if (!lesson) continue;
      if (!repeated_) noteAddresses(lesson->addresses);
      context_.trainer.teach(lesson->text, pass_.weight);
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

  void noteAddresses(std::string_view addresses) {
    for (const std::string_view part : splitViews(addresses, ";")) {
      const std::string address = FormatEmail(part);
      if (address.empty()) continue;
      if (pass_.note) (context_.trainer.*pass_.note)(address);
      if (pass_.listing && senders_.insert(address).second) batchSenders_.push_back(address);
    }
  }

  void finishBatch() {
    if (batchIds_.empty()) return;
    const SavedStores saved = context_.trainer.save();
    const std::vector<int32_t> ids = std::exchange(batchIds_, {});
    if (pass_.listing && !repeated_) {
      const auto opposed = context_.lists.addSenders(pass_.listing->list, std::exchange(batchSenders_, {}));
      opposed_.insert(opposed_.end(), opposed.begin(), opposed.end());
    }
    for (size_t store = 0; store < learnt_.size(); ++store) {
      if (!repeated_ || *repeated_ == store)
        learnt_[store].add(ids, saved[store] ? context_.trainer.identityOf(kLearningStores[store]) : "");
    }
    if (!repeated_) processed_.add(ids);
    // A store that had no room gets its lessons later, and the other one none twice.
    if (std::ranges::count(saved, false) > 0) throw EngineFailure();
  }

  const Pass& pass_;
  CDbx& dbx_;
  const ScanContext& context_;
  ProcessedIds processed_;
  std::vector<LearntIds> learnt_;   // for each of kLearningStores; none when the pass teaches none
  std::optional<size_t> repeated_;  // the store that is getting its lost lessons
  TextSet senders_;                 // of all new messages
  std::vector<std::string> opposed_;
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
