#include "models/vital_signs.h"

#include <functional>
#include <initializer_list>

#include <fmt/format.h>

namespace models::vital_signs {
namespace {

struct Rule {
  std::function<bool(double value, double limit)> holds;
  double limit;
  const char* alert;
};

constexpr std::greater_equal at_least;
constexpr std::less_equal at_most;
constexpr std::greater above;
constexpr std::less below;

}  // namespace

std::vector<std::string> VitalSignReading::abnormal_alerts() const {
  std::vector<std::string> alerts;
  // The first rule that holds speaks for its value.
  const auto check = [&](std::optional<double> value, std::initializer_list<Rule> rules) {
    for (const Rule& rule : rules) {
      if (!value || !rule.holds(*value, rule.limit)) continue;
      alerts.push_back(fmt::format(fmt::runtime(rule.alert), *value));
      return;
    }
  };
  check(blood_pressure_systolic, {{at_least, 181, "Hypertonie-Krise: RR {} mmHg (systolisch)"},
                                  {at_least, 141, "Erhöhter Blutdruck: RR {} mmHg"},
                                  {at_most, 89, "Hypotonie: RR {} mmHg (systolisch)"}});
  check(blood_pressure_diastolic, {{at_least, 121, "Hypertonie-Krise: RR {} mmHg (diastolisch)"},
                                   {at_least, 91, "Erhöhter diastolischer Wert: {} mmHg"},
                                   {at_most, 59, "Niedriger diastolischer Wert: {} mmHg"}});
  check(heart_rate, {{at_least, 121, "Tachykardie: HF {} bpm"}, {at_most, 49, "Bradykardie: HF {} bpm"}});
  check(temperature, {{at_least, 38.5, "Fieber: {} °C"},
                      {at_least, 37.5, "Erhöhte Temperatur: {} °C"},
                      {below, 35, "Hypothermie: {} °C"}});
  check(blood_sugar, {{above, 250, "Hyperglykämie: BZ {} mg/dL"},
                      {above, 180, "Erhöhter Blutzucker: {} mg/dL"},
                      {below, 70, "Hypoglykämie: BZ {} mg/dL"}});
  check(oxygen_saturation, {{at_most, 89, "Kritisch niedrige Sättigung: SpO₂ {}%"},
                            {at_most, 94, "Niedrige Sauerstoffsättigung: SpO₂ {}%"}});
  check(pain_level, {{at_least, 8, "Starke Schmerzen: {}/10"}, {at_least, 5, "Mäßige Schmerzen: {}/10"}});
  return alerts;
}

}  // namespace models::vital_signs
