#include "ui/pages/patients/patient_dialog.h"

#include <functional>
#include <string>
#include <vector>

#include "base/digits.h"
#include "base/numbers.h"
#include "base/text.h"
#include "business/care/patient_record.h"
#include "db/patient_db.h"
#include "ui/kit/kit.h"

using namespace ui::kit;
using base::dates::Date;
using db::patient_db::PatientDb;
using models::patient::Patient;

namespace ui::patients {
namespace {

using OptionalText = std::optional<std::string> Patient::*;

std::string shown(const std::string& text) { return text; }
std::string shown(const std::optional<std::string>& text) { return text.value_or(""); }
std::string shown(const std::optional<double>& euros) { return euros ? fmt::format("{:.2f}", *euros) : ""; }

void enter(const std::string& text, std::string& field) { field = text; }
void enter(const std::string& text, std::optional<std::string>& field) {
  field = text.empty() ? std::nullopt : std::optional(text);
}

class PatientForm : public FormWindow {
 public:
  PatientForm(Gtk::Widget* owner, const std::optional<Patient>& patient)
      : FormWindow(owner,
                   patient ? db::patient_db::told_apart("Patient bearbeiten", patient->id) : "Patient hinzufügen"),
        new_(!patient),
        opened_(patient.value_or(Patient())) {
    set_default_size(780, 720);
    add_personal_data();
    add_insurance();
    add_billing();
    add_medical_data();
    add_notes();
    set_focus(*first_name_);
  }

  std::int64_t stored_id() const { return stored_id_; }
  // Whether another care level or insurer was saved, which invoices take from the patient as she is then.
  bool changed_the_bill() const { return changed_the_bill_; }

 private:
  void add_personal_data() {
    add_page("personal", "Persönliche Daten");
    add({heading("Persönliche Daten")});
    first_name_ = add_text("Vorname", &Patient::first_name);
    last_name_ = add_text("Nachname", &Patient::last_name);
    add_text("Zweitname / Mittelname (optional)", &Patient::middle_name);
    add_birth_date();
    add_text("Telefon", &Patient::phone);
    add_text("E-Mail", &Patient::email);
    add({heading("Anschrift")});
    add_address(&Patient::street, &Patient::street_number, &Patient::postal_code, &Patient::city);
  }

  void add_insurance() {
    add_page("insurance", "Versicherung");
    add({heading("Versichertendaten")});
    add_text("Versichertennummer", &Patient::insurance_id);
    add_text("Name der Krankenkasse", &Patient::insurance_name);
    add_text("Kennnummer des Trägers (IK-Nummer)", &Patient::insurance_company_id);
    add_text<DigitsField>("Pflegegrad (1-5)", &Patient::care_level);
  }

  void add_billing() {
    add_page("billing", "Abrechnung");
    add({heading("Krankenkasse - Abrechnungszentrum")});
    add_text("Firma / Organisation / Versicherung", &Patient::health_billing);
    add_name(&Patient::health_billing_first_name, &Patient::health_billing_last_name);
    add_address(&Patient::health_billing_street, &Patient::health_billing_street_number,
                &Patient::health_billing_postal_code, &Patient::health_billing_city);
    add({heading("Pflegekasse - Abrechnungszentrum")});
    add_text("Firma / Organisation / Pflegekasse", &Patient::care_billing);
    add_name(&Patient::care_billing_first_name, &Patient::care_billing_last_name);
    add_address(&Patient::care_billing_street, &Patient::care_billing_street_number, &Patient::care_billing_postal_code,
                &Patient::care_billing_city);
    add({heading("Rechnungsadresse")});
    add_text("Firma (optional)", &Patient::invoice_recipient_company);
    add_name(&Patient::invoice_recipient_first_name, &Patient::invoice_recipient_last_name);
    add_address(&Patient::invoice_recipient_street, &Patient::invoice_recipient_street_number,
                &Patient::invoice_recipient_postal_code, &Patient::invoice_recipient_city);
    add_text("E-Mail", &Patient::invoice_recipient_email);
  }

