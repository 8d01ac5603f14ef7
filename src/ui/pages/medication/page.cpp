#include "ui/pages/medication/page.h"

#include "business/care/medication_sheet.h"
#include "db/medication_db.h"
#include "db/remove_as_seen.h"
#include "ui/kit/columns.h"
#include "ui/kit/keep_up.h"
#include "ui/kit/kit.h"
#include "ui/kit/speech.h"
#include "ui/pages/medication/medication_dialog.h"
#include "ui/shared/patient_chooser.h"
#include "ui/shared/patient_drop_down.h"

using namespace ui::kit;
using app_state::AppState;
using namespace business::medication_sheet;
using business::medication_timing::day_of, business::medication_timing::day_slots;
using db::medication_db::MedicationDb;

namespace ui::medication {
namespace {

// Neither a strength nor a "nicht bei …" may be cut off.
const Columns plan_columns{{"Medikament", 50, false}, {"Gepl. Zeit", 20, false}};

std::string told(const MedicationAdministration& dose) {
  return fmt::format("Gegeben: {}\n{}", when_and_by_whom(dose), dose.notes.value_or(""));
}

class MedicationPage : public Page {
 public:
  explicit MedicationPage(const AppState& state)
      : Page("Medikamente", "Medikationsmanagement — Elektronische Medikamentenausgabe (EMA) und Planverwaltung."),
        state_(state) {
    titles_.append(narrow(plan_columns.titles()));
    for (const auto& slot : day_slots) titles_.append(in_slot(styled(make<Gtk::Label>(slot.word), "ispf-col-header")));
    add({row({captioned("Patient auswählen:", patient_.steer(state)),
              new_button("Neues Medikament hinzufügen", on(&MedicationPage::create)), spacer(),
              patient_chooser::global_patient_button(state)}),
         column({styled(titles_, "card-titles"), sheet_}, Gap::none)});
  }

  void refill() override {
    titles_.set_visible(false);
    if (const auto listed = patient_.refill(); !listed) return sheet_.show_failure(listed.error().text);
    if (!patient_.select(state_.get_current_patient_id())) patient_.select(std::nullopt);
    refresh_medication_sheet();
  }

 private:
  void refresh_medication_sheet() {
    if (patient_.patient()) return keep_up_.redraw([this] { fill(sheet_of(*patient_.patient(), base::dates::now())); });
    sheet_.show_notice("Bitte wählen Sie einen Patienten aus, um den Medikationsplan anzuzeigen.");
  }

  void fill(const Result<std::vector<SheetRow>>& rows) {
    sheet_.fill(rows, "Keine Medikamente für diesen Patienten hinterlegt.");
    titles_.set_visible(!sheet_.records().empty());
  }

  Item card(const SheetRow& entry) {
    const Medication& medication = entry.medication;
    Text description = entry.description;
    if (entry.understood) description += "\n" + text_of(*entry.understood);
    Gtk::Box& texts = plan_columns.cells({description, entry.time});
    Gtk::Box& line = row({with_tooltip(narrow(texts), entry.last ? told(*entry.last) : "")});
    texts.set_valign(Gtk::Align::CENTER);
    for (std::size_t slot = 0; slot < day_slots.size(); ++slot) {
      const auto& given = entry.given[slot];
      Button& dose = button(given ? "✓" : "○", on(&MedicationPage::record, slot, medication));
      dose.set_sensitive(!given);
      if (!entry.planned[slot]) dose.add_css_class("unplanned");
      const std::string word = day_slots[slot].word;
      const std::string tip = word + (entry.planned[slot] ? "" : ", nicht geplant");
      Gtk::Box& place = column({filling(with_tooltip(styled(dose, "dose"), given ? told(*given) : tip))});
      place.set_valign(Gtk::Align::CENTER);
      if (given) speech::name(place, fmt::format("{}, {}, gegeben", medication.name_and_strength(), word));
      line.append(in_slot(place));
    }
    append_to(line, {button("Bearbeiten", on(&MedicationPage::edit, medication)),
                     button("Löschen", on(&MedicationPage::ask_to_remove, medication))});
    return line;
  }

  Gtk::Widget& in_slot(Gtk::Widget& widget) {
    slot_width_->add_widget(widget);
    return widget;
  }

