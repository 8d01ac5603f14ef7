#include "base/text.h"
#include "business/care/medication_timing.h"
#include "business/care/patient_record.h"
#include "business/care/vital_signs.h"
#include "db/care_service_db.h"
#include "db/medication_db.h"
#include "db/patient_db.h"
#include "db/report_db.h"
#include "db/sis_db.h"
#include "db/vital_signs_db.h"
#include "db/wound_db.h"
#include "models/person.h"
#include "ui/kit/columns.h"
#include "ui/kit/kit.h"
#include "ui/kit/labels.h"
#include "ui/kit/raster.h"
#include "ui/pages/patient_detail/tabs.h"
#include "ui/shared/qr_code.h"

using namespace ui::kit;
using namespace business::patient_record;
using app_state::AppState;
using business::medication_timing::day_of_plan;
using models::patient::Patient;

namespace ui::patient_detail {
namespace {

constexpr int latest = 3;  // readings and care reports

Gtk::Box& lines_of(const std::vector<std::string>& lines) {
  Gtk::Box& box = column({}, Gap::none);
  for (const std::string& line : lines) box.append(mono(line));
  return box;
}

Item lines_of(const Facts& facts) {
  std::vector<std::string> lines;
  for (const auto& [key, value] : facts) lines.push_back(utils::raster_kv("", key, value, 28));
  return lines.empty() ? nullptr : &lines_of(lines);
}

Item section(const std::string& title, Item content) { return column({heading(title), content}, Gap::tight); }

// Each of these is a block of the overview, or nothing where the patient has no such records.
const Item nothing = nullptr;

Item assessment_block(std::int64_t patient) {
  const auto newest = take(with_store(&db::sis_db::SISDb::get_latest_references_for_patient, patient, 1));
  if (newest.empty()) return nothing;
  const auto& sis = newest.front();
  return column({section(fmt::format("SIS-Einschätzung ({})", base::dates::format(sis.assessment_date)),
                         lines_of(topic_lines(sis))),
                 sis.care_plan.empty() ? nothing : section("Pflegeplanung", mono(sis.care_plan))},
                Gap::wide);
}

Item medication_block(std::int64_t patient) {
  const auto plan = take(with_store(&db::medication_db::MedicationDb::get_by_patient, patient));
  return plan.empty() ? nothing
                      : section(fmt::format("Medikamente ({})", plan.size()),
                                lines_of(medication_lines(plan, day_of_plan(base::dates::now()))));
}

Item wounds_block(std::int64_t patient) {
  const auto wounds = wound_lines(take(with_store(&db::wound_db::WoundDb::get_by_patient, patient)));
  return wounds.empty() ? nothing : section(fmt::format("Wunden ({})", wounds.size()), lines_of(wounds));
}

Item vital_signs_block(std::int64_t patient) {
  Items lines;
  for (const auto& reading : take(with_store(&db::vital_signs_db::VitalSignsDb::get_by_patient, patient, latest))) {
    Text line = "  " + business::vital_signs::VitalSignsEngine::format_summary(reading);
    for (const std::string& alert : reading.abnormal_alerts()) line += colored("#ff6b6b", "\n    " + alert);
    // A wrong value is set right in the note of a later reading.
    if (const std::string remarks = business::vital_signs::VitalSignsEngine::format_remarks(reading); !remarks.empty())
      line += rich("\n    <i>{}</i>", remarks);
    lines.push_back(mono(line));
  }
  return lines.empty() ? nothing : section("Letzte Vitalzeichen", column(lines, Gap::none));
}

Item care_reports_block(std::int64_t patient) {
  std::vector<std::string> lines;
  for (const auto& report : take(with_store(&db::report_db::ReportDb::get_latest_for_patient, patient, latest)))
    lines.push_back(fmt::format("  [{}] {} · {}", report.category, report.report_date,
                                base::text::replace_all(report.report_text, "\n", "\n    ")));
  return lines.empty() ? nothing : section("Letzte Pflegeberichte", lines_of(lines));
}

Item services_block(std::int64_t patient) {
  const auto [services, total] =
      take(with_store(&db::care_service_db::CareServiceDb::get_latest_for_patient, patient, 5));
  if (services.empty()) return nothing;
  const Columns columns{{"Datum", 14}, {"Leistung", 30}, {"Dauer", 10}};
  Gtk::Box& table = column({columns.titles()}, Gap::none);
  for (const auto& service : services)
    table.append(columns.cells({base::dates::format(service.service_date), service.service_type,
                                fmt::format("{:>3} Min", service.duration_minutes)}));
  return section(fmt::format("Letzte Leistungen ({})", total), table);
}

Item budgets_block(std::int64_t patient) {
  Items lines;
  for (const auto& budget : take(budgets_of_year(patient, base::dates::today()))) {
    lines.push_back(mono(utils::raster_label(budget.billing_category, budget_usage(budget), 16)));
    if (budget.used_share() <= 0) continue;
    auto& bar = make<Gtk::ProgressBar>();
    bar.set_fraction(std::min(budget.used_share(), 1.0));
    lines.push_back(styled(bar, fmt::format("progress-{}", base::enums::row_of(budget.status).code)));
  }
  return lines.empty() ? nothing : section("Budget-Verbrauch", column(lines, Gap::tight));
}

std::string words_in(Gtk::Widget& widget) {
  const auto* label = dynamic_cast<Gtk::Label*>(&widget);
  std::string words = label ? label->get_text().raw() + "\n" : "";
  for (Gtk::Widget* child = widget.get_first_child(); child; child = child->get_next_sibling())
    words += words_in(*child);
  return words;
}

class OverviewTab : public RecordTab {
 public:
  explicit OverviewTab(const AppState& state) : RecordTab(state) { add({scrolled_}); }

