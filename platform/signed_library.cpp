#include "platform/signed_library.h"

#include <dlfcn.h>
#include <fcntl.h>
#include <openssl/evp.h>
#include <sys/mman.h>

#include "platform/file.h"

namespace Quellex::platform {
namespace {

constexpr size_t kSignatureSize = 64;

}  // namespace

bool hasGoodSignature(std::string_view signedBytes, const PublicKey& key) {
  if (signedBytes.size() <= kSignatureSize) return false;
  const auto* bytes = reinterpret_cast<const unsigned char*>(signedBytes.data());
  const size_t size = signedBytes.size() - kSignatureSize;
  const std::unique_ptr<EVP_PKEY, decltype(&EVP_PKEY_free)> publicKey(
      EVP_PKEY_new_raw_public_key(EVP_PKEY_ED25519, nullptr, key.data(), key.size()), EVP_PKEY_free);
  const std::unique_ptr<EVP_MD_CTX, decltype(&EVP_MD_CTX_free)> check(EVP_MD_CTX_new(), EVP_MD_CTX_free);
  return publicKey && check &&
         EVP_DigestVerifyInit(check.get(), nullptr, nullptr, nullptr, publicKey.get()) == 1 &&
         EVP_DigestVerify(check.get(), bytes + size, kSignatureSize, bytes, size) == 1;
}

// The system loads only files, so the bytes become one in memory that nobody can change.
std::unique_ptr<SignedLibrary> SignedLibrary::load(std::string_view signedBytes, const PublicKey& key) {
  if (!hasGoodSignature(signedBytes, key)) return nullptr;
  std::unique_ptr<SignedLibrary> library(new SignedLibrary);
  library->copy_.reset(::memfd_create("signed library", MFD_CLOEXEC | MFD_ALLOW_SEALING));
  const int copy = library->copy_.get();
  if (!writeAll(copy, signedBytes.substr(0, signedBytes.size() - kSignatureSize)) ||
      ::fcntl(copy, F_ADD_SEALS, F_SEAL_WRITE | F_SEAL_GROW | F_SEAL_SHRINK) != 0) {
    return nullptr;
  }
  library->library_ = SharedLibrary(library->path());
  return library->library_ ? std::move(library) : nullptr;
}

SignedLibrary::~SignedLibrary() {
  if (!library_) return;
  library_ = {};
  // Some libraries can't be unloaded. The next one with this path would be taken for it, so the
  // number of its descriptor must never come again.
  if (::dlopen(path().c_str(), RTLD_NOW | RTLD_NOLOAD)) copy_.release();
}

void* SignedLibrary::find(const char* name) const { return library_.symbol(name); }

std::string SignedLibrary::path() const { return "/proc/self/fd/" + std::to_string(copy_.get()); }

}  // namespace Quellex::platform
