#pragma once

#include <string>

#include <fmt/format.h>

#include "support/shell.h"

namespace support {

// What an office does with an envelope, with nothing but `openssl` and the private key. The envelope's two OCTET
// STRINGs are the encrypted key, and the IV with the cipher blocks.
inline std::string open_envelope(const std::string& envelope, const std::string& private_key) {
  return shell(fmt::format(R"sh(
    part() {{ openssl asn1parse -inform DER -in '{0}' | sed -n 's/.*HEX DUMP\]://p' | sed -n "$1p"; }}
    key=$(part 1 | basenc -d --base16 | openssl pkeyutl -decrypt -inkey '{1}' | basenc -w0 --base16)
    part 2 | cut -c33- | basenc -d --base16 | openssl enc -d -aes-256-cbc -K "$key" -iv "$(part 2 | cut -c-32)"
  )sh",
                           envelope, private_key))
      .output;
}

}  // namespace support