  // On a screen that stayed on overnight, yesterday's ticks must not pass for today's, and what was given in another
  // program must not look open here.
  void look_again() {
    if (!patient_.patient()) return;
    const auto rows = sheet_of(*patient_.patient(), base::dates::now());
    if (!rows || *rows != sheet_.records()) keep_up_.show_news([&] { fill(rows); });
  }

  // A dose may have waited for an answer or a locked database. What a colleague has planned meanwhile moves the rows,
  // and the next click would meet another medicine; the dose itself moves none.
  void show_others_plan() {
    if (!patient_.patient()) return;
    const auto rows = sheet_of(*patient_.patient(), base::dates::now());
    const auto id = [](const SheetRow& row) { return row.medication.id; };
    if (rows && !std::ranges::equal(*rows, sheet_.records(), {}, id, id)) keep_up_.show_news([&] { fill(rows); });
  }

  void changed() {
    refresh_medication_sheet();
    activate_action("win.check-medication");
  }

  void record(std::size_t slot, const Medication& medication) {
    look_again();  // else the tick itself would show the news, and the next click meet another medicine
    const auto now = base::dates::now();
    const auto meanings = meanings_of(medication, slot, now);
    if (!meanings) return tell_not_given(medication, meanings.error().text);
    const Chosen among{*meanings, slot, now};
    if (meanings->size() == 1) return store(medication, meanings->front(), among);
    std::vector<windows::Answer> answers;
    for (const Meaning& meaning : *meanings)
      answers.push_back({meaning.dose, on(&MedicationPage::store, medication, meaning, among)});
    answers.push_back({"Abbrechen"});
    windows::ask_which(this, "Welche Gabe war es?", medication.name_and_strength(), answers, windows::Amid::clicks);
  }

  void store(const Medication& medication, const Meaning& meaning, const Chosen& among) {
    if (!meaning.why_not.empty()) return show_message(this, "Es wurde nichts gespeichert.", meaning.why_not);
    const auto user = state_.get_current_user();
    // The question may have stood there until the next day began, and its answer would count for that.
    const bool is_same_day = day_of(meaning.slot, among.at) == day_of(meaning.slot, base::dates::now());
    const auto given = is_same_day ? give(medication, meaning.slot, user ? user->display_name : "Aktueller Nutzer",
                                          models::administration::this_moment(), among)
                                   : fail("Inzwischen hat ein neuer Tag begonnen.");
    show_others_plan();
    changed();
    if (!given) tell_not_given(medication, given.error().text);
  }

  // Not in a line above the sheet: the rows would move, and the second try would tick the medicine above.
  void tell_not_given(const Medication& medication, const std::string& why) {
    show_message(this, "Die Gabe wurde nicht gespeichert: " + why, medication.name);
  }

  void create() {
    const auto patient = patient_.value();
    if (!patient) return show_message(this, patient.error().text);
    show_medication_dialog(*this, {.patient_id = *patient}, on(&MedicationPage::changed));
  }

  void edit(const Medication& medication) { show_medication_dialog(*this, medication, on(&MedicationPage::changed)); }

  void ask_to_remove(const Medication& medication) {
    ask(this, {"Medikament wirklich löschen?", medication.structured_summary() + "\n" + medication.timing_display()},
        on(&MedicationPage::remove_entry, medication));
  }

  void remove_entry(const Medication& medication) {
    const auto removed = db::remove_as_seen(medication, &MedicationDb::get_by_id, &MedicationDb::remove);
    changed();
    if (!removed) show_message(this, "Nicht gelöscht", removed.error().text);
  }

  AppState state_;
  patient_drop_down::PatientDropDown patient_{{"(bitte wählen)", patient_drop_down::with_id}};
  Glib::RefPtr<Gtk::SizeGroup> slot_width_ = Gtk::SizeGroup::create(Gtk::SizeGroup::Mode::HORIZONTAL);
  Gtk::Box& titles_ = row({});
  CardList<SheetRow> sheet_{on(&MedicationPage::card)};
  KeepUp keep_up_{sheet_, on(&MedicationPage::look_again)};
};

}  // namespace

Page* create_medication_page(const AppState& state) { return &make<MedicationPage>(state); }

}  // namespace ui::medication
