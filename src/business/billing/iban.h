#pragma once

#include <string>
#include <string_view>

#include "base/result.h"

namespace business::iban {

// In groups of four, however it was typed: "IBAN: de02120300000000202051" is "DE02 1203 0000 0000 2020 51". Refused
// where its check digits do not fit; an empty text stays one.
base::Result<std::string> grouped(std::string_view typed);

}  // namespace business::iban
