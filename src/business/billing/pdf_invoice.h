#pragma once

#include <string>

#include "base/result.h"
#include "business/billing/company.h"
#include "models/invoice.h"

namespace business::pdf_invoice {

// The invoice with its items, as the bytes of a PDF.
base::Result<std::string> generate_invoice_pdf(const models::invoice::Invoice& invoice,
                                               const company::Company& company);

}  // namespace business::pdf_invoice
