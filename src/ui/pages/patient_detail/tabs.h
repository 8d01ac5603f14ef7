#pragma once

#include <cstdint>

#include "app_state.h"
#include "ui/kit/keep_up.h"
#include "ui/kit/page.h"

namespace models::patient {
struct Patient;
}

namespace ui::patient_detail {

// A tab of the record. It reads the global patient when it comes to the front, and says so where there is none. While
// it stays open, it shows what others change.
class RecordTab : public kit::View {
 public:
  void refill() final;

 protected:
  explicit RecordTab(const app_state::AppState& state);

  // What stands in the tab while it has a patient.
  void add(const kit::Items& items) {
    kit::append_to(body_, items);
    kit::with_wrapping_rows(body_);
  }
  virtual void show_patient(const models::patient::Patient& patient) = 0;
  // Whether it would show something else now.
  virtual bool is_outdated(const models::patient::Patient& patient) = 0;
  // What was typed or said for one patient must not pass to the next.
  virtual void forget_patient() {}

  app_state::AppState state_;
  std::int64_t patient_id_ = 0;

 private:
  void look_again();

  kit::Label notice_;
  Gtk::Box& body_ = kit::column({});
  kit::KeepUp keep_up_{*this, on(&RecordTab::look_again)};
};

RecordTab& create_overview_tab(const app_state::AppState& state);
RecordTab& create_sis_tab(const app_state::AppState& state);
RecordTab& create_care_plan_tab(const app_state::AppState& state);
RecordTab& create_medication_tab(const app_state::AppState& state);
RecordTab& create_wounds_tab(const app_state::AppState& state);
RecordTab& create_visits_tab(const app_state::AppState& state);
RecordTab& create_contacts_tab(const app_state::AppState& state);
RecordTab& create_absences_tab(const app_state::AppState& state);

}  // namespace ui::patient_detail
