#include "models/invoice.h"

#include <fmt/format.h>

namespace models::invoice {

std::string Invoice::format_invoice_number(std::int64_t sequence, int year, unsigned month) {
  return fmt::format("INV-{:04}-{:02}-{:04}", year, month, sequence);
}

}  // namespace models::invoice
