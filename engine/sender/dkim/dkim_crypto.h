#pragma once

#include <deque>
#include <memory>
#include <string>
#include <string_view>
#include <utility>

#include "engine/base/mutex.h"

struct evp_md_ctx_st;
struct evp_pkey_ctx_st;

namespace Quellex {

enum class dkim_hash { sha1, sha256 };

// "sha1" or "sha256".
std::string_view dkim_hash_name(dkim_hash hash);

class dkim_digest {
 public:
  explicit dkim_digest(dkim_hash hash);
  void add(std::string_view bytes);
  // Once. Empty when OpenSSL failed.
  std::string finish();

 private:
  std::unique_ptr<evp_md_ctx_st, void (*)(evp_md_ctx_st*)> context_;
};

// An RSA key; copies share it, and any thread may use it. False when the text held none.
class dkim_key {
 public:
  static dkim_key fromPublicDer(std::string_view der);
  // An enciphered key is none: nobody is asked for a pass phrase.
  static dkim_key fromPrivatePem(std::string_view pem);

  explicit operator bool() const { return prepared_ != nullptr; }
  int bits() const;

  bool verify(dkim_hash hash, std::string_view digest, std::string_view signature) const;
  // Empty when it failed.
  std::string sign(dkim_hash hash, std::string_view digest) const;

 private:
  std::shared_ptr<evp_pkey_ctx_st> prepared_;  // for verifying or for signing; only ever copied
};

// The public keys that were read last: reading one takes five times as long as using it.
class dkim_key_cache {
 public:
  dkim_key get(std::string_view der);

 private:
  Guarded<std::deque<std::pair<std::string, dkim_key>>> keys_;  // the newest first
};

}  // namespace Quellex
