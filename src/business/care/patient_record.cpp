#include "business/care/patient_record.h"

#include <ranges>
#include <set>

#include <fmt/format.h>

#include "base/text.h"
#include "business/care/medication_sheet.h"
#include "db/absence_db.h"
#include "db/budget_db.h"
#include "db/care_plan_db.h"
#include "db/patient_db.h"
#include "db/payer_db.h"
#include "db/with_store.h"
#include "models/person.h"

using base::fail;
using base::Result;
using base::take;
using base::dates::Date;
using models::budget::Budget;
using models::person::letters;
using models::wound::WoundRecord;

namespace business::patient_record {
namespace {

std::string named(const WoundRecord& wound) {
  return fmt::format("{} · {} an {}", base::dates::format(base::dates::day_of(wound.recorded_at)), wound.wound_type,
                     wound.wound_location);
}

// A size of 0 would read as if the wound had closed.
std::string size_of(const WoundRecord& wound, bool whole) {
  if (!wound.is_measured()) return "nicht gemessen";
  if (whole) return fmt::format("{:.1f}x{:.1f}x{:.1f} cm", wound.width_cm, wound.length_cm, wound.depth_cm);
  const bool deep_only = wound.width_cm == 0 && wound.length_cm == 0;
  return deep_only ? fmt::format("{:.1f} cm tief", wound.depth_cm)
                   : fmt::format("{:.1f}x{:.1f} cm", wound.width_cm, wound.length_cm);
}

}  // namespace

Facts master_data(const models::patient::Patient& patient) {
  return {{"Patient", models::person::listed_name(patient)},
          {"System-ID", fmt::format("P-{:05}", patient.id)},
          {"Geburtsdatum", base::dates::format(patient.birth_date)},
          {"Pflegegrad", patient.care_level},
          {"Versicherung", patient.insurance_name},
          {"Telefon", patient.phone},
          {"E-Mail", patient.email},
          {"Adresse",
           fmt::format("{} {}, {} {}", patient.street, patient.street_number, patient.postal_code, patient.city)}};
}

Facts medical_facts(const models::patient::Patient& patient) {
  Facts facts{{"Diagnosen", patient.diagnoses.value_or("")},
              {"Allergien", patient.allergies.value_or("")},
              {"Intoleranzen", patient.intolerances.value_or("")},
              {"ICD-10", patient.icd_10_codes.value_or("")}};
  std::erase_if(facts, [](const auto& fact) { return fact.second.empty(); });
  return facts;
}

std::vector<std::string> topic_lines(const models::sis::SISRecord& assessment) {
  std::vector<std::string> lines;
  for (const auto& topic : models::sis::topics) {
    const auto& [level, description] = assessment.*topic.member;
    const char* label = base::enums::row_of(level).label;
    lines.push_back(description.empty() ? fmt::format("  {} . . . . : {} [{}]", topic.label, label, label)
                                        : fmt::format("  {} . . . . : {} — {}", topic.label, label, description));
  }
  return lines;
}

std::vector<std::string> medication_lines(std::vector<models::medication::Medication> plan, Date day) {
  medication_sheet::put_valid_first(plan, day);
  std::vector<std::string> lines;
  for (const auto& medicine : plan | std::views::take(5)) {
    lines.push_back(fmt::format("  {}{} . . . : {}", medicine.structured_summary(), medicine.validity_marks(day),
                                medicine.timing_display()));
    if (!medicine.notes.empty()) lines.back() += " — " + medicine.notes;
  }
  if (plan.size() > lines.size())
    lines.push_back(fmt::format("  ... und {} weitere (→ Medikation-Tab)", plan.size() - lines.size()));
  return lines;
}

std::vector<std::string> wound_lines(const std::vector<models::wound::WoundRecord>& newest_first) {
  std::vector<std::string> lines;
  std::set<std::pair<std::string, std::string>> listed;
  for (const auto& wound : newest_first)
    if (listed.emplace(letters(wound.wound_type), letters(wound.wound_location)).second)
      lines.push_back(fmt::format("  {} . . : {} — {}", named(wound), size_of(wound, false), wound.healing_progress));
  return lines;
}

std::string wound_title(const WoundRecord& entry) { return fmt::format("{} ({})", named(entry), size_of(entry, true)); }

std::optional<models::contact::PatientContact> emergency_contact(const models::patient::Patient& patient) {
  std::vector<std::string> who{patient.emergency_contact_name.value_or(""),
                               patient.emergency_contact_relation.value_or("")};
  std::erase(who, "");
  const std::string phone = patient.emergency_contact_phone.value_or("");
  if (who.empty() && phone.empty()) return std::nullopt;
  return models::contact::PatientContact{
      .patient_id = patient.id, .contact_role = "Notfall", .name = base::text::join(who, ", "), .phone = phone};
}

Result<std::vector<Budget>> budgets_of_year(std::int64_t patient_id, Date day) {
  using db::budget_db::BudgetDb;
  return db::attempt([&] {
    const BudgetDb store = take(BudgetDb::open());
    const Date start = day.year() / date::January / 1;
    std::vector<Budget> budgets;
    for (const char* category : {"SGB V", "SGB XI", "SGB XI §45b", "SGB XI §39/§42", "Privat"}) {
      const auto budget = take(store.get_budget(patient_id, category, start));
      if (budget && (budget->limit_amount > 0 || budget->used_amount > 0)) budgets.push_back(*budget);
    }
    return budgets;
  });
}

std::string budget_usage(const Budget& budget) {
  return fmt::format("{:.2f}€ / {:.2f}€ ({:.0f}%) {}", budget.used_amount, budget.limit_amount, budget.usage_percent(),
                     verdict_on(budget.status));
}

Result<> check_insurer(const models::patient::Patient& read, const models::patient::Patient& entered) {
  const auto insurer = [](const auto& of) { return std::tie(of.insurance_company_id, of.insurance_name); };
  if (insurer(entered) == insurer(read)) return {};
  const auto payers = db::with_store(&db::payer_db::PayerDb::get_all).value_or(std::vector<models::payer::Payer>());
  const auto& [ik, name] = insurer(entered);
  // Whoever moves to an insurer that is no payer yet easily leaves the former one's IK.
  const bool moved =
      !name.empty() && !base::text::same_letters(name, read.insurance_name) && ik == read.insurance_company_id;
  const auto* former = payer_of(payers, ik, "");
  if (moved && former && !payer_of(payers, "", name))
    return fail(
        fmt::format("Die IK-Nummer {} gehört zu „{}“, nicht zu „{}“. Bitte berichtigen Sie eins von beiden, oder "
                    "lassen Sie die IK-Nummer leer.",
                    ik, former->name, name));
  const auto found = contradiction(payers, ik, name);
  if (!found) return {};
  return fail(
      fmt::format("Der Name der Krankenkasse gehört zu „{}“ (IK: {}), die IK-Nummer {} aber zu „{}“. Bitte "
                  "berichtigen Sie eins von beiden.",
                  found->by_name->name, found->by_name->ik_number, found->by_ik->ik_number, found->by_ik->name));
}

std::optional<std::string> doubt_about(Date service_day, Date today) {
  const std::string day = base::dates::shown(service_day);
  if (service_day > today) return fmt::format("Der {} liegt in der Zukunft.", day);
  // On the last of April, this is the 30th of February: a day that is only compared need not exist.
  const Date two_months_ago = today - date::months(2);
  if (service_day < two_months_ago) return fmt::format("Der {} liegt mehr als zwei Monate zurück.", day);
  return {};
}

Result<> record_absence(std::int64_t patient_id, std::string_view from, std::string_view to, const std::string& reason,
                        const std::string& note) {
  from = base::text::trim(from);
  to = base::text::trim(to);
  if (from.empty() || to.empty()) return fail("Bitte „Von“ und „Bis“ ausfüllen (Format JJJJ-MM-TT).");
  const auto first = base::dates::parse_date(from), last = base::dates::parse_date(to);
  if (!first || !last)
    return fail(fmt::format("„{}“ ist kein gültiges Datum im Format JJJJ-MM-TT.", first ? "Bis" : "Von"));
  if (*last < *first) return fail(fmt::format("Ungültiger Zeitraum: „Bis“ ({}) liegt vor „Von“ ({}).", to, from));

  auto store = db::absence_db::AbsenceDb::open();
  if (!store) return fail("Datenbank nicht erreichbar — Abwesenheit nicht gespeichert. " + store.error().text);
  const auto id = store->insert({0, patient_id, *first, *last, reason, note});
  if (!id) return fail("Abwesenheit konnte nicht gespeichert werden. " + id.error().text);
  return {};
}

Result<models::care_plan::PflegeberichtInput> read_care_plan(std::int64_t patient_id) {
  return db::attempt([&] {
    const auto store = take(db::care_plan_db::CarePlanDb::open());
    models::care_plan::PflegeberichtInput whole{.plan = take(store.get_plan(patient_id)),
                                                .entries = take(store.get_entries(patient_id)),
                                                .reviews = take(store.get_reviews(patient_id)),
                                                .today = base::dates::today()};
    if (const auto patient = take(db::with_store(&db::patient_db::PatientDb::get_by_id, patient_id))) {
      whole.patient_name = db::patient_db::told_apart(models::person::full_name(*patient), patient_id);
      whole.care_level = patient->care_level;
    }
    return whole;
  });
}

std::string plan_state(const models::care_plan::CarePlan& plan, Date today) {
  std::string review = "⚠ Noch keine Überprüfung dokumentiert";
  if (plan.last_review) {
    const std::string day = base::dates::format(*plan.last_review);
    review = plan.review_overdue(today) ? "⚠ letzte Überprüfung: " + day + " (fällig!)" : "Letzte Überprüfung: " + day;
  }
  return fmt::format("Planung von {}  |  {}  |  Patient: {}", base::dates::format(plan.period_start), review,
                     plan.patient_involved ? "einbezogen ✓" : "nicht einbezogen ⚠");
}

}  // namespace business::patient_record
