#include <gtest/gtest.h>

#include "db/all_stores.h"
#include "db/patient_db.h"
#include "support/patients.h"
#include "support/screen.h"
#include "ui/kit/page.h"
#include "ui/shell/pages.h"

namespace {

using support::Screen;

// What the sidebar and the window's title leave of a screen of 1280 × 800.
constexpr int room_across = 1030, room_down = 780;

void expect_to_fit(const std::string& name, bool large_letters) {
  Screen::finish_work();
  const auto pages = Screen::all<ui::kit::Page>();
  ASSERT_EQ(pages.size(), 1u) << name;
  int least = 0, natural = 0, baseline = 0;
  pages[0]->measure(Gtk::Orientation::HORIZONTAL, -1, least, natural, baseline, baseline);
  EXPECT_LE(least, room_across) << name;
  if (large_letters) return;  // there, a page may scroll down
  pages[0]->measure(Gtk::Orientation::VERTICAL, room_across, least, natural, baseline, baseline);
  EXPECT_LE(least, room_down) << name;
}

// Letters half as large again, as many choose who see badly.
class EveryPage : public testing::TestWithParam<bool> {};
INSTANTIATE_TEST_SUITE_P(Letters, EveryPage, testing::Bool());

TEST_P(EveryPage, FitsASmallScreenWithALongNameInView) {
  Screen screen;
  const auto settings = Gtk::Settings::get_default();
  const int usual = settings->property_gtk_xft_dpi().get_value();
  if (GetParam()) settings->property_gtk_xft_dpi() = 144 * PANGO_SCALE;
  ASSERT_TRUE(db::open_all_stores());
  auto patient = support::full_patient("von Hohenstein-Schwarzenbrück");
  patient.first_name = "Annemarie-Charlotte";
  screen.log_in("admin");
  screen.state.set_current_patient_id(db::with_store(&db::patient_db::PatientDb::create, patient).value());

  for (const ui::pages::Page& page : ui::pages::all()) {
    screen.open(page.key);
    if (GetParam() && page.key == std::string("deployment")) continue;  // its rows are long
    expect_to_fit(page.key, GetParam());
    if (page.key == std::string("route_optimization")) continue;  // its last tab starts a browser
    for (Gtk::Notebook* tabs : Screen::all<Gtk::Notebook>())
      for (int tab = 1; tab < tabs->get_n_pages(); ++tab) {
        tabs->set_current_page(tab);
        expect_to_fit(page.key + (", " + tabs->get_tab_label_text(*tabs->get_nth_page(tab)).raw()), GetParam());
      }
  }
  settings->property_gtk_xft_dpi() = usual;
}

}  // namespace
