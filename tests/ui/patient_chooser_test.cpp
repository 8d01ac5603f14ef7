#include "ui/shared/patient_chooser.h"

#include <gtest/gtest.h>

#include "support/hand.h"
#include "support/screen.h"
#include "ui/kit/windows.h"

using namespace ui;

namespace {

struct PatientChooserTest : testing::Test {
  PatientChooserTest() {
    auto& button = *Gtk::make_managed<Gtk::Button>("Patient");
    auto* window = new Gtk::Window;
    window->set_child(button);
    patient_chooser::attach(button, screen.state);
    windows::present(window);
    screen.until([&] { return window->get_surface()->get_mapped(); });
  }

  void add_patients(const std::string& names) {
    screen.folder.database().exec(
        "INSERT INTO patients (first_name, last_name, birth_date, street, street_number, postal_code, city, "
        "insurance_id, insurance_name, insurance_company_id, care_level, created_at, updated_at) "
        "SELECT column1, column2, '1950-03-07', '', '', '', '', '', '', '', '', '2024-03-07 08:00:00', "
        "'2024-03-07 08:00:00' FROM (VALUES " +
        names + ")");
  }

  support::Screen screen;
};

}  // namespace

TEST_F(PatientChooserTest, FindsChoosesAndClearsThePatient) {
  screen.click("Patient");
  EXPECT_TRUE(screen.shows("Keine Patienten gefunden."));
  EXPECT_TRUE(screen.shows("KONTEXT: KEIN PATIENT GEWÄHLT"));
  screen.click("Patient");
  EXPECT_FALSE(screen.shows("Kontext löschen"));

  add_patients("('Eva', 'Zimmer'), ('Seán', 'O''Brien & <Söhne>'), ('Ida', 'Abel')");
  screen.click("Patient");
  EXPECT_TRUE(screen.shows("Zimmer, Eva  (P-00001)"));
  screen.type("Patient suchen …", "o'b");
  EXPECT_TRUE(screen.until([&] { return !screen.shows("Abel, Ida"); }));
  screen.click("O'Brien & <Söhne>, Seán  (P-00002)");
  EXPECT_EQ(screen.state.get_current_patient_id(), 2);
  EXPECT_FALSE(screen.shows("Kontext löschen"));

  screen.click("Patient");
  EXPECT_TRUE(screen.shows("Aktuell: Seán O'Brien & <Söhne> (ID:2)"));
  screen.click("Kontext löschen");
  EXPECT_EQ(screen.state.get_current_patient_id(), std::nullopt);
}

TEST_F(PatientChooserTest, EnterLeadsToTheFirstFoundAndTheNextOneChoosesHer) {
  add_patients("('Eva', 'Zimmer'), ('Ida', 'Abel'), ('Eva', 'Bach')");
  support::Hand hand;
  hand.click("Patient");
  hand.type("eva");
  hand.key("Return");
  EXPECT_EQ(screen.state.get_current_patient_id(), std::nullopt);
  hand.pause();
  hand.key("Return");
  EXPECT_EQ(screen.state.get_current_patient_id(), 3);

  hand.click("Patient");
  hand.type("ida");
  hand.key("Return");
  EXPECT_EQ(screen.state.get_current_patient_id(), 3);
  hand.key("Return");
  EXPECT_EQ(screen.state.get_current_patient_id(), 2) << "at once, as she is the only one";
}

TEST_F(PatientChooserTest, MakesWidgetsOnlyForThePatientsInSight) {
  std::string many = "('Eva', 'Zimmer')";
  for (int number = 0; number < 3000; ++number) many += ",('Ida', 'Abel')";
  add_patients(many);
  screen.click("Patient");
  EXPECT_TRUE(screen.shows("Abel, Ida"));
  EXPECT_LT(screen.all<Gtk::Button>().size(), 300);
  screen.type("Patient suchen …", "zimmer");
  EXPECT_TRUE(screen.until([&] { return screen.shows("Zimmer, Eva  (P-00001)"); }));
}
