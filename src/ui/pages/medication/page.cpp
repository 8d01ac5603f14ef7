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
using base::dates::Date;
using namespace business::medication_sheet;
using business::medication_timing::day_slots;
using db::medication_db::MedicationDb;

namespace ui::medication {
namespace {

// Neither a strength nor a "nicht bei …" may be cut off.
const Columns plan_columns{{"Medikament", 50, false}, {"Gepl. Zeit", 20, false}};

std::string told(const MedicationAdministration& dose) {
  return fmt::format("Gegeben: {}\n{}", when_and_by_whom(dose), dose.notes.value_or(""));
}

// "Abends", or "Nachts, 21:00"
std::string planned_dose(const Medication& medication, std::size_t slot) {
  const std::string word = day_slots[slot].word;
  const auto window = business::medication_timing::planned(medication)[slot];
  return !window || window->label == word ? word : word + ", " + window->label;
}

// The day for which a dose counts: "am 13.02.", or for a night, which has two, "vom 13. auf den 14.02."
std::string counted_day(std::size_t slot, base::dates::DateTime now) {
  const Date day = business::medication_timing::day_of(slot, now);
  const std::string first = base::dates::shown(day), second = base::dates::shown(base::dates::days_after(day, 1));
  if (slot + 1 < day_slots.size()) return "am " + first.substr(0, 6);
  return fmt::format("vom {} auf den {}", first.substr(0, 3), second.substr(0, 6));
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

  // A question may stand there until the next day has begun, and its answer would count for that.
  static Date sheet_day() { return business::medication_timing::day_of(1, base::dates::now()); }

  void record(std::size_t slot, const Medication& medication) {
    look_again();  // else the tick itself would show the news, and the next click meet another medicine
    const auto others = other_open_doses(medication, slot, base::dates::now());
    if (!others) return tell_not_given(medication, others.error().text);
    const Date day = sheet_day();
    if (others->empty()) return record_dose(slot, medication, day);
    std::vector<windows::Answer> answers;
    for (const std::size_t dose : *others)
      answers.push_back({planned_dose(medication, dose), on(&MedicationPage::record_dose, dose, medication, day)});
    if (std::ranges::count(*others, slot) == 0)
      answers.push_back({"Zusätzliche Gabe", on(&MedicationPage::store, slot, medication, day)});
    answers.push_back({"Abbrechen"});
    windows::ask_which(this, "Welche Gabe war es?", medication.name_and_strength(), answers);
  }

  void record_dose(std::size_t slot, const Medication& medication, Date day) {
    const auto now = base::dates::now();
    const auto last = given_already(medication, slot, now);
    const auto early = last.and_then([&](const auto&) { return may_be_of_day_before(medication, slot, now); });
    if (!early) return tell_not_given(medication, early.error().text);
    if (!*last && !*early) return store(slot, medication, day);
    // Whoever has just given last night's dose would say "Ja" to tonight's.
    const std::string given = *last ? "Zuletzt gegeben: " + when_and_by_whom(**last) + "." : "";
    const std::string why = *last ? given : "Die Gabe von gestern gehört in die Pflegedokumentation.";
    const std::string first = fmt::format("„{}“ {} schon gegeben?", day_slots[slot].word, counted_day(slot, now));
    windows::ask_which(this, *last ? "Noch einmal gegeben?" : first,
                       medication.name_and_strength() + (given.empty() ? "" : "\n" + given),
                       {{"Nein", on(&MedicationPage::tell_nothing_stored, why)},
                        {"Ja", on(&MedicationPage::store, slot, medication, day)}});
  }

  void tell_nothing_stored(const std::string& why) { show_message(this, "Es wurde nichts gespeichert.", why); }

  void store(std::size_t slot, const Medication& medication, Date day) {
    const auto user = state_.get_current_user();
    const auto given = day == sheet_day() ? give(medication, slot, user ? user->display_name : "Aktueller Nutzer")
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
