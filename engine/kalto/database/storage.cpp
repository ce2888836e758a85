#include "engine/kalto/database/storage.h"

#include "platform/file.h"

namespace Quellex {
namespace {

bool holdsAnything(const std::string& path) {
  const auto status = platform::fileStatus(path);
  return status && status->size > 0;
}

bool openFiles(lex_storage& storage, const lex_paths& paths) {
  if (holdsAnything(paths.cdb)) {
    storage.lexemes = lex_file_open(paths.cdb);
    if (!storage.lexemes) return false;
  }
  if (storage.lexemes && holdsAnything(paths.phi)) {
    storage.phrases = phr_storage_init_clone(paths.phi, *storage.lexemes);
    if (!storage.phrases) return false;
  }
  if (holdsAnything(paths.ips)) {
    storage.ranges = ip_storage_init(paths.ips);
    if (!storage.ranges) return false;
  }
  return true;
}

int settleVersion(lex_storage& storage) {
  if (!storage.lexemes && !storage.ranges) return LEX_FAIL(LEX_FAILED, "Database is empty");
  storage.version = storage.lexemes ? storage.lexemes->version : storage.ranges->version;
  const auto differs = [&](uint32_t version) { return version >> 24 != storage.version >> 24; };
  if ((storage.phrases && differs(storage.phrases->header.version)) ||
      (storage.ranges && differs(storage.ranges->version))) {
    return LEX_FAIL(LEX_INVALID, "Inconsistent database files versions");
  }
  return LEX_OK;
}

int lex_export_common(const lex_file& file, const lex_visitor& visit) {
  return lex_each_record(file, [&](const lex_record& record) {
    if (record.flags & LEX_HAS_DATA && !visit(record.key, record.data)) {
      ZENDO_LOG_WARNING("Unable to export data for lexeme, skipping");
    }
    return LEX_OK;
  });
}

}  // namespace

std::unique_ptr<lex_storage> lex_storage_init(const lex_paths& paths) {
  auto storage = std::make_unique<lex_storage>();
  if (!openFiles(*storage, paths) || settleVersion(*storage) != LEX_OK) return nullptr;
  return storage;
}

std::unique_ptr<lex_storage> lex_storage_init_dir(const std::string& folder, const std::string& name) {
  if (lex_is_folder(folder)) return lex_storage_init(lex_make_paths(folder, name));
  ZENDO_LOG_ERROR(0, "Database directory is invalid or inaccessible");
  return nullptr;
}

int lex_storage_export_ext(const lex_storage& storage, int kinds, const lex_visitor& visit) {
  int failure = LEX_OK;
  if (kinds & LEX_LEXEME && storage.lexemes) failure = lex_export_common(*storage.lexemes, visit);
  if (!failure && kinds & LEX_PHRASE && storage.phrases)
    failure = phr_storage_export_ext(*storage.phrases, visit);
  if (!failure && kinds & LEX_IP && storage.ranges) failure = ip_storage_export_ext(*storage.ranges, visit);
  return failure;
}

int lex_storage_export(const lex_storage& storage, int kinds, std::ostream& lines, const lex_printer& print) {
  return lex_write_lines(
      lines, print, [&](const lex_visitor& visit) { return lex_storage_export_ext(storage, kinds, visit); });
}

lex_search::lex_search(const lex_storage& searched) : storage(searched) {
  if (storage.phrases) phrases.emplace(phr_search_ctx{*storage.phrases});
}

int lex_search_phrase_lookup(lex_search& search, int kind, std::string_view key, lex_record& record) {
  if (kind == LEX_LEXEME && search.phrases) {
    const int phrases = phr_search_feed(*search.phrases, key, record);
    return phrases < 0 ? phrases : phrases + (record.position != 0);
  }
  lex_search_phrase_reset(search);
  return lex_search_lookup(search, kind, key, record);
}

int lex_search_phrase_result(lex_search& search, phr_result& result) {
  return search.phrases ? phr_search_result(*search.phrases, result) : 0;
}

int lex_search_phrase_text(lex_search& search, std::string_view text, phr_result& result) {
  if (!search.phrases) return 0;
  phr_search_reset(*search.phrases);
  int found = 0;
  bool isFirst = true;
  for (const std::string_view word : split_phrase(text)) {
    lex_record record;
    // Only one phrase is open, so each word completes at most one.
    found = phr_search_feed(*search.phrases, word, record, std::exchange(isFirst, false));
    if (found > 0) found = phr_search_result(*search.phrases, result);
    if (found < 0) break;
  }
  phr_search_reset(*search.phrases);
  return found;
}

}  // namespace Quellex
