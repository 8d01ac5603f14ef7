#include "ui/theme.h"

#include "db/settings_db.h"
#include "ui/styles.h"

namespace ui::theme {
namespace {

void add_to_display(const Glib::RefPtr<Gtk::CssProvider>& provider) {
  if (const auto display = Gdk::Display::get_default())
    Gtk::StyleContext::add_provider_for_display(display, provider, GTK_STYLE_PROVIDER_PRIORITY_APPLICATION);
}

}  // namespace

void install_base_stylesheet() {
  const auto provider = Gtk::CssProvider::create();
  provider->load_from_data(styles::base);
  add_to_display(provider);
}

ThemeManager::ThemeManager(const std::filesystem::path& database) {
  add_to_display(provider_);
  const auto stored =
      db::settings_db::SettingsDb::open(database).and_then([](auto&& store) { return store.get("ui_theme"); });
  show(!stored || *stored != "light");
}

void ThemeManager::set_theme(bool dark, const std::filesystem::path& database) {
  show(dark);
  // Whatever becomes of the choice, the look has changed.
  if (auto store = db::settings_db::SettingsDb::open(database))
    static_cast<void>(store->set("ui_theme", dark ? "wandelin" : "light"));
}

void ThemeManager::show(bool dark) {
  dark_ = dark;
  if (const auto settings = Gtk::Settings::get_default()) settings->property_gtk_application_prefer_dark_theme() = dark;
  provider_->load_from_data(dark ? styles::dark : "");
}

}  // namespace ui::theme
