#include "business/billing/beratung_fees.h"

#include "base/text.h"

namespace business::beratung_fees {
namespace {

constexpr Fee niedersachsen{"Niedersachsen", 72.91};

}  // namespace

std::vector<Fee> fee_table(int year) {
  if (year != published_year) return {};
  return {{"Bayern", 90.90, {}, "Höchstbetrag: 6.06 € je angefangene 5 Minuten, bis zu 75 Minuten"},
          {"Bremen", 72.10, 66.00},
          {"Hamburg", 74.15},
          niedersachsen,
          {"Nordrhein-Westfalen", 82.13},
          {"Sachsen", 60.20, 51.59},
          {"Schleswig-Holstein", 75.84, 70.42},
          {"Thüringen", 53.34, 26.67}};
}

std::optional<double> fee_for(std::string_view state, int year, bool by_video) {
  for (const Fee& fee : fee_table(year))
    if (base::text::same_letters(fee.state, state)) return by_video ? fee.by_video.value_or(fee.amount) : fee.amount;
  return std::nullopt;
}

double default_fee(int year) { return fee_for(niedersachsen.state, year, false).value_or(niedersachsen.amount); }

}  // namespace business::beratung_fees
