#include "ui/pages/vital_signs.h"

#include "base/text.h"
#include "business/care/vital_signs.h"
#include "ui/kit/columns.h"
#include "ui/kit/enter.h"
#include "ui/kit/kit.h"
#include "ui/kit/speech.h"
#include "ui/shared/patient_drop_down.h"

using namespace ui::kit;
using app_state::AppState;
using business::vital_signs::VitalSignReading;
using business::vital_signs::VitalSignsEngine;

namespace ui::vital_signs {
namespace {

const Columns history_columns{{"Zeitpunkt", 16}, {"Werte", 62}, {"Alarme", 24}};

Item history_card(const VitalSignReading& reading) {
  const auto alerts = reading.abnormal_alerts();
  Text values = VitalSignsEngine::format_values(reading);
  if (const std::string remarks = VitalSignsEngine::format_remarks(reading); !remarks.empty())
    values += rich("\n<i>{}</i>", remarks);
  return history_columns.cells({base::dates::shown(reading.measured_at), values,
                                alerts.empty() ? Text("✓") : colored("#ff6b6b", base::text::join(alerts, "; "))});
}

Text trend_line(const std::vector<VitalSignReading>& history) {
  const auto [stable, improved, worsened] = VitalSignsEngine::trend_systolic(history, 20);
  return rich(
      "<span foreground='#00D8FF'>RR-Trend (letzte {} Messungen): <span foreground='green'>{} ✓ stabil</span> | "
      "<span foreground='blue'>{} ↑ verbessert</span> | <span foreground='#ff6b6b'>{} ↓ verschlechtert</span></span>",
      1 + stable + improved + worsened, stable, improved, worsened);
}

std::string listed_name(const db::patient_db::PatientName& patient) {
  return fmt::format("{} {} (ID {})", patient.first_name, patient.last_name, patient.id);
}

// A field that stands at 0 was not measured.
template <class Number>
std::optional<Number> measured(const SpinField& field) {
  const double number = take(field.value());
  return number > 0 ? std::optional(static_cast<Number>(number)) : std::nullopt;
}

class VitalSignsPage : public Page {
 public:
  explicit VitalSignsPage(const AppState& state)
      : Page("Vitalzeichen", "Erfassung von Blutdruck, Puls, Temperatur, Blutzucker, SpO₂, Gewicht und Schmerz."),
        state_(state) {
    Button& save = button("Speichern", on(&VitalSignsPage::save)).suggested();
    Gtk::Box& fields = column({captioned("Patient:", patient_.on_change(on(&VitalSignsPage::choose_patient))),
                               row({wide(grid({{name("Blutdruck", systolic_),
                                                row({systolic_, text("/"), diastolic_, hint("mmHg · Norm 120/80")})},
                                               line("Puls", heart_rate_, "bpm · Norm 60–80"),
                                               line("Temperatur", temperature_, "°C · Norm 36,5–37,5"),
                                               line("Blutzucker", blood_sugar_, "mg/dL · Norm <100")})),
                                    grid({line("SpO₂", saturation_, "% · Norm 95–100"), line("Gewicht", weight_, "kg"),
                                          line("Schmerz (0–10)", pain_, "")})},
                                   Gap::wide),
                               row({wide(captioned("Notizen:", wide(notes_))), recorded_by_, save,
                                    refresh_button(on(&VitalSignsPage::show_history), "Verlauf aktualisieren")})});
    add({as_form(fields, save), unsaved_, status_, heading("Messverlauf"), column({titles_, history_}, Gap::none),
         trend_});
    diastolic_.name_after("Diastolischer Blutdruck");
    speech::name(diastolic_, "Diastolischer Blutdruck");
    for (SpinField* field : this->fields()) field->set_width_chars(5);
  }

  // What was typed stays with its patient, whoever was chosen elsewhere meanwhile.
  void refill() override {
    if (const auto listed = has_typed_values() ? patient_.refill() : patient_.refill(state_); !listed)
      return show_no_history(listed.error());
    show_history();
  }

 private:
  static Item name(const std::string& words, auto& field) { return styled(caption(words, field), "feldlabel"); }
  static Items line(const std::string& words, auto& field, const std::string& unit) {
    return {name(words, field), row({field, hint(unit)})};
  }

  // Where 0 means that nothing was measured; without pain it is an answer.
  std::array<SpinField*, 7> fields() {
    return {&systolic_, &diastolic_, &heart_rate_, &temperature_, &blood_sugar_, &saturation_, &weight_};
  }

  bool has_typed_values() {
    const auto pain = pain_.optional_value();
    return !notes_.trimmed().empty() || !pain || *pain ||
           std::ranges::any_of(fields(), [](const SpinField* field) { return field->value() != 0.0; });
  }

  // To choose nobody here leaves the global patient alone.
  void choose_patient() {
    const auto chosen = patient_.patient();
    if (chosen && typed_for_ && chosen != typed_for_ && has_typed_values()) return ask_whose_values(*chosen);
    if (patient_.patient() && patient_.patient() != state_.get_current_patient_id())
      return state_.set_current_patient_id(*patient_.patient());
    show_history();
  }

  // Until that is answered with "Ja", the values are still those of the patient for whom they were typed.
  void ask_whose_values(std::int64_t chosen) {
    const std::string name = patient_.shown();
    if (!patient_.select(typed_for_)) patient_.select(std::nullopt);
    show_history();
    ask(this,
        {.text = fmt::format("Sind die eingegebenen Werte von {}?", name),
         .detail = fmt::format("Sie sind noch nicht gespeichert und wurden für {} eingegeben.",
                               patient_.patient() ? patient_.shown() : "jemand anderen"),
         .yes = "Ja",
         .no = "Nein",
         .amid = windows::Amid::typing},
        on(&VitalSignsPage::hand_values_to, chosen));
  }
  void hand_values_to(std::int64_t patient) {
    if (patient_.select(patient)) typed_for_ = patient;
    choose_patient();
  }

