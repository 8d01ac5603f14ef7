#pragma once

#include <array>
#include <cstddef>

// Who pays for a service and, within SGB XI, out of which budget. Tables hold the text.
namespace models::billing_category {

enum class BillingCategory { SgbV, SgbXi, SgbXi39, SgbXi42, SgbXi45b, SgbXi37_3, Privat };

// In the order of the values, which is also that of every drop-down.
inline constexpr std::array<const char*, 7> texts = {"SGB V",       "SGB XI",       "SGB XI §39", "SGB XI §42",
                                                     "SGB XI §45b", "SGB XI §37.3", "Privat"};

constexpr const char* as_str(BillingCategory category) { return texts[static_cast<std::size_t>(category)]; }

}  // namespace models::billing_category
