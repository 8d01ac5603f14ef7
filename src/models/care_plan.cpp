#include "models/care_plan.h"

#include <algorithm>
#include <iterator>

#include <fmt/format.h>

#include "base/text.h"

using base::dates::Date;
using base::dates::shown;
using base::text::trim;

namespace models::care_plan {
namespace {

// Every line of a text behind the same prefix; nothing for a blank text.
std::string prefixed(std::string_view prefix, std::string_view text) {
  std::string lines;
  if (trim(text).empty()) return lines;
  for (const std::string& line :
       base::text::split(base::text::replace_all(std::string(trim(text)), "\r\n", "\n"), '\n'))
    lines += fmt::format("{}{}\n", prefix, line);
  return lines;
}

std::string trimmed(const std::optional<std::string>& text) { return text ? std::string(trim(*text)) : ""; }

std::string head(const PflegeberichtInput& input) {
  const CarePlan& plan = input.plan;
  const std::string name = trimmed(input.patient_name), care_level = trimmed(input.care_level);
  std::string text = "P F L E G E B E R I C H T\nIndividualisierte Pflegeplanung (§ 38 Abs. 3 / § 38a SGB XI)\n\n";
  text += fmt::format("Versicherte/r:       {}\n", name.empty() ? "Versicherte/r" : name);
  if (!care_level.empty()) text += fmt::format("Pflegegrad:         {}\n", care_level);
  text += fmt::format("Planungszeitraum:   ab {}\n", shown(plan.period_start));
  text += fmt::format("Patient eingebunden:  {}\n",
                      plan.patient_involved ? "Ja – die Versicherte / der Versicherte (oder die betreuende Person) "
                                              "wurde in die Planung einbezogen."
                                            : "Noch nicht dokumentiert.");
  text += fmt::format("Letzte Überprüfung:  {}\n",
                      plan.last_review ? shown(*plan.last_review) : "– (noch keine Überprüfung dokumentiert)");
  if (plan.review_overdue(input.today))
    text += "Hinweis:            Die Pflegeplan-Überprüfung ist fällig (mindestens jährlich).\n";
  if (!trim(plan.situation).empty()) text += "\nPflegesituation / Diagnose:\n" + prefixed("  ", plan.situation);
  return text;
}

std::string goals(const std::vector<CarePlanEntry>& entries) {
  std::string text = "\nZiele und Maßnahmen:\n";
  if (entries.empty()) text += "  (Noch keine Ziele und Maßnahmen im Pflegeplan dokumentiert.)\n";
  for (const Area& area : by_area(entries)) {
    text += fmt::format("\n  ◆ {}\n", area.label);
    for (const CarePlanEntry& entry : area.entries) {
      const auto& status = base::enums::row_of(entry.status);
      text += fmt::format("    {} [{}] {}", status.symbol, status.label, trim(entry.goal));
      if (entry.target_date) text += fmt::format(" (Zieldatum {})", shown(*entry.target_date));
      text += '\n' + prefixed("        – ", entry.measures);
      if (const std::string staff = trimmed(entry.responsible_staff); !staff.empty())
        text += fmt::format("        Verantwortlich: {}\n", staff);
    }
  }
  return text;
}

std::string history(const std::vector<CarePlanReview>& reviews) {
  std::string text = fmt::format("\nDokumentierte Überprüfungen ({}):\n", reviews.size());
  if (reviews.empty()) text += "  (Keine Überprüfung dokumentiert – mindestens einmal jährlich erforderlich.)\n";
  for (const CarePlanReview& review : reviews) {
    const std::string_view by = trim(review.reviewed_by), notes = trim(review.notes);
    text += fmt::format("  {} — durch {}{}{}\n", shown(review.review_date), by.empty() ? "(nicht angegeben)" : by,
                        notes.empty() ? "" : " — ", notes);
  }
  return text;
}

}  // namespace

CarePlan CarePlan::default_for_patient(std::int64_t patient_id) {
  return {.patient_id = patient_id, .period_start = base::dates::today()};
}

bool CarePlan::review_overdue(Date today) const {
  return !last_review || *last_review > today || base::dates::days_between(*last_review, today) >= 366;
}

bool CarePlanEntry::overdue(Date today) const {
  return status == CarePlanEntryStatus::Offen && target_date && *target_date < today;
}

std::vector<Area> by_area(const std::vector<CarePlanEntry>& entries) {
  std::vector<Area> areas;
  for (const auto& row : base::enums::all<SisDimensionKey>) {
    Area area{row.label};
    std::ranges::copy_if(entries, std::back_inserter(area.entries),
                         [&](const CarePlanEntry& entry) { return entry.dimension == row.value; });
    if (!area.entries.empty()) areas.push_back(std::move(area));
  }
  return areas;
}

std::string pflegebericht_text(const PflegeberichtInput& input) {
  return head(input) + goals(input.entries) + history(input.reviews) +
         fmt::format(
             "\nOrt, Datum:          {0}, den {1}\nUnterschrift:        {0}\n"
             "(Verantwortliche Pflegefachkraft / Leitung)\n",
             std::string(22, '_'), shown(input.today));
}

}  // namespace models::care_plan
