#include "ui/look/theme.h"

#include <gtest/gtest.h>

#include "support/screen.h"
#include "ui/look/styles.h"

using namespace ui;

namespace {

Gdk::RGBA named(Gtk::Widget& widget, const std::string& name) {
  Gdk::RGBA color;
  EXPECT_TRUE(widget.get_style_context()->lookup_color(name, color)) << name;
  return color;
}

}  // namespace

TEST(Theme, IsRememberedAndDarkAtFirst) {
  support::Screen screen;
  const auto dark = [&] { return screen.state.with_theme([](const auto& theme) { return theme.current(); }); };
  auto database = screen.folder.database();
  EXPECT_TRUE(dark());
  EXPECT_EQ(support::value(database, "SELECT value FROM app_settings WHERE key = 'ui_theme'"), "NULL");

  Gtk::Window window;
  auto& used_up = *Gtk::make_managed<Gtk::Label>("Verbraucht");
  used_up.add_css_class("budget-critical");
  window.set_child(used_up);
  window.present();
  screen.settle();
  EXPECT_EQ(used_up.get_style_context()->get_color(), Gdk::RGBA("#ef5350"));
  screen.state.with_theme([](auto& theme) { theme.set_theme(false); });
  screen.settle();
  EXPECT_EQ(used_up.get_style_context()->get_color(), Gdk::RGBA("#e01b24"));

  screen.state.init_theme();
  EXPECT_FALSE(dark());
  EXPECT_FALSE(Gtk::Settings::get_default()->property_gtk_application_prefer_dark_theme());
}

TEST(Theme, ItsStylesheetsAreUnderstood) {
  support::Screen screen;
  for (const char* sheet : {styles::base, styles::dark, styles::text_tables}) {
    const auto provider = Gtk::CssProvider::create();
    provider->signal_parsing_error().connect([](const auto& section, const Glib::Error& error) {
      ADD_FAILURE() << "line " << section->get_start_location().get_lines() + 1 << ": " << error.what();
    });
    provider->load_from_data(sheet);
  }
}

// Whoever looks at it for eight hours must be able to read it, in both looks.
TEST(Theme, TextStandsOutFromItsGround) {
  support::Screen screen;
  Gtk::Window window;
  auto& page = *Gtk::make_managed<Gtk::Box>(Gtk::Orientation::VERTICAL);
  window.set_child(page);
  const auto add = [&](Gtk::Widget& widget, const std::string& style) {
    if (!style.empty()) widget.add_css_class(style);
    widget.set_name(style);
    page.append(widget);
  };
  for (const char* style : {"",
                            "seiten-titel",
                            "abschnitt",
                            "feldlabel",
                            "feldwert",
                            "dim-label",
                            "budget-healthy",
                            "budget-warning",
                            "budget-critical",
                            "sb-overview",
                            "sb-masterdata",
                            "sb-docs",
                            "sb-billing",
                            "sb-planning",
                            "sb-admin",
                            "sb-ti",
                            "sb-logout",
                            "ispf-col-header",
                            "ispf-data-row",
                            "hud-search",
                            "hud-kpi-title",
                            "hud-kpi-value"})
    add(*Gtk::make_managed<Gtk::Label>("Text"), style);
  for (const char* style : {"", "dark-btn", "ispf-link", "hud-btn-refresh"})
    add(*Gtk::make_managed<Gtk::Button>("Text"), style);
  window.present();

  for (const bool dark : {true, false}) {
    screen.state.with_theme([&](auto& theme) { theme.set_theme(dark); });
    screen.settle();
    for (const char* ground : {"page", "panel"})
      for (Gtk::Widget* text = page.get_first_child(); text; text = text->get_next_sibling())
        EXPECT_GE(theme::contrast(text->get_style_context()->get_color(), named(*text, ground)), 4.5)
            << (dark ? "dark: " : "light: ") << text->get_name() << " on " << ground;
    for (const char* given : {"#1a73e8", "#7b1fa2", "#FFB000", "#888"})
      EXPECT_GE(theme::contrast(Gdk::RGBA(theme::legible(given)), named(page, "page")), 4.5) << given;
  }
  EXPECT_EQ(theme::legible("#2e7d32"), "#2e7d32");
}
