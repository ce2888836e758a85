/*
 * Reads a version from an ELF file's notes without loading the file. fileVersion checks the magic
 * bytes, walks the program headers and gives note segments of moderate size to findNote, which
 * steps through the notes until the owner matches. A short read ends the walk, so a cut file gives
 * no version.
 */
#include "platform/version_note.h"

#include <link.h>
#include <string.h>
#include <unistd.h>

#include "platform/file.h"

// Only files of this machine's own kind are read, so their records lie as the system's headers say.
namespace Quellex::platform {

namespace {

// The size counts the closing zero, as note names do: 8 for these 7 letters.
constexpr char kOwner[] = "Quellex";
constexpr uint64_t kLargestNotes = 4096;

template <class Record>
bool readAt(const Descriptor& file, uint64_t offset, Record& record) {
  return ::pread(file.get(), &record, sizeof record, static_cast<off_t>(offset)) == sizeof record;
}

std::optional<FileVersion> findNote(const Descriptor& file, const ElfW(Phdr) & segment) {
  // Rounds up to a multiple of 4, as name and content are padded: 5 becomes 8, and 8 stays 8. In
  // 64 bits, even the largest 32-bit size can't wrap.
  const auto padded = [](uint64_t size) { return (size + 3) / 4 * 4; };
  struct {
    ElfW(Nhdr) head;
    char owner[sizeof kOwner];
    FileVersion version;
  } note;
  for (uint64_t at = 0; at + sizeof note <= segment.p_filesz && readAt(file, segment.p_offset + at, note);
       at += sizeof note.head + padded(note.head.n_namesz) + padded(note.head.n_descsz)) {
    if (note.head.n_namesz == sizeof kOwner && ::memcmp(note.owner, kOwner, sizeof kOwner) == 0) {
      return note.version;
    }
  }
  return std::nullopt;
}

}  // namespace

std::optional<FileVersion> fileVersion(const std::string& path) {
  const Descriptor file = openFile(path, Access::read);
  ElfW(Ehdr) head;
  if (!readAt(file, 0, head) || ::memcmp(head.e_ident, ELFMAG, SELFMAG) != 0) return std::nullopt;
  for (size_t i = 0; i < head.e_phnum; ++i) {
    ElfW(Phdr) segment;
    if (!readAt(file, head.e_phoff + i * sizeof segment, segment)) break;
    if (segment.p_type != PT_NOTE || segment.p_filesz > kLargestNotes) continue;
    if (const auto version = findNote(file, segment)) return version;
  }
  return std::nullopt;
}

}  // namespace Quellex::platform
