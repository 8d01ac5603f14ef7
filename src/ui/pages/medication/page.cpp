#include "ui/pages/medication/page.h"

#include "business/care/medication_sheet.h"
#include "db/medication_db.h"
#include "ui/kit/kit.h"
#include "ui/pages/medication/medication_dialog.h"
#include "ui/shared/patient_chooser.h"
#include "ui/shared/patient_drop_down.h"

using namespace ui::kit;
using app_state::AppState;
using business::medication_sheet::day_slots;
using business::medication_sheet::SheetRow;
using db::medication_db::MedicationDb;
using models::medication::Medication;

namespace ui::medication {
namespace {

// A long one gives way in the middle: the name stands at its start, and at its end that it is not valid.
class DescriptionCell : public Label {
 public:
  DescriptionCell() {
    styled(one_line(90), "ispf-data-row");
    set_ellipsize(Pango::EllipsizeMode::MIDDLE);
  }

  void show_record(const SheetRow& row) {
    set(row.description);
    with_tooltip(*this, fmt::format("{}\nDosierung: {}", row.description, row.medication.dosage));
  }
};

class DoseCell : public Button {
 public:
  DoseCell(std::size_t slot, const sigc::slot<void(const Medication&)>& give)
      : Button("○", [this, give] { give(Medication(medication_)); }), slot_(slot) {
    set_tooltip_text(day_slots[slot].word);
  }

  void show_record(const SheetRow& row) {
    medication_ = row.medication;
    set_label(row.given[slot_] ? "✓" : "○");
    set_sensitive(!row.given[slot_]);
    row.given[slot_] ? add_css_class("dose-given") : remove_css_class("dose-given");
  }

 private:
  std::size_t slot_;
  Medication medication_;
};

std::string with_id(const db::patient_db::PatientName& patient) {
  return fmt::format("{} {} (ID: {})", patient.last_name, patient.first_name, patient.id);
}

class MedicationPage : public Page {
 public:
  explicit MedicationPage(const AppState& state)
      : Page("Medikamente", "Medikationsmanagement — Elektronische Medikamentenausgabe (EMA) und Planverwaltung."),
        state_(state) {
    sheet_.add_column<DescriptionCell>("Medikament");
    sheet_.add_text(
        "Gepl. Zeit", [](const SheetRow& row) { return row.medication.timing_display(); }, 20);
    for (std::size_t slot = 0; slot < day_slots.size(); ++slot)
      sheet_.add_column<DoseCell>(day_slots[slot].word, slot, on(&MedicationPage::give, slot));
    sheet_.add_buttons("",
                       {{"Bearbeiten", on(&MedicationPage::edit)}, {"Löschen", on(&MedicationPage::ask_to_remove)}});
    add({patient_chooser::global_patient_button(state),
         row({captioned("Patient auswählen:", patient_.steer(state)),
              button("Neues Medikament hinzufügen", on(&MedicationPage::create))}),
         status_, sheet_});
    Glib::signal_timeout().connect_seconds(on(&MedicationPage::follow_the_day), 10);
  }

  void refill() override {
    status_.clear();
    if (const auto listed = patient_.refill(); !listed) return sheet_.show_failure(listed.error().text);
    if (!patient_.select(state_.get_current_patient_id())) patient_.select(std::nullopt);
    refresh_medication_sheet();
  }

 private:
  void refresh_medication_sheet() {
    day_ = base::dates::today();
    if (!patient_.patient())
      return sheet_.show_notice("Bitte wählen Sie einen Patienten aus, um den Medikationsplan anzuzeigen.");
    sheet_.fill(business::medication_sheet::sheet_of(*patient_.patient(), day_),
                "Keine Medikamente für diesen Patienten hinterlegt.");
  }

  // On a screen that stayed on overnight, yesterday's ticks must not pass for today's.
  bool follow_the_day() {
    if (get_mapped() && day_ != base::dates::today()) refresh_medication_sheet();
    return true;
  }

  void give(std::size_t slot, const Medication& medication) {
    const auto user = state_.get_current_user();
    status_.report(business::medication_sheet::give(medication, slot, user ? user->display_name : "Aktueller Nutzer"),
                   {}, "Die Gabe wurde nicht gespeichert: ");
    refresh_medication_sheet();
  }

  void create() {
    const auto patient = patient_.value();
    if (!patient) return show_message(this, patient.error().text);
    show_medication_dialog(*this, {.patient_id = *patient}, on(&MedicationPage::refresh_medication_sheet));
  }

  void edit(const SheetRow& row) {
    show_medication_dialog(*this, row.medication, on(&MedicationPage::refresh_medication_sheet));
  }

  void ask_to_remove(const SheetRow& row) {
    ask(this, {"Medikament wirklich löschen?"}, on(&MedicationPage::remove_entry, row.medication.id));
  }

  void remove_entry(std::int64_t id) {
    status_.report(with_store(&MedicationDb::remove, id), {}, "Nicht gelöscht: ");
    refresh_medication_sheet();
  }

  AppState state_;
  patient_drop_down::PatientDropDown patient_{{"(bitte wählen)", with_id}};
  StatusLine status_;
  RecordList<SheetRow> sheet_;
  base::dates::Date day_{};
};

}  // namespace

Page* create_medication_page(const AppState& state) { return &make<MedicationPage>(state); }

}  // namespace ui::medication
