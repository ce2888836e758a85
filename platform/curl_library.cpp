#include "platform/curl_library.h"

#include <dlfcn.h>

namespace Quellex::platform {

bool CurlLibrary::load() try {
  get();
  return true;
} catch (const Missing&) {
  return false;
}

const CurlLibrary& CurlLibrary::get() {
  static const CurlLibrary library;
  return library;
}

// Never closed: a name look-up that hangs is left behind in a thread of its own.
CurlLibrary::CurlLibrary() : library_(::dlopen("libcurl.so.4", RTLD_LAZY | RTLD_LOCAL)) {
  if (global_init(CURL_GLOBAL_DEFAULT) != CURLE_OK) throw Missing();
}

CurlLibrary::Export CurlLibrary::find(const char* name) const {
  void* const address = library_ ? ::dlsym(library_, name) : nullptr;
  if (!address) throw Missing();
  return {address};
}

}  // namespace Quellex::platform
