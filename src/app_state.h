#pragma once

#include <cstdint>
#include <filesystem>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <utility>

#include <gtkmm.h>

#include "base/result.h"
#include "data_dir.h"
#include "models/user.h"
#include "ui/look/markup.h"
#include "ui/look/theme.h"

namespace db::patient_db {
class PatientDb;
}

// The one handle that every page and every handler receives. Copies share everything. It lives on the main thread.
//
// What a page registers here ends with its widget: nothing of a closed window is ever called or written again.
namespace app_state {

// The menu entry that leads to a page. Both have the same name, but for two.
std::string menu_key_of(const std::string& page);

// How the global patient reads in each kind of place.
struct ShownPatient {
  std::string button, tooltip;
  ui::markup::Text status;
};

class AppState {
 public:
  // Opens the database for the day, and seeds roles and accounts.
  static base::Result<AppState> open(const std::filesystem::path& file = data_dir::db_path());

  void init_theme() const;
  // One piece of work on the theme manager, which `init_theme` made.
  template <class Work>
  decltype(auto) with_theme(Work&& work) const {
    return std::forward<Work>(work)(*cells_->theme);
  }

  // For the end of the program. A window that something still holds on to would else keep the database open.
  void close() const;

  void set_app(const Glib::RefPtr<Gtk::Application>& app) const { cells_->app = app; }
  Glib::RefPtr<Gtk::Application> get_app() const { return cells_->app; }
  void set_window(Gtk::Window& window) const;
  Gtk::Window* get_window() const;
  void set_stack(Gtk::Stack& stack) const;

  // Whether the logged-in user may see that page. With nobody logged in, everybody may see everything.
  bool may_open(const std::string& page) const;
  // Whether the page in front is one of those for the management.
  bool shows_management() const;
  // Shows a page of the main window: the one door, whatever button leads to it. One that is in front already is read
  // anew. Does nothing where `may_open` says no.
  void navigate(const std::string& page) const;
  // Calls back whenever that page comes to the front, and when the global patient changes while it is there.
  void when_shown(const std::string& page, sigc::slot<void()> refill) const;
  void refresh_current_page() const;

  // Logging in also decides whose changes are captured for synchronisation.
  void set_current_user(const models::user::User& user) const;
  void clear_current_user() const;
  std::optional<models::user::User> get_current_user() const { return cells_->current_user; }
  bool is_current_user_admin() const;

  // The global patient: whom the whole interface is about. 0 stands for nobody.
  std::optional<std::int64_t> get_current_patient_id() const { return cells_->current_patient_id; }
  void set_current_patient_id(std::int64_t id) const;
  // Calls back now, and whenever the global patient or her name changes.
  void show_global_patient(sigc::slot<void(const ShownPatient&)> show) const;
  void sync_global_patient_ui() const;

  // A menu entry was switched on or off.
  sigc::signal<void(const std::string& menu_key, bool on)>& signal_menu_changed() const { return cells_->menu_changed; }

  // The labels that name the active view profile, and the profile chosen at login, which can be taken once.
  void register_ansicht_label(Gtk::Label& label) const;
  void set_ansicht_label(const std::string& text) const;
  void set_startup_profile(const std::string& profile) const { cells_->startup_profile = profile; }
  std::optional<std::string> take_startup_profile() const { return std::exchange(cells_->startup_profile, {}); }

 private:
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
    // While one connection stays open, SQLite keeps its write-ahead log, and all others open and close quickly.
    std::shared_ptr<db::patient_db::PatientDb> patients;
    std::optional<ui::theme::ThemeManager> theme;
    Glib::RefPtr<Gtk::Application> app;
    Weak<Gtk::Window> window;
    Weak<Gtk::Stack> stack;
    std::map<std::string, sigc::signal<void()>> page_shown;
    std::optional<models::user::User> current_user;
    std::optional<std::int64_t> current_patient_id;
    sigc::signal<void(const ShownPatient&)> patient_shown;
    sigc::signal<void(const std::string&, bool)> menu_changed;
    sigc::signal<void(const std::string&)> ansicht;
    std::string ansicht_text;
    std::optional<std::string> startup_profile;
  };

  explicit AppState(std::shared_ptr<Cells> cells) : cells_(std::move(cells)) {}

  ShownPatient shown_patient() const;

  std::shared_ptr<Cells> cells_;
};

}  // namespace app_state
