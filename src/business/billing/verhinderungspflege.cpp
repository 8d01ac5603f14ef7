#include "business/billing/verhinderungspflege.h"

#include <fmt/format.h>

#include "business/billing/sgb_xi_rates.h"

namespace business::verhinderungspflege {

base::Result<> assert_billable(base::dates::Date service_date, base::dates::Date reference_date) {
  const auto deadline = sgb_xi_rates::verhinderungspflege_claim_deadline(static_cast<int>(service_date.year()));
  if (reference_date <= deadline) return {};
  return base::fail(
      fmt::format("Leistung vom {} liegt außerhalb des Abrechnungsfensters (BEEP 2026: laufendes und vorangegangenes "
                  "Kalenderjahr). Einreichungsfrist war der {}.",
                  base::dates::shown(service_date), base::dates::shown(deadline)));
}

}  // namespace business::verhinderungspflege
