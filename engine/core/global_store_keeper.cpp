/*
 * Loads the score offsets and the word history that all messages share, and puts each in force
 * only when it has been read. The offsets are built in a table of their own by OffsetLoader and
 * then swapped into the keeper's stores. The word history is read here directly, and its file
 * status is remembered so that an unchanged file is not read twice.
 */
#include "engine/core/global_store_keeper.h"

#include "engine/base/data_file.h"
#include "engine/base/log.h"
#include "engine/options/settings.h"
#include "engine/rules/word_history.h"
#include "engine/update/offset_file.h"

namespace Quellex {
namespace {

class OffsetLoader final : public CachedStoreLoader {
 public:
  explicit OffsetLoader(std::shared_ptr<const GlobalOffsets>& inForce)
      : CachedStoreLoader({10, 4,
                           [](const EngineSettings& now) { return now.rules.enable_fingerprint_cache; },
                           Kind::whenDue}),
        inForce_(inForce) {}

 private:
  // Has to run before read, writeText and exportCdb, which all use next_; putInForce leaves it
  // empty again.
  void prepare(StoreCache cache) override { next_ = std::make_shared<GlobalOffsets>(std::move(cache)); }

  RuleFileState read(const RuleFolders& folders, const std::string& name) override {
    OffsetFileReader reader(
        [&](const std::string& fingerprint, int32_t offset) { next_->set(fingerprint, offset); });
    const RuleFileState state =
        stream_rule_file(folders, name, [&](std::string_view piece) { reader.take(piece); });
    // A file that breaks off is only logged: the state stays good, and the offsets set before the
    // break remain in the table.
    if (state == RuleFileState::good && !reader.isWhole())
      debugLog(folders.log, 5, "The offsets of %s can't be read to their end\n", name.c_str());
    return state;
  }

  void writeText(gzbf& file, const EngineSettings&) const override {
    file.write(kOffsetFileStart);
    next_->table().forEach([&](const std::string& fingerprint, const std::string& offset) {
      file.write(offsetFileRecord(fingerprint, offset));
    });
    file.write(kOffsetFileEnd);
  }

  void exportCdb(QXCdbWriter& writer) const override { next_->table().exportCdb(writer); }
  void putInForce() override { inForce_ = std::move(next_); }

  // Refers to the keeper's own pointer, so putting a table in force is one assignment there. Who
  // copied the old pointer keeps the old table.
  std::shared_ptr<const GlobalOffsets>& inForce_;
  std::shared_ptr<GlobalOffsets> next_;
};

bool wantsWords(const EngineSettings& settings) {
  return settings.rules.enable_rules && settings.rules.extended_rules2;
}

}  // namespace

// The loader holds a reference into stores_, which is therefore declared before it and outlives
// it.
GlobalStoreKeeper::GlobalStoreKeeper() : offsetLoader_(std::make_unique<OffsetLoader>(stores_.offsets)) {}

CachedStoreLoader::Outcome GlobalStoreKeeper::load(const RuleFolders& folders,
                                                   const EngineSettings& settings) {
  CachedStoreLoader::Outcome outcome = offsetLoader_->load(folders, settings);
  wantsWords_ = wantsWords(settings);
  if (wantsWords_) {
    // A failed word file makes the whole outcome incomplete, even when the offsets went well.
    outcome.complete &= loadWords(folders);
  } else {
    stores_.words.reset();
    // Without this, switching words on again would find the same file status and load nothing.
    wordFile_.reset();
  }
  return outcome;
}

bool GlobalStoreKeeper::isDue(const EngineSettings& settings) const {
  // A switch of the word options makes a load due at once, whatever the offsets say.
  return offsetLoader_->isDue(settings) || wantsWords(settings) != wantsWords_;
}

// False when the file has to be tried again. A history stays in force until a better one is there.
bool GlobalStoreKeeper::loadWords(const RuleFolders& folders) {
  const std::string name = find_rule_file_set(folders.rules, rule_file_base(6)).full;
  const auto status = platform::fileStatus(folders.rules / name);
  // No file at all counts as done, just like one that was read before.
  if (name.empty() || status == wordFile_) return true;

  std::string text;
  if (stream_rule_file(folders, name, [&](std::string_view piece) { text += piece; }) != RuleFileState::good)
    return false;
  // Remembered before the text is parsed, so a file without a word history is not read over and
  // over. The status was taken before reading, so a later change still shows.
  wordFile_ = status;
  if (auto words = QXWordHistory::fromText(text, folders.log)) {
    stores_.words = std::move(words);
  } else {
    debugLog(folders.log, 5, "%s holds no word history\n", name.c_str());
  }
  return true;
}

}  // namespace Quellex
