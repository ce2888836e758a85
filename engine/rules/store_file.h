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

// Of a text that is at hand, and must stay so.
TextSource sourceOf(std::string_view text);

// The files of the learning stores: PHP-serialised text in a data file with a digest,
// readable by their owner only. Behind the text stands the identity that the store got at its birth: one
// that is begun anew after a loss has another.

std::string newStoreIdentity();
// Of all stores from the time before there were identities.
inline constexpr std::string_view kOldStore = "0000000000000000";

// Waits for other processes that are changing the file.
platform::FileLock lockStoreFile(const std::string& path);
// Whether somebody ever did, also when the file is gone.
bool wasStoreFileUsed(const std::string& path);

// False when anything failed; the old file is then unchanged.
bool writeStoreFile(const std::string& path, std::string_view identity,
                    const std::function<void(const TextSink&)>& write);

enum class StoreFileState {
  good,
  missing,
  bad,      // damaged, also when `read` refuses its text, or not to be read
  unclear,  // the system has no room for it now
};
// `read` gets the text with the identity behind it.
StoreFileState readStoreFile(const std::string& path, const std::function<bool(const TextSource&)>& read,
                             std::string& identity);

}  // namespace Quellex
