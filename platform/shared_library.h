#pragma once

#include <memory>
#include <string>

namespace Quellex::platform {

// A library in this process. Its symbols stay its own; it is unloaded with this object.
class SharedLibrary {
 public:
  SharedLibrary() = default;
  // The object is false when the system can't load the file.
  explicit SharedLibrary(const std::string& path);

  explicit operator bool() const { return handle_ != nullptr; }
  // Null when there is no such export.
  void* symbol(const char* name) const;

 private:
  struct Close {
    void operator()(void* handle) const;
  };
  std::unique_ptr<void, Close> handle_;
};

}  // namespace Quellex::platform
