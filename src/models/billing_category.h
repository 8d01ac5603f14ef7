#pragma once

#include <array>
#include <cstddef>
#include <string_view>

// Who pays for a service and, within SGB XI, out of which budget. Tables hold the text.
namespace models::billing_category {

enum class BillingCategory { SgbV, SgbXi, SgbXi39, SgbXi42, SgbXi45b, SgbXi37_3, Privat };

// In the order of the values, which is also that of every drop-down.
inline constexpr std::array<const char*, 7> texts = {"SGB V",       "SGB XI",       "SGB XI §39", "SGB XI §42",
                                                     "SGB XI §45b", "SGB XI §37.3", "Privat"};

constexpr const char* as_str(BillingCategory category) { return texts[static_cast<std::size_t>(category)]; }

// The budget that respite care and short-term care share.
inline constexpr char respite_and_short_term[] = "SGB XI §39/§42";

// Knows the older spellings too. Every other text is private.
constexpr BillingCategory from_str(std::string_view text) {
  using enum BillingCategory;
  for (std::size_t place = 0; place < texts.size(); ++place)
    if (text == texts[place]) return static_cast<BillingCategory>(place);
  if (text == "SGB XI § 39" || text == respite_and_short_term) return SgbXi39;
  if (text == "SGB XI § 42") return SgbXi42;
  if (text == "SGB XI § 45b") return SgbXi45b;
  return text == "SGB XI § 37.3" ? SgbXi37_3 : Privat;
}

}  // namespace models::billing_category
