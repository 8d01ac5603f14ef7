#include "models/payer.h"

#include <algorithm>

#include "base/digits.h"
#include "base/text.h"

namespace models::payer {

bool has_ik(const Payer& payer, std::string_view ik) {
  const std::string own = base::digits::without_blanks(payer.ik_number);
  return !own.empty() && own == base::digits::without_blanks(ik);
}

bool has_name(const Payer& payer, std::string_view name) {
  const std::string_view own = base::text::trim(payer.name);
  return !own.empty() && base::text::same_letters(own, base::text::trim(name));
}

const Payer* payer_with(const std::vector<Payer>& payers, std::string_view ik, std::string_view name) {
  const Payer* best = nullptr;
  std::tuple<bool, bool, bool, std::int64_t> rank_of_best;
  for (const Payer& payer : payers) {
    const bool by_ik = has_ik(payer, ik);
    if (!by_ik && !has_name(payer, name)) continue;
    const std::tuple rank(!payer.ik_number.empty(), payer.active, by_ik, -payer.id);
    if (best && rank <= rank_of_best) continue;
    best = &payer;
    rank_of_best = rank;
  }
  return best;
}

const Payer* payer_of(const std::vector<Payer>& payers, std::string_view ik, std::string_view name) {
  const Payer* pays_back = nullptr;
  for (const Payer& payer : payers) {
    if (has_ik(payer, ik)) return payer_with(payers, ik, name);
    if (payer.active && pays_the_patient(payer) && has_name(payer, name) && (!pays_back || payer.id < pays_back->id))
      pays_back = &payer;
  }
  return pays_back ? pays_back : payer_with(payers, ik, name);
}

std::optional<Contradiction> contradiction(const std::vector<Payer>& payers, std::string_view ik,
                                           std::string_view name) {
  if (std::ranges::any_of(payers, [&](const Payer& payer) { return has_ik(payer, ik) && has_name(payer, name); }))
    return std::nullopt;
  const Payer *by_ik = payer_with(payers, ik, ""), *by_name = payer_with(payers, "", name);
  return by_ik && by_name ? std::optional(Contradiction{by_ik, by_name}) : std::nullopt;
}

bool pays_the_patient(const Payer& payer) { return payer.art == "privat" || payer.art == "beihilfe"; }

bool pays_alone(std::string_view insurance_name) {
  return base::text::same_letters(base::text::trim(insurance_name), "Selbstzahler");
}

}  // namespace models::payer
