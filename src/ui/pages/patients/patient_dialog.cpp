#include "ui/pages/patients/patient_dialog.h"

#include <functional>
#include <string>
#include <vector>

#include <fmt/format.h>

#include "base/numbers.h"
#include "base/text.h"
#include "db/patient_db.h"
#include "ui/kit/labels.h"
#include "ui/kit/windows.h"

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

class PatientForm : public windows::FormWindow {
 public:
  PatientForm(Gtk::Window* parent, const std::optional<Patient>& patient)
      : FormWindow(parent, patient ? "Patient bearbeiten" : "Patient hinzufügen"),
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

 private:
  void add_personal_data() {
    add_page("personal", "Persönliche Daten");
    add_heading("Persönliche Daten");
    first_name_ = add_text("Vorname", &Patient::first_name);
    last_name_ = add_text("Nachname", &Patient::last_name);
    add_text("Zweitname / Mittelname (optional)", &Patient::middle_name);
    add_birth_date();
    add_text("Telefon", &Patient::phone);
    add_text("E-Mail", &Patient::email);
    add_heading("Anschrift");
    add_address(&Patient::street, &Patient::street_number, &Patient::postal_code, &Patient::city);
  }

  void add_insurance() {
    add_page("insurance", "Versicherung");
    add_heading("Versichertendaten");
    add_text("Versichertennummer", &Patient::insurance_id);
    add_text("Name der Krankenkasse", &Patient::insurance_name);
    add_text("Kennnummer des Trägers (IK-Nummer)", &Patient::insurance_company_id);
    add_text("Pflegegrad (1-5)", &Patient::care_level);
  }

  void add_billing() {
    add_page("billing", "Abrechnung");
    add_heading("Krankenkasse - Abrechnungszentrum");
    add_text("Firma / Organisation / Versicherung", &Patient::health_billing);
    add_name(&Patient::health_billing_first_name, &Patient::health_billing_last_name);
    add_address(&Patient::health_billing_street, &Patient::health_billing_street_number,
                &Patient::health_billing_postal_code, &Patient::health_billing_city);
    add_heading("Pflegekasse - Abrechnungszentrum");
    add_text("Firma / Organisation / Pflegekasse", &Patient::care_billing);
    add_name(&Patient::care_billing_first_name, &Patient::care_billing_last_name);
    add_address(&Patient::care_billing_street, &Patient::care_billing_street_number, &Patient::care_billing_postal_code,
                &Patient::care_billing_city);
    add_heading("Rechnungsadresse");
    add_text("Firma (optional)", &Patient::invoice_recipient_company);
    add_name(&Patient::invoice_recipient_first_name, &Patient::invoice_recipient_last_name);
    add_address(&Patient::invoice_recipient_street, &Patient::invoice_recipient_street_number,
                &Patient::invoice_recipient_postal_code, &Patient::invoice_recipient_city);
    add_text("E-Mail", &Patient::invoice_recipient_email);
  }

  void add_medical_data() {
    add_page("medical", "Medizin & Notfall");
    add_heading("Medizinische Daten");
    add_text("Diagnosen (durch Komma getrennt)", &Patient::diagnoses);
    add_text("ICD-10 (durch Komma getrennt)", &Patient::icd_10_codes);
    add_text("Allergien (durch Komma getrennt)", &Patient::allergies);
    add_text("Intoleranzen (durch Komma getrennt)", &Patient::intolerances);
    add_heading("Notfallkontakt");
    add_text("Name des Notfallkontakts", &Patient::emergency_contact_name);
    add_text("Telefonnummer des Notfallkontakts", &Patient::emergency_contact_phone)
        ->set_placeholder_text("Telefonnummer");
    add_text("Verwandtschaft (z.B. Ehepartner, Tochter)", &Patient::emergency_contact_relation);
    add_heading("Entlastungsbudget (SGB XI § 45b)");
    relief_budget_.set_text(shown(opened_.relief_budget));
    relief_budget_.set_placeholder_text("Aktueller Stand (€)");
    add_field("Aktueller Stand (€)", relief_budget_);
  }

  void add_notes() {
    add_page("bio", "Biografie & Notizen");
    add_heading("Patienten-Biographie");
    add_long_text(&Patient::biography, 150);
    add_heading("Notizen");
    add_long_text(&Patient::notes, 120);
  }

  template <class Field>
  Gtk::Entry* make_entry(const std::string& caption, Field field, int width = -1) {
    auto* entry = Gtk::make_managed<Gtk::Entry>();
    entry->set_text(shown(opened_.*field));
    entry->set_placeholder_text(caption);
    entry->set_width_chars(width);
    utils::grab_focus_on_click(*entry);
    remember([entry] { return entry->get_text().raw(); }, field);
    return entry;
  }

