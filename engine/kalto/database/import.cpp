/*
 * Collects lexemes, phrases and address ranges in an import context and turns them into up to
 * three files. Adding and scanning only gather records; lex_import_create_db then looks for
 * duplicate lexemes, builds the files and puts them in place at the very end. The lexeme file and
 * the phrase index hold positions in each other, so the places of the words are computed first,
 * the index is made with them, and the lexemes are written last.
 */
#include "engine/kalto/database/import.h"

#include <optional>
#include <sstream>

namespace Quellex {
namespace {

// ---- Reading

int lex_add(lex_import_ctx& import, std::string_view key, std::string_view data) {
  if (key.size() > MAX_LEX)
    return LEX_FAIL(LEX_INVALID, "Too long lexeme (length: %zu, max: %zu)", key.size(), MAX_LEX);
  if (data.size() > LEX_MAX_DATA)
    return LEX_FAIL(LEX_INVALID, "Too huge data (size: %zu, max: %zu)", data.size(), LEX_MAX_DATA);
  // The writer adds a record of its own under this key, which a lexeme of that name would clash
  // with.
  if (key == LEX_VERSION_KEY) return LEX_FAIL(LEX_INVALID, "The key of the version is no lexeme");
  std::string record;
  // Key and data each go in with their size, the form that eachLexeme reads back.
  appendCounted(record, key);
  appendCounted(record, data);
  import.lexemes.append(record);
  // Otherwise keys stays empty, and refuseDuplicates finds nothing to refuse.
  if (import.refuses_duplicates) import.keys.add(key);
  return LEX_OK;
}

// Tries a key as address range, then as phrase, then as lexeme. A line skipped here returns LEX_OK
// so that the reading goes on, whereas a failure of lex_add is passed up.
int scanLine(lex_import_ctx& import, std::string_view key, std::string_view text, int line,
             const lex_converter& convert) {
  if (ip_is_range_text(key)) return ip_import_scan_line(import.ranges, key, text, line, convert);
  std::string data;
  // Trimmed for this test only: blanks between words make a phrase, but blanks in front of a
  // single word stay part of its key.
  if (trimmed(key).find_first_of(" \t") != key.npos) {
    phr_import_scan_line(import.phrases, key, text, line, convert);
  } else if (key.size() > MAX_LEX) {
    ZENDO_LOG_WARNING("Too long phrase in line %d, skipping", line);
  } else if (text.size() > LEX_MAX_DATA_TEXT) {
    ZENDO_LOG_WARNING("Too long data in line %d, skipping", line);
  } else if (!convert(text, data)) {
    ZENDO_LOG_WARNING("Data conversion for line %d failed (error %d), skipping", line, LEX_FAILED);
  } else {
    return lex_add(import, key, data);
  }
  return LEX_OK;
}

// ---- Writing

int refuseDuplicates(SpillingSort& keys) {
  // In sorted order equal keys are neighbours, so one look back is enough. The exchange stores the
  // new key and hands out the one before.
  std::string_view previous;
  return keys.visit([&](std::string_view key) {
    if (key != std::exchange(previous, key)) return int{LEX_OK};
    return LEX_FAIL(LEX_FAILED, "Duplicate lexeme \"%s\"", std::string(key).c_str());
  });
}

// The lexeme file: the lexemes as they came, the version, then the words that only phrases have. It and
// the phrase index point at each other, so its records are gone through twice: to tell the words their
// positions, and, once the index is made, to write them.
class LexemeFileWriter {
 public:
  // The first pass gives each dictionary word the place that its record will have. It must count
  // the same sizes that write() produces, so starts_phrase may not change in between; entry_point
  // may, since only its width matters here. A lexeme of 1 byte with a value of 12 takes 8 + 1 + 12
  // = 21 bytes, so after a first record at 2048 the next starts at 2069.
  LexemeFileWriter(std::string_view lexemes, phr_import_ctx& phrases)
      : lexemes_(lexemes), dictionary_(phrases.dictionary) {
    uint64_t position = LEX_FIRST_RECORD;
    const auto place = [&](std::string_view key, std::string_view value, phr_word* word) {
      // Position 0 means not placed yet, as no record starts there. If duplicates are let through,
      // the first of the equal lexemes keeps the word.
      if (word && word->position == 0) word->position = static_cast<uint32_t>(position);
      position += LEX_RECORD_HEADER + key.size() + value.size();
    };
    eachLexeme(place);
    words_ = phr_import_get_dic(phrases);
    // A word with a position was met among the lexemes and has its record; only the others need
    // one behind the version.
    std::erase_if(words_, [this](std::string_view word) { return find(word)->position != 0; });
    eachOtherRecord(place);
  }

