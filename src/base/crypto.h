#pragma once

#include <cstddef>
#include <filesystem>
#include <memory>
#include <string>
#include <string_view>

#include "base/result.h"

struct evp_pkey_st;

// Hashes, chance and ciphers, by OpenSSL. Bytes travel in strings.
namespace base::crypto {

std::string sha256(std::string_view bytes);
std::string sha256_hex(std::string_view bytes);
Result<std::string> sha256_hex_of_file(const std::filesystem::path& file);

// Fresh bytes from the system's random source: as they are, or as lower-case hexadecimal text of twice the length.
std::string random_bytes(std::size_t count);
std::string random_hex(std::size_t bytes);

// The standard alphabet with "=" at the end, on one line. Nothing else is read: no white space, no stray bits.
std::string base64_encode(std::string_view bytes);
Result<std::string> base64_decode(std::string_view text);

// The bytes of the first block with that label, such as "CERTIFICATE". What stands around it does not matter.
Result<std::string> pem_decode(std::string_view text, std::string_view label);

inline constexpr std::size_t aes_key_size = 32;
inline constexpr std::size_t aes_block_size = 16;
inline constexpr std::size_t gcm_nonce_size = 12;

// AES-256-GCM without associated data. The sealed bytes end with the tag of 16 bytes.
Result<std::string> aes_gcm_encrypt(std::string_view key, std::string_view nonce, std::string_view plain);
Result<std::string> aes_gcm_decrypt(std::string_view key, std::string_view nonce, std::string_view sealed);

// AES-256-CBC, filled to whole blocks as PKCS#7 does.
Result<std::string> aes_cbc_encrypt(std::string_view key, std::string_view iv, std::string_view plain);

class RsaPublicKey {
 public:
  enum class Padding { pkcs1, oaep_sha256 };

  // From the DER of a PKCS#1 RSAPublicKey, which is also what the BIT STRING of a certificate's key holds.
  static Result<RsaPublicKey> from_pkcs1(std::string_view der);
  // From the PEM of a PKCS#1 RSAPublicKey or of a SubjectPublicKeyInfo, which most programs write.
  static Result<RsaPublicKey> from_pem(std::string_view text);

  std::size_t bits() const;
  Result<std::string> pkcs1_pem() const;
  // Refuses a key that would hide nothing, such as one with the exponent 1.
  Result<std::string> encrypt(std::string_view plain, Padding padding) const;

  // The same modulus and the same exponent.
  bool operator==(const RsaPublicKey& other) const;

 private:
  friend class RsaPrivateKey;
  explicit RsaPublicKey(std::shared_ptr<evp_pkey_st> key) : key_(std::move(key)) {}

  std::shared_ptr<evp_pkey_st> key_;
};

class RsaPrivateKey {
 public:
  static Result<RsaPrivateKey> generate(unsigned bits = 2048);
  // From the DER of a PKCS#8 PrivateKeyInfo or of a PKCS#1 RSAPrivateKey.
  static Result<RsaPrivateKey> from_der(std::string_view der);

  RsaPublicKey public_key() const { return RsaPublicKey(key_); }
  Result<std::string> pkcs1_pem() const;
  // RSASSA-PKCS1-v1_5 over the SHA-256 of the message.
  Result<std::string> sign_sha256(std::string_view message) const;

 private:
  explicit RsaPrivateKey(std::shared_ptr<evp_pkey_st> key) : key_(std::move(key)) {}

  std::shared_ptr<evp_pkey_st> key_;
};

}  // namespace base::crypto
