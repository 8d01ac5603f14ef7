#include "ui/pages/patients/page.h"

#include <fmt/format.h>

#include "db/patient_db.h"
#include "ui/look/drawings.h"
#include "ui/look/icons.h"
#include "ui/pages/patients/patient_dialog.h"
#include "ui/shared/qr_code.h"
#include "ui/kit/record_list.h"
#include "ui/kit/labels.h"
#include "ui/kit/windows.h"

using app_state::AppState;
using db::patient_db::PatientDb;
using models::patient::Patient;
using models::patient::PatientSummary;

namespace ui::patients {
namespace {

const std::string printer =
    icons::svg(R"(<path fill="currentColor" d="M6 2h12v5H6zM2 8h20v9h-4v-4H6v4H2z"/>)"
               R"(<path fill="#fff" d="M7 14h10v8H7z"/><circle cx="18.5" cy="10.5" r="1" fill="#fff"/>)");

std::string display_name(const PatientSummary& patient) { return patient.last_name + ", " + patient.first_name; }

// Opens the row menu.
class NameCell : public Gtk::Button {
 public:
  explicit NameCell(const sigc::slot<void(Gtk::Button&, std::int64_t)>& open_menu) {
    add_css_class("ispf-link");
    set_child(name_);
    record_list::keep_small(name_);
    signal_clicked().connect([this, open_menu] { open_menu(*this, id_); });
  }
  void show_record(const PatientSummary& patient) {
    id_ = patient.id;
    name_.set_text(display_name(patient));
  }

 private:
  std::int64_t id_ = 0;
  Gtk::Label& name_ = *Gtk::make_managed<Gtk::Label>();
};

// Whether the patient has a synchronisation token, and the buttons to show and print it.
class TokenCell : public Gtk::Box {
 public:
  // With a name of its own, since the work may fill this cell with another patient.
  using Work = sigc::slot<void(std::int64_t, std::string)>;

  TokenCell(const Work& show_token, const Work& print_token) {
    set_spacing(2);
    for (Gtk::Button* button : {&make_, &show_, &print_}) {
      button->add_css_class("hud-btn-refresh");
      append(*button);
    }
    for (Gtk::Button* button : {&make_, &show_})
      button->signal_clicked().connect([this, show_token] { show_token(id_, name_); });
    print_.signal_clicked().connect([this, print_token] { print_token(id_, name_); });
  }
  void show_record(const PatientSummary& patient) {
    id_ = patient.id;
    name_ = display_name(patient);
    make_.set_visible(!patient.sync_token);
    show_.set_visible(patient.sync_token.has_value());
    print_.set_visible(patient.sync_token.has_value());
  }

 private:
  std::int64_t id_ = 0;
  std::string name_;
  Gtk::Button &make_ = *icons::icon_button(drawings::cross, 14, "#e0e0e0", "Token generieren & QR-Code"),
              &show_ = *icons::icon_button(drawings::tick, 14, "#e0e0e0", "QR-Code anzeigen"),
              &print_ = *icons::icon_button(printer, 16, "#e0e0e0", "Token drucken");
};

class PatientsPage : public Gtk::Box {
 public:
  PatientsPage(Gtk::Window& parent_window, const AppState& state)
      : Gtk::Box(Gtk::Orientation::VERTICAL, 8), parent_window_(parent_window), state_(state) {
    set_margin(16);
    append(*utils::page_title("Patienten / Kunden"));
    append(*Gtk::make_managed<Gtk::Label>("Verwalten Sie hier alle Pflegebedürftigen und deren Stammdaten."));
    append(*make_tools());

    list_.add_column<NameCell>("NAME", sigc::mem_fun(*this, &PatientsPage::open_row_menu));
    list_.add_column<record_list::TextCell<PatientSummary>>("TEL", &PatientSummary::phone);
    list_.add_column<record_list::TextCell<PatientSummary>>("VERSICHERUNG", &PatientSummary::insurance_name);
    list_.add_column<record_list::TextCell<PatientSummary>>("VK-NUMMER", &PatientSummary::insurance_id);
    list_.add_column<TokenCell>("P2P-SYNC", sigc::mem_fun(*this, &PatientsPage::show_token),
                                sigc::mem_fun(*this, &PatientsPage::print_token));
    append(list_);

    fill_row_menu();
    state_.when_shown("patients", sigc::track_object([this] { refresh_patient_list(); }, *this));
  }

  ~PatientsPage() override {
    if (row_menu_.get_parent()) row_menu_.unparent();
  }

 private:
  Gtk::Widget* make_tools() {
    auto* tools = Gtk::make_managed<Gtk::Box>(Gtk::Orientation::HORIZONTAL, 8);
    auto& add = *Gtk::make_managed<Gtk::Button>("Neuer Eintrag");
    add.add_css_class("hud-btn-add");
    add.signal_clicked().connect([this] { open_dialog({}); });
    auto& refresh = *Gtk::make_managed<Gtk::Button>("↻");
    refresh.set_tooltip_text("Liste aktualisieren");
    refresh.add_css_class("hud-btn-refresh");
    refresh.signal_clicked().connect([this] { refresh_patient_list(); });
    search_.set_placeholder_text("SUCHE NACH PATIENT...");
    search_.set_hexpand();
    search_.add_css_class("hud-search");
    utils::grab_focus_on_click(search_);
    search_.signal_changed().connect([this] {
      // Typing over a marked text changes the entry twice, and the list should follow once.
      search_waits_.disconnect();
      search_waits_ =
          Glib::signal_idle().connect(sigc::mem_fun(*this, &PatientsPage::search), Glib::PRIORITY_HIGH_IDLE);
    });
    tools->append(add);
    tools->append(refresh);
    tools->append(search_);
    return tools;
  }

  void fill_row_menu() {
    auto& entries = *Gtk::make_managed<Gtk::Box>(Gtk::Orientation::VERTICAL, 4);
    const auto add = [&](const char* text, void (PatientsPage::*work)()) {
      auto& entry = *Gtk::make_managed<Gtk::Button>(text);
      entry.set_halign(Gtk::Align::START);
      entry.signal_clicked().connect([this, work] {
        row_menu_.popdown();
        (this->*work)();
      });
      entries.append(entry);
    };
    add("Bearbeiten", &PatientsPage::edit);
    add("Pflegeplan", &PatientsPage::explain_care_plan);
    add("Löschen", &PatientsPage::ask_to_delete);
    row_menu_.set_child(entries);
    row_menu_.signal_closed().connect([this] { chosen_name_->grab_focus(); });
    state_.register_popover(row_menu_);
  }

  void open_row_menu(Gtk::Button& name, std::int64_t patient_id) {
    chosen_id_ = patient_id;
    chosen_name_ = &name;
    // It hangs on the page and only points to the name: a list scrolls to whatever inside it has the keyboard.
    if (!row_menu_.get_parent()) row_menu_.set_parent(*this);
    double left = 0, top = 0;
    name.translate_coordinates(*this, 0, 0, left, top);
    row_menu_.set_pointing_to({static_cast<int>(left), static_cast<int>(top), name.get_width(), name.get_height()});
    row_menu_.popup();
  }

  // Only a token that is stored is worth anything.
  std::optional<std::string> stored_token_of(std::int64_t patient_id) {
    const auto token =
        PatientDb::open().and_then([&](PatientDb&& patients) { return patients.sync_token_of(patient_id); });
    refresh_patient_list();
    if (token) return *token;
    windows::show_message(&parent_window_, "Der Token konnte nicht gespeichert werden.", token.error().text);
    return std::nullopt;
  }

  void show_token(std::int64_t patient_id, std::string name) {
    if (const auto token = stored_token_of(patient_id)) qr_code::show_patient_token_qr(*token, name);
  }

  void print_token(std::int64_t patient_id, std::string name) {
    if (const auto token = stored_token_of(patient_id)) qr_code::print_qr_token(*token, "Patient", name);
  }

  bool search() {
    refresh_patient_list();
    list_.scroll_to_top();
    return false;
  }

  // `stored` is the patient to whom the list should turn.
  void refresh_patient_list(std::optional<std::int64_t> stored = {}) {
    row_menu_.popdown();  // it would hang on another name
    const std::string text = search_.get_text().raw();
    auto opened = PatientDb::open();
    if (!opened)
      return show_error_in_list(
          text.empty() ? "Datenbankfehler beim Laden der Patientenliste." : "Fehler bei der Suche.", opened.error());
    auto patients = text.empty() ? opened->get_all<PatientSummary>() : opened->search_by_name<PatientSummary>(text);
    if (!patients)
      return show_error_in_list(text.empty() ? "Fehler beim Laden der Patientenliste." : "Fehler bei der Suche.",
                                patients.error());
    if (patients->empty())
      list_.show_notice("Keine Patienten vorhanden.");
    else
      list_.show_records(std::move(*patients), stored);
  }

  void show_error_in_list(const std::string& message, const base::Error& error) {
    fmt::print(stderr, "{} {}\n", message, error.text);
    list_.show_notice("[FEHLER] " + message, "hud-error-label");
  }

  // After a change, everybody is in the list again: a search would hide a new patient with another name.
  void show_everybody(std::optional<std::int64_t> stored = {}) {
    search_.set_text("");
    search_waits_.disconnect();
    refresh_patient_list(stored);
  }

  void open_dialog(const std::optional<Patient>& patient) {
    show_patient_dialog(&parent_window_, patient, sigc::mem_fun(*this, &PatientsPage::after_storing));
  }

  void after_storing(std::int64_t patient_id) {
    show_everybody(patient_id);
    state_.sync_global_patient_ui();  // which may show the name that was changed
  }

  void edit() {
    const auto patients = PatientDb::open();
    if (!patients) return report(fmt::format("DB-Verbindung fehlgeschlagen: {}", patients.error().text));
    const auto patient = patients->get_by_id(chosen_id_);
    if (!patient) return report(fmt::format("Fehler beim Laden von Patient {}: {}", chosen_id_, patient.error().text));
    if (*patient) return open_dialog(*patient);
    report(fmt::format("Patient mit ID {} nicht gefunden", chosen_id_));
    refresh_patient_list();
  }

  void report(const std::string& failure) {
    fmt::print(stderr, "{}\n", failure);
    windows::show_message(&parent_window_, failure);
  }

  void explain_care_plan() {
    windows::show_message(&parent_window_, "Pflegeplan-Funktion ist noch nicht implementiert.",
                          "Diese Funktion steht in einer der nächsten Versionen zur Verfügung.");
  }

  void ask_to_delete() {
    windows::ask_to_delete(&parent_window_, "Patient wirklich löschen?",
                           sigc::bind(sigc::mem_fun(*this, &PatientsPage::remove), chosen_id_));
  }

  void remove(std::int64_t patient_id) {
    const auto removed = state_.with_db_conn(
        [&](SQLite::Database& connection) { return db::patient_db::delete_with_records(connection, patient_id); });
    if (!removed)
      return windows::show_not_deleted(
          &parent_window_, removed.error(),
          "Es gibt noch Kontakte, Abwesenheiten oder an die Kasse gesendete Rechnungen des Patienten.");
    if (state_.get_current_patient_id() == patient_id) state_.set_current_patient_id(0);
    show_everybody();
  }

  Gtk::Window& parent_window_;
  AppState state_;
  Gtk::Entry search_;
  sigc::connection search_waits_;
  record_list::RecordList<PatientSummary> list_;
  Gtk::Popover row_menu_;
  std::int64_t chosen_id_ = 0;
  Gtk::Button* chosen_name_ = nullptr;
};

}  // namespace

Gtk::Widget* create_patients_page(Gtk::Window& parent_window, const AppState& state) {
  return Gtk::make_managed<PatientsPage>(parent_window, state);
}

}  // namespace ui::patients
