#include "ui/pages/patients/page.h"

#include "db/patient_db.h"
#include "db/remove_as_seen.h"
#include "models/person.h"
#include "ui/kit/kit.h"
#include "ui/kit/standing.h"
#include "ui/pages/patients/patient_dialog.h"
#include "ui/shared/qr_code.h"
#include "ui/shared/token_cell.h"

using namespace ui::kit;
using app_state::AppState;
using db::patient_db::PatientDb;
using models::patient::Patient;
using models::patient::PatientSummary;
using models::person::listed_name;

namespace ui::patients {
namespace {

class PatientsPage : public Page {
 public:
  explicit PatientsPage(const AppState& state)
      : Page("Patienten / Kunden", "Verwalten Sie hier alle Pflegebedürftigen und deren Stammdaten."), state_(state) {
    list_.add_menu("NAME", on(&PatientsPage::told_apart),
                   {{"Bearbeiten", on(&PatientsPage::edit)},
                    {"Pflegeplan", on(&PatientsPage::open_care_plan)},
                    {"Löschen", on(&PatientsPage::ask_to_remove)}});
    list_.add_text("TEL", &PatientSummary::phone);
    list_.add_text("VERSICHERUNG", &PatientSummary::insurance_name);
    list_.add_text("VK-NUMMER", &PatientSummary::insurance_id);
    list_.add_column<token_cell::TokenCell<PatientSummary>>("P2P-SYNC", on(&PatientsPage::show_token),
                                                            on(&PatientsPage::print_token));
    add({row({new_button("Neuer Eintrag", on(&PatientsPage::open_dialog, std::nullopt)),
              refresh_button(on(&PatientsPage::refill)), search_}),
         list_});
  }

  void refill() override {
    namesakes_ = with_store(&PatientDb::namesakes).value_or(models::person::Namesakes());
    const std::string wanted = search_.typed();
    if (!wanted.empty())
      return list_.fill(with_store(&PatientDb::search_by_name<PatientSummary>, wanted), nobody,
                        "[FEHLER] Fehler bei der Suche.\n");
    bool opened = false;
    auto everybody = with_store<PatientDb>([&](const PatientDb& patients) {
      opened = true;
      return patients.get_all<PatientSummary>();
    });
    list_.fill(std::move(everybody), nobody,
               opened ? "[FEHLER] Fehler beim Laden der Patientenliste.\n"
                      : "[FEHLER] Datenbankfehler beim Laden der Patientenliste.\n");
  }

 private:
  static constexpr char nobody[] = "Keine Patienten vorhanden.";

  void search() {
    refill();
    list_.scroll_to_top();
  }

  // After a change, everybody is in the list again: a search would hide a new patient with another name.
  void show_everybody() {
    search_.clear();
    refill();
  }

  // Only a token that is stored is worth anything.
  std::optional<std::string> stored_token_of(const PatientSummary& patient) {
    if (!standing::allows(standing::Step::store)) return std::nullopt;
    const auto token = with_store(&PatientDb::sync_token_of, patient.id);
    refill();
    if (token) return *token;
    show_message(this, "Der Token konnte nicht gespeichert werden.", token.error().text);
    return std::nullopt;
  }

  std::string told_apart(const PatientSummary& patient) const {
    return namesakes_.told_apart(listed_name(patient), patient.id);
  }

  // For a sheet that somebody takes home, and for what cannot be undone.
  static std::string name_of(const PatientSummary& patient) {
    return db::patient_db::told_apart(listed_name(patient), patient.id);
  }

  void show_token(const PatientSummary& patient) {
    if (const auto token = stored_token_of(patient)) qr_code::show_patient_token_qr(*token, name_of(patient));
  }

  void print_token(const PatientSummary& patient) {
    if (const auto token = stored_token_of(patient)) qr_code::print_qr_token(*token, "Patient", name_of(patient));
  }

  void open_dialog(const std::optional<Patient>& patient) {
    show_patient_dialog(this, patient, on(&PatientsPage::after_storing));
  }

