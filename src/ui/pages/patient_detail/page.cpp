#include "ui/pages/patient_detail/page.h"

#include "business/care/medication_timing.h"
#include "db/patient_db.h"
#include "ui/kit/kit.h"
#include "ui/kit/new_day.h"
#include "ui/look/icons.h"
#include "ui/pages/patient_detail/tabs.h"
#include "ui/shared/patient_chooser.h"

using namespace ui::kit;
using app_state::AppState;

namespace ui::patient_detail {
namespace {

const std::string clipboard =
    icons::svg(R"(<rect x="5" y="4" width="14" height="18" rx="2" fill="currentColor"/>)"
               R"(<rect x="8" y="2" width="8" height="4" rx="1" fill="currentColor"/>)"
               R"(<path d="M8 11h8M8 15h6" stroke="#fff" stroke-width="2" stroke-linecap="round"/>)");

class RecordPage : public Page {
 public:
  explicit RecordPage(const AppState& state) {
    add_head(icons::icon(clipboard, 24, "#9aa0a8"), "Pflegeplan", nullptr);
    add({row({button("← Zurück zur Patientenliste", [state] { state.navigate("patients"); }),
              patient_chooser::global_patient_button(state)}),
         tabs_.with({{"Pflegeplan", create_overview_tab(state)},
                     {"SIS-Bewertung", create_sis_tab(state)},
                     {"Pflegeplan (Ziele)", create_care_plan_tab(state)},
                     {"Medikation", create_medication_tab(state)},
                     {"Wunden", create_wounds_tab(state)},
                     {"Besuche", create_visits_tab(state)},
                     {"Kontakte", create_contacts_tab(state)},
                     {"Abwesenheiten", create_absences_tab(state)}})});
    refill_each_day(*this);
    refill_each_day(*this, [] { return business::medication_timing::day_of_plan(base::dates::now()); });
  }

  void refill() override { tabs_.refill(); }

 private:
  Tabs tabs_;
};

}  // namespace

RecordTab::RecordTab(const AppState& state) : state_(state) {
  View::add({notice_, tall(body_)});
  body_.set_visible(false);  // else the notebook lays out all its tabs before it shows the first
}

void RecordTab::refill() {
  const std::int64_t id = state_.get_current_patient_id().value_or(0);
  if (std::exchange(patient_id_, id) != id) forget_patient();
  const auto patient = with_store(&db::patient_db::PatientDb::get_by_id, id);
  const bool found = patient && *patient;
  body_.set_visible(found);
  notice_.set_visible(!found);
  if (found) return show_patient(**patient);
  notice_.set_css_classes({patient ? "dim-label" : "status-failed"});
  notice_.set(!patient  ? "Datenbankfehler: " + patient.error().text
              : id == 0 ? "Kein Patient ausgewählt."
                        : "Patient nicht gefunden.");
}

void RecordTab::look_again() {
  const auto patient = with_store(&db::patient_db::PatientDb::get_by_id, patient_id_);
  // Where it could not be read before, nothing is shown yet.
  if (patient && (!*patient || !body_.get_visible() || is_outdated(**patient)))
    keep_up_.show_news([this] { refill(); });
}

Page* create_patient_detail_page(const AppState& state) { return &make<RecordPage>(state); }

}  // namespace ui::patient_detail
