/*
 * Keeps the phrase list as a database on disk, in a subfolder named by a digest of the list's
 * content. A list seen before is simply opened; a changed one gets a new name and is built in a
 * folder aside, then moved into place, as several engines may share the parent folder. The
 * constructor sets database_ only at its end, so after a failure hasRuleId says false and read
 * does nothing.
 */
#include "engine/message/content/phrase_engine.h"

#include <algorithm>
#include <filesystem>

#include "engine/base/clock.h"
#include "engine/base/files.h"
#include "engine/base/log.h"
#include "engine/base/md5.h"
#include "engine/kit/unique_file.h"
#include "engine/message/content/phrase_list.h"
#include "engine/message/content/phrase_reader.h"

namespace Quellex {
namespace {

// A subfolder is this and the digest; while it is built, a dot and some letters follow.
constexpr std::string_view kSubfolder = "phrases-";
// An MD5 digest has 16 bytes, which make 32 hex digits.
constexpr size_t kSubfolderLength = kSubfolder.size() + 32;

lex_kind kindOf(std::string_view key) {
  if (ip_is_range(key)) return LEX_IP;
  const auto blanks = static_cast<size_t>(std::ranges::count(key, ' '));
  // A phrase of n words has n - 1 blanks, so up to PHR_MAX_WORDS words make a phrase. Longer texts
  // are taken as lexemes, like single words.
  return blanks > 0 && blanks < PHR_MAX_WORDS ? LEX_PHRASE : LEX_LEXEME;
}

// The digest covers keys, custom marks and records in the order of the list, but not the way the
// database is made. A change to fill alone leaves the name as it is, and existing folders stay in
// use.
std::string subfolderOf(const PhraseList& list) {
  MD5Context context;
  std::string bytes;
  for (const auto& [key, entry] : list.entries()) {
    bytes.clear();
    appendCounted(bytes, key);
    bytes += entry.isCustom ? 'c' : '-';
    md5Update(context, bytes.append(entry.record.begin(), entry.record.end()));
  }
  const MD5Digest digest = md5Final(context);
  return std::string(kSubfolder) + hexFromBytes(std::string(digest.begin(), digest.end()));
}

void removeFolder(const std::string& path) {
  std::error_code ignored;
  std::filesystem::remove_all(path, ignored);
}

// Null unless it is whole: another engine may be removing it.
std::unique_ptr<lex_storage> openDatabase(const PhraseList& list, const std::string& path) {
  auto storage = lexemes_storage_open(path);
  if (!storage) return nullptr;
  const auto isThere = [&](const auto& entry) {
    const lex_kind kind = kindOf(entry.first);
    return kind == LEX_IP ? !!storage->ranges : kind == LEX_PHRASE ? !!storage->phrases : !!storage->lexemes;
  };
  // Tests only that there is a part for each kind of key in the list, not that every key is in it.
  return std::ranges::all_of(list.entries(), isThere) ? std::move(storage) : nullptr;
}

bool addEntries(lex_import_ctx& import, const PhraseList& list, bool custom) {
  for (const auto& [key, entry] : list.entries()) {
    if (entry.isCustom != custom) continue;
    const int result = lex_import_add(import, LEX_ALL, key, lexemes_pack_trust_class(entry.record));
    // An entry that the import finds invalid is left out; any other error gives up the whole
    // database.
    if (result != LEX_OK && result != LEX_INVALID) return false;
  }
  return true;
}

bool fill(const PhraseList& list, const std::string& folder) {
  const auto import = lex_import_init_dir(folder, {.temporary = folder});
  if (!import || !addEntries(*import, list, false)) return false;
  // The user's own addresses win also over a range that holds them under another key.
  for (const auto& [key, entry] : list.entries()) {
    // Has to happen between the two passes: the rules' ranges must be in already, and the user's
    // entries must not be, or they would be removed again.
    if (entry.isCustom) ip_import_remove(import->ranges, key);
  }
  return addEntries(*import, list, true) && lex_import_create_db(*import) == LEX_OK;
}

std::unique_ptr<lex_storage> buildDatabase(const PhraseList& list, const std::string& path, QXLog& log) {
  std::string aside = path + ".XXXXXX";
  if (!zendo_mkdtemp(aside)) {
    debugLog(log, 5, "Phrase log: can't make the folder %s\n", aside.c_str());
    return nullptr;
  }
  std::unique_ptr<lex_storage> storage;
  if (fill(list, aside)) {
    // Opened before the move, so this engine has its database even if the move fails or another
    // engine takes the folder away.
    storage = lexemes_storage_open(aside);
    // Where another engine was faster, its files are the same; those that are open outlive their folder.
    if (!openDatabase(list, path)) removeFolder(path);
    platform::replaceFile(aside, path);
  } else {
    debugLog(log, 5, "Phrase log: qx18 or custom rule files are corrupt\n");
  }
  // After a successful move there is nothing here any more; this clears up after a failed build or
  // move.
  removeFolder(aside);
  return storage;
}

void removeOtherSubfolders(const std::string& folder, const std::string& kept) {
  constexpr int64_t kLongestBuild = 600;  // seconds
  for (const std::string& name : platform::listFolder(folder).value_or(std::vector<std::string>())) {
    // The name must go on with 32 hex digits, so that other folders which merely start alike are
    // left alone.
    const bool isOurs = name.starts_with(kSubfolder) && name.size() >= kSubfolderLength &&
                        bytesFromHex(name.substr(kSubfolder.size(), kSubfolderLength - kSubfolder.size()));
    if (!isOurs || name == kept) continue;
    const std::string path = folder + '/' + name;
    // A name of just this length is a finished database and can go at once. A longer one may still
    // be under construction by another engine, so it goes only after 600 seconds without change.
    if (name.size() == kSubfolderLength || getTimeOfDay().seconds - fileModTime(path) > kLongestBuild)
      removeFolder(path);
  }
}

void noteCustomText(PhraseDatabase& database, const std::string& key) {
  lex_search search(*database.storage);
  const lex_kind kind = kindOf(key);
  phr_result phrase;
  lex_record record;
  const int found = kind == LEX_PHRASE ? lex_search_phrase_text(search, key, phrase)
                                       : lex_search_lookup(search, kind, key, record);
  // Maps the number that the database gave the entry back to the user's text. The kind is part of
  // the key because phrase ids and record positions are counted apart. Entries the import left out
  // aren't found and get no text.
  if (found > 0) database.customTexts[{kind, kind == LEX_PHRASE ? phrase.id : record.position}] = key;
}

}  // namespace

QXPhraseEngine::QXPhraseEngine(const PhraseList& list, const std::string& folder, QXLog& log) {
  const std::string name = subfolderOf(list), path = folder + '/' + name;
  auto database = std::make_shared<PhraseDatabase>();
  database->storage = openDatabase(list, path);
  if (database->storage) {
    debugLog(log, 6, "Phrase log: %s is up to date\n", name.c_str());
  } else if (!list.entries().empty()) {
    database->storage = buildDatabase(list, path, log);
  }
  if (!database->storage) {
    debugLog(log, 5, "Phrase log:Phrase Database initialization failed\n");
    return;
  }
  // Comes only once a database is open: after a failed build the older folders stay.
  removeOtherSubfolders(folder, name);

  for (const auto& [key, entry] : list.entries()) {
    // An id of 0 means that the entry belongs to no rule.
    if (const int32_t id = ruleIdOf(entry.record)) database->ruleIds.insert(id);
    if (entry.record[0] == kTrustSkipToken) database->skippedTokens.insert(key);
    if (entry.isCustom) noteCustomText(*database, key);
  }
  database_ = std::move(database);
  debugLog(log, 5, "Phrase log: Phrase database initialization successful\n");
}

bool QXPhraseEngine::hasRuleId(int32_t id) const { return database_ && database_->ruleIds.contains(id); }

void QXPhraseEngine::read(MessageRecord& record, bool withClasses, QXLog& log) const {
  if (database_) readPhrases(*database_, record, withClasses, log);
}

}  // namespace Quellex
