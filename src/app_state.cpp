#include "app_state.h"

#include <vector>

#include <fmt/format.h>

#include "business/admin/auth.h"
#include "db/patient_db.h"
#include "db/user_db.h"
#include "models/person.h"
#include "sync/db_sync.h"
#include "ui/kit/keyboard.h"
#include "ui/kit/standing.h"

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

}  // namespace

std::string menu_key_of(const std::string& page) {
  if (page == "payer") return "payer_admin";
  if (page == "budget") return "budget_monitor";
  return page;
}

base::Result<AppState> AppState::open(const std::filesystem::path& file) {
  auto patients = db::patient_db::PatientDb::open(file);
  if (!patients) return tl::unexpected(patients.error());
  AppState state(std::make_shared<Cells>());
  state.cells_->patients = std::make_shared<db::patient_db::PatientDb>(std::move(*patients));
  if (auto users = db::user_db::UserDb::open(file)) {
    static_cast<void>(users->seed_default_roles());
    static_cast<void>(users->seed_default_users());
  }
  return state;
}

void AppState::close() const {
  cells_->patients.reset();
  cells_->app.reset();  // they hold each other
}

void AppState::init_theme() const { cells_->theme.emplace(); }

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

bool AppState::shows_management() const {
  const Gtk::Stack* stack = cells_->stack.get();
  return stack && business::auth::is_for_management(menu_key_of(stack->get_visible_child_name()));
}

void AppState::navigate(const std::string& page) const {
  if (!ui::standing::allows(ui::standing::Step::open_page)) return;
  Gtk::Stack* stack = cells_->stack.get();
  if (!stack || !may_open(page)) return;
  const bool is_in_front = stack->get_visible_child_name().raw() == page;
  stack->set_visible_child(page);
  if (is_in_front) refresh_current_page();
  ui::keyboard::follow_into(*stack->get_visible_child());  // also where it was in front already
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

void AppState::clear_current_user() const {
  cells_->current_user.reset();
  cells_->current_patient_id.reset();  // or the next person's first reading would be hers
  cells_->ansicht_text.clear();
}

bool AppState::is_current_user_admin() const {
  return cells_->current_user && business::auth::is_admin(*cells_->current_user);
}

void AppState::set_current_patient_id(std::int64_t id) const {
  cells_->current_patient_id = id == 0 ? std::nullopt : std::optional(id);
  sync_global_patient_ui();
  refresh_current_page();
}

void AppState::show_global_patient(sigc::slot<void(const ShownPatient&)> show) const {
  show(shown_patient());
  cells_->patient_shown.connect(std::move(show));
}

void AppState::sync_global_patient_ui() const { cells_->patient_shown.emit(shown_patient()); }

ShownPatient AppState::shown_patient() const {
  const auto id = cells_->current_patient_id;
  if (!id) return {"GlobalPatient", "", ui::markup::colored("#FFB000", "KONTEXT: KEIN PATIENT GEWÄHLT")};
  const auto patient = cells_->patients->get_by_id(*id).value_or(std::nullopt);
  const std::string name =
      patient ? ui::markup::readable(models::person::full_name(*patient)) : fmt::format("Patient #{}", *id);
  const std::string text =
      patient ? "Patient: " + cells_->patients->namesakes().value_or(models::person::Namesakes()).told_apart(name, *id)
              : name;
  return {.button = patient ? text : "Patient: " + name,
          .tooltip = text,
          .status = ui::markup::rich("<b>Aktuell:</b> {} (ID:{})", name, *id)};
}

void AppState::register_ansicht_label(Gtk::Label& label) const {
  if (!cells_->ansicht_text.empty()) label.set_text(cells_->ansicht_text);
  cells_->ansicht.connect(sigc::track_object([&label](const std::string& text) { label.set_text(text); }, label));
}

void AppState::set_ansicht_label(const std::string& text) const {
  cells_->ansicht_text = text;
  cells_->ansicht.emit(text);
}

}  // namespace app_state
