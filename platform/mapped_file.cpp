/*
 * Maps a file read-only and keeps the mapping as a view, whose being empty means that there is
 * nothing to unmap.
 */
#include "platform/mapped_file.h"

#include <sys/mman.h>
#include <sys/stat.h>

#include "platform/file.h"

namespace Quellex::platform {

MappedFile::MappedFile(const std::string& path) {
  // The mapping outlasts the descriptor, which is closed here.
  if (const Descriptor file = openFile(path, Access::read)) *this = MappedFile(file.get());
}

MappedFile::MappedFile(int descriptor) {
  struct stat status {};
  if (::fstat(descriptor, &status) != 0) return;
  const auto size = static_cast<size_t>(status.st_size);
  // For an empty file the size is 0, which mmap() refuses with EINVAL, so bytes_ stays empty.
  const void* start = ::mmap(nullptr, size, PROT_READ, MAP_SHARED, descriptor, 0);
  if (start != MAP_FAILED) bytes_ = {static_cast<const char*>(start), size};
}

MappedFile::~MappedFile() {
  if (*this) ::munmap(const_cast<char*>(bytes_.data()), bytes_.size());
}

}  // namespace Quellex::platform
