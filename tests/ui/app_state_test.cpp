#include "app_state.h"

#include <gtest/gtest.h>

#include "support/patients.h"
#include "support/screen.h"
#include "ui/kit/layout.h"

namespace {

struct AppStateTest : testing::Test {
  AppStateTest() {
    EXPECT_TRUE(db::patient_db::PatientDb::open()->insert(support::patient("<b>O'Brien</b> & Söhne", "Jörg")));
  }

  support::Screen screen;
  const app_state::AppState& state = screen.state;
};

}  // namespace

TEST_F(AppStateTest, ShowsTheGlobalPatientEverywhereAndAsWritten) {
  app_state::ShownPatient shown;
  state.show_global_patient([&](const app_state::ShownPatient& patient) { shown = patient; });
  const auto status = [&] { return ui::kit::Label(shown.status).get_text(); };
  const app_state::AppState copy = state;
  copy.set_current_patient_id(1);
  EXPECT_EQ(state.get_current_patient_id(), 1);
  EXPECT_EQ(status(), "Aktuell: Jörg <b>O'Brien</b> & Söhne (ID:1)");
  EXPECT_EQ(shown.button, "Patient: Jörg <b>O'Brien</b> & Söhne");
  EXPECT_EQ(shown.tooltip, shown.button);

  state.set_current_patient_id(99);
  EXPECT_EQ(status(), "Aktuell: Patient #99 (ID:99)");
  EXPECT_EQ(shown.tooltip, "Patient #99");
  state.set_current_patient_id(0);
  EXPECT_EQ(status(), "KONTEXT: KEIN PATIENT GEWÄHLT");
  EXPECT_EQ(shown.button, "GlobalPatient");
  EXPECT_EQ(shown.tooltip, "");
}

TEST_F(AppStateTest, WhatAWidgetRegisteredEndsWithIt) {
  struct Page : Gtk::Box {
    explicit Page(int& count) : calls(count) {}
    void show_patient(const app_state::ShownPatient&) { ++calls; }
    int& calls;
  };
  int calls = 0;
  {
    Page page(calls);
    Gtk::Label profile;
    state.register_ansicht_label(profile);
    state.show_global_patient(sigc::mem_fun(page, &Page::show_patient));
    state.set_current_patient_id(1);
    state.set_ansicht_label("Profil: Pflegekraft");
    EXPECT_EQ(profile.get_text(), "Profil: Pflegekraft");
  }
  state.set_current_patient_id(0);
  state.set_ansicht_label("Ansichtsprofil");
  EXPECT_EQ(calls, 2);
}

TEST_F(AppStateTest, OpensPagesOnlyForWhomTheyAre) {
  Gtk::Stack stack;
  for (const char* page : {"dashboard", "payer", "calendar"}) stack.add(*Gtk::make_managed<Gtk::Box>(), page);
  state.set_stack(stack);
  int shown = 0;
  state.when_shown("payer", [&] { ++shown; });
  state.navigate("payer");
  EXPECT_EQ(shown, 1);
  state.navigate("payer");
  EXPECT_EQ(shown, 2) << "it is read anew";

  const auto users = db::with_store<db::user_db::UserDb>([](const auto& store) { return store.get_all_users(); });
  state.set_current_user(users->at(1));  // gast
  state.navigate("dashboard");
  state.navigate("payer");
  EXPECT_EQ(stack.get_visible_child_name(), "dashboard");
  state.navigate("calendar");
  EXPECT_EQ(stack.get_visible_child_name(), "calendar");
}

TEST_F(AppStateTest, TheStartProfileIsTakenOnce) {
  state.set_startup_profile("nurse");
  EXPECT_EQ(state.take_startup_profile(), "nurse");
  EXPECT_EQ(state.take_startup_profile(), std::nullopt);
}
