#include "app_state.h"

#include <algorithm>
#include <vector>

#include <fmt/format.h>

#include "business/auth.h"
#include "sync/db_sync.h"
#include "ui/kit/labels.h"

namespace app_state {
namespace {

using models::user::User;

// Whose changes are captured depends on what the user works with.
std::vector<std::string> captured_tables(const User& user) {
  const auto has = [&](const char* role) { return business::auth::user_has_role_name(user, role); };
  if (has("admin") || has("leitung")) return syncing::db_sync::all_tables();
  if (has("buchhaltung")) return {"payers", "invoices", "budgets", "patients"};
  if (has("gast")) return {"pinnwand", "shifts"};
  return {"patients",         "care_services", "deployments",    "medications", "prescriptions",
          "sis_records",      "wound_records", "shifts",         "pinnwand",    "patient_contacts",
          "patient_absences", "tasks",         "inventory_items"};
}

void detach(Gtk::Popover& popover) {
  if (popover.get_mapped()) popover.popdown();
  if (popover.get_parent()) popover.unparent();
}

}  // namespace

std::string menu_key_of(const std::string& page) {
  if (page == "payer") return "payer_admin";
  if (page == "budget") return "budget_monitor";
  return page;
}

base::Result<AppState> AppState::open(const std::filesystem::path& file) {
  auto patients = db::patient_db::PatientDb::open(file);
  if (!patients) return tl::unexpected(patients.error());
  AppState state(std::make_shared<Cells>(std::move(*patients)));
  state.cells_->user_db = db::user_db::UserDb::open(file);
  if (auto& users = state.cells_->user_db) {
    static_cast<void>(users->seed_default_roles());
    static_cast<void>(users->seed_default_users());
  }
  return state;
}

void AppState::init_theme(const std::filesystem::path& file) const { cells_->theme.emplace(file); }

void AppState::set_window(Gtk::Window& window) const { cells_->window = window; }
Gtk::Window* AppState::get_window() const { return cells_->window.get(); }

void AppState::set_stack(Gtk::Stack& stack) const {
  cells_->stack = stack;
  stack.property_visible_child_name().signal_changed().connect(
      sigc::track_object([state = *this] { state.refresh_current_page(); }, stack));
}

bool AppState::may_open(const std::string& page) const {
  return page == "dashboard" || !cells_->current_user ||
         business::auth::user_can_access_sidebar(*cells_->current_user, menu_key_of(page));
}

void AppState::navigate(const std::string& page) const {
  if (Gtk::Stack* stack = cells_->stack.get(); stack && may_open(page)) stack->set_visible_child(page);
}

void AppState::when_shown(const std::string& page, sigc::slot<void()> refill) const {
  cells_->page_shown[page].connect(std::move(refill));
}

void AppState::refresh_current_page() const {
  if (const Gtk::Stack* stack = cells_->stack.get()) cells_->page_shown[stack->get_visible_child_name()].emit();
}

void AppState::set_current_user(const User& user) const {
  syncing::db_sync::init_for_user(captured_tables(user));
  cells_->current_user = user;
}

bool AppState::is_current_user_admin() const {
  return cells_->current_user && business::auth::is_admin(*cells_->current_user);
}

void AppState::set_current_patient_id(std::int64_t id) const {
  cells_->current_patient_id = id == 0 ? std::nullopt : std::optional(id);
  sync_global_patient_ui();
  cells_->patient_changed.emit();
  refresh_current_page();
}

void AppState::register_global_patient_callback(sigc::slot<void()> callback) const {
  cells_->patient_changed.connect(std::move(callback));
}

void AppState::sync_global_patient_ui() const {
  const auto id = cells_->current_patient_id;
  if (!id) {
    cells_->patient_shown.emit(
        {"GlobalPatient", "",
         fmt::format("<span foreground='{}'>KONTEXT: KEIN PATIENT GEWÄHLT</span>", ui::theme::legible("#FFB000"))});
    return;
  }
  const auto name = with_db_conn([&](SQLite::Database& connection) {
    return db::attempt([&] {
      SQLite::Statement row = db::query(connection, "SELECT first_name, last_name FROM patients WHERE id = ?1", *id);
      row.executeStep();
      return db::value_at<std::string>(row, 0) + " " + db::value_at<std::string>(row, 1);
    });
  });
  const std::string shown = name.value_or(fmt::format("Patient #{}", *id));
  cells_->patient_shown.emit(
      {.button = "Patient: " + shown,
       .tooltip = name ? "Patient: " + shown : shown,
       .status = fmt::format("<b>Aktuell:</b> {} (ID:{})", ui::utils::escape_markup(shown), *id)});
}

template <class Widget>
void AppState::show_patient_on(const char* place, Widget& widget, void (*write)(Widget&, const ShownPatient&)) const {
  sigc::connection& current = cells_->patient_places[place];
  current.disconnect();
  current = cells_->patient_shown.connect(
      sigc::track_object([&widget, write](const ShownPatient& patient) { write(widget, patient); }, widget));
}

void AppState::register_sidebar_global_patient_button(Gtk::Button& button) const {
  show_patient_on<Gtk::Button>("sidebar_gp_button", button,
                               [](auto& shown, const auto& patient) { shown.set_tooltip_text(patient.tooltip); });
}

void AppState::register_dashboard_global_patient_button(Gtk::Button& button) const {
  show_patient_on<Gtk::Button>("dashboard_gp_button", button, [](auto& shown, const auto& patient) {
    shown.set_label(patient.button);
    shown.set_tooltip_text(patient.tooltip);
  });
}

void AppState::show_status_on(const char* place, Gtk::Label& label) const {
  show_patient_on<Gtk::Label>(place, label, [](auto& shown, const auto& patient) { shown.set_markup(patient.status); });
}

void AppState::show_name_on(const char* place, Gtk::Label& label) const {
  label.set_ellipsize(Pango::EllipsizeMode::END);  // a long name leaves room for what stands beside it
  show_patient_on<Gtk::Label>(place, label, [](auto& shown, const auto& patient) { shown.set_text(patient.button); });
}

void AppState::register_sidebar_gp_status_label(Gtk::Label& label) const {
  show_status_on("sidebar_gp_status_label", label);
}
void AppState::register_sidebar_gp_button_label(Gtk::Label& label) const {
  show_name_on("sidebar_gp_button_label", label);
}
void AppState::register_pflegeplan_gp_button_label(Gtk::Label& label) const {
  show_name_on("pflegeplan_gp_button_label", label);
}
void AppState::register_wound_admin_gp_button_label(Gtk::Label& label) const {
  show_name_on("wound_admin_gp_button_label", label);
}
void AppState::register_documentation_gp_button_label(Gtk::Label& label) const {
  show_name_on("documentation_gp_button_label", label);
}
void AppState::register_medication_gp_button_label(Gtk::Label& label) const {
  show_name_on("medication_gp_button_label", label);
}

void AppState::register_ansicht_label(Gtk::Label& label) const {
  cells_->ansicht.connect(sigc::track_object([&label](const std::string& text) { label.set_text(text); }, label));
}

void AppState::register_popover(Gtk::Popover& popover) const {
  cells_->popovers.connect(sigc::track_object(
      [&popover](const std::function<bool(Gtk::Popover&)>& meant) {
        if (meant(popover)) detach(popover);
      },
      popover));
}

void AppState::unparent_all_popovers() const {
  cells_->popovers.emit([](Gtk::Popover&) { return true; });
}

void AppState::unparent_popovers_for_widget(const Gtk::Widget& widget) const {
  cells_->popovers.emit([&](Gtk::Popover& popover) { return popover.get_parent() == &widget; });
}

}  // namespace app_state