  void add_medical_data() {
    add_page("medical", "Medizin & Notfall");
    add({heading("Medizinische Daten")});
    add_text("Diagnosen (durch Komma getrennt)", &Patient::diagnoses);
    add_text("ICD-10 (durch Komma getrennt)", &Patient::icd_10_codes);
    add_text("Allergien (durch Komma getrennt)", &Patient::allergies);
    add_text("Intoleranzen (durch Komma getrennt)", &Patient::intolerances);
    add({heading("Notfallkontakt")});
    add_text("Name des Notfallkontakts", &Patient::emergency_contact_name);
    add_text("Telefonnummer des Notfallkontakts", &Patient::emergency_contact_phone)
        ->set_placeholder_text("Telefonnummer");
    add_text("Verwandtschaft (z.B. Ehepartner, Tochter)", &Patient::emergency_contact_relation);
    add({heading("Entlastungsbudget (SGB XI § 45b)")});
    relief_budget_.set(shown(opened_.relief_budget));
    add_fields({{"Aktueller Stand (€)", relief_budget_}});
  }

  void add_notes() {
    add_page("bio", "Biografie & Notizen");
    add({heading("Patienten-Biographie")});
    add_long_text(&Patient::biography);
    add({heading("Notizen")});
    add_long_text(&Patient::notes);
  }

  template <class Entry = TextField, class Field>
  TextField* make_entry(const std::string& caption, Field field, int characters = 0) {
    auto* entry = &make<Entry>(caption, characters);
    entry->set(shown(opened_.*field));
    remember([entry] { return entry->typed(); }, field);
    return entry;
  }

  template <class Entry = TextField, class Field>
  TextField* add_text(const std::string& caption, Field field) {
    TextField* entry = make_entry<Entry>(caption, field);
    add_fields({{caption, entry}});
    return entry;
  }

  void add_name(OptionalText first, OptionalText last) {
    add_row({{"Vorname", make_entry("Vorname", first)}, {"Nachname", make_entry("Nachname", last)}});
  }

  template <class Field>
  void add_address(Field street, Field number, Field postal_code, Field city) {
    add_row({{"Straße", make_entry("Straße", street)}, {"Nr", make_entry("Nr", number, 6)}});
    add_row({{"PLZ", make_entry("PLZ", postal_code, 8)}, {"Stadt", make_entry("Stadt", city)}});
  }

  template <class Field>
  void add_long_text(Field field) {
    auto& note = make<NoteField>(6);
    note.set(shown(opened_.*field));
    remember([&note] { return note.typed(); }, field);
    add({tall(note)});
  }

  void add_birth_date() {
    if (!new_) {
      const Date date = opened_.birth_date;
      day_.set(fmt::format("{:02}", static_cast<unsigned>(date.day())));
      month_.set(fmt::format("{:02}", static_cast<unsigned>(date.month())));
      year_.set(fmt::format("{}", static_cast<int>(date.year())));
    }
    add_fields({{"Geburtsdatum (TT/MM/JJJJ)", row({day_, text("/"), month_, text("/"), year_})}});
  }

  // What nobody changed in the form stays as it is stored when the form is saved, down to the difference between an
  // absent text and an empty one.
  template <class Field>
  void remember(std::function<std::string()> input, Field field) {
    inputs_.push_back([input, field, before = input()](Patient& patient) {
      if (const std::string text = input(); text != before) enter(text, patient.*field);
    });
  }

  // Writes the form into a record, or says what is wrong with it.
  Result<> fill(Patient& patient) const {
    if (first_name_->get_text().empty() || last_name_->get_text().empty())
      return fail("Vorname und Nachname sind Pflichtfelder.");
    const auto birth_date = read_birth_date();
    if (!birth_date) return tl::unexpected(birth_date.error());
    if (*birth_date != opened_.birth_date) patient.birth_date = *birth_date;

    const auto company = patient.invoice_recipient_company;
    for (const auto& take_over : inputs_) take_over(patient);
    for (auto name : {&Patient::insurance_name, &Patient::care_level}) patient.*name = base::text::trim(patient.*name);
    for (auto number : {&Patient::insurance_id, &Patient::insurance_company_id})
      patient.*number = base::digits::without_blanks(patient.*number);
    // An older field for the same thing, which some documents still read.
    if (patient.invoice_recipient_company != company) patient.invoice_recipient = patient.invoice_recipient_company;

    const std::string budget = relief_budget_.typed();
    if (budget == shown(opened_.relief_budget)) return {};
    patient.relief_budget = base::numbers::parse_euros(budget);
    if (!patient.relief_budget && !budget.empty())
      return fail(fmt::format("Entlastungsbudget: „{}“ ist kein Betrag, wie etwa 125,50 einer ist.", budget));
    return {};
  }

