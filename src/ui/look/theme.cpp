#include "ui/look/theme.h"

#include <algorithm>
#include <cmath>

#include <fmt/format.h>

#include "db/settings_db.h"
#include "db/with_store.h"
#include "ui/look/styles.h"

using db::settings_db::SettingsDb;

namespace ui::theme {
namespace {

void add_to_display(const Glib::RefPtr<Gtk::CssProvider>& provider, guint above_others = 0) {
  if (const auto display = Gdk::Display::get_default())
    Gtk::StyleContext::add_provider_for_display(display, provider,
                                                GTK_STYLE_PROVIDER_PRIORITY_APPLICATION + above_others);
}

double luminance(const Gdk::RGBA& color) {
  const auto linear = [](double part) {
    return part <= 0.04045 ? part / 12.92 : std::pow((part + 0.055) / 1.055, 2.4);
  };
  return 0.2126 * linear(color.get_red()) + 0.7152 * linear(color.get_green()) + 0.0722 * linear(color.get_blue());
}

std::string mixed(const Gdk::RGBA& color, float with, float share) {
  const auto part = [&](float own) { return std::lround(255 * (own + (with - own) * share)); };
  return fmt::format("#{:02x}{:02x}{:02x}", part(color.get_red()), part(color.get_green()), part(color.get_blue()));
}

}  // namespace

bool is_dark() {
  const auto settings = Gtk::Settings::get_default();
  return settings && settings->property_gtk_application_prefer_dark_theme();
}

double contrast(const Gdk::RGBA& one, const Gdk::RGBA& other) {
  const auto [darker, lighter] = std::minmax({luminance(one), luminance(other)});
  return (lighter + 0.05) / (darker + 0.05);
}

std::string legible(const std::string& color) {
  Gdk::RGBA given;
  if (!given.set(color)) return color;
  const bool dark = is_dark();
  const Gdk::RGBA ground(dark ? "#111622" : "#fafafa");
  std::string shown = color;
  for (float share = 0.02F; contrast(Gdk::RGBA(shown), ground) < 4.5; share += 0.02F)
    shown = mixed(given, dark ? 1 : 0, share);
  return shown;
}

void install_base_stylesheet() {
  const auto provider = Gtk::CssProvider::create();
  provider->load_from_data(styles::base);
  add_to_display(provider);
  // Their links and buttons keep their colours in the dark look.
  const auto text_tables = Gtk::CssProvider::create();
  text_tables->load_from_data(styles::text_tables);
  add_to_display(text_tables, 1);
  // Most labels can be selected. The focus, on its way through a page, must not do it.
  if (const auto settings = Gtk::Settings::get_default()) settings->property_gtk_label_select_on_focus() = false;
}

ThemeManager::ThemeManager() {
  add_to_display(provider_);
  const auto stored = db::with_store(&SettingsDb::get, "ui_theme");
  show(!stored || *stored != "light");
}

void ThemeManager::set_theme(bool dark) {
  show(dark);
  // Whatever becomes of the choice, the look has changed.
  static_cast<void>(db::with_store(&SettingsDb::set, "ui_theme", dark ? "wandelin" : "light"));
}

void ThemeManager::show(bool dark) {
  dark_ = dark;
  if (const auto settings = Gtk::Settings::get_default()) settings->property_gtk_application_prefer_dark_theme() = dark;
  provider_->load_from_data(dark ? styles::dark : "");
}

}  // namespace ui::theme
