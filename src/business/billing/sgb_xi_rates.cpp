#include "business/billing/sgb_xi_rates.h"

namespace business::sgb_xi_rates {

const Rates& rates(int year) {
  static constexpr Rates until_2024 = {{0, 0, 761, 1432, 1778, 2200}, 332, 125};
  static constexpr Rates since_2025 = {{0, 0, 796, 1497, 1859, 2299}, 347, 131};
  return year < 2025 ? until_2024 : since_2025;
}

double get_sgb_xi_monthly_amount(std::uint8_t care_level, int year) {
  const auto& amounts = rates(year).care_in_kind;
  return care_level < amounts.size() ? amounts[care_level] : 0;
}

base::dates::Date verhinderungspflege_claim_deadline(int service_year) {
  return date::year(service_year + 1) / date::December / 31;
}

}  // namespace business::sgb_xi_rates
