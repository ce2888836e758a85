#include "platform/shared_library.h"

#include <dlfcn.h>

namespace Quellex::platform {

SharedLibrary::SharedLibrary(const std::string& path)
    : handle_(::dlopen(path.c_str(), RTLD_NOW | RTLD_LOCAL)) {}

void* SharedLibrary::symbol(const char* name) const {
  return handle_ ? ::dlsym(handle_.get(), name) : nullptr;
}

void SharedLibrary::Close::operator()(void* handle) const { ::dlclose(handle); }

}  // namespace Quellex::platform
