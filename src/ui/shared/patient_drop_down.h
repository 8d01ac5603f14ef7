#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include <gtkmm.h>

#include "app_state.h"

namespace ui::patient_drop_down {

// A drop-down of all patients, as pages and forms have them.
class PatientDropDown : public Gtk::DropDown {
 public:
  explicit PatientDropDown(const app_state::AppState& state);

  // Reads the patients again. The selection turns to the global patient; without one it stays.
  void refill();

  std::optional<std::int64_t> patient() const;
  void select(std::optional<std::int64_t> patient);

  // Somebody selected another patient. A refill is no choice.
  sigc::signal<void()>& signal_chosen() { return chosen_; }

 private:
  void notice_selection();

  app_state::AppState state_;
  std::vector<db::PatientName> patients_;
  std::optional<std::int64_t> known_;
  bool refilling_ = false;
  sigc::signal<void()> chosen_;
};

}  // namespace ui::patient_drop_down
