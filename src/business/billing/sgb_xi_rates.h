#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "base/dates.h"

// What the long-term care insurance pays by law, in euros.
namespace business::sgb_xi_rates {

struct Rates {
  std::array<double, 6> care_in_kind;  // Pflegesachleistung a month, by care level
  double care_allowance_level_2;       // Pflegegeld a month
  double relief_amount;                // Entlastungsbetrag a month

  bool operator==(const Rates&) const = default;
};

// The year from which the reform called PNOG holds. It is only a bill: it has no year, and `rates` has no row for it.
inline constexpr std::optional<int> PNOG_EFFECTIVE_YEAR;

// Those in force in a year.
const Rates& rates(int year);

// Respite care (§39) and short-term care (§42) share one budget a year.
inline constexpr double respite_and_short_term_care = 3539;

// The monthly amount for care in kind; 0 where a care level has none.
double get_sgb_xi_monthly_amount(std::uint8_t care_level, int year = base::dates::this_year());

// The last day on which respite care of a year may be claimed.
base::dates::Date verhinderungspflege_claim_deadline(int service_year);

}  // namespace business::sgb_xi_rates
