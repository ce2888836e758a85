/*
 * Opens a constant database through a memory mapping and reads its records by key, by position or
 * in file order. The version is read once at opening, since it decides which of two value layouts
 * applies to the records. All three ways of reading end in lex_read, which checks the lengths
 * against the mapping before it makes views. Look-ups work on a local copy of the cdb handle,
 * because the library writes its findings into it and the shared lex_file has to stay as it is.
 * For a small file, a bit table made at opening lets a search answer "not found" without asking
 * the library.
 */
#include "engine/kalto/lexemes/lexeme_file.h"

#include "platform/file.h"

namespace Quellex {
namespace {

// Up to the hash tables behind the records.
std::string_view recordsOf(const lex_file& file) {
  return {reinterpret_cast<const char*>(file.table.cdb_mem), file.table.cdb_dend};
}

// The data, then the word's number, then the entry point: as far as the value goes.
int lex_read_old(std::string_view value, lex_record& record) {
  if (value.size() < 4 || value.size() > 12) return LEX_FAIL(LEX_FAILED, "Invalid data length");
  // A length between the steps counts as the lower one: 10 bytes give data and a word number, but
  // no entry point.
  const bool isWord = value.size() >= 8, starts = value.size() == 12;
  record.data = value.substr(0, 4);
  record.word = isWord ? readLittleEndian(value, 4) : 0;
  record.entry_point = starts ? readLittleEndian(value, 8) : 0;
  record.flags = LEX_HAS_DATA | (isWord ? LEX_PHRASE_WORD : 0) | (starts ? LEX_STARTS_PHRASE : 0);
  return LEX_OK;
}

[[gnu::always_inline]] inline int lex_read_common(std::string_view value, lex_record& record) {
  // An empty value gets flags 0 and so a header of 1, which the size check below then refuses.
  record.flags = value.empty() ? 0 : static_cast<uint8_t>(value[0]);
  const bool starts = record.flags & LEX_STARTS_PHRASE;
  const size_t header = starts ? 5 : 1;
  if (value.size() < header) return LEX_FAIL(LEX_CDB_ERROR, "CDB data reading error");
  // Relies on lex_read having set the position already.
  record.word = record.position;
  record.entry_point = starts ? readBigEndian(value, 1) : 0;
  record.data = record.flags & LEX_HAS_DATA ? value.substr(header) : std::string_view();
  return LEX_OK;
}

[[gnu::always_inline]] inline int lex_read(const lex_file& file, uint32_t position, uint32_t keyLength,
                                           uint32_t valueLength, lex_record& record) {
  const std::string_view records = recordsOf(file);
  // In 64 bits, because a position near the upper end would wrap: 0xFFFFFFFC + 8 would be 4 in 32
  // bits.
  const uint64_t start = uint64_t{position} + LEX_RECORD_HEADER;
  if (!holdsBytes(records, start + keyLength, valueLength))
    return LEX_FAIL(LEX_CDB_ERROR, "CDB data reading error");
  if (keyLength > MAX_LEX)
    return LEX_FAIL(LEX_FAILED, "Too long lexeme (length %u, max %zu)", keyLength, MAX_LEX);
  record.position = position;
  record.key = {records.data() + start, keyLength};
  const std::string_view value(records.data() + start + keyLength, valueLength);
  return lex_is_old(file.version) ? lex_read_old(value, record) : lex_read_common(value, record);
}

int lex_get_version(lex_file& file) {
  cdb reader = file.table;
  const int found = cdb_find(&reader, LEX_VERSION_KEY.data(), LEX_VERSION_KEY.size());
  // A missing key gives 0, which is also LEX_OK: the file then keeps the default LEX_OLD_VERSION
  // and is read in the old layout.
  if (found <= 0) return found;
  if (cdb_datalen(&reader) != 4 || !holdsBytes(recordsOf(file), cdb_datapos(&reader), 4)) {
    return LEX_FAIL(LEX_FAILED, "Invalid database version size");
  }
  file.version = readBigEndian(recordsOf(file), cdb_datapos(&reader));
  return LEX_OK;
}

constexpr int kOutlineBits = 16;

// Mixes the first, middle and last byte and the low 8 bits of the length into a number below
// 65536. Keys may share one: "stone" and "shone" agree in all four. So a missing mark proves that
// a key is absent, while a set one proves nothing.
size_t outlineOf(std::string_view key) {
  if (key.empty()) return 0;
  // Without the cast, a byte from 0x80 up could be negative and would set all the bits above it.
  const auto byte = [key](size_t at) -> uint32_t { return static_cast<uint8_t>(key[at]); };
  const auto size = static_cast<uint32_t>(key.size());
  const uint32_t outline = byte(0) | byte(size / 2) << 8 | byte(size - 1) << 16 | size << 24;
  return outline * 0x9E3779B1u >> (32 - kOutlineBits);
}

// None for a file that is large or damaged.
std::vector<bool> outlinesOf(const lex_file& file) {
  constexpr size_t kLargestFile = 256 << 10;
  const std::string_view records = recordsOf(file);
  if (records.size() > kLargestFile) return {};
  std::vector<bool> outlines(size_t{1} << kOutlineBits);
  cdb reader = file.table;
  unsigned next = LEX_FIRST_RECORD;
  int found;
  while ((found = cdb_seqnext(&next, &reader)) > 0) {
    // The library lets lengths pass that wrap around, and would come back to this record for ever.
    const uint64_t length = uint64_t{cdb_keylen(&reader)} + cdb_datalen(&reader);
    // An empty table means "no table", so searches go on to the library. The check also keeps
    // substr below within the records.
    if (!holdsBytes(records, cdb_keypos(&reader), length)) return {};
    outlines[outlineOf(records.substr(cdb_keypos(&reader), cdb_keylen(&reader)))] = true;
  }
  // After a reading error the table would lack marks, and keys that exist would be turned away. It
  // is dropped as a whole.
  return found == 0 ? outlines : std::vector<bool>();
}

}  // namespace

lex_file::~lex_file() { cdb_free(&table); }

std::unique_ptr<lex_file> lex_file_open(const std::string& path) {
  // The descriptor is a local and isn't kept: all later reading goes through the mapping that
  // cdb_init makes.
  const platform::Descriptor descriptor = platform::openFile(path, platform::Access::read);
  auto file = std::make_unique<lex_file>();
  if (!descriptor) {
    ZENDO_LOG_ERROR(LEX_FILE_ERROR, "Unable to open lexemes CDB file");
  } else if (cdb_init(&file->table, descriptor.get()) != 0) {
    ZENDO_LOG_ERROR(LEX_CDB_ERROR, "Unable to initialize lexemes CDB");
  } else if (lex_get_version(*file) != LEX_OK) {
    ZENDO_LOG_ERROR(LEX_FAILED, "Unable to get lexemes DB version");
  } else {
    file->outlines = outlinesOf(*file);
    return file;
  }
  return nullptr;
}

int lex_search_common(const lex_file& file, std::string_view key, lex_record& record) {
  if (!file.outlines.empty() && !file.outlines[outlineOf(key)]) return 0;
  cdb reader = file.table;  // it notes what it found
  const int found = cdb_find(&reader, key.data(), static_cast<unsigned>(key.size()));
  if (found <= 0) return found == 0 ? 0 : LEX_FAIL(LEX_CDB_ERROR, "CDB lexeme search error");
  // The library tells where the key is, while a record's position is that of the two lengths in
  // front of it: a key at 2056 belongs to the record at 2048.
  const int failure = lex_read(file, cdb_keypos(&reader) - LEX_RECORD_HEADER, cdb_keylen(&reader),
                               cdb_datalen(&reader), record);
  return failure ? failure : 1;
}

// The position has to be the start of a record, as lex_record::position gives it.
int lex_search_at(const lex_file& file, uint32_t position, lex_record& record) {
  const std::string_view records = recordsOf(file);
  if (position < LEX_FIRST_RECORD || !holdsBytes(records, position, LEX_RECORD_HEADER)) {
    return LEX_FAIL(LEX_CDB_ERROR, "CDB data reading error");
  }
  // A cdb record begins with the length of its key and that of its value, each 4 bytes,
  // little-endian in every version of the file.
  return lex_read(file, position, readLittleEndian(records, position),
                  readLittleEndian(records, position + 4), record);
}

int lex_each_record(const lex_file& file, const std::function<int(const lex_record&)>& visit) {
  cdb reader = file.table;
  unsigned next = LEX_FIRST_RECORD;
  int found;
  // The record under LEX_VERSION_KEY isn't skipped, so a visitor has to expect it among the words.
  while ((found = cdb_seqnext(&next, &reader)) > 0) {
    lex_record record;
    if (const int failure = lex_search_at(file, cdb_keypos(&reader) - LEX_RECORD_HEADER, record))
      return failure;
    if (const int failure = visit(record)) return failure;
  }
  return found == 0 ? LEX_OK : LEX_FAIL(LEX_CDB_ERROR, "Dictionary sequental reading error");
}

}  // namespace Quellex
