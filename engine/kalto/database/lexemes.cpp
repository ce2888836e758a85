/*
 * Puts the engine's trust classes on top of the general lexeme kit: they are packed on the way in,
 * unpacked on the way out, and the kit's error codes are folded into -1. Building runs from a text
 * through an import context to the files. Searching goes through a lex_search, whose state spans
 * tokens: each token can complete phrases, and these must be fetched before the next token is
 * given.
 */
#include "engine/kalto/database/lexemes.h"

#include <algorithm>
#include <cstring>
#include <fstream>
#include <iostream>

#include "engine/kalto/lexemes/value_pack.h"
#include "engine/zendo/text/feature_types.h"

namespace Quellex {
namespace {

// Taking std::max with this turns lower error codes into -1 and lets 0 and counts through.
constexpr int kFailed = -1;

// A packed SDK field is the trust class as it stands, and nearly every value is nothing but that field in
// section (0, 0).
constexpr std::string_view kOnlySdkField{"\0\0\x40", LEXPK_SEC_MIN};

// The slow way, for data with more or other fields than the trust class. It returns 0 when the
// unpacker finds no such field, and then leaves the record untouched.
[[gnu::cold]] int findSdkField(std::string_view data, zendo_trust_class& record) {
  lexpk_unpacker unpacker;
  const int found = lexpk_unpacker_find(unpacker, data, LEXPK_SDK);
  if (found > 0) std::memcpy(record.data(), unpacker.fields[LEXPK_SDK].data(), record.size());
  return std::max(found, kFailed);
}

// 0 for data that holds no trust class.
[[gnu::always_inline]] inline int unpack_data(const lex_storage& storage, std::string_view data,
                                              zendo_trust_class& record) {
  // Old files hold the bare record, so any other size is an error. In newer ones the usual value
  // is known by its size and first bytes, which saves the unpacker; both ways leave just the
  // record for the copy below.
  if (lex_is_old(storage.version)) {
    if (data.size() != record.size()) return LEX_FAIL(LEX_FAILED, "Inavalid data size");
  } else if (data.size() == kOnlySdkField.size() + record.size() &&
             std::memcmp(data.data(), kOnlySdkField.data(), kOnlySdkField.size()) == 0) {
    data.remove_prefix(kOnlySdkField.size());
  } else {
    return findSdkField(data, record);
  }
  std::memcpy(record.data(), data.data(), record.size());
  return 1;
}

// 0 for a type that is none.
int kindOf(int featureType) {
  // Only the low byte counts, so a type of 0x100 becomes the base itself and yields no kind.
  const int code = ZENDO_FEATURE_BASE + (featureType & 0xFF);
  if (code == ZENDO_IP || code == ZENDO_IPDOMAIN || code == ZENDO_IPTEXT) return LEX_IP;
  return code == ZENDO_FEATURE_BASE ? 0 : LEX_LEXEME;
}

[[gnu::always_inline]] inline int matchOf(const lex_storage& storage, const lex_record& found,
                                          lexemes_match& match) {
  // Without data the flag alone decides: 1 for a word known from phrases, 0 for anything else. The
  // position is set in either case.
  match.position = found.position;
  if (!found.data.empty()) return unpack_data(storage, found.data, match.record);
  match.record = LEXEMES_PHRASE_WORD;
  return (found.flags & LEX_PHRASE_WORD) != 0;
}

}  // namespace

std::string lexemes_pack_trust_class(const zendo_trust_class& record) {
  return std::string(kOnlySdkField).append(record.begin(), record.end());
}

bool lexemes_import_trust_class(std::string_view text, std::string& data) {
  zendo_trust_class record;
  // The data is written only after the text could be parsed, so a failed conversion leaves it as
  // it was.
  if (!zendo_parse_trust_class(trimmed(text), record)) return false;
  data = lexemes_pack_trust_class(record);
  return true;
}

int lexemes_create_database(const std::string& csv_path, const std::string& folder,
                            const lex_import_options& options) {
  std::ifstream text(csv_path, std::ios::binary);
  if (text) return lexemes_create_database_from_stream(text, folder, options);
  ZENDO_LOG_ERROR(LEX_FILE_ERROR, "Unable to open input CSV file %s", csv_path.c_str());
  return kFailed;
}

int lexemes_create_database_from_stream(std::istream& text, const std::string& folder,
                                        const lex_import_options& options) {
  const auto import = lex_import_init_dir(folder, options);
  // The chain stops at the first failure, so the files are not touched when a folder is missing or
  // the reading failed.
  const bool built = import && lex_import_scan_file(*import, text, lexemes_import_trust_class) == LEX_OK &&
                     lex_import_create_db(*import) == LEX_OK;
  return built ? 0 : kFailed;
}

int lexemes_create_database_from_stdin(const std::string& folder, const lex_import_options& options) {
  return lexemes_create_database_from_stream(std::cin, folder, options);
}

int lexemes_export_database(const std::string& folder, int kinds, std::ostream& text) {
  const auto storage = lex_storage_init_dir(folder);
  if (!storage) return kFailed;
  lex_line_writer writer(text);
  bool damaged = false;
  // Data without a trust class is passed over in silence. Damaged data is noted in a flag as well,
  // so the export fails whatever the kit returns.
  const auto export_trust_class = [&](std::string_view key, std::string_view data) {
    zendo_trust_class record;
    const int found = unpack_data(*storage, data, record);
    if (found > 0) writer.write(key, zendo_format_trust_class(record));
    damaged |= found < 0;
    return found >= 0;
  };
  if (lex_storage_export_ext(*storage, kinds, export_trust_class) != LEX_OK || damaged) return kFailed;
  // Output may still sit in the stream's buffer, so a full disk can show only at this flush.
  if (text.flush()) return 0;
  ZENDO_LOG_ERROR(LEX_FILE_ERROR, "Unable to write line to the output");
  return kFailed;
}

std::unique_ptr<lex_storage> lexemes_storage_open(const std::string& folder, const lex_paths& names) {
  const auto& [cdb, phi, ips] = names;
  // One empty name is enough to drop the other two.
  if (cdb.empty() || phi.empty() || ips.empty()) return lex_storage_init_dir(folder);
  // Two equal names cannot both be whole file names, so each is then completed by its kind: {"a",
  // "a", "b"} takes the lexemes and phrases of a and the ranges of b.
  if (cdb != phi && cdb != ips && phi != ips)
    return lex_storage_init({folder + '/' + cdb, folder + '/' + phi, folder + '/' + ips});
  return lex_storage_init(
      {lex_make_paths(folder, cdb).cdb, lex_make_paths(folder, phi).phi, lex_make_paths(folder, ips).ips});
}

int lexemes_set_max_phrase_words(lex_storage& storage, uint32_t words) {
  if (!storage.phrases || words > PHR_MAX_WORDS) return kFailed;
  // For a newer index the call succeeds but changes nothing.
  if (lex_is_old(storage.version)) storage.phrases->header.max_words = words;
  return 0;
}

int lexemes_lookup(lex_search& search, int feature_type, std::string_view token, lexemes_match& match) {
  lex_search_phrase_reset(search);
  lex_record found;
  if (lex_search_lookup(search, kindOf(feature_type), token, found) < 0) return kFailed;
  return matchOf(search.storage, found, match);
}

int lexemes_search_token(lex_search& search, int feature_type, std::string_view token, lexemes_match& match) {
  lex_record found;
  const int count = lex_search_phrase_lookup(search, kindOf(feature_type), token, found);
  if (count <= 0) return std::max(count, kFailed);
  const int known = matchOf(search.storage, found, match);
  // The count includes the token itself, so it is passed on as it is.
  if (known != 0) return known < 0 ? kFailed : count;
  // Its own data is for other readers, but the phrases that it completes wait all the same.
  match.record = LEXEMES_PHRASE_WORD;
  // A count of 1 is the token alone, whose data means nothing here, hence 0. A count of 3 stays 3,
  // for two phrases wait.
  return count > 1 ? count : 0;
}

int lexemes_next_phrase(lex_search& search, zendo_trust_class& record, phr_result& phrase) {
  for (;;) {
    // Phrases without a trust class are skipped, and the number returned may include some that a
    // later call will skip. Callers should go on until 0 instead of counting down.
    const int waiting = lex_search_phrase_result(search, phrase);
    if (waiting <= 0) return std::max(waiting, kFailed);
    if (const int found = unpack_data(search.storage, phrase.data, record))
      return found < 0 ? kFailed : waiting;
  }
}

int lexemes_set_phrase_options(lex_search& search, uint8_t options) {
  if (!search.phrases) return kFailed;
  // Replaces all options at once; earlier ones are not kept.
  search.phrases->options = options;
  return 0;
}

int lexemes_lookup_phrase(lex_search& search, std::string_view text, zendo_trust_class& record) {
  phr_result phrase;
  const int found = lex_search_phrase_text(search, text, phrase);
  // A phrase that is found but holds no trust class gives 0 too, like one that is missing.
  return found <= 0 ? std::max(found, kFailed) : unpack_data(search.storage, phrase.data, record);
}

}  // namespace Quellex
