#include <gtest/gtest.h>

#include "db/all_stores.h"
#include "support/screen.h"

namespace {

using support::Screen;

constexpr auto type = &Screen::type, choose = &Screen::choose;
void press(const std::string& button, const std::string&, int) { Screen::click(button); }

// One topic of an assessment: the level, and under it the field's own name.
void assess(const std::string& field, const std::string& level, int) {
  Screen::choose(field, level);
  bool below = false;
  for (Gtk::Widget* widget : Screen::all<Gtk::Widget>()) {
    if (const auto* label = dynamic_cast<Gtk::Label*>(widget)) below = below || label->get_text().raw() == field;
    if (auto* description = dynamic_cast<Gtk::TextView*>(widget); below && description)
      return description->get_buffer()->set_text(field);
  }
}

// A field and the column where its text must arrive. Most get the column's own name, so no two are alike.
struct Entry {
  void (*enter)(const std::string& field, const std::string& text, int nth);
  std::string field;
  std::string column = "";
  std::string text = column;
  std::string stored = text;
};

struct Form {
  std::string table, page;
  std::vector<std::string> opened_by;
  std::vector<Entry> entries;
  std::vector<std::string> opened_again_by = {};  // where a record can be changed
  std::string stored_by = "Speichern";

  friend void PrintTo(const Form& form, std::ostream* out) { *out << form.table; }  // beside the test's name
};

const Form forms[] = {
    {"patients",
     "patients",
     {"Neuer Eintrag"},
     {{type, "Vorname", "first_name"},
      {type, "Nachname", "last_name"},
      {type, "Zweitname / Mittelname (optional)", "middle_name"},
      {type, "TT", "birth_date", "7", "1950-03-07"},
      {type, "MM", "", "3"},
      {type, "JJJJ", "", "1950"},
      {type, "Telefon", "phone"},
      {type, "E-Mail", "email"},
      {type, "Straße", "street"},
      {type, "Nr", "street_number"},
      {type, "PLZ", "postal_code"},
      {type, "Stadt", "city"},
      {press, "Versicherung"},
      {type, "Versichertennummer", "insurance_id"},
      {type, "Name der Krankenkasse", "insurance_name"},
      {type, "Kennnummer des Trägers (IK-Nummer)", "insurance_company_id"},
      {type, "Pflegegrad (1-5)", "care_level"},
      {press, "Abrechnung"},
      {type, "Firma / Organisation / Versicherung", "health_billing"},
      {type, "Vorname", "health_billing_first_name"},
      {type, "Nachname", "health_billing_last_name"},
      {type, "Straße", "health_billing_street"},
      {type, "Nr", "health_billing_street_number"},
      {type, "PLZ", "health_billing_postal_code"},
      {type, "Stadt", "health_billing_city"},
      {type, "Firma / Organisation / Pflegekasse", "care_billing"},
      {type, "Vorname", "care_billing_first_name"},
      {type, "Nachname", "care_billing_last_name"},
      {type, "Straße", "care_billing_street"},
      {type, "Nr", "care_billing_street_number"},
      {type, "PLZ", "care_billing_postal_code"},
      {type, "Stadt", "care_billing_city"},
      {type, "Firma (optional)", "invoice_recipient_company"},
      {type, "Vorname", "invoice_recipient_first_name"},
      {type, "Nachname", "invoice_recipient_last_name"},
      {type, "Straße", "invoice_recipient_street"},
      {type, "Nr", "invoice_recipient_street_number"},
      {type, "PLZ", "invoice_recipient_postal_code"},
      {type, "Stadt", "invoice_recipient_city"},
      {type, "E-Mail", "invoice_recipient_email"},
      {press, "Medizin & Notfall"},
      {type, "Diagnosen (durch Komma getrennt)", "diagnoses"},
      {type, "ICD-10 (durch Komma getrennt)", "icd_10_codes"},
      {type, "Allergien (durch Komma getrennt)", "allergies"},
      {type, "Intoleranzen (durch Komma getrennt)", "intolerances"},
      {type, "Name des Notfallkontakts", "emergency_contact_name"},
      {type, "Telefonnummer", "emergency_contact_phone"},
      {type, "Verwandtschaft (z.B. Ehepartner, Tochter)", "emergency_contact_relation"},
      {type, "Aktueller Stand (€)", "relief_budget", "125,5", "125.5"},
      {press, "Biografie & Notizen"},
      {type, "Patienten-Biographie", "biography"},
      {type, "Notizen", "notes"}},
     {"last_name, first_name", "Bearbeiten"}},
    {"medications",
     "medication",
     {"Neues Medikament hinzufügen"},
     {{type, "Medikament:", "name"},
      {type, "Dosierung:", "dosage"},
      {type, "Zeitpunkt (Tageszeit-Slot):", "timing"},
      {press, "Keine feste Uhrzeit"},
      {type, "Geplante Uhrzeit (optional):", "scheduled_time", "8", "08:45"},
      {type, ":", "", "45"},
      {type, "Stärke / Darreichung (z.B. 5 mg):", "strength"},
      {choose, "Gabeart (optional):", "route", "rektal"},
      {type, "Frequenz (z.B. 1x täglich):", "frequency"},
      {type, "Verordnet durch (optional):", "prescriber"},
      {type, "Gültig von – bis (optional, TT.MM.JJJJ):", "start_date", "05.03.2024", "2024-03-05 00:00:00"},
      {type, "–", "end_date", "31.12.2999", "2999-12-31 00:00:00"},
      {type, "Notizen:", "notes"}},
     {"Bearbeiten"}},
    {"vital_signs",
     "vital_signs",
     {},
     {{type, "Blutdruck", "blood_pressure_systolic", "121"},
      {type, "/", "blood_pressure_diastolic", "81"},
      {type, "Puls", "heart_rate", "71"},
      {type, "Temperatur", "temperature", "36,6", "36.6"},
      {type, "Blutzucker", "blood_sugar", "91", "91.0"},
      {type, "SpO₂", "oxygen_saturation", "98"},
      {type, "Gewicht", "weight", "66,5", "66.5"},
      {type, "Schmerz (0–10)", "pain_level", "2"},
      {type, "Notizen:", "notes"},
      {type, "Aufgenommen von", "recorded_by"}}},
    {"wound_records",
     "wound",
     {"Neuer Eintrag"},
     {{type, "Pfad zum Foto", "photo_path"},
      {type, "Aufnahmedatum (YYYY-MM-DD HH:MM):", "photo_capture_date", "2024-03-05 14:30", "2024-03-05 14:30:00"},
      {choose, "Aufnahmeart:", "photo_type", "Makro"},
      {type, "Beschreibung des Fotos:", "photo_description"},
      {type, "Wundart", "wound_type"},
      {type, "Lokalisation", "wound_location"},
      {type, "Breite (cm)", "width_cm", "1,5", "1.5"},
      {type, "Länge (cm)", "length_cm", "2,5", "2.5"},
      {type, "Tiefe (cm)", "depth_cm", "0,5", "0.5"},
      {type, "Exsudat", "wound_exudate"},
      {type, "Gewebetyp", "wound_tissue_type"},
      {type, "Overlay-Daten (JSON, für zukünftige visuelle Overlays):", "overlay_data"},
      {type, "Beurteilung:", "assessment"},
      {type, "Behandlung:", "treatment"},
      {type, "Heilungsverlauf:", "healing_progress"}},
     {"Details"}},
    {"sis_records",
     "sis",
     {"Neuer Eintrag"},
     {{type, "Datum", "assessment_date", "2024-03-05"},
      {assess, "Mobilität", "mobility", "Abhängig", R"({"level":"Dependent","description":"Mobilität"})"},
      {assess, "Ernährung", "nutrition", "N/A", R"({"level":"NotApplicable","description":"Ernährung"})"},
      {assess, "Medikamentöse Therapie", "medication", "Abhängig",
       R"({"level":"Dependent","description":"Medikamentöse Therapie"})"},
      {assess, "Körperpflege/Baden", "bathing", "N/A",
       R"({"level":"NotApplicable","description":"Körperpflege/Baden"})"},
      {assess, "Toilettengang", "toilet_use", "Abhängig", R"({"level":"Dependent","description":"Toilettengang"})"},
      {assess, "An-/Auskleiden", "dressing", "N/A", R"({"level":"NotApplicable","description":"An-/Auskleiden"})"},
      {assess, "Haushalt", "household", "Abhängig", R"({"level":"Dependent","description":"Haushalt"})"},
      {assess, "Kommunikation", "communication", "N/A", R"({"level":"NotApplicable","description":"Kommunikation"})"},
      {assess, "Psychische Situation", "psychological", "Abhängig",
       R"({"level":"Dependent","description":"Psychische Situation"})"},
      {assess, "Socio-Emotional", "social", "N/A", R"({"level":"NotApplicable","description":"Socio-Emotional"})"},
      {assess, "Wohnsituation", "living_environment", "Abhängig",
       R"({"level":"Dependent","description":"Wohnsituation"})"},
      {type, "Pflegegrad / Bedarf", "care_needs_level"},
      {type, "Pflegeplanung:", "care_plan"},
      {type, "Allgemeine Notizen:", "notes"}},
     {"Bearbeiten"}},
    {"care_reports",
     "reports",
     {"Pflegeberichte", "Neuer Eintrag"},
     {{choose, "Patient:", "patient_id", "Änne Adam (#1)", "1"},
      {type, "Datum (JJJJ-MM-TT):", "report_date", "2024-03-05"},
      {choose, "Kategorie:", "category", "Besonderheit"},
      {type, "Bericht:", "report_text"}},
     {"Bearbeiten"}},
    {"care_plan_entries",
     "patient_detail",
     {"Pflegeplan (Ziele)", "+ Ziel/Maßnahme"},
     {{choose, "Bereiche (SIS-Dimension):", "dimension", "Sozial", "social"},
      {type, "Ziel (mit Patient formuliert):", "goal"},
      {type, "Geplante Maßnahmen:", "measures"},
      {type, "Verantwortlich (Mitarbeiter, optional):", "responsible_staff"},
      {type, "Zieldatum (optional, JJJJ-MM-TT):", "target_date", "2999-03-05"},
      {choose, "Status:", "status", "Aufgegeben", "aufgegeben"}},
     {"⋮", "Bearbeiten"}},
    {"care_plan_reviews",
     "patient_detail",
     {"Pflegeplan (Ziele)", "Überprüfung dokumentieren"},
     {{type, "Datum:", "review_date", "2024-03-05"},
      {type, "Überprüft von:", "reviewed_by"},
      {type, "Ergebnis / Bemerkungen:", "notes"}}},
    {"patient_contacts",
     "patient_detail",
     {"Kontakte"},
     {{type, "Name *", "name"}, {type, "Telefon", "phone"}, {type, "E-Mail", "email"}, {type, "Notiz", "note"}},
     {},
     "Kontakt hinzufügen"},
    {"patient_absences",
     "patient_detail",
     {"Abwesenheiten"},
     {{type, "Von (JJJJ-MM-TT)", "from_date", "2024-03-05"},
      {type, "Bis (JJJJ-MM-TT)", "to_date", "2024-03-09"},
      {type, "Grund", "reason"},
      {type, "Notiz", "note"}},
     {},
     "Abwesenheit eintragen"},
    {"care_services",
     "docs",
     {"Neuer Eintrag"},
     {{type, "Datum (TT.MM.JJJJ)", "date(service_date)", base::dates::shown(base::dates::today()),
       base::dates::format(base::dates::today())},
      {type, "Art der Leistung", "service_type", "Vorlesen"},
      {type, "Dauer (Minuten)", "duration_minutes", "35"},
      {type, "Beschreibung", "description"}}},
    {"prescriptions",
     "prescriptions",
     {"Neu"},
     {{type, "Patienten-ID:", "patient_id", "2"},
      {choose, "Art:", "prescription_type", "Verbandmittel"},
      {type, "Verordnungsnummer:", "prescription_number"},
      {type, "Ausgestellt:", "issued_date", "05.03.2024", "2024-03-05"},
      {type, "Gültig bis:", "valid_until", "31.12.2999", "2999-12-31"},
      {type, "ICD-10:", "diagnosis_key"},
      {type, "Diagnose:", "diagnosis_text"},
      {type, "Arzt:", "doctor_name"},
      {type, "IK:", "doctor_ik"},
      {type, "Arzt-Adresse:", "doctor_address"},
      {type, "Genehmigt:", "quantity_approved", "12"},
      {type, "Verbraucht:", "quantity_used", "7"},
      {choose, "Status:", "status", "Storniert", "cancelled"},
      {type, "Notizen:", "notes"}},
     {"Jörg Groß", "Bearbeiten"}},
    {"payers",
     "payer",
     {"Neuer Eintrag"},
     {{press, "Private Krankenkasse", "art", "", "privat"},
      {type, "Name:", "name"},
      {type, "IK-Nummer:", "ik_number"},
      {type, "Straße", "address"},
      {type, "PLZ", "postal_code"},
      {type, "Ort", "city"},
      {type, "Straße", "billing_address"},
      {type, "PLZ", "billing_postal_code"},
      {type, "Ort", "billing_city"},
      {type, "Ansprechpartner", "contact_person"},
      {type, "E-Mail", "contact_email"},
      {type, "Telefon", "contact_phone"},
      {type, "Vertragsnummer", "contract_number"},
      {type, "Notizen", "notes"},
      {type, "Vereinbarungen / Details:", "agreement_terms"}},
     {"name", "Bearbeiten"}},
    {"service_types",
     "service_catalog",
     {"Neue Leistungsart"},
     {{type, "Name:", "name"},
      {type, "Beschreibung:", "description"},
      {type, "Standard-Dauer (Minuten):", "default_duration_minutes", "25"},
      {choose, "Kategorie:", "category", "SGB XI"},
      {choose, "Leistungskomplex (§ 89 SGB XI) — optional, für LK-Abrechnung:", "lk_code",
       "2 – Kleine Körperpflege (200 Pkt)", "2"},
      {press, "Aktiv", "active", "", "0"}},
     {"name", "Bearbeiten"}},
    {"price_list",
     "service_catalog",
     {"Preisliste", "Neuer Preis"},
     {{choose, "Leistungsart:", "service_type_id", "Vorlesen (ID:77)", "77"},
      {choose, "Abrechnungskategorie:", "billing_category", "SGB V"},
      {type, "Preis pro Minute (€):", "rate_per_minute", "0,75", "0.75"},
      {type, "Pauschalpreis pro Besuch (€, optional):", "flat_rate_per_visit", "5,5", "5.5"},
      {type, "Gültig ab (YYYY-MM-DD):", "valid_from", "2024-03-05"},
      {type, "Gültig bis (optional, YYYY-MM-DD):", "valid_until", "2024-12-31"},
      {type, "Notizen:", "notes"}}},
    {"budget_limits",
     "budget",
     {"Limit"},
     {{choose, "Kategorie:", "billing_category", "SGB V"},
      {type, "Limit-Betrag (€)", "limit_amount", "1500,5", "1500.5"},
      {type, "Notiz (optional)", "notes"}}},
    {"staff",
     "staff",
     {"Neuer Mitarbeiter"},
     {{type, "Vorname:", "first_name"},
      {type, "Nachname:", "last_name"},
      {type, "Rolle (z.B. Pflegefachkraft):", "role"},
      {type, "Telefon:", "phone"},
      {type, "E-Mail:", "email"},
      {type, "Qualifikation:", "qualification"},
      {type, "IK-Nummer:", "ik_number"},
      {type, "Anschrift:", "address"},
      {type, "Notizen:", "notes"}},
     {"last_name, first_name", "Bearbeiten"}},
    {"deployments",
     "deployment",
     {"Neuer Einsatz"},
     {{type, "Patienten-ID:", "patient_id", "2"},
      {type, "Mitarbeiter-ID:", "staff_id", "1"},
      {type, "Datum (YYYY-MM-DD):", "service_date", "2999-03-05"},
      {type, "Startzeit (HH:MM):", "start_time", "8:30", "08:30"},
      {type, "Endzeit (HH:MM):", "end_time", "2400", "00:00"},
      {type, "Wegezeit (Min):", "travel_time_minutes", "12"},
      {type, "Pause (Min):", "break_time_minutes", "3"},
      {type, "Notizen:", "notes"}},
     {"Bearbeiten"}},
    {"inventory_items",
     "inventory",
     {},
     {{type, "Bezeichnung *", "name"},
      {type, "Seriennummer / IMEI", "serial_number"},
      {type, "Standort / Raum", "location"},
      {type, "Verantwortlich", "assigned_to"},
      {type, "Anschaffung (JJJJ-MM-TT)", "purchase_date", "2024-03-05"},
      {type, "Wert (€)", "value_eur", "12,5", "12.5"},
      {type, "Notiz", "note"}},
     {},
     "Gegenstand aufnehmen"},
    {"pinnwand",
     "pinnwand",
     {"+ Neuen Eintrag (Kategorie wählen)"},
     {{press, "Suche", "type", "", "suche"},
      {choose, "Kategorie", "category", "Tagespflege", "tagespflege"},
      {type, "Titel *", "title"},
      {type, "Beschreibung", "description"},
      {type, "Ort / PLZ *", "location"},
      {type, "Name / Einrichtung *", "contact_name"},
      {type, "E-Mail", "contact_email"},
      {type, "Telefon", "contact_phone"},
      {type, "Webseite", "contact_website"}}},
    {"tbl_annahmestelle",
     "kassenanbindung",
     {"Annahmestellen"},
     {{type, "Betriebsnummer", "betriebsnummer", "87654321"},
      {type, "Name", "name"},
      {type, "Verfahrenscodes", "verfahrenscodes", "PFL,PFU"},
      {type, "E-Mail (Kanal smtp)", "empfaenger_email", "annahme@kasse.example"}},
     {},
     "Annahmestelle aufnehmen"},
    {"ti_config",
     "ti",
     {"Konfiguration"},
     {{type, "Institutionskennung (IK):", "institution_id"},
      {type, "Arbeitsplatz-ID (WPS):", "workplace_id"},
      {type, "Telematik-ID:", "telematik_id"},
      {type, "KIM-Endpunkt (optional):", "kim_endpoint"}},
     {},
     "Konfiguration speichern"},
    {"app_settings",
     "settings",
     {},
     {{type, "Name des Pflegedienstes:", "company_name"},
      {type, "Straße:", "company_street"},
      {type, "Hausnummer:", "company_street_number"},
      {type, "PLZ:", "company_postal_code"},
      {type, "Stadt:", "company_city"},
      {type, "Telefon:", "company_phone"},
      {type, "E-Mail:", "company_email"},
      {type, "Webseite:", "company_website"},
      {type, "Kontoinhaber:", "company_account_holder"},
      {type, "IBAN:", "company_iban", "IBAN: de02120300000000202051", "DE02 1203 0000 0000 2020 51"},
      {type, "BIC:", "company_bic"},
      {type, "Bank:", "company_bank_name"},
      {type, "Steuernummer:", "company_tax_id"},
      {type, "Pflegedienst-ID:", "company_care_institution_id"}},
     {},
     "Einstellungen speichern"}};

class Forms : public testing::TestWithParam<Form> {
 protected:
  static void follow(const std::vector<std::string>& buttons) {
    for (const std::string& button : buttons) Screen::click(button);
  }
  static void store() {
    Screen::click(GetParam().stored_by);
    Screen::finish_work();
  }

