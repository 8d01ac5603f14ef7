#include "business/billing/billing_run.h"

#include <algorithm>
#include <unordered_map>

#include <fmt/format.h>
#include <sqlite3.h>

#include "business/billing/invoicing.h"
#include "db/care_service_db.h"
#include "db/patient_db.h"
#include "db/with_store.h"

namespace business::billing_run {
namespace {

using base::take;
using invoicing::Invoicing;
using invoicing::Period;
using models::care_service::CareService;
using models::patient::Patient;

// With the rest of the period's first and last week, which is as far as any rule looks.
std::unordered_map<std::int64_t, std::vector<CareService>> services_by_patient(Period period) {
  const date::days rest_of_week(6);
  std::unordered_map<std::int64_t, std::vector<CareService>> grouped;
  for (CareService& service :
       take(db::with_store(&db::care_service_db::CareServiceDb::get_between,
                           date::sys_days(period.start) - rest_of_week, date::sys_days(period.end) + rest_of_week),
            "Fehler beim Laden der Leistungen: "))
    grouped[service.patient_id].push_back(std::move(service));
  return grouped;
}

}  // namespace

std::string Outcome::title() const {
  if (made > 0) return "Rechnungen erstellt";
  return failures.empty() ? "Hinweis" : "Fehler";
}

std::string Outcome::text(base::dates::Date today) const {
  if (!has_patients) return "Keine Patienten vorhanden.";
  const std::string failed = base::text::join(failures, "\n");
  // Failures stand before the hints, of which there may be thousands.
  if (made > 0)
    return fmt::format("{} Rechnung(en) erstellt.\n\n{}Prüfungshinweise:\n\n{}", made,
                       failed.empty() ? "" : failed + "\n\n",
                       hints.empty() ? "Keine Auffälligkeiten." : base::text::join(hints, "\n"));
  if (!failures.empty()) return failed;
  if (month != today.year() / today.month()) return invoicing::nothing_to_bill(category);
  return fmt::format("Keine Leistungen der Kategorie '{}' im aktuellen Monat gefunden.", category);
}

base::Result<Outcome> bill_month(const std::string& category, date::year_month month, const base::Progress& progress) {
  return db::attempt([&] {
    const Period period = Period::of(month);
    auto patients =
        take(db::with_store(&db::patient_db::PatientDb::get_all<Patient>), "Fehler beim Laden der Patienten: ");
    auto services = services_by_patient(period);
    Outcome outcome{.category = category, .month = month, .has_patients = !patients.empty()};
    std::erase_if(patients, [&](const Patient& patient) {
      return std::ranges::none_of(services[patient.id], [&](const CareService& service) {
        return service.billing_category == category && period.contains(service.service_date);
      });
    });

    Invoicing invoicing = take(Invoicing::open());
    take(invoicing.begin_run());
    for (const Patient& patient : patients) {
      if (const auto made = invoicing.generate_and_persist(patient, services[patient.id], period, category)) {
        ++outcome.made;
        outcome.hints.insert(outcome.hints.end(), made->hints.begin(), made->hints.end());
      } else if (outcome.made == 0 && (made.error().code & 0xff) == SQLITE_BUSY) {
        throw base::Failure({"Es wurde keine Rechnung erstellt. " + made.error().text, made.error().code});
      } else {
        outcome.failures.push_back(
            fmt::format("Fehler bei Rechnungserstellung für {}: {}", patient.last_name, made.error().text));
        if (progress.stopped()) break;
      }
      progress.report(outcome.made + outcome.failures.size(), patients.size());
    }
    if (const auto written = invoicing.end_run(); !written && outcome.made > 0)
      outcome.failures.push_back("Die Rechnungen sind nicht sicher auf dem Datenträger gespeichert: " +
                                 written.error().text);
    return outcome;
  });
}

}  // namespace business::billing_run
