#include "models/medication.h"

#include <fmt/format.h>

#include "base/text.h"

namespace models::medication {
namespace {

std::string joined(std::vector<std::string> parts) {
  std::erase(parts, "");
  return base::text::join(parts, " · ");
}

}  // namespace

std::string Medication::name_and_strength() const { return joined({name, strength.value_or("")}); }

std::string Medication::route_and_frequency() const { return joined({route.value_or(""), frequency.value_or("")}); }

std::string Medication::structured_summary() const {
  // Beside a strength, a bare "12 IE" or "1 mg" would pass for one.
  return joined({name_and_strength(), dosage.empty() ? "" : "Dosierung: " + dosage, route_and_frequency()});
}

std::string Medication::timing_display() const {
  const std::string when = joined({scheduled_time ? base::dates::format(*scheduled_time) : "", timing});
  return when.empty() ? "—" : when;
}

std::string Medication::validity_marks(base::dates::Date day) const {
  std::string marks;
  if (end_date) marks += fmt::format("  [bis {}]", base::dates::shown(base::dates::day_of(*end_date)));
  if (!valid_on(day)) marks += "  [nicht aktiv]";
  return marks;
}

bool Medication::valid_on(base::dates::Date day) const {
  const date::local_days asked(day);
  return (!start_date || date::floor<date::days>(*start_date) <= asked) &&
         (!end_date || asked <= date::floor<date::days>(*end_date));
}

}  // namespace models::medication
