#include "base/crypto.h"

#include <cstdio>
#include <cstdlib>

#include <openssl/rand.h>
#include <openssl/sha.h>

namespace base::crypto {
namespace {

std::string hex(std::string_view bytes) {
  constexpr char digits[] = "0123456789abcdef";
  std::string text;
  text.reserve(bytes.size() * 2);
  for (const char byte : bytes) {
    const auto value = static_cast<unsigned char>(byte);
    text += digits[value >> 4];
    text += digits[value & 15];
  }
  return text;
}

}  // namespace

std::string sha256_hex(std::string_view bytes) {
  std::string digest(SHA256_DIGEST_LENGTH, '\0');
  SHA256(reinterpret_cast<const unsigned char*>(bytes.data()), bytes.size(),
         reinterpret_cast<unsigned char*>(digest.data()));
  return hex(digest);
}

std::string random_hex(std::size_t bytes) {
  std::string drawn(bytes, '\0');
  if (RAND_bytes(reinterpret_cast<unsigned char*>(drawn.data()), static_cast<int>(bytes)) != 1) {
    // Every salt and token would be guessable from here on: there is nothing sound to go on with.
    std::fputs("[Kestrowandelin] Keine Zufallszahlen vom Betriebssystem.\n", stderr);
    std::abort();
  }
  return hex(drawn);
}

}  // namespace base::crypto
