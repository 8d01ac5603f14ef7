#pragma once

#include <optional>
#include <string_view>
#include <vector>

// What a consultation visit (§37.3 SGB XI) earns, in euros. Each federal state agrees on its own fee, year by year.
namespace business::beratung_fees {

struct Fee {
  std::string_view state;
  double amount;                        // the most, where a state pays by the minute
  std::optional<double> by_video = {};  // without one, `amount` counts
  std::string_view remark = {};
};

// The one year whose fees we know.
inline constexpr int published_year = 2026;

// By the states' names. One whose fee was not to be found is left out, and so is every other year.
std::vector<Fee> fee_table(int year);

// The state's name may be written in any case.
std::optional<double> fee_for(std::string_view state, int year, bool by_video);

// That of Niedersachsen; for a year without a table, its last known one.
double default_fee(int year);

}  // namespace business::beratung_fees
