/*
 * Turns a path with a run of X into a new file or folder. makeUnique draws random letters and
 * leaves the creating to its callers, whose attempt both tests and claims a name, so no one can
 * take it in between. The path keeps the last name tried.
 */
#include "engine/kit/unique_file.h"

#include <sys/stat.h>

#include <cerrno>
#include <random>
#include <string_view>

namespace Quellex {
namespace {

// create(path) makes it, or fails with EEXIST when the name is taken.
template <class Create>
bool makeUnique(std::string& path, size_t suffixLength, Create create) {
  constexpr std::string_view kLetters = "0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz";
  constexpr int kTries = 1000;
  // For "mstatXXXXXXXX.gz" and a suffix of 3, end is 13 and begin walks back to 5. A suffix longer
  // than the path makes end 0, which leaves no X and gives EINVAL.
  const size_t end = path.size() - std::min(suffixLength, path.size());
  size_t begin = end;
  while (begin > 0 && path[begin - 1] == 'X') --begin;
  if (begin == end) {
    errno = EINVAL;
    return false;
  }
  std::random_device random;
  std::uniform_int_distribution<size_t> letter(0, kLetters.size() - 1);
  for (int i = 0; i < kTries; ++i) {
    for (size_t at = begin; at < end; ++at) path[at] = kLetters[letter(random)];
    if (create(path)) return true;
    // Another name would not cure any other error. After the last try errno is still EEXIST.
    if (errno != EEXIST) return false;
  }
  return false;
}

}  // namespace

platform::Descriptor zendo_mkstemps(std::string& path, size_t suffix_length, unsigned permissions) {
  platform::Descriptor file;
  makeUnique(path, suffix_length, [&](const std::string& name) {
    file = platform::openFile(name, platform::Access::createNew, permissions);
    return static_cast<bool>(file);
  });
  return file;
}

bool zendo_mktemps(std::string& path, size_t suffix_length, unsigned permissions) {
  return static_cast<bool>(zendo_mkstemps(path, suffix_length, permissions));
}

bool zendo_mkdtemp(std::string& path, size_t suffix_length) {
  return makeUnique(path, suffix_length,
                    [](const std::string& name) { return mkdir(name.c_str(), 0700) == 0; });
}

}  // namespace Quellex