  template <class Field>
  Gtk::Entry* add_text(const std::string& caption, Field field) {
    Gtk::Entry* entry = make_entry(caption, field);
    add_field(caption, *entry);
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
  void add_long_text(Field field, int height) {
    auto& view = *Gtk::make_managed<Gtk::TextView>();
    view.set_wrap_mode(Gtk::WrapMode::WORD);
    view.set_accepts_tab(false);
    view.get_buffer()->set_text(shown(opened_.*field));
    remember([&view] { return view.get_buffer()->get_text(false).raw(); }, field);
    auto& scrolled = *Gtk::make_managed<Gtk::ScrolledWindow>();
    scrolled.set_min_content_height(height);
    scrolled.set_expand();
    scrolled.set_child(view);
    fields().append(scrolled);
  }

  void add_birth_date() {
    const Date date = opened_.birth_date;
    day_.set_text(fmt::format("{:02}", static_cast<unsigned>(date.day())));
    month_.set_text(fmt::format("{:02}", static_cast<unsigned>(date.month())));
    year_.set_text(fmt::format("{}", static_cast<int>(date.year())));
    auto& parts = *Gtk::make_managed<Gtk::Box>(Gtk::Orientation::HORIZONTAL, 6);
    for (const auto& [part, form] : {std::pair(&day_, "TT"), {&month_, "MM"}, {&year_, "JJJJ"}}) {
      if (part != &day_) parts.append(*Gtk::make_managed<Gtk::Label>("/"));
      part->set_placeholder_text(form);
      part->set_width_chars(part == &year_ ? 4 : 2);
      part->set_max_width_chars(part == &year_ ? 4 : 2);
      parts.append(*part);
    }
    const auto two_digits = Gtk::SizeGroup::create(Gtk::SizeGroup::Mode::HORIZONTAL);
    two_digits->add_widget(day_);
    two_digits->add_widget(month_);
    add_field("Geburtsdatum (TT/MM/JJJJ)", parts);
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
  base::Result<> fill(Patient& patient) const {
    if (first_name_->get_text().empty() || last_name_->get_text().empty())
      return base::fail("Vorname und Nachname sind Pflichtfelder.");
    const auto birth_date = read_birth_date();
    if (!birth_date) return tl::unexpected(birth_date.error());
    if (*birth_date != opened_.birth_date) patient.birth_date = *birth_date;

    const auto company = patient.invoice_recipient_company;
    for (const auto& take_over : inputs_) take_over(patient);
    // An older field for the same thing, which some documents still read.
    if (patient.invoice_recipient_company != company) patient.invoice_recipient = patient.invoice_recipient_company;

    const std::string budget = relief_budget_.get_text().raw();
    if (budget == shown(opened_.relief_budget)) return {};
    patient.relief_budget = base::numbers::parse_amount(budget);
    if (!patient.relief_budget && !budget.empty())
      return base::fail(fmt::format("Entlastungsbudget: „{}“ ist kein Betrag, wie etwa 125,50 einer ist.", budget));
    return {};
  }

  base::Result<Date> read_birth_date() const {
    const auto day = base::numbers::parse<unsigned>(base::text::trim(day_.get_text().raw()));
    const auto month = base::numbers::parse<unsigned>(base::text::trim(month_.get_text().raw()));
    const auto year = base::numbers::parse<int>(base::text::trim(year_.get_text().raw()));
    if (!day || !month || !year) return base::fail("Geben Sie das vollständige Geburtsdatum (TT/MM/JJJJ) ein.");
    // The calendar's own types are too small for every number that somebody may type.
    if (*day <= 31 && *month <= 12 && *year >= 1 && *year <= 9999)
      if (const Date date = date::year(*year) / *month / *day; date.ok()) return date;
    return base::fail("Ungültiges Geburtsdatum (TT/MM/JJJJ).");
  }

  base::Result<> store() override {
    Patient checked = opened_;
    if (const auto filled = fill(checked); !filled) return filled;

    auto patients = PatientDb::open();
    if (!patients) {
      fmt::print(stderr, "[SAVE-ERR] PatientDb::new failed: {}\n", patients.error().text);
      return base::fail("Fehler: Datenbankverbindung fehlgeschlagen.");
    }
    if (const auto saved = save(*patients); !saved) {
      fmt::print(stderr, "[SAVE-ERR] PatientDb::save failed: {}\n", saved.error().text);
      return base::fail("Fehler beim Speichern in der Datenbank.");
    }
    return {};
  }

  base::Result<> save(PatientDb& patients) {
    return db::attempt([&] { patients.with_conn([&](SQLite::Database& rows) { save(patients, rows); }); });
  }

  void save(PatientDb& patients, SQLite::Database& rows) {
    if (new_) {
      Patient patient = opened_;
      base::take(fill(patient));
      patient.created_at = patient.updated_at = base::dates::now();
      base::take(patients.insert(patient));
      stored_id_ = rows.getLastInsertRowid();
      return;
    }
    // Somebody else may have changed her since the form was opened, or be at it right now.
    db::Transaction together(rows);
    auto patient = base::take(patients.get_by_id(opened_.id));
    if (!patient) throw base::Failure({fmt::format("Patient mit ID {} nicht gefunden", opened_.id)});
    base::take(fill(*patient));
    patient->updated_at = base::dates::now();
    base::take(patients.update(*patient));
    together.commit();
    stored_id_ = opened_.id;
  }

  const bool new_;
  const Patient opened_;
  std::int64_t stored_id_ = 0;
  std::vector<std::function<void(Patient&)>> inputs_;
  Gtk::Entry *first_name_ = nullptr, *last_name_ = nullptr;
  Gtk::Entry day_, month_, year_, relief_budget_;
};

}  // namespace

void show_patient_dialog(Gtk::Window* parent, const std::optional<Patient>& patient,
                         const sigc::slot<void(std::int64_t)>& stored) {
  auto& form = windows::open<PatientForm>(parent, patient);
  form.signal_stored().connect([&form, stored] { stored(form.stored_id()); });
}

}  // namespace ui::patients
