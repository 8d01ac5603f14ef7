#include "business/billing/billing_run.h"

#include <algorithm>
#include <set>
#include <unordered_map>

#include <fmt/format.h>
#include <sqlite3.h>

#include "business/billing/invoicing.h"
#include "business/billing/overlooked.h"
#include "db/care_service_db.h"
#include "db/patient_db.h"
#include "db/restore_lock.h"
#include "db/with_store.h"

namespace business::billing_run {
namespace {

using base::take;
using base::text::same_letters;
using db::care_service_db::CareServiceDb;
using db::invoice_db::InvoiceDb;
using invoicing::Invoicing;
using invoicing::is_billed_as;
using invoicing::Period;
using models::billing_category::as_str;
using models::billing_category::BillingCategory;
using models::care_service::CareService;
using models::patient::Patient;

struct Services {
  std::unordered_map<std::int64_t, std::vector<CareService>> by_patient;
  std::unordered_set<std::int64_t> billed;
};

// With the rest of the period's first and last week, which is as far as any rule looks.
Services services_around(Period period) {
  const date::days rest_of_week(6);
  const base::dates::Date start = date::sys_days(period.start) - rest_of_week;
  const base::dates::Date end = date::sys_days(period.end) + rest_of_week;
  const std::string failed = "Fehler beim Laden der Leistungen: ";
  CareServiceDb store = take(CareServiceDb::open(), failed);
  Services services;
  for (CareService& service : take(store.get_between(start, end), failed))
    services.by_patient[service.patient_id].push_back(std::move(service));
  services.billed = take(store.get_billed_between(start, end), failed);
  return services;
}

// An invoice that is about to be stored.
struct Job {
  const Patient& patient;
  const std::vector<CareService>& services;
  models::invoice::Invoice draft;
};

std::vector<Job> jobs_of(const std::vector<Patient>& patients, const Services& services, Period period,
                         Invoicing& invoicing, Outcome& outcome) {
  std::vector<Job> jobs;
  for (const Patient& patient : patients) {
    const auto own = services.by_patient.find(patient.id);
    if (own == services.by_patient.end()) continue;
    std::vector<CareService> unbilled;
    for (const CareService& service : own->second) {
      if (!period.contains(service.service_date) || !is_billed_as(service, outcome.category)) continue;
      outcome.has_services = true;
      if (!services.billed.contains(service.id)) unbilled.push_back(service);
    }
    auto draft = take(invoicing.draft(patient, unbilled, period, outcome.category));
    if (!draft.items.empty()) jobs.push_back({patient, own->second, std::move(draft)});
  }
  return jobs;
}

// The patients whose last invoice went to another insurer, in a line for each two insurers. Late services, and whatever
// is billed after a change, may still be the former one's.
void add_changed_insurers(const std::vector<Job>& jobs, const Outcome& outcome, Texts& doubts) {
  if (outcome.category == as_str(BillingCategory::Privat)) return;
  struct Change {
    std::string_view before, now;
    Texts patients = {};
  };
  std::vector<Change> changes;
  const auto last =
      take(db::with_store(&InvoiceDb::get_last_insurers, outcome.category, Period::of(outcome.month).end));
  for (const Job& job : jobs) {
    const auto found = last.find(job.patient.id);
    const std::string_view now = base::text::trim(job.draft.patient_insurance);
    if (found == last.end() || now.empty()) continue;
    const std::string_view before = base::text::trim(found->second);
    if (same_letters(before, now)) continue;
    auto change = std::ranges::find_if(
        changes, [&](const auto& one) { return same_letters(one.before, before) && same_letters(one.now, now); });
    if (change == changes.end()) change = changes.insert(change, {before, now});
    change->patients.push_back(job.draft.patient_name);
  }
  for (auto& [before, now, patients] : changes) {
    const std::string total = patients.size() > 10 ? fmt::format(" (insgesamt {})", patients.size()) : "";
    const bool one = patients.size() == 1;
    doubts.push_back(fmt::format("{}{}: {} an „{}“, diese {} an „{}“.", base::text::first_ten(std::move(patients)),
                                 total, one ? "Die letzte Rechnung ging" : "Die letzten Rechnungen gingen", before,
                                 one ? "geht" : "gehen", now));
  }
}

Texts doubts_about(const std::vector<Job>& jobs, const Invoicing& invoicing, const Outcome& outcome) {
  Texts doubts;
  if (outcome.goes_on)
    doubts.push_back(fmt::format("Der Monat {}/{} ist noch nicht zu Ende.",
                                 static_cast<unsigned>(outcome.month.month()), static_cast<int>(outcome.month.year())));
  const auto about_types = invoicing.price_doubts();
  doubts.insert(doubts.end(), about_types.begin(), about_types.end());
  add_changed_insurers(jobs, outcome, doubts);
  for (const Job& job : jobs) {
    // No one else on the invoice would pay it. A private one has "Privat" there.
    if (base::text::trim(job.draft.patient_insurance).empty())
      doubts.push_back(job.draft.patient_name + ": Es ist keine Krankenkasse eingetragen.");
    if (const auto doubt = take(invoicing.cap_doubt(job.patient, job.draft))) doubts.push_back(*doubt);
  }
  return doubts;
}

// Services that stand on no invoice, with what keeps them from one.
void add_left_over(const CareServiceDb::Numbers& numbers, const char* finding, Texts& hints) {
  Texts names;
  std::int64_t total = 0;
  for (const auto& [name, number] : numbers) {
    names.push_back(base::text::trim(name).empty() ? "(leer)" : name);
    total += number;
  }
  if (total > 0) hints.push_back(fmt::format("{} {}: {}", total, finding, base::text::first_ten(std::move(names))));
}

}  // namespace

std::string Outcome::title() const {
  if (made > 0) return "Rechnungen erstellt";
  return failures.empty() ? "Hinweis" : "Fehler";
}

std::string Outcome::text(base::dates::Date today) const {
  if (!has_patients) return "Keine Patienten vorhanden.";
  Texts parts;
  if (made > 0) parts.push_back(fmt::format("{} Rechnung(en) erstellt.", made));
  // Failures stand before the hints, of which there may be thousands.
  if (!failures.empty()) parts.push_back(base::text::join(failures, "\n"));
  if (parts.empty()) parts.push_back(why_nobody(today));
  if (made > 0 || !hints.empty())
    parts.push_back("Prüfungshinweise:\n\n" +
                    (hints.empty() ? "Keine Auffälligkeiten." : base::text::join(hints, "\n")));
  return base::text::join(parts, "\n\n");
}

std::string Outcome::why_nobody(base::dates::Date today) const {
  if (beyond_the_cap) return "Es wurde keine Rechnung erstellt.";
  if (has_services)
    return fmt::format("Alle Leistungen der Kategorie '{}' in diesem Monat sind abgerechnet.", category);
  if (month != today.year() / today.month()) return invoicing::nothing_to_bill(category);
  return fmt::format("Keine Leistungen der Kategorie '{}' im aktuellen Monat gefunden.", category);
}

base::Result<Outcome> bill_month(const std::string& category, date::year_month month, const base::Progress& progress,
                                 const Texts& agreed) {
  return db::attempt([&] {
    const auto held = take(db::restore_lock::keep_restores_out());
    const Period period = Period::of(month);
    const auto patients =
        take(db::with_store(&db::patient_db::PatientDb::get_all<Patient>), "Fehler beim Laden der Patienten: ");
    const Services services = services_around(period);
    Outcome outcome{.category = category, .month = month, .has_patients = !patients.empty()};
    Invoicing invoicing = take(Invoicing::open());
    take(invoicing.begin_run());
    const auto jobs = jobs_of(patients, services, period, invoicing, outcome);
    outcome.goes_on = !jobs.empty() && base::dates::today() < period.end;
    outcome.doubts = doubts_about(jobs, invoicing, outcome);
    const std::set<std::string> settled(agreed.begin(), agreed.end());
    if (!std::ranges::all_of(outcome.doubts, [&](const auto& doubt) { return settled.contains(doubt); }))
      return outcome;
    outcome.doubts.clear();
    outcome.hints = overlooked::hints(category, month, patients);
    if (category == as_str(BillingCategory::SgbXi))
      add_left_over(take(db::with_store(&CareServiceDb::count_without_page, period.end)),
                    "Leistung(en) des Monats und früherer Monate rechnet keine Seite ab, wegen ihrer Kategorie",
                    outcome.hints);
    // Whoever has no self-payers never bills these.
    if (category != as_str(BillingCategory::Privat))
      add_left_over(take(db::with_store(&CareServiceDb::count_without_type, period.end)),
                    "private Leistung(en) des Monats und früherer Monate sind nicht abgerechnet, und ihre Leistungsart "
                    "fehlt im Katalog",
                    outcome.hints);

    Texts about_patients;
    std::size_t without_staff = 0;
    for (const Job& job : jobs) {
      if (const auto billed = invoicing.persist(job.patient, job.services, job.draft)) {
        if (billed->invoice) ++outcome.made;
        outcome.beyond_the_cap |= billed->beyond_the_cap;
        about_patients.insert(about_patients.end(), billed->hints.begin(), billed->hints.end());
        without_staff += billed->without_staff;
      } else if (outcome.made == 0 && (billed.error().code & 0xff) == SQLITE_BUSY) {
        throw base::Failure({"Es wurde keine Rechnung erstellt. " + billed.error().text, billed.error().code});
      } else {
        outcome.failures.push_back(
            fmt::format("Fehler bei Rechnungserstellung für {}: {}", job.patient.last_name, billed.error().text));
        if (progress.stopped()) break;
      }
      progress.report(outcome.made + outcome.failures.size(), jobs.size());
    }
    if (const auto written = invoicing.end_run(); !written && outcome.made > 0)
      outcome.failures.push_back("Die Rechnungen sind nicht sicher auf dem Datenträger gespeichert: " +
                                 written.error().text);

    outcome.hints.insert(outcome.hints.end(), about_patients.begin(), about_patients.end());
    if (without_staff > 0)
      outcome.hints.push_back(
          fmt::format("[Qualifikation] {} Leistung(en) haben keinen zugewiesenen Mitarbeiter", without_staff));
    return outcome;
  });
}

}  // namespace business::billing_run
