#include "base/crypto.h"

#include <cstdio>
#include <cstdlib>
#include <limits>

#include <fmt/format.h>
#include <glib.h>
#include <openssl/core_names.h>
#include <openssl/encoder.h>
#include <openssl/err.h>
#include <openssl/evp.h>
#include <openssl/pem.h>
#include <openssl/rand.h>
#include <openssl/rsa.h>
#include <openssl/sha.h>
#include <openssl/x509.h>

#include "base/files.h"

namespace base::crypto {
namespace {

constexpr int gcm_tag_size = 16;

template <class Type>
using Owned = std::unique_ptr<Type, void (*)(Type*)>;

const unsigned char* in(std::string_view bytes) { return reinterpret_cast<const unsigned char*>(bytes.data()); }
unsigned char* out(std::string& bytes) { return reinterpret_cast<unsigned char*>(bytes.data()); }

// OpenSSL's words for what it refused. Its queue is left empty, or the thread's next TLS call would stumble over it.
tl::unexpected<Error> refused(const char* otherwise = "unbekannter Fehler") {
  const char* reason = ERR_reason_error_string(ERR_peek_error());
  ERR_clear_error();
  return fail(reason ? reason : otherwise);
}

std::string hex(std::string_view bytes) {
  std::string text;
  for (const unsigned char byte : bytes) text += fmt::format("{:02x}", byte);
  return text;
}

enum class Direction { decrypt, encrypt };

// One pass of a cipher. GCM's `tag` is written when encrypting and checked when decrypting.
Result<std::string> run_cipher(const EVP_CIPHER* cipher, Direction direction, std::string_view key, std::string_view iv,
                               std::string_view input, std::string* tag = nullptr) {
  if (std::ssize(key) != EVP_CIPHER_get_key_length(cipher) || std::ssize(iv) != EVP_CIPHER_get_iv_length(cipher))
    return fail("Schlüssel oder Startwert hat die falsche Länge");
  if (input.size() > std::numeric_limits<int>::max() - aes_block_size) return fail("die Daten sind zu groß");
  const Owned<EVP_CIPHER_CTX> context(EVP_CIPHER_CTX_new(), EVP_CIPHER_CTX_free);
  const bool encrypting = direction == Direction::encrypt;
  const auto exchange_tag = [&](int command) {
    return !tag || EVP_CIPHER_CTX_ctrl(context.get(), command, gcm_tag_size, tag->data()) == 1;
  };
  std::string output(input.size() + aes_block_size, '\0');
  int most = 0;
  int rest = 0;
  const bool done =
      context && EVP_CipherInit_ex(context.get(), cipher, nullptr, in(key), in(iv), encrypting) == 1 &&
      EVP_CipherUpdate(context.get(), out(output), &most, in(input), static_cast<int>(input.size())) == 1 &&
      (encrypting || exchange_tag(EVP_CTRL_AEAD_SET_TAG)) &&
      EVP_CipherFinal_ex(context.get(), out(output) + most, &rest) == 1 &&
      (!encrypting || exchange_tag(EVP_CTRL_AEAD_GET_TAG));
  if (!done) return refused("falscher Schlüssel oder veränderte Daten");
  output.resize(static_cast<std::size_t>(most + rest));
  return output;
}

// The RSA key that one of OpenSSL's `d2i` functions reads from all of the bytes.
Result<std::shared_ptr<EVP_PKEY>> read_key(decltype(d2i_PublicKey) read, std::string_view der) {
  if (der.empty()) return fail("keine Daten");
  const unsigned char* next = in(der);
  std::shared_ptr<EVP_PKEY> key(read(EVP_PKEY_RSA, nullptr, &next, std::ssize(der)), EVP_PKEY_free);
  if (!key || EVP_PKEY_get_base_id(key.get()) != EVP_PKEY_RSA) return refused("kein RSA-Schlüssel");
  ERR_clear_error();  // of the forms that were tried first
  if (next != in(der) + der.size()) return fail("überzählige Bytes hinter dem Schlüssel");
  return key;
}

Result<std::string> write_pkcs1_pem(const EVP_PKEY* key) {
  const Owned<OSSL_ENCODER_CTX> encoder(
      OSSL_ENCODER_CTX_new_for_pkey(key, EVP_PKEY_KEYPAIR, "PEM", "type-specific", nullptr), OSSL_ENCODER_CTX_free);
  unsigned char* written = nullptr;
  std::size_t size = 0;
  if (!encoder || OSSL_ENCODER_to_data(encoder.get(), &written, &size) != 1) return refused();
  std::string text(reinterpret_cast<const char*>(written), size);
  OPENSSL_clear_free(written, size);
  return text;
}

Owned<BIGNUM> number_of(const EVP_PKEY* key, const char* name) {
  BIGNUM* number = nullptr;
  EVP_PKEY_get_bn_param(key, name, &number);
  return {number, BN_free};
}

}  // namespace

std::string sha256(std::string_view bytes) {
  std::string digest(SHA256_DIGEST_LENGTH, '\0');
  SHA256(in(bytes), bytes.size(), out(digest));
  return digest;
}

std::string sha256_hex(std::string_view bytes) { return hex(sha256(bytes)); }

Result<std::string> sha256_hex_of_file(const std::filesystem::path& file) {
  const std::unique_ptr<EVP_MD_CTX, decltype(&EVP_MD_CTX_free)> context(EVP_MD_CTX_new(), EVP_MD_CTX_free);
  bool sound = context && EVP_DigestInit(context.get(), EVP_sha256());
  const Result<> read = files::read_in_pieces(file, [&](std::string_view piece) {
    sound = sound && EVP_DigestUpdate(context.get(), piece.data(), piece.size());
  });
  if (!read) return tl::unexpected(read.error());
  std::string digest(SHA256_DIGEST_LENGTH, '\0');
  if (!sound || !EVP_DigestFinal(context.get(), reinterpret_cast<unsigned char*>(digest.data()), nullptr))
    return fail("SHA-256 steht nicht zur Verfügung");
  return hex(digest);
}

std::string random_bytes(std::size_t count) {
  std::string drawn(count, '\0');
  if (RAND_bytes(out(drawn), static_cast<int>(count)) != 1) {
    // Every salt and token would be guessable from here on: there is nothing sound to go on with.
    std::fputs("[Kestrowandelin] Keine Zufallszahlen vom Betriebssystem.\n", stderr);
    std::abort();
  }
  return drawn;
}

std::string random_hex(std::size_t bytes) { return hex(random_bytes(bytes)); }

std::string base64_encode(std::string_view bytes) {
  const std::unique_ptr<char, decltype(&g_free)> text(g_base64_encode(in(bytes), bytes.size()), g_free);
  return text.get();
}

Result<std::string> base64_decode(std::string_view text) {
  if (text.empty()) return std::string();
  std::string bytes(text.size() / 4 * 3 + 3, '\0');
  int state = 0;
  unsigned saved = 0;
  bytes.resize(g_base64_decode_step(text.data(), text.size(), out(bytes), &state, &saved));
  // GLib passes over whatever it does not understand; only the one right spelling of these bytes comes back the same.
  if (base64_encode(bytes) != text) return fail("kein gültiges Base64");
  return bytes;
}

Result<std::string> pem_decode(std::string_view text, std::string_view label) {
  if (const char* end = nullptr; !text.empty() && !g_utf8_validate_len(text.data(), text.size(), &end))
    return fail(fmt::format("PEM ist kein UTF-8: ungültiges Byte an Position {}", end - text.data()));
  const std::string opening = fmt::format("-----BEGIN {}-----", label);
  const std::size_t begin = text.find(opening);
  if (begin == text.npos) return fail(fmt::format("PEM-Block '{}' nicht gefunden", label));
  text.remove_prefix(begin + opening.size());
  const std::size_t end = text.find(fmt::format("-----END {}-----", label));
  if (end == text.npos) return fail(fmt::format("PEM-Block '{}' nicht abgeschlossen", label));
  std::string body;
  for (const char* at = text.data(); at < text.data() + end; at = g_utf8_next_char(at))
    if (!g_unichar_isspace(g_utf8_get_char(at)) && *at != '\v') body += *at;
  auto bytes = base64_decode(body);
  if (!bytes) return fail("PEM-Base64 ungültig: " + bytes.error().text);
  return bytes;
}

Result<std::string> aes_gcm_encrypt(std::string_view key, std::string_view nonce, std::string_view plain) {
  std::string tag(gcm_tag_size, '\0');
  auto sealed = run_cipher(EVP_aes_256_gcm(), Direction::encrypt, key, nonce, plain, &tag);
  if (sealed) *sealed += tag;
  return sealed;
}

Result<std::string> aes_gcm_decrypt(std::string_view key, std::string_view nonce, std::string_view sealed) {
  if (sealed.size() < gcm_tag_size) return fail("die Daten sind zu kurz");
  std::string tag(sealed.substr(sealed.size() - gcm_tag_size));
  sealed.remove_suffix(gcm_tag_size);
  return run_cipher(EVP_aes_256_gcm(), Direction::decrypt, key, nonce, sealed, &tag);
}

Result<std::string> aes_cbc_encrypt(std::string_view key, std::string_view iv, std::string_view plain) {
  return run_cipher(EVP_aes_256_cbc(), Direction::encrypt, key, iv, plain);
}

Result<RsaPublicKey> RsaPublicKey::from_pkcs1(std::string_view der) {
  return read_key(d2i_PublicKey, der).map([](auto key) { return RsaPublicKey(std::move(key)); });
}

Result<RsaPublicKey> RsaPublicKey::from_pem(std::string_view text) {
  if (const auto pkcs1 = pem_decode(text, "RSA PUBLIC KEY")) return from_pkcs1(*pkcs1);
  const auto info = pem_decode(text, "PUBLIC KEY");
  if (!info) return fail(info.error().text);
  constexpr auto read = [](int, EVP_PKEY** key, const unsigned char** next, long size) {
    return d2i_PUBKEY(key, next, size);
  };
  return read_key(read, *info).map([](auto key) { return RsaPublicKey(std::move(key)); });
}

std::size_t RsaPublicKey::bits() const {
  const int count = EVP_PKEY_get_bits(key_.get());
  return count > 0 ? static_cast<std::size_t>(count) : 0;
}

Result<std::string> RsaPublicKey::pkcs1_pem() const {
  // OpenSSL's encoders refuse a key that was read from PKCS#1.
  unsigned char* der = nullptr;
  const int size = i2d_PublicKey(key_.get(), &der);
  const Owned<unsigned char> owner(der, [](unsigned char* bytes) { OPENSSL_free(bytes); });
  const Owned<BIO> memory(BIO_new(BIO_s_mem()), BIO_free_all);
  if (size <= 0 || !memory || PEM_write_bio(memory.get(), PEM_STRING_RSA_PUBLIC, "", der, size) <= 0) return refused();
  const char* text = nullptr;
  const long length = BIO_get_mem_data(memory.get(), &text);
  return std::string(text, static_cast<std::size_t>(length));
}

Result<std::string> RsaPublicKey::encrypt(std::string_view plain, Padding padding) const {
  const Owned<BIGNUM> modulus = number_of(key_.get(), OSSL_PKEY_PARAM_RSA_N);
  const Owned<BIGNUM> exponent = number_of(key_.get(), OSSL_PKEY_PARAM_RSA_E);
  if (!modulus || !BN_is_odd(modulus.get())) return refused("unbrauchbarer Modulus");
  if (!exponent || !BN_is_odd(exponent.get()) || BN_is_one(exponent.get()) || BN_num_bits(exponent.get()) > 33)
    return refused("unbrauchbarer Exponent");
  const Owned<EVP_PKEY_CTX> context(EVP_PKEY_CTX_new(key_.get(), nullptr), EVP_PKEY_CTX_free);
  const bool oaep = padding == Padding::oaep_sha256;
  std::size_t size = (bits() + 7) / 8;
  std::string sealed(size, '\0');
  const bool done =
      context && EVP_PKEY_encrypt_init(context.get()) == 1 &&
      EVP_PKEY_CTX_set_rsa_padding(context.get(), oaep ? RSA_PKCS1_OAEP_PADDING : RSA_PKCS1_PADDING) == 1 &&
      (!oaep || (EVP_PKEY_CTX_set_rsa_oaep_md(context.get(), EVP_sha256()) == 1 &&
                 EVP_PKEY_CTX_set_rsa_mgf1_md(context.get(), EVP_sha256()) == 1)) &&
      EVP_PKEY_encrypt(context.get(), out(sealed), &size, in(plain), plain.size()) == 1;
  if (!done) return refused();
  return sealed;
}

bool RsaPublicKey::operator==(const RsaPublicKey& other) const {
  const bool same = EVP_PKEY_eq(key_.get(), other.key_.get()) == 1;
  ERR_clear_error();
  return same;
}

Result<RsaPrivateKey> RsaPrivateKey::generate(unsigned bits) {
  std::shared_ptr<EVP_PKEY> key(EVP_PKEY_Q_keygen(nullptr, nullptr, "RSA", std::size_t{bits}), EVP_PKEY_free);
  if (!key) return refused();
  return RsaPrivateKey(std::move(key));
}

Result<RsaPrivateKey> RsaPrivateKey::from_der(std::string_view der) {
  return read_key(d2i_PrivateKey, der).map([](auto key) { return RsaPrivateKey(std::move(key)); });
}

Result<std::string> RsaPrivateKey::pkcs1_pem() const { return write_pkcs1_pem(key_.get()); }

Result<std::string> RsaPrivateKey::sign_sha256(std::string_view message) const {
  const Owned<EVP_MD_CTX> context(EVP_MD_CTX_new(), EVP_MD_CTX_free);
  std::size_t size = (public_key().bits() + 7) / 8;
  std::string signature(size, '\0');
  if (!context || EVP_DigestSignInit(context.get(), nullptr, EVP_sha256(), nullptr, key_.get()) != 1 ||
      EVP_DigestSign(context.get(), out(signature), &size, in(message), message.size()) != 1)
    return refused();
  return signature;
}

}  // namespace base::crypto
