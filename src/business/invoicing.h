#pragma once

namespace business::invoicing {

// The configuration's key of the point value, which is stored as it was typed.
inline constexpr char punktwert_key[] = "lk_punktwert";

// What one point of a Leistungskomplex is worth, in euros. Without a usable setting it is the reference value.
double lk_pricing_from_config();

}  // namespace business::invoicing
