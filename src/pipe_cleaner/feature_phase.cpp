#include <cmath>

#include <fmt/format.h>

#include "business/billing/beratung_fees.h"
#include "business/billing/sgb_xi_rates.h"
#include "business/billing/verhinderungspflege.h"
#include "gkv/leistungsbereich.h"
#include "models/beratungsbesuch.h"
#include "models/billing_category.h"
#include "models/elnw.h"
#include "pipe_cleaner/phases.h"

using namespace business;
using namespace date::literals;
using base::dates::Date;

// The figures of the law stand here a second time on purpose: they are what the program's own are held against.
namespace pipe_cleaner {
namespace {

bool same(double amount, double expected) { return std::abs(amount - expected) < 0.000001; }

void consultations(Report& report) {
  const std::size_t states = beratung_fees::fee_table(2026).size();
  report.check("F · BEEP Sätze (2026-Tabelle)", states > 0,
               fmt::format("{} Bundesländer geladen (landeseinheitlich)", states), "leere 2026-Tabelle");

  const double fee = beratung_fees::default_fee(2026);
  report.check("F · BEEP Default-Satz", same(fee, 72.91), fmt::format("Niedersachsen 2026 (Default) = {:.2f} €", fee),
               fmt::format("Default = {:.2f} €, erwartet 72.91 €", fee));

  using namespace models::beratungsbesuch;
  const Date deadline = video_consultation_deadline();
  report.check("F · BEEP Video-Frist", deadline == 2027_y / 3 / 31, "Deadline 31.03.2027",
               "Deadline = " + base::dates::shown(deadline));

  const bool ok_edge = validate_video_consultation(2027_y / 3 / 31).has_value();
  const bool rejected = !validate_video_consultation(2027_y / 4 / 1);
  report.check("F · BEEP Video-Validierung", ok_edge && rejected, "31.03.2027 erlaubt, 01.04.2027 abgelehnt",
               fmt::format("ok_edge={} rejected={}", ok_edge, rejected));
}

void respite_care(Report& report, Date today) {
  const double budget = sgb_xi_rates::respite_and_short_term_care;
  report.check("F · §39/§42 Jahresbudget", same(budget, 3539), fmt::format("gemeinsames Budget = {:.2f} €", budget),
               fmt::format("gemeinsames Budget = {:.2f} €, erwartet 3539.00 €", budget));

  // The one gate before the invoice must let through what is first heard of when it has been done.
  const auto afterwards = verhinderungspflege::assert_billable(2026_y / 1 / 1, 2026_y / 2 / 1);
  report.check("F · §39/§42 keine Vorabantragstellung", afterwards.has_value(), "BEEP 2026: kein Vorabantrag nötig",
               afterwards ? "" : "ohne Vorabantrag abgelehnt: " + afterwards.error().text);

  const int year = static_cast<int>(today.year());
  const auto open = [&](int of) { return today <= sgb_xi_rates::verhinderungspflege_claim_deadline(of); };
  const bool win_ok = open(year), prev_ok = open(year - 1), old_bad = open(year - 2);
  report.check("F · §39/§42 Abrechnungsfenster", win_ok && prev_ok && !old_bad,
               fmt::format("Jahr {} & {} abrechenbar, {} nicht", year, year - 1, year - 2),
               fmt::format("win_ok={} prev_ok={} old_bad={}", win_ok, prev_ok, old_bad));
}

void statutory_amounts(Report& report, int year) {
  using namespace sgb_xi_rates;
  const double in_kind = get_sgb_xi_monthly_amount(2, year);
  const double allowance = rates(year).care_allowance_level_2, relief = rates(year).relief_amount;
  report.check("F · SGB-XI Sätze (2025/2026)", same(in_kind, 796) && same(allowance, 347) && same(relief, 131),
               fmt::format("Sachleistung PG2={:.0f} €/Mon., Pflegegeld PG2={:.0f} €/Mon., Entlastung={:.0f} €/Jahr",
                           in_kind, allowance, 12 * relief),
               fmt::format("Sachleistung PG2={:.2f}, Pflegegeld PG2={:.2f}, Entlastung/Mon={:.2f}, /Jahr={:.2f} "
                           "(erwartet 796/347/131/1572)",
                           in_kind, allowance, relief, 12 * relief));

  report.check("F · SGB-XI Versionierung", rates(2024) != rates(2025),
               "2024- und 2025-Sätze unterscheiden sich (versioniert)", "2024 und 2025 haben dieselben Sätze");

  report.check("F · PNOG 2027 (nur Vorschau)", !PNOG_EFFECTIVE_YEAR,
               "PNOG_EFFECTIVE_YEAR=None → Entwurf wird nicht abgerechnet",
               fmt::format("PNOG_EFFECTIVE_YEAR={} → Entwurf würde abgerechnet", PNOG_EFFECTIVE_YEAR.value_or(0)));

  const bool reformed = PNOG_EFFECTIVE_YEAR && *PNOG_EFFECTIVE_YEAR <= 2026;
  report.check("F · PNOG kein Abrechnungsregime", !reformed && rates(2026) == rates(2025),
               "aktuelles 2026-Regime ist nicht der PNOG-Entwurf", "2026 gilt nicht mehr das Regime von 2025");
}

void proof_of_service(Report& report) {
  using namespace models::elnw;
  Elnw proof = Elnw::create(1, "2026-01", "2026-01", "Grundpflege");
  const std::string before = hash_document(canonical_text(proof));
  proof.patient_name = "Test";
  proof.patient_confirmed = true;
  const std::string after = hash_document(canonical_text(proof));
  report.check("F · eLNW SES-Hash", !before.empty() && !after.empty() && before != after,
               "Bestätigung verändert den Dokumentenhash (SES fließt ein)",
               fmt::format("hashes: {} / {}", before, after));
}

void categories(Report& report) {
  using namespace models::billing_category;
  const std::string_view shared = respite_and_short_term;
  const BillingCategory billed_as = from_str(shared);
  report.check("F · §39/§42 Budgetkategorie", shared == "SGB XI §39/§42" && billed_as == BillingCategory::SgbXi39,
               fmt::format("geteilt unter \"{}\"", shared),
               fmt::format("\"{}\" wird abgerechnet als \"{}\"", shared, as_str(billed_as)));

  using namespace gkv::leistungsbereich;
  const auto carries = [](const std::string& text, const std::string& code) {
    return kennung_von_text(text) == code && text.starts_with(code + ' ');
  };
  const std::string respite = mit_leistungsbereich("Pflegebesuch Verhinderungspflege", "SGB XI §39");
  const std::string short_term = mit_leistungsbereich("Kurzzeitpflege Aufenthalt", "SGB XI §42");
  report.check("F · TP5 Kennziffern", carries(respite, "07") && carries(short_term, "08"),
               "LFZ-Präfixe 07 (SGB XI §39) und 08 (SGB XI §42) gesetzt",
               fmt::format("§39 → {} / §42 → {}", respite, short_term));
}

}  // namespace

void run_phase_f(Report& report, Date today) {
  consultations(report);
  respite_care(report, today);
  statutory_amounts(report, static_cast<int>(today.year()));
  proof_of_service(report);
  categories(report);
}

}  // namespace pipe_cleaner
