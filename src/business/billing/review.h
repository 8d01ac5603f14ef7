#pragma once

#include "business/billing/pricing.h"
#include "models/patient.h"

// What somebody should look at before an invoice goes out.
namespace business::review {

struct Findings {
  std::vector<std::string> hints;  // each begins with the patient's name
  std::size_t without_staff = 0;   // services that nobody is named for: too many for a line each
};

// The rules see all of the patient's services, billed or not. A finding counts where a line of the invoice has part in
// it.
Findings review(const models::patient::Patient& patient, const std::vector<models::care_service::CareService>& services,
                const models::invoice::Invoice& invoice, const pricing::Pricing& pricing);

}  // namespace business::review
