/*
 * Wraps the cdb library in a writer that builds a new database behind a file replacement, and in
 * readers that look up one key or walk through the records. Keys are cut and scrambled by the same
 * function for writing and for searching, so both sides agree on the stored bytes; values are
 * stored as they come. A writer holds its state only while it can still succeed: a failed start
 * and a commit both take it away.
 */
#include "engine/base/cdb_store.h"

#include <cdb.h>

#include <algorithm>
#include <limits>

#include "engine/base/checksummed_text.h"
#include "platform/file.h"

namespace Quellex {
namespace {

constexpr size_t kLongestKey = 512;
constexpr unsigned kLongestValue = 8191;

// Keys that agree in their first 512 bytes become one, and a search for either finds the values of
// both.
std::string storedKey(std::string_view key, const SiteSettings& site) {
  std::string stored(key.substr(0, kLongestKey));
  scrambleBytes(stored, site);
  return stored;
}

// A database opened for reading; false when it is none.
class Database {
 public:
  explicit Database(const std::string& path) : file_(platform::openFile(path, platform::Access::read)) {
    // Stays false unless cdb_init succeeded, so the destructor doesn't free a structure that was
    // never set up.
    open_ = file_ && cdb_init(&cdb_, file_.get()) == 0;
  }
  ~Database() {
    if (open_) cdb_free(&cdb_);
  }
  // Two copies would each free the same mapped file.
  Database(const Database&) = delete;
  Database& operator=(const Database&) = delete;

  explicit operator bool() const { return open_; }
  cdb* get() { return &cdb_; }

  // Of the record just found. Null when it lies outside the file.
  const char* bytes(unsigned length, unsigned position) const {
    return static_cast<const char*>(cdb_get(&cdb_, length, position));
  }

 private:
  platform::Descriptor file_;
  cdb cdb_{};
  bool open_ = false;
};

}  // namespace

struct QXCdbWriter::State {
  State(const std::string& target, const SiteSettings& siteSettings) : file(target), site(siteSettings) {}
  // Finishing is the only way to free the maker's memory, so an abandoned database is
  // finished too and then thrown away with its file.
  ~State() {
    if (making) finish();
  }

  bool finish() {
    // Cleared before the call, so that the destructor doesn't finish a second time, even after a
    // failure.
    making = false;
    return cdb_make_finish(&maker) == 0;
  }

  // The destructor's body runs before the members go, so the descriptor is still open when an
  // abandoned database is finished.
  platform::FileReplacement file;
  SiteSettings site;
  cdb_make maker;
  bool making = false;
};

QXCdbWriter::QXCdbWriter(const std::string& target, const SiteSettings& site)
    : state_(std::make_unique<State>(target, site)) {
  State& state = *state_;
  state.making = state.file.descriptor() >= 0 && cdb_make_start(&state.maker, state.file.descriptor()) == 0;
  if (!state.making) state_.reset();
}

QXCdbWriter::~QXCdbWriter() = default;

bool QXCdbWriter::add(std::string_view key, std::string_view value) {
  if (!state_) return false;
  const std::string stored = storedKey(key, state_->site);
  // The library takes lengths as unsigned; a longer value is refused here, where the cast would
  // silently shorten it.
  if (value.size() <= std::numeric_limits<unsigned>::max() &&
      cdb_make_add(&state_->maker, stored.data(), static_cast<unsigned>(stored.size()), value.data(),
                   static_cast<unsigned>(value.size())) == 0) {
    return true;
  }
  // A database with a record missing must not replace a whole one.
  state_->file.fail();
  return false;
}

bool QXCdbWriter::commit() {
  // Taking the state out ends the writer whatever follows: a second commit finds null and gives
  // false.
  const std::unique_ptr<State> state = std::move(state_);
  // Finishing writes the hash tables and the header, so it must come before the file is put in
  // place.
  return state && state->finish() && state->file.commit();
}

struct QXCdbReader::State {
  State(const std::string& path, const SiteSettings& siteSettings) : database(path), site(siteSettings) {}

  Database database;
  SiteSettings site;
};

QXCdbReader::QXCdbReader(const std::string& path, const SiteSettings& site)
    : state_(std::make_unique<State>(path, site)) {}

QXCdbReader::~QXCdbReader() = default;

std::vector<std::string> QXCdbReader::findAll(std::string_view key) const {
  std::vector<std::string> values;
  if (!state_->database) return values;

  // The copy shares the mapped file and owns nothing, so it isn't freed. Threads that search at
  // the same time each have their own.
  cdb record = *state_->database.get();  // a search notes in it where it stands
  const std::string stored = storedKey(key, state_->site);
  struct cdb_find search;
  if (cdb_findinit(&search, &record, stored.data(), static_cast<unsigned>(stored.size())) <= 0) return values;
  while (cdb_findnext(&search) > 0) {
    // A longer value is cut, not refused: of 10,000 bytes the first 8,191 come back.
    const unsigned length = std::min(cdb_datalen(&record), kLongestValue);
    if (const char* value = state_->database.bytes(length, cdb_datapos(&record)))
      values.emplace_back(value, length);
  }
  return values;
}

std::vector<std::string> cdbFindAll(const std::string& path, std::string_view key, const SiteSettings& site) {
  return QXCdbReader(path, site).findAll(key);
}

bool cdbForEach(const std::string& path, const SiteSettings& site,
                const std::function<void(std::string_view key, std::string_view value)>& visit) {
  Database database(path);
  if (!database) return false;

  cdb* const record = database.get();
  unsigned position;
  cdb_seqinit(&position, record);
  int found;
  while ((found = cdb_seqnext(&position, record)) > 0) {
    const char* key = database.bytes(cdb_keylen(record), cdb_keypos(record));
    const char* value = database.bytes(cdb_datalen(record), cdb_datapos(record));
    if (!key || !value) return false;
    std::string plainKey(key, cdb_keylen(record));
    scrambleBytes(plainKey, site);
    // Both views hold only during the call. The value is passed whole here, without the limit of
    // findAll.
    visit(plainKey, {value, cdb_datalen(record)});
  }
  // Zero is the regular end, a negative number a damaged file. By then `visit` may already have
  // had the records before the damage.
  return found == 0;
}

}  // namespace Quellex