  // The newest; of the settings, each is a row of its own.
  std::string row() {
    const std::string& table = GetParam().table;
    std::string texts;
    for (const Entry& entry : GetParam().entries) {
      if (entry.column.empty()) continue;
      const std::string sql = table == "app_settings"
                                  ? fmt::format("SELECT value FROM {} WHERE key = '{}'", table, entry.column)
                                  : fmt::format("SELECT {} FROM {} ORDER BY rowid DESC", entry.column, table);
      texts += fmt::format("{}: {}\n", entry.column, support::value(database, sql));
    }
    return texts;
  }

  Screen screen;
  SQLite::Database database = screen.folder.database();
};

}  // namespace

TEST_P(Forms, StoreEachFieldInItsOwnColumn) {
  ASSERT_TRUE(db::open_all_stores());
  database.exec(R"(INSERT INTO patients (first_name, last_name, birth_date, created_at, updated_at) VALUES
      ('Änne', 'Adam', '1940-01-01', '2024-01-01 08:00:00', '2024-01-01 08:00:00'),
      ('Jörg', 'Groß', '1950-01-01', '2024-01-01 08:00:00', '2024-01-01 08:00:00');
    INSERT INTO staff (first_name, last_name, created_at, updated_at) VALUES
      ('Elif', 'Demir', '2024-01-01 08:00:00', '2024-01-01 08:00:00');
    INSERT INTO service_types (id, name) VALUES (77, 'Vorlesen');
    INSERT INTO budgets (patient_id, period_start, period_end, last_updated) SELECT
      2, year || '-01-01', year || '-12-31', '2024-01-01 08:00:00' FROM (SELECT strftime('%Y', 'now', 'localtime') AS year))");
  screen.state.set_current_patient_id(2);
  screen.open(GetParam().page);
  follow(GetParam().opened_by);

  std::string expected;
  std::map<std::string, int> seen;  // since the last tab
  for (const auto& [enter, field, column, text, stored] : GetParam().entries) {
    if (enter == press) seen.clear();
    enter(field, text, ++seen[field]);
    if (!column.empty()) expected += fmt::format("{}: {}\n", column, stored);
  }
  store();
  EXPECT_EQ(row(), expected);

  if (GetParam().opened_again_by.empty()) return;
  follow(GetParam().opened_again_by);
  store();
  EXPECT_EQ(row(), expected) << "when nothing was changed";
}

INSTANTIATE_TEST_SUITE_P(, Forms, testing::ValuesIn(forms), [](const auto& form) { return form.param.table; });
