#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>

#include "platform/file.h"

namespace Quellex {

using TextSink = std::function<void(std::string_view piece)>;
// Hands a text to the sink. False when it turns out damaged: the pieces were no good then.
using TextSource = std::function<bool(const TextSink& sink)>;

// Gives this text, which must outlive the source.
TextSource sourceOf(std::string_view text);

// The files of the learning stores: PHP-serialised text in a data file with a digest,
// readable by their owner only.

// Waits for other processes that are changing the file.
platform::FileLock lockStoreFile(const std::string& path);
// Whether any process ever has, also when the file is gone.
bool wasStoreFileUsed(const std::string& path);

// False when anything failed; the old file is then unchanged.
bool writeStoreFile(const std::string& path, const std::function<void(const TextSink&)>& write);

enum class StoreFileState {
  good,
  missing,
  bad,      // damaged, also when `read` refuses its text, or not to be read
  unclear,  // the system has no room for it now
};
StoreFileState readStoreFile(const std::string& path, const std::function<bool(const TextSource&)>& read);

}  // namespace Quellex
