#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <utility>

#include <gtkmm.h>

#include "base/result.h"
#include "data_dir.h"
#include "db/patient_db.h"
#include "db/user_db.h"
#include "ui/look/theme.h"

// The one handle that every page and every handler receives. Copies share everything. It lives on the main thread.
//
// What a page registers here ends with its widget: nothing of a closed window is ever called or written again.
namespace app_state {

// The menu entry that leads to a page. Both have the same name, but for two.
std::string menu_key_of(const std::string& page);

class AppState {
 public:
  // Opens the shared connection and the user store, and seeds roles and accounts.
  static base::Result<AppState> open(const std::filesystem::path& file = data_dir::db_path());

  // One piece of work on the connection that all pages share.
  template <class Work>
  decltype(auto) with_db_conn(Work&& work) const {
    return cells_->db.with_conn(std::forward<Work>(work));
  }
  // One piece of work on the user store; its result, or why there is no store.
  template <class Work>
  auto with_user_db(Work&& work) const -> std::invoke_result_t<Work, db::user_db::UserDb&> {
    if (!cells_->user_db) return tl::unexpected<base::Error>(cells_->user_db.error());
    return std::forward<Work>(work)(*cells_->user_db);
  }

  void init_theme(const std::filesystem::path& file) const;
  // One piece of work on the theme manager, which `init_theme` made.
  template <class Work>
  decltype(auto) with_theme(Work&& work) const {
    return std::forward<Work>(work)(*cells_->theme);
  }

  void set_app(const Glib::RefPtr<Gtk::Application>& app) const { cells_->app = app; }
  Glib::RefPtr<Gtk::Application> get_app() const { return cells_->app; }
  void set_window(Gtk::Window& window) const;
  Gtk::Window* get_window() const;
  void set_stack(Gtk::Stack& stack) const;

  // Whether the logged-in user may see that page. With nobody logged in, everybody may see everything.
  bool may_open(const std::string& page) const;
  // Shows a page of the main window: the one door, whatever button leads to it. Does nothing where `may_open` says no.
  void navigate(const std::string& page) const;
  // Calls back whenever that page comes to the front, and when the global patient changes while it is there.
  void when_shown(const std::string& page, sigc::slot<void()> refill) const;
  void refresh_current_page() const;

  // Logging in also decides whose changes are captured for synchronisation.
  void set_current_user(const models::user::User& user) const;
  void clear_current_user() const { cells_->current_user.reset(); }
  std::optional<models::user::User> get_current_user() const { return cells_->current_user; }
  bool is_current_user_admin() const;

  // The global patient: whom the whole interface is about. 0 stands for nobody.
  std::optional<std::int64_t> get_current_patient_id() const { return cells_->current_patient_id; }
  void set_current_patient_id(std::int64_t id) const;
  void register_global_patient_callback(sigc::slot<void()> callback) const;
  // Writes the global patient into every registered widget.
  void sync_global_patient_ui() const;
  void register_sidebar_global_patient_button(Gtk::Button& button) const;
  void register_dashboard_global_patient_button(Gtk::Button& button) const;
  void register_sidebar_gp_status_label(Gtk::Label& label) const;
  void register_sidebar_gp_button_label(Gtk::Label& label) const;
  void register_pflegeplan_gp_button_label(Gtk::Label& label) const;
  void register_wound_admin_gp_button_label(Gtk::Label& label) const;
  void register_documentation_gp_button_label(Gtk::Label& label) const;
  void register_medication_gp_button_label(Gtk::Label& label) const;

  // The labels that name the active view profile, and the profile chosen at login, which can be taken once.
  void register_ansicht_label(Gtk::Label& label) const;
  void set_ansicht_label(const std::string& text) const { cells_->ansicht.emit(text); }
  void set_startup_profile(const std::string& profile) const { cells_->startup_profile = profile; }
  std::optional<std::string> take_startup_profile() const { return std::exchange(cells_->startup_profile, {}); }

  // Popovers that hang on a widget of a list must leave it before it goes.
  void register_popover(Gtk::Popover& popover) const;
  void unparent_all_popovers() const;
  void unparent_popovers_for_widget(const Gtk::Widget& widget) const;

 private:
  // How the global patient reads in each kind of place.
  struct ShownPatient {
    Glib::ustring button, tooltip, status;
  };
  using Shown = sigc::signal<void(const ShownPatient&)>;

  // A widget, until it is destroyed.
  template <class Widget>
  class Weak {
   public:
    void operator=(Widget& widget) {
      self_ = sigc::track_object([&widget] { return &widget; }, widget);
    }
    Widget* get() const { return self_.empty() ? nullptr : self_(); }

   private:
    sigc::slot<Widget*()> self_;
  };

  struct Cells {
    explicit Cells(db::patient_db::PatientDb store) : db(std::move(store)) {}

    db::patient_db::PatientDb db;
    base::Result<db::user_db::UserDb> user_db = base::fail("Benutzerdatenbank nicht geöffnet");
    std::optional<ui::theme::ThemeManager> theme;
    Glib::RefPtr<Gtk::Application> app;
    Weak<Gtk::Window> window;
    Weak<Gtk::Stack> stack;
    std::map<std::string, sigc::signal<void()>> page_shown;
    std::optional<models::user::User> current_user;
    std::optional<std::int64_t> current_patient_id;
    sigc::signal<void()> patient_changed;
    Shown patient_shown;
    std::map<std::string, sigc::connection> patient_places;
    sigc::signal<void(const std::string&)> ansicht;
    std::optional<std::string> startup_profile;
    sigc::signal<void(const std::function<bool(Gtk::Popover&)>&)> popovers;
  };

  explicit AppState(std::shared_ptr<Cells> cells) : cells_(std::move(cells)) {}

  // Each place shows the patient on one widget: registering again replaces the one before.
  template <class Widget>
  void show_patient_on(const char* place, Widget& widget, void (*write)(Widget&, const ShownPatient&)) const;
  void show_status_on(const char* place, Gtk::Label& label) const;
  void show_name_on(const char* place, Gtk::Label& label) const;

  std::shared_ptr<Cells> cells_;
};

}  // namespace app_state