  Result<Date> read_birth_date() const {
    const auto day = base::numbers::parse<unsigned>(day_.trimmed());
    const auto month = base::numbers::parse<unsigned>(month_.trimmed());
    const auto year = base::numbers::parse<int>(year_.trimmed());
    if (!day || !month || !year) return fail("Geben Sie das vollständige Geburtsdatum (TT/MM/JJJJ) ein.");
    // The calendar's own types are too small for every number that somebody may type.
    if (*day <= 31 && *month <= 12 && *year >= 1 && *year <= 9999)
      if (const Date date = date::year(*year) / *month / *day; date.ok() && is_plausible(date)) return date;
    return fail("Ungültiges Geburtsdatum (TT/MM/JJJJ).");
  }

  // What is stored stays as it is until somebody mends it.
  bool is_plausible(Date date) const {
    return (!new_ && date == opened_.birth_date) || (date.year() >= date::year(1900) && date <= base::dates::today());
  }

  // Two people may change different fields at the same time, but not the same one.
  Result<> merge_into(Patient& patient) const {
    const Patient stored = patient;
    if (const auto filled = fill(patient); !filled) return filled;
    bool contested = false;
    base::for_each_field<Patient>([&](const auto& field) {
      const auto &now = stored.*field.member, &entered = patient.*field.member;
      contested = contested || (entered != now && now != opened_.*field.member);
    });
    return contested ? fail(db::changed_meanwhile) : Result<>();
  }

  Result<> store() override {
    Patient checked = opened_;
    if (const auto filled = fill(checked); !filled) return filled;
    if (const auto fits = business::patient_record::check_insurer(opened_, checked); !fits) return fits;

    bool opened = false;
    Result<> merged;
    const auto saved = with_store<PatientDb>([&](PatientDb& patients) {
      opened = true;
      if (new_) return patients.create(checked).map([&](std::int64_t id) { stored_id_ = id; });
      return patients.change(opened_.id, [&](Patient& patient) {
        const auto on_the_bill = [&] {
          return std::tuple(patient.care_level, patient.insurance_name, patient.insurance_company_id);
        };
        const auto before = on_the_bill();
        merged = merge_into(patient);
        changed_the_bill_ = on_the_bill() != before;
        return merged;
      });
    });
    if (saved || !merged) return merged;
    if (saved.error().text == db::deleted_meanwhile) return saved;
    fmt::print(stderr, "[SAVE-ERR] PatientDb::{} failed: {}\n", opened ? "save" : "new", saved.error().text);
    return fail(opened ? "Fehler beim Speichern in der Datenbank." : "Fehler: Datenbankverbindung fehlgeschlagen.");
  }

  const bool new_;
  const Patient opened_;
  std::int64_t stored_id_ = opened_.id;
  bool changed_the_bill_ = false;
  std::vector<std::function<void(Patient&)>> inputs_;
  TextField *first_name_ = nullptr, *last_name_ = nullptr;
  DigitsField day_{"TT", 3}, month_{"MM", 3}, year_{"JJJJ", 5}, relief_budget_{"Aktueller Stand (€)", 10};
};

void explain_bill(Gtk::Widget* owner, std::int64_t patient_id) {
  const auto today = base::dates::today();
  // This month's services too are billed for what the record says when its run is made.
  const auto next_month = today.year() / today.month() / 1 + date::months(1);
  const auto unbilled = with_store(&PatientDb::count_unbilled_before, patient_id, next_month);
  if (unbilled.value_or(0) > 0)
    show_message(
        owner, "Hinweis",
        fmt::format("{} Leistung(en) aus diesem und früheren Monaten sind noch nicht abgerechnet. Pflegegrad und "
                    "Krankenkasse gelten für jede Rechnung, die ab jetzt erstellt wird, auch für diese Monate.",
                    *unbilled));
}

}  // namespace

void show_patient_dialog(Gtk::Widget* owner, const std::optional<Patient>& patient,
                         const sigc::slot<void(std::int64_t)>& stored) {
  auto& form = windows::open<PatientForm>(owner, patient);
  form.signal_stored().connect([&form, owner, stored] {
    stored(form.stored_id());
    if (form.changed_the_bill()) explain_bill(owner, form.stored_id());
  });
}

}  // namespace ui::patients