  // The second pass, to be called once the index is made, because the entry points go into the
  // values.
  int write(platform::FileReplacement& file) {
    cdb_make maker;
    if (file.descriptor() < 0 || cdb_make_start(&maker, file.descriptor()) != 0) {
      return LEX_FAIL(LEX_FILE_ERROR, "Unable to start merged CDB creation");
    }
    bool added = true;
    const auto add = [&](std::string_view key, std::string_view value, phr_word*) {
      // After a failure the remaining adds are skipped by the short circuit, though the walk
      // itself goes on.
      added = added && cdb_make_add(&maker, key.data(), static_cast<unsigned>(key.size()), value.data(),
                                    static_cast<unsigned>(value.size())) == 0;
    };
    eachLexeme(add);
    eachOtherRecord(add);
    const bool finished = cdb_make_finish(&maker) == 0;  // which also frees the maker
    if (!added) return LEX_FAIL(LEX_CDB_ERROR, "Unable to add new record to merged CDB");
    return finished ? LEX_OK : LEX_FAIL(LEX_CDB_ERROR, "Unable to finish merged CDB creation");
  }

 private:
  phr_word* find(std::string_view key) {
    const auto found = dictionary_.find(key);
    return found == dictionary_.end() ? nullptr : &found->second;
  }

  // Builds a value: one byte of flags, the entry point if the word starts a phrase, then the data.
  // The value lies in value_, which the next record overwrites, so a visitor must not keep the
  // view.
  template <class Visit>
  void visitRecord(std::string_view key, std::string_view data, Visit visit) {
    phr_word* word = find(key);
    const bool starts = word && word->starts_phrase;
    value_ = static_cast<char>((data.empty() ? 0 : LEX_HAS_DATA) | (word ? LEX_PHRASE_WORD : 0) |
                               (starts ? LEX_STARTS_PHRASE : 0));
    if (starts) appendBigEndian(value_, word->entry_point);
    visit(key, value_.append(data), word);
  }

  template <class Visit>
  void eachLexeme(Visit visit) {
    for (std::string_view rest = lexemes_, key, data; !rest.empty();) {
      rest.remove_prefix(readCounted(rest, key));
      rest.remove_prefix(readCounted(rest, data));
      visitRecord(key, data, visit);
    }
  }

  template <class Visit>
  void eachOtherRecord(Visit visit) {
    std::string version;
    appendBigEndian(version, lex_version());
    // Does not pass through visitRecord, so the version carries no byte of flags.
    visit(LEX_VERSION_KEY, version, nullptr);
    for (const std::string_view word : words_) visitRecord(word, {}, visit);
  }

  std::string_view lexemes_;
  TextMap<phr_word>& dictionary_;
  std::vector<std::string_view> words_;  // that are no lexemes
  std::string value_;
};

// One of the three files. Unless it is opened, the database has none of its kind.
class Target {
 public:
  Target(const char* kind, const std::string& path) : kind_(kind), path_(path) {}

  platform::FileReplacement& open() {
    if (platform::fileStatus(path_)) {
      ZENDO_LOG_WARNING("%s file %s already exists and will be rewritten", kind_, path_.c_str());
    }
    return file_.emplace(path_);
  }
  bool finish() { return !file_ || file_->finish(); }
  // A target that was never opened removes the old file, so that no index of an earlier build
  // stays beside new lexemes.
  bool putInPlace() { return file_ ? file_->commit() : remove(); }

 private:
  bool remove() const {
    // A file that was not there in the first place counts as success.
    if (!platform::removeFile(path_)) return errno == ENOENT;
    ZENDO_LOG_INFO("Removing %s file %s", kind_, path_.c_str());
    return true;
  }

