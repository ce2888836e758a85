#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "platform/descriptor.h"
#include "platform/shared_library.h"

namespace Quellex::platform {

// A signed library is the bytes of a shared library followed by their Ed25519 signature.
using PublicKey = std::array<uint8_t, 32>;

bool hasGoodSignature(std::string_view signedBytes, const PublicKey& key);

// A signed library in this process. Its symbols stay its own; it is unloaded with this object.
class SignedLibrary {
 public:
  // Null when the signature is bad, and no code of the library has run then; or when the system
  // can't load it. What runs are the very bytes that were checked, whatever becomes of their file.
  static std::unique_ptr<SignedLibrary> load(std::string_view signedBytes, const PublicKey& key);
  ~SignedLibrary();

  // Null when the library has no such export.
  void* find(const char* name) const;

 private:
  SignedLibrary() = default;
  std::string path() const;

  Descriptor copy_;
  SharedLibrary library_;
};

}  // namespace Quellex::platform