 private:
  void show_patient(const Patient& patient) override {
    Gtk::Box& blocks = blocks_of(patient);
    words_ = words_in(blocks);
    replace_in(content_, {blocks});
  }

  bool is_outdated(const Patient& patient) override {
    Gtk::Box& blocks = blocks_of(patient);
    blocks.set_visible(false);
    content_.append(blocks);
    utils::retire(blocks);
    return words_in(blocks) != words_;
  }

  Gtk::Box& blocks_of(const Patient& patient) {
    // A block that cannot be read says so under its name: left out, it would mean that there is nothing.
    const auto block = [&](const char* name, Item (*read)(std::int64_t)) {
      const auto made = attempt([&] { return read(patient.id); });
      return made ? *made : section(name, styled(text("Datenbankfehler: " + made.error().text), "status-failed"));
    };
    return column({lines_of(master_data(patient)),
                   known_as(button(fmt::format("P2P-Sync-Token QR-Code ({})", patient.sync_token ? "Ja" : "kein Token"),
                                   on(&OverviewTab::show_token, patient.id, models::person::listed_name(patient))),
                            "token"),
                   lines_of(medical_facts(patient)), block("SIS-Einschätzung", assessment_block),
                   block("Medikamente", medication_block), block("Wunden", wounds_block),
                   block("Letzte Vitalzeichen", vital_signs_block), block("Letzte Pflegeberichte", care_reports_block),
                   block("Letzte Leistungen", services_block), block("Budget-Verbrauch", budgets_block)},
                  Gap::wide);
  }

  void forget_patient() override { scrolled_.get_vadjustment()->set_value(0); }

  void show_token(std::int64_t patient, const std::string& name) {
    const auto token = with_store(&db::patient_db::PatientDb::sync_token_of, patient);
    if (!token) return show_message(this, "DB-Fehler beim Speichern des Sync-Tokens: " + token.error().text);
    qr_code::show_patient_token_qr(*token, db::patient_db::told_apart(name, patient));
    refill();
  }

  std::string words_;
  Gtk::Box& content_ = column({});
  Gtk::ScrolledWindow& scrolled_ = scrolled(content_);
};

}  // namespace

RecordTab& create_overview_tab(const AppState& state) { return make<OverviewTab>(state); }

}  // namespace ui::patient_detail
