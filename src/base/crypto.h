#pragma once

#include <cstddef>
#include <string>
#include <string_view>

namespace base::crypto {

std::string sha256_hex(std::string_view bytes);

// Fresh bytes from the system's random source, as lower-case hexadecimal text of twice the length.
std::string random_hex(std::size_t bytes);

}  // namespace base::crypto
