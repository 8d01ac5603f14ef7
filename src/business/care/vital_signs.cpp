#include "business/care/vital_signs.h"

#include <cstdlib>

#include <fmt/format.h>
#include <sqlite3.h>

#include "base/text.h"
#include "db/patient_db.h"
#include "db/report_db.h"
#include "db/vital_signs_db.h"
#include "db/with_store.h"

using base::fail;
using base::Result;
using db::vital_signs_db::VitalSignsDb;

namespace business::vital_signs {

Result<VitalSignReading> VitalSignsEngine::record_reading(VitalSignReading reading) {
  const auto systolic = reading.blood_pressure_systolic, diastolic = reading.blood_pressure_diastolic;
  if (systolic && diastolic && *diastolic >= *systolic)
    return fail(
        fmt::format("Der diastolische Blutdruck ({}) muss unter dem systolischen ({}) liegen.", *diastolic, *systolic));
  auto store = VitalSignsDb::open();
  if (!store) return fail("Datenbankfehler: " + store.error().text);
  reading.measured_at = reading.created_at = base::dates::now();
  const auto id = store->insert(reading);
  if (!id && id.error().code == SQLITE_CONSTRAINT_FOREIGNKEY) return fail(db::patient_db::patient_deleted);
  if (!id) return fail("Fehler beim Speichern: " + id.error().text);
  reading.id = *id;
  return reading;
}

Result<> VitalSignsEngine::log_system_alarm(std::int64_t patient_id, const std::vector<std::string>& alerts) {
  if (alerts.empty()) return {};
  const models::report::CareReport alarm{
      .patient_id = std::to_string(patient_id),
      .staff_id = "System",
      .report_date = base::dates::format(base::dates::now()),
      .report_text = fmt::format("System-Alarm (Vitalzeichen):\n- {}\nAutomatisch generiert bei kritischen Werten.",
                                 base::text::join(alerts, "\n- ")),
      .category = models::report::alarm_category};
  return db::with_store<db::report_db::ReportDb>([&](auto& reports) { return reports.save(alarm); });
}

Result<std::vector<VitalSignReading>> VitalSignsEngine::get_history(std::int64_t patient_id) {
  const auto store = VitalSignsDb::open();
  if (!store) return fail("Datenbankfehler: " + store.error().text);
  return base::prefixed("Fehler beim Laden: ", store->get_by_patient(patient_id));
}

Trend VitalSignsEngine::trend_systolic(const std::vector<VitalSignReading>& history, std::size_t readings) {
  std::vector<std::int64_t> values;
  for (std::size_t place = 0; place < std::min(readings, history.size()); ++place)
    if (const auto systolic = history[place].blood_pressure_systolic) values.push_back(*systolic);

  // How far a value lies below its range (negative) or above it.
  const auto beyond = [](std::int64_t value) { return value - std::clamp<std::int64_t>(value, 91, 139); };
  Trend trend;
  for (std::size_t place = 1; place < values.size(); ++place) {
    const std::int64_t later = beyond(values[place - 1]), earlier = beyond(values[place]);
    if (std::abs(values[place - 1] - values[place]) <= 5 || (later == 0 && earlier == 0))
      ++trend.stable;
    else if (later * earlier >= 0 && std::abs(later) < std::abs(earlier))
      ++trend.improved;
    else  // farther from its range, or beyond its other end
      ++trend.worsened;
  }
  return trend;
}

std::string VitalSignsEngine::format_values(const VitalSignReading& reading) {
  std::vector<std::string> parts;
  const auto add = [&](const char* form, const auto& value) {
    if (value) parts.push_back(fmt::format(fmt::runtime(form), *value));
  };
  const auto pressure = [](std::optional<std::int32_t> value) { return value ? std::to_string(*value) : "–"; };
  if (reading.blood_pressure_systolic || reading.blood_pressure_diastolic)
    parts.push_back(fmt::format("RR {}/{} mmHg", pressure(reading.blood_pressure_systolic),
                                pressure(reading.blood_pressure_diastolic)));
  add("HF {} bpm", reading.heart_rate);
  add("Temp {:.1f} °C", reading.temperature);
  add("BZ {:.1f} mg/dL", reading.blood_sugar);
  add("SpO₂ {}%", reading.oxygen_saturation);
  add("Gewicht {:.1f} kg", reading.weight);
  add("Schmerz {}/10", reading.pain_level);
  return parts.empty() ? "(keine Werte erfasst)" : base::text::join(parts, " | ");
}

std::string VitalSignsEngine::format_summary(const VitalSignReading& reading) {
  return fmt::format("{} – {}", base::dates::shown(reading.measured_at), format_values(reading));
}

std::string VitalSignsEngine::format_remarks(const VitalSignReading& reading) {
  std::vector<std::string> remarks{reading.notes, reading.recorded_by};
  std::erase(remarks, "");
  return base::text::join(remarks, " — ");
}

}  // namespace business::vital_signs
