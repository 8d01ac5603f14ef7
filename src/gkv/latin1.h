#pragma once

#include <string>
#include <string_view>

#include "base/result.h"

// ISO-8859-1, in which the insurers' files are written: the first 256 characters of Unicode, one byte each.
namespace gkv::latin1 {

// Fails at the first character that the set lacks, and says how many stand before it.
base::Result<std::string> encode(std::string_view text);

std::string decode(std::string_view bytes);

}  // namespace gkv::latin1