  const char* const kind_;
  const std::string& path_;
  std::optional<platform::FileReplacement> file_;
};

int writeWords(lex_import_ctx& import, Target& lexemeFile, Target& index) {
  const auto lexemes = import.lexemes.bytes();
  if (!lexemes) return LEX_FILE_ERROR;
  // Neither target gets opened, so putting them in place later removes both old files.
  if (lexemes->empty() && import.phrases.count == 0) {
    ZENDO_LOG_INFO("No lexemes imported");
    return LEX_OK;
  }
  // The order is fixed: the constructor sets the positions that the index needs, and write() needs
  // the entry points that are known once the index is made.
  LexemeFileWriter writer(*lexemes, import.phrases);
  if (import.phrases.count == 0) {
    ZENDO_LOG_INFO("No phrases imported");
  } else if (const int failure = phr_import_create_db(import.phrases, index.open())) {
    return failure;
  }
  return writer.write(lexemeFile.open());
}

}  // namespace

std::unique_ptr<lex_import_ctx> lex_import_init_dir(const std::string& folder,
                                                    const lex_import_options& options) {
  SpoolRoom room;
  if (!options.temporary.empty()) room.folder = options.temporary;
  // The shift turns MiB into bytes; a number out of range leaves the default of the room.
  if (options.sort_memory >= 1 && options.sort_memory <= 21)
    room.memory = static_cast<size_t>(options.sort_memory) << 20;
  if (!lex_is_folder(folder)) {
    ZENDO_LOG_ERROR(LEX_INVALID, "Database directory is invalid or inaccessible");
  } else if (!lex_is_folder(room.folder)) {
    ZENDO_LOG_ERROR(LEX_INVALID, "Temporary directory is invalid or inaccessible");
  } else {
    return std::make_unique<lex_import_ctx>(lex_make_paths(folder, options.name), room);
  }
  return nullptr;
}

int lex_import_add(lex_import_ctx& import, int kinds, std::string_view key, std::string_view data) {
  if (key.empty()) return LEX_FAIL(LEX_INVALID, "Empty key");
  if (data.empty()) return LEX_FAIL(LEX_INVALID, "Empty data");
  // LEX_INVALID stands for "not of this kind" and lets the next permitted kind try; any other
  // result, errors included, is final. With all kinds permitted, "two words" ends as a phrase,
  // while "words" falls through to the lexemes.
  int result = LEX_INVALID;
  if (kinds & LEX_IP) result = ip_import_add(import.ranges, key, data);
  if (result == LEX_INVALID && kinds & LEX_PHRASE) result = phr_import_add(import.phrases, key, data);
  if (result != LEX_INVALID) return result;
  if (kinds & LEX_LEXEME) return lex_add(import, key, data);
  return LEX_FAIL(LEX_INVALID, "Lexeme is invalid or lexeme type is not permitted for importing");
}

int lex_import_scan_file(lex_import_ctx& import, std::istream& lines, const lex_converter& convert,
                         int first_line) {
  return lex_read_lines(lines, first_line, [&](std::string_view key, std::string_view text, int line) {
    return scanLine(import, key, text, line, convert);
  });
}

int lex_import_scan_line(lex_import_ctx& import, std::string_view line, const lex_converter& convert,
                         int number) {
  constexpr size_t kLongestLine = 6145;
  if (line.empty()) return LEX_INVALID;
  // The limit counts the whole line, key, comma and line break included: "long," with 6141 bytes
  // of data makes 6146 and is refused.
  if (line.size() > kLongestLine) return LEX_FAIL(LEX_FAILED, "Unable to initialize line scanning");
  std::istringstream lines{std::string(line)};
  return lex_import_scan_file(import, lines, convert, number);
}

int lex_import_create_db(lex_import_ctx& import) {
  // Comes before any target is opened, so a duplicate leaves the old files as they are.
  if (const int failure = refuseDuplicates(import.keys)) return failure;
  Target lexemeFile("CDB", import.paths.cdb), index("PHI", import.paths.phi), ranges("IPS", import.paths.ips);
  if (const int failure = writeWords(import, lexemeFile, index)) return failure;
  if (import.ranges.spans.empty()) {
    ZENDO_LOG_INFO("No IP ranges imported");
  } else {
    ranges.open().write(ip_import_create_db(import.ranges));
  }
  // All files are finished before the first is put in place, so a failure to write one of them
  // leaves the whole old database standing.
  const bool written = lexemeFile.finish() && index.finish() && ranges.finish();
  const bool inPlace = written && lexemeFile.putInPlace() && index.putInPlace() && ranges.putInPlace();
  return inPlace ? LEX_OK : LEX_FAIL(LEX_FILE_ERROR, "Unable to write to the DB file");
}

}  // namespace Quellex
