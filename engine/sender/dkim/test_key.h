/*
 * Makes a fresh RSA key pair in memory: the constructor fills the private PEM and the matching key
 * record, options hands the PEM to a signer, and the record is what a verifier needs to check the
 * result.
 */
#pragma once

#include <openssl/pem.h>
#include <openssl/rsa.h>
#include <openssl/x509.h>

#include <memory>
#include <string>

#include "engine/base/base_encoding.h"
#include "engine/sender/dkim/dkim_sign.h"

namespace Quellex {

// For tests: a fresh pair of keys.
struct TestKey {
  explicit TestKey(unsigned bits = 1024, const std::string& passPhrase = {}) {
    const std::unique_ptr<EVP_PKEY, decltype(&EVP_PKEY_free)> key(
        EVP_PKEY_Q_keygen(nullptr, nullptr, "RSA", size_t{bits}), EVP_PKEY_free);
    // Runs a writer against a memory BIO; the string is sized by what is pending before the read
    // drains it.
    const auto written = [](auto write) {
      const std::unique_ptr<BIO, decltype(&BIO_free)> out(BIO_new(BIO_s_mem()), BIO_free);
      write(out.get());
      std::string bytes(BIO_ctrl_pending(out.get()), '\0');
      BIO_read(out.get(), bytes.data(), static_cast<int>(bytes.size()));
      return bytes;
    };
    pem = written([&](BIO* out) {
      // Without a cipher OpenSSL writes the key unencrypted, so an empty pass phrase plays no
      // part.
      PEM_write_bio_PrivateKey(out, key.get(), passPhrase.empty() ? nullptr : EVP_aes_128_cbc(), nullptr, 0,
                               nullptr, const_cast<char*>(passPhrase.c_str()));
    });
    record = "p=" + base64Encode(written([&](BIO* out) { i2d_PUBKEY_bio(out, key.get()); }));
  }

  dkim_sign_options options(std::string domain = "example.org") const {
    return {pem, "s1", std::move(domain)};
  }

  // The message with a signature on top.
  static std::string sign(dkim_sign_options options, const std::string& message) {
    dkim_signer signer(std::move(options));
    signer.feedWhole(message);
    signer.dkim_eom();
    return signer.dkim_getsighdr() + "\r\n" + message;
  }

  std::string pem;
  std::string record;
};

}  // namespace Quellex