  void show_whose_values() {
    const bool elsewhere = has_typed_values() && patient_.patient() != state_.get_current_patient_id();
    unsaved_.warn(!elsewhere           ? ""
                  : patient_.patient() ? "Noch nicht gespeichert: die Werte von " + patient_.shown()
                                       : "Noch nicht gespeichert: Bitte wählen Sie hier, wessen Werte das sind.");
  }

  void show_history() {
    if (!typed_for_ || !has_typed_values()) typed_for_ = patient_.patient();
    show_whose_values();
    // What was said about one patient must not stand above the readings of another.
    if (std::exchange(shown_, patient_.patient()) != patient_.patient()) status_.clear();
    trend_.set({});
    titles_.set_visible(false);
    if (!shown_) return history_.show_notice("Kein Patient ausgewählt.");
    auto history = VitalSignsEngine::get_history(*shown_);
    if (!history) return show_no_history(history.error());
    trend_.set(trend_line(*history));
    history_.fill(std::move(history), "Noch keine Messungen erfasst.");
    titles_.set_visible(!history_.records().empty());
  }
  void show_no_history(const base::Error& error) {
    trend_.set({});
    titles_.set_visible(false);
    history_.show_failure(error.text);
  }

  VitalSignReading entered() const {
    // Many meters show an eighteenth of it, with a decimal.
    const std::string sugar = blood_sugar_.get_text().lowercase();
    if (const auto number = blood_sugar_.value(); sugar.find("mol") != sugar.npos ||
                                                  sugar.find_first_of(",.") != sugar.npos ||
                                                  (number && *number > 0 && *number < 20))
      throw base::Failure({"Blutzucker: Bitte geben Sie den Wert in mg/dL ein (mmol/l × 18)."});
    // One Tab too many behind the patient, and each value stands one field further.
    const auto systolic = measured<int>(systolic_), diastolic = measured<int>(diastolic_);
    if (diastolic && !systolic)
      throw base::Failure({"Blutdruck: Der erste Wert fehlt. Bitte prüfen Sie, ob jeder Wert in seinem Feld steht."});
    return {.patient_id = take(patient_.value("Bitte wählen Sie einen Patienten.")),
            .blood_pressure_systolic = systolic,
            .blood_pressure_diastolic = diastolic,
            .heart_rate = measured<int>(heart_rate_),
            .temperature = measured<double>(temperature_),
            .blood_sugar = measured<double>(blood_sugar_),
            .oxygen_saturation = measured<int>(saturation_),
            .weight = measured<double>(weight_),
            .pain_level = take(pain_.optional_value()),
            .notes = notes_.typed(),
            .recorded_by = recorded_by_.typed()};
  }

  void save() {
    // In a line of its own: an alarm that was raised just now must stay in sight.
    if (patient_.patient() && !has_typed_values())
      return unsaved_.failed("Nichts gespeichert: Bitte geben Sie einen Messwert oder eine Notiz ein.");
    show_whose_values();
    const auto typed = attempt([this] { return entered(); });
    if (!typed) return status_.failed(typed.error().text);
    const auto reading = VitalSignsEngine::record_reading(*typed);
    if (!status_.report(reading)) return;
    const std::string whose = patient_.shown();
    for (SpinField* field : fields()) field->set(0);
    pain_.set(std::nullopt);
    notes_.set("");
    systolic_.grab_focus();  // a second key press on the button would only say that nothing was stored
    refill();                // and turn to whom the sidebar names: the next values are hers
    history_.scroll_to_top();
    if (const auto alerts = reading->abnormal_alerts(); !alerts.empty())
      raise_alarm(reading->patient_id, whose, alerts);
    else  // the limits of the alarms are wider than the norm, so this is no all-clear
      status_.say(whose + ": Messung gespeichert. Kein Alarmwert erreicht.");
  }

  void raise_alarm(std::int64_t patient, const std::string& whose, const std::vector<std::string>& alerts) {
    Text said = whose + ": Messung gespeichert. Auffälligkeiten:";
    for (const std::string& alert : alerts) said += colored("#ff6b6b", "\n" + alert);
    if (const auto logged = VitalSignsEngine::log_system_alarm(patient, alerts); !logged)
      said += "\nDer Pflegebericht dazu wurde nicht gespeichert: " + logged.error().text;
    status_.warn(said);
  }

  AppState state_;
  patient_drop_down::PatientDropDown patient_{{.name = listed_name}};
  std::optional<std::int64_t> shown_, typed_for_;
  SpinField systolic_{0, 300}, diastolic_{0, 200}, heart_rate_{0, 300}, temperature_{0, 45, 0.1, 1},
      blood_sugar_{0, 600}, saturation_{0, 100}, weight_{0, 300, 0.1, 1};
  NumberField pain_{"", 0, 10};
  TextField notes_{"z.B. Patient fühlt sich wohl"}, recorded_by_{"Aufgenommen von", 22};
  StatusLine unsaved_, status_;
  Gtk::Widget& titles_ = history_columns.titles_of_list();
  CardList<VitalSignReading> history_{history_card};
  Label& trend_ = mono({});
};

}  // namespace

Page* create_vital_signs_page(const AppState& state) { return &make<VitalSignsPage>(state); }

}  // namespace ui::vital_signs
