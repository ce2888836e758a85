#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>

#include "platform/file.h"

namespace Quellex {

using TextSink = std::function<void(std::string_view piece)>;
// Hands a text to the sink. False when the text turns out damaged: then none of its pieces may be used.
using TextSource = std::function<bool(const TextSink& sink)>;

// A source that gives this text. The text must outlive it.
TextSource sourceOf(std::string_view text);

// The files of the learning stores: PHP-serialised text in a data file with a digest,
// readable by their owner only.

// Keeps other processes from changing the file, and waits for those that are at it.
platform::FileLock lockStoreFile(const std::string& path);
// Whether any process has ever locked the file. That tells one that is gone from one that never was.
bool wasStoreFileUsed(const std::string& path);

// False when anything failed; the old file is then unchanged.
bool writeStoreFile(const std::string& path, const std::function<void(const TextSink&)>& write);

enum class StoreFileState {
  good,
  missing,
  bad,      // it can't be read, is damaged, or `read` refuses its text
  unclear,  // the system has no memory or no file handle left to read it now
};
StoreFileState readStoreFile(const std::string& path, const std::function<bool(const TextSource&)>& read);

}  // namespace Quellex
