#include <gtest/gtest.h>

#include "support/patients.h"
#include "support/screen.h"
#include "ui/shell/app_window.h"

using namespace ui;

TEST(Dashboard, LeadsToThePagesThatTheUserMayOpen) {
  support::Screen screen;
  screen.log_in("gast");
  app_window::build_ui(screen.app, screen.state);
  EXPECT_TRUE(screen.shows("Technischer Support:"));
  EXPECT_FALSE(screen.shows("Neuer Patient"));
  EXPECT_FALSE(screen.shows("Neue Rechnung"));

  screen.windows().front()->close();
  screen.log_in("admin");
  app_window::build_ui(screen.app, screen.state);
  screen.click("Heutige Einsätze");
  EXPECT_TRUE(screen.until([&] { return !screen.shows("Technischer Support:"); }));
  EXPECT_EQ(screen.all<Gtk::Stack>().front()->get_visible_child_name(), "deployment");
}

TEST(Dashboard, NamesTheProfileAndThePatient) {
  support::Screen screen;
  const auto id = db::patient_db::PatientDb::open()->insert(support::patient("Groß", "Eva & Max"));
  screen.log_in("admin");
  app_window::build_ui(screen.app, screen.state);
  screen.state.set_current_patient_id(*id);
  EXPECT_TRUE(screen.shows("Patient: Eva & Max Groß"));
}
