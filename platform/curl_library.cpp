#include "platform/curl_library.h"

#include <dlfcn.h>

namespace Quellex::platform {

const CurlLibrary& CurlLibrary::get() {
  static const CurlLibrary library;
  return library;
}

// Never closed: a name look-up that hangs is left behind in a thread of its own.
CurlLibrary::CurlLibrary() : library_(::dlopen("libcurl.so.4", RTLD_LAZY | RTLD_LOCAL)) {
  ready_ = ready_ && global_init(CURL_GLOBAL_DEFAULT) == CURLE_OK;
}

CurlLibrary::Export CurlLibrary::find(const char* name) {
  void* const address = library_ ? ::dlsym(library_, name) : nullptr;
  if (!address) ready_ = false;
  return {address};
}

}  // namespace Quellex::platform