  void after_storing(std::int64_t patient_id) {
    show_everybody();
    list_.turn_to(patient_id);
    state_.sync_global_patient_ui();  // which may show the name that was changed
  }

  void edit(const PatientSummary& shown) {
    bool opened = false;
    const auto patient = with_store<PatientDb>([&](const PatientDb& patients) {
      opened = true;
      return patients.get_by_id(shown.id);
    });
    if (patient && *patient) return open_dialog(*patient);
    const std::string failure =
        patient  ? fmt::format("Patient mit ID {} nicht gefunden", shown.id)
        : opened ? fmt::format("Fehler beim Laden von Patient {}: {}", shown.id, patient.error().text)
                 : "DB-Verbindung fehlgeschlagen: " + patient.error().text;
    fmt::print(stderr, "{}\n", failure);
    show_message(this, failure);
    refill();
  }

  void open_care_plan(const PatientSummary& patient) {
    state_.set_current_patient_id(patient.id);
    state_.navigate("patient_detail");
  }

  static std::string told(const db::patient_db::Belongings& counted) {
    const std::string sent = counted.sent_invoices == 0
                                 ? ""
                                 : fmt::format(" ({} davon gesendet oder bezahlt, zusammen {:.2f} €)",
                                               counted.sent_invoices, counted.sent_amount);
    const std::pair<std::int64_t, std::string> kinds[] = {
        {counted.invoices, "Rechnung(en)" + sent},
        {counted.unbilled_services, "nicht abgerechnete Leistung(en)"},
        {counted.visits, counted.visits == 1 ? "Einsatz" : "Einsätze"},
        {counted.prescriptions, "Verordnung(en)"},
        {counted.medicines, "Medikament(e)"},
        {counted.doses, "Medikamentengabe(n)"},
        {counted.readings, "Messung(en)"},
        {counted.wound_entries, "Wunddokumentation(en)"},
        {counted.assessments, "SIS-Dokumentation(en)"}};
    std::string list;
    for (const auto& [count, kind] : kinds)
      if (count > 0) list += fmt::format("{}{} {}", list.empty() ? "Mit gelöscht werden: " : ", ", count, kind);
    return list + (list.empty() ? "" : ". ") + "Diese Aktion kann nicht rückgängig gemacht werden.";
  }

  static Result<std::string> what_goes_with(const PatientSummary& patient) {
    return with_store(&PatientDb::count_belongings, patient.id).map(told);
  }

  void ask_to_remove(const PatientSummary& patient) {
    const auto told = what_goes_with(patient);
    if (!told) return show_not_deleted(this, told.error());
    // Whoever cannot be read can still be deleted.
    const auto seen = with_store(&PatientDb::get_by_id, patient.id).value_or(std::nullopt);
    ask(this, {fmt::format("Patient {} wirklich löschen?", name_of(patient)), *told},
        on(&PatientsPage::remove, patient, *told, seen));
  }

  void remove(const PatientSummary& patient, const std::string& told, const std::optional<Patient>& seen) {
    // Somebody else may have recorded something since the question.
    if (what_goes_with(patient) != told) return ask_to_remove(patient);
    const auto removed = seen ? db::remove_as_seen(*seen, &PatientDb::get_by_id, &PatientDb::remove)
                              : with_store(&PatientDb::remove, patient.id);
    if (!removed) {
      refill();
      return show_not_deleted(
          this, removed.error(),
          "Es gibt noch Kontakte, Abwesenheiten oder an die Kasse gesendete Rechnungen des Patienten.");
    }
    if (state_.get_current_patient_id() == patient.id) state_.set_current_patient_id(0);
    show_everybody();
  }

  AppState state_;
  SearchField search_{"SUCHE NACH PATIENT...", on(&PatientsPage::search)};
  RecordList<PatientSummary> list_;
  models::person::Namesakes namesakes_;
};

}  // namespace

Page* create_patients_page(const AppState& state) { return &make<PatientsPage>(state); }

}  // namespace ui::patients
