/*
 * Wraps the digests and RSA signatures of OpenSSL. A key is loaded and initialised once for
 * signing or for verifying, and every operation then works on a duplicate of that context.
 * Failures are not thrown: they leave an empty context, an empty string or false. The cache keeps
 * parsed public keys by their DER bytes, so a repeated key need not be decoded again.
 */
#include "engine/sender/dkim/dkim_crypto.h"

#include <openssl/err.h>
#include <openssl/evp.h>
#include <openssl/pem.h>
#include <openssl/x509.h>

#include <algorithm>

namespace Quellex {
namespace {

constexpr size_t kKeysKept = 128;

using Key = std::unique_ptr<EVP_PKEY, decltype(&EVP_PKEY_free)>;
using Operation = std::unique_ptr<EVP_PKEY_CTX, decltype(&EVP_PKEY_CTX_free)>;

// What OpenSSL notes about a failure would mislead the thread's next TLS call.
struct ErrorsForgotten {
  // Errors raised after the mark are removed by the destructor, while older ones stay in the
  // queue.
  ErrorsForgotten() { ERR_set_mark(); }
  ~ErrorsForgotten() { ERR_pop_to_mark(); }
};

const EVP_MD* algorithmOf(dkim_hash hash) { return hash == dkim_hash::sha1 ? EVP_sha1() : EVP_sha256(); }

const unsigned char* bytesOf(std::string_view text) {
  return reinterpret_cast<const unsigned char*>(text.data());
}
unsigned char* roomOf(std::string& text) { return reinterpret_cast<unsigned char*>(text.data()); }

// Gives null for a missing key, for one that is not RSA and when `start` fails. The context holds
// its own reference to the key, so the caller's may be freed afterwards.
Operation prepare(const Key& key, int (*start)(EVP_PKEY_CTX*)) {
  const bool isRsa = key && EVP_PKEY_get_base_id(key.get()) == EVP_PKEY_RSA;
  Operation operation(isRsa ? EVP_PKEY_CTX_new(key.get(), nullptr) : nullptr, EVP_PKEY_CTX_free);
  if (operation && start(operation.get()) != 1) operation.reset();
  return operation;
}

// Choosing the hash changes a context, so it is done on a duplicate and the prepared one can serve
// either hash.
Operation copyFor(dkim_hash hash, const EVP_PKEY_CTX* prepared) {
  Operation operation(EVP_PKEY_CTX_dup(prepared), EVP_PKEY_CTX_free);
  if (operation && EVP_PKEY_CTX_set_signature_md(operation.get(), algorithmOf(hash)) != 1) operation.reset();
  return operation;
}

}  // namespace

std::string_view dkim_hash_name(dkim_hash hash) { return hash == dkim_hash::sha1 ? "sha1" : "sha256"; }

dkim_digest::dkim_digest(dkim_hash hash) : context_(EVP_MD_CTX_new(), EVP_MD_CTX_free) {
  // A null context marks failure: add then does nothing and finish returns an empty string.
  if (context_ && EVP_DigestInit_ex(context_.get(), algorithmOf(hash), nullptr) != 1) context_.reset();
}

void dkim_digest::add(std::string_view bytes) {
  if (context_ && EVP_DigestUpdate(context_.get(), bytes.data(), bytes.size()) != 1) context_.reset();
}

std::string dkim_digest::finish() {
  std::string digest(EVP_MAX_MD_SIZE, '\0');
  unsigned length = 0;
  if (!context_ || EVP_DigestFinal_ex(context_.get(), roomOf(digest), &length) != 1) return {};
  // Cuts the buffer to the real length, 20 bytes for SHA-1 and 32 for SHA-256.
  digest.resize(length);
  return digest;
}

dkim_key dkim_key::fromPublicDer(std::string_view der) {
  const ErrorsForgotten forgotten;
  // d2i_PUBKEY moves the pointer it is given, hence the local variable.
  const unsigned char* bytes = bytesOf(der);
  dkim_key key;
  key.prepared_ = prepare({d2i_PUBKEY(nullptr, &bytes, static_cast<long>(der.size())), EVP_PKEY_free},
                          EVP_PKEY_verify_init);
  return key;
}

dkim_key dkim_key::fromPrivatePem(std::string_view pem) {
  const ErrorsForgotten forgotten;
  const std::unique_ptr<BIO, decltype(&BIO_free)> text(
      BIO_new_mem_buf(pem.data(), static_cast<int>(pem.size())), BIO_free);
  // Without a callback OpenSSL would ask for a pass phrase on the terminal. Returning -1 makes an
  // encrypted key fail to load.
  const auto noPassPhrase = [](char*, int, int, void*) { return -1; };
  dkim_key key;
  if (text)
    key.prepared_ =
        prepare({PEM_read_bio_PrivateKey(text.get(), nullptr, noPassPhrase, nullptr), EVP_PKEY_free},
                EVP_PKEY_sign_init);
  return key;
}

// The size is in whole bytes: 128 gives 1024. The key must have loaded.
int dkim_key::bits() const { return 8 * EVP_PKEY_get_size(EVP_PKEY_CTX_get0_pkey(prepared_.get())); }

bool dkim_key::verify(dkim_hash hash, std::string_view digest, std::string_view signature) const {
  const ErrorsForgotten forgotten;
  const Operation operation = copyFor(hash, prepared_.get());
  // OpenSSL returns 0 for a wrong signature and may return a negative number for an error, so only
  // 1 counts as success.
  return operation && EVP_PKEY_verify(operation.get(), bytesOf(signature), signature.size(), bytesOf(digest),
                                      digest.size()) == 1;
}

std::string dkim_key::sign(dkim_hash hash, std::string_view digest) const {
  const ErrorsForgotten forgotten;
  const Operation operation = copyFor(hash, prepared_.get());
  // An RSA signature is as long as the modulus, and the length passed in tells OpenSSL how much
  // room there is.
  size_t length = static_cast<size_t>(bits()) / 8;
  std::string signature(length, '\0');
  if (!operation ||
      EVP_PKEY_sign(operation.get(), roomOf(signature), &length, bytesOf(digest), digest.size()) != 1)
    return {};
  return signature;
}

dkim_key dkim_key_cache::get(std::string_view der) {
  // The read lock lives as long as the loop, so it is gone before tryWrite is called.
  for (const auto keys = keys_.read(); const auto& [text, key] : *keys) {
    if (text == der) return key;
  }
  const dkim_key key = dkim_key::fromPublicDer(der);
  // A writer waits while anybody reads; the key is as good without being kept.
  if (const auto keys = keys_.tryWrite()) {
    // Two threads that miss the same key may both add it; the search then takes the first match.
    keys->emplace_front(der, key);
    // The entry added longest ago goes, however often it was used, since a lookup doesn't move it
    // forward.
    if (keys->size() > kKeysKept) keys->pop_back();
  }
  return key;
}

}  // namespace Quellex
