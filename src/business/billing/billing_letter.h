#pragma once

#include <string>

#include "base/result.h"
#include "business/billing/company.h"
#include "models/invoice.h"

// The two letters about an invoice. Both ask for payment within 14 days.
namespace business::billing_letter {

enum class Kind { invoice, reminder };

std::string billing_letter_filename(const models::invoice::Invoice& invoice, Kind kind);

// The bytes of the PDF, for an invoice with its items.
base::Result<std::string> generate_billing_letter_pdf(const models::invoice::Invoice& invoice, Kind kind,
                                                      const company::Company& company, base::dates::Date today);

}  // namespace business::billing_letter
