#include "gkv/leistungsbereich.h"

#include <utility>

#include "base/text.h"
#include "models/billing_category.h"

namespace gkv::leistungsbereich {
namespace {

using models::billing_category::BillingCategory;

constexpr std::pair<BillingCategory, std::string_view> kennungen[] = {{BillingCategory::SgbXi39, "07"},
                                                                      {BillingCategory::SgbXi42, "08"},
                                                                      {BillingCategory::SgbXi37_3, "09"},
                                                                      {BillingCategory::SgbXi45b, "10"}};

}  // namespace

std::string mit_leistungsbereich(std::string_view text, std::string_view kategorie) {
  for (const auto& [bereich, kennung] : kennungen) {
    std::string vorsatz = std::string(kennung) + ' ';
    if (bereich == models::billing_category::from_str(kategorie) && !text.starts_with(vorsatz))
      return vorsatz.append(text);
  }
  return std::string(text);
}

std::optional<std::string_view> kennung_von_text(std::string_view text) {
  // A first word of two characters is what is left of the first three without white space.
  const std::string anfang = base::text::first(base::text::trim(text), 3);
  for (const auto& [bereich, kennung] : kennungen)
    if (base::text::trim(anfang) == kennung) return kennung;
  return std::nullopt;
}

}  // namespace gkv::leistungsbereich
