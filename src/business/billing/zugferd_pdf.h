#pragma once

#include <filesystem>

#include "base/result.h"
#include "business/billing/company.h"
#include "models/invoice.h"

namespace business::zugferd_pdf {

// The e-invoice: the invoice as people see it, as a PDF/A-3 that carries the same invoice for programs.
base::Result<> generate_zugferd_invoice_pdf(const models::invoice::Invoice& invoice, const company::Company& seller,
                                            const std::filesystem::path& file);

}  // namespace business::zugferd_pdf
