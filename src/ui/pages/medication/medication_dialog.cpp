#include "ui/pages/medication/medication_dialog.h"

#include "business/care/medication_sheet.h"
#include "db/medication_db.h"
#include "ui/kit/kit.h"

using namespace ui::kit;
using base::dates::DateTime;
using business::medication_sheet::planned_already;
using db::medication_db::MedicationDb;
using models::medication::Medication;

namespace ui::medication {
namespace {

class MedicationForm : public FormWindow {
 public:
  MedicationForm(Gtk::Widget* owner, const Medication& medication)
      : FormWindow(owner, medication.id ? "Medikament bearbeiten" : "Neues Medikament", "Speichern", {600}),
        stored_(read_again(medication, &MedicationDb::get_by_id)) {
    add_fields({{"Medikament:", name_}});
    add_row({{"Dosierung:", dosage_}, {"Zeitpunkt (Tageszeit-Slot):", timing_}});
    add({row({captioned("Geplante Uhrzeit (optional):", with_tooltip(hours_, "Stunden (0-23)")), text(":"),
              with_tooltip(minutes_, "Minuten (0-45, 15er-Schritte)"),
              no_time_.on_change(on(&MedicationForm::lock_time))})});
    hours_.name_after("Stunden");
    minutes_.name_after("Minuten");
    add_row({{"Stärke / Darreichung (z.B. 5 mg):", strength_}, {"Gabeart (optional):", route_}});
    add_row({{"Frequenz (z.B. 1x täglich):", frequency_}, {"Verordnet durch (optional):", prescriber_}});
    add({caption("Gültig von – bis (optional, TT.MM.JJJJ):", start_),
         row({with_tooltip(start_.refusing(bad_date), "Gültig von"), text("–"),
              with_tooltip(end_.refusing(bad_date), "Gültig bis")})});
    add_fields({{"Notizen:", notes_}});
    add_last_line(understood_);
    fill();
    for (TextField* field : {&name_, &dosage_, &timing_, &frequency_})
      field->signal_changed().connect(on(&MedicationForm::say_understood));
    for (SpinField* field : {&hours_, &minutes_}) field->signal_changed().connect(on(&MedicationForm::say_understood));
    say_understood();
  }

 private:
  static constexpr const char* bad_date = "Ungültiges Datum. Bitte TT.MM.JJJJ.";

  void fill() {
    name_.set(stored_.name);
    dosage_.set(stored_.dosage);
    timing_.set(stored_.timing);
    const date::hh_mm_ss time(stored_.scheduled_time.value_or(base::dates::Time()).since_midnight);
    const auto minutes = static_cast<double>(time.minutes().count());
    hours_.set(static_cast<double>(time.hours().count()));
    minutes_.set_range(0, std::max(45.0, minutes));  // an imported 8:50 must not turn into 8:45
    minutes_.set(minutes);
    no_time_.set(!stored_.scheduled_time);
    lock_time();
    strength_.set(stored_.strength.value_or(""));
    route_.select_stored(stored_.route.value_or(""), stored_.route.value_or(""));
    frequency_.set(stored_.frequency.value_or(""));
    prescriber_.set(stored_.prescriber.value_or(""));
    if (stored_.start_date) start_.set(base::dates::day_of(*stored_.start_date));
    if (stored_.end_date) end_.set(base::dates::day_of(*stored_.end_date));
    notes_.set(stored_.notes);
  }

  void lock_time() {
    hours_.set_sensitive(!no_time_.value());
    minutes_.set_sensitive(!no_time_.value());
    say_understood();
  }

  // Whoever writes a plan sees whether it says what was meant.
  void say_understood() {
    Medication plan{
        .name = name_.typed(), .dosage = dosage_.typed(), .timing = timing_.typed(), .frequency = frequency_.typed()};
    if (!no_time_.value()) plan.scheduled_time = time_of(hours_.value().value_or(0), minutes_.value().value_or(0));
    understood_.set(text_of(business::medication_timing::understood(plan)));
  }

  std::optional<base::dates::Time> scheduled_time() {
    if (no_time_.value()) return std::nullopt;
    return time_of(take(hours_.value()), take(minutes_.value()));
  }
  static base::dates::Time time_of(double hours, double minutes) {
    return {std::chrono::minutes(std::lround(hours) * 60 + std::lround(minutes))};
  }

  static std::optional<DateTime> midnight_of(const DateField& field) {
    const auto day = take(field.optional_value());
    return day ? std::optional<DateTime>(date::local_days(*day)) : std::nullopt;
  }

  Result<> store() override {
    if (name_.typed().empty()) return fail("Bitte geben Sie den Medikamentennamen an.");
    const std::string route = take(route_.value());
    const Medication entered{.id = stored_.id,
                             .patient_id = stored_.patient_id,
                             .name = name_.typed(),
                             .dosage = dosage_.typed(),
                             .timing = timing_.typed(),
                             .scheduled_time = scheduled_time(),
                             .strength = strength_.if_filled(),
                             .route = route.empty() ? std::nullopt : std::optional(route),
                             .frequency = frequency_.if_filled(),
                             .prescriber = prescriber_.if_filled(),
                             .start_date = midnight_of(start_),
                             .end_date = midnight_of(end_),
                             .notes = notes_.typed()};
    // One that ends on the day before was begun by mistake, or is stopped on its first day.
    if (entered.start_date && entered.end_date && *entered.end_date < *entered.start_date - date::days(1))
      return fail("Das Ende liegt vor dem Beginn.");
    const auto first = base::dates::day_of(std::max(base::dates::now(), entered.start_date.value_or(DateTime())));
    if (const auto twin = entered.id ? std::nullopt : take(planned_already(entered, first)))
      confirm({"Dieses Medikament steht für diese Tage schon im Plan.",
               twin->structured_summary() + twin->validity_marks(first) + "\n" + twin->timing_display(),
               "Trotzdem speichern", "Zurück"});
    return prefixed("Fehler beim Speichern: ", entered.id ? with_store(&MedicationDb::update, entered, stored_)
                                                          : stored(with_store(&MedicationDb::insert, entered)));
  }

  const Medication stored_;
  TextField name_{"Medikamentenname"}, dosage_{"Dosierung (z.B. 1x 500mg)"}, timing_{"Zeitpunkt (z.B. 1-0-1)"};
  SpinField hours_{0, 23}, minutes_{0, 45, 15};
  Check no_time_{"Keine feste Uhrzeit"};
  TextField strength_{"Stärke"}, frequency_{"Frequenz"}, prescriber_{"Arzt / Ärztin"}, notes_{"Notizen"};
  Choice<std::string> route_{choices_of({"", "oral (Tablette/Kapsel)", "oral (Flüssigkeit)", "rektal", "cutan", "i.v.",
                                         "s.c.", "i.m.", "nasal", "inhalativ", "other"})};
  DateField start_{"", DateForm::either}, end_{"", DateForm::either};
  Label understood_;
};

}  // namespace

Text text_of(const business::medication_timing::Understood& understood) {
  return understood.not_heeded.empty() ? understood.announced
                                       : understood.announced + (" " + colored("#ffa726", understood.not_heeded));
}

void show_medication_dialog(Gtk::Widget& owner, const Medication& medication, sigc::slot<void()> on_saved) {
  windows::open<MedicationForm>(&owner, medication).signal_stored().connect(std::move(on_saved));
}

}  // namespace ui::medication
