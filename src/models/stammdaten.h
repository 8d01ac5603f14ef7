#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "base/result.h"

// The forms that the exchange demands of its master data.
namespace models::stammdaten {

// "EPFL0" for real data of the procedure PFL in version 0, "TPFL0" for a test.
base::Result<std::string> verfahrensmerkmal(std::string_view verfahren, bool echtdaten, std::uint8_t version);

// Eight digits.
base::Result<std::string> betriebsnummer_validieren(std::string_view text);

// " pfl,,Pfu" as somebody typed it, and PFL and PFU as it is meant.
std::vector<std::string> verfahrenscodes(std::string_view text);

}  // namespace models::stammdaten
