#include "app_state.h"

#include <gtest/gtest.h>

#include "support/patients.h"
#include "support/screen.h"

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
  Gtk::Label replaced, status, name;
  Gtk::Button button;
  state.register_sidebar_gp_status_label(replaced);
  state.register_sidebar_gp_status_label(status);
  state.register_medication_gp_button_label(name);
  state.register_dashboard_global_patient_button(button);
  const app_state::AppState copy = state;
  copy.set_current_patient_id(1);
  EXPECT_EQ(state.get_current_patient_id(), 1);
  EXPECT_EQ(status.get_text(), "Aktuell: Jörg <b>O'Brien</b> & Söhne (ID:1)");
  EXPECT_EQ(name.get_text(), "Patient: Jörg <b>O'Brien</b> & Söhne");
  EXPECT_EQ(button.get_tooltip_text(), name.get_text());
  EXPECT_EQ(replaced.get_text(), "");

  state.set_current_patient_id(99);
  EXPECT_EQ(status.get_text(), "Aktuell: Patient #99 (ID:99)");
  EXPECT_EQ(button.get_tooltip_text(), "Patient #99");
  state.set_current_patient_id(0);
  EXPECT_EQ(status.get_text(), "KONTEXT: KEIN PATIENT GEWÄHLT");
  EXPECT_EQ(button.get_label(), "GlobalPatient");
  EXPECT_EQ(button.get_tooltip_text(), "");
}

TEST_F(AppStateTest, WhatAWidgetRegisteredEndsWithIt) {
  struct Page : Gtk::Box {
    explicit Page(int& count) : calls(count) {}
    void refill() { ++calls; }
    int& calls;
  };
  int calls = 0;
  {
    Page page(calls);
    Gtk::Label profile;
    state.register_ansicht_label(profile);
    state.register_global_patient_callback(sigc::mem_fun(page, &Page::refill));
    state.set_current_patient_id(1);
    state.set_ansicht_label("Profil: Pflegekraft");
    EXPECT_EQ(profile.get_text(), "Profil: Pflegekraft");
  }
  state.set_current_patient_id(0);
  state.set_ansicht_label("Ansichtsprofil");
  EXPECT_EQ(calls, 1);
}

TEST_F(AppStateTest, OpensPagesOnlyForWhomTheyAre) {
  Gtk::Stack stack;
  for (const char* page : {"dashboard", "payer", "calendar"}) stack.add(*Gtk::make_managed<Gtk::Box>(), page);
  state.set_stack(stack);
  int shown = 0;
  state.when_shown("payer", [&] { ++shown; });
  state.navigate("payer");
  EXPECT_EQ(shown, 1);

  const auto users = state.with_user_db([](const auto& store) { return store.get_all_users(); });
  state.set_current_user(users->at(1));  // gast
  state.navigate("dashboard");
  state.navigate("payer");
  EXPECT_EQ(stack.get_visible_child_name(), "dashboard");
  state.navigate("calendar");
  EXPECT_EQ(stack.get_visible_child_name(), "calendar");
}

TEST_F(AppStateTest, DetachesPopoversFromWhatGoes) {
  Gtk::Box list;
  auto& row = *Gtk::make_managed<Gtk::Button>("…");
  list.append(row);
  Gtk::Popover popover;
  popover.set_parent(row);
  state.register_popover(popover);
  state.unparent_popovers_for_widget(list);
  EXPECT_EQ(popover.get_parent(), &row);
  state.unparent_popovers_for_widget(row);
  EXPECT_EQ(popover.get_parent(), nullptr);
}

TEST_F(AppStateTest, TheStartProfileIsTakenOnce) {
  state.set_startup_profile("nurse");
  EXPECT_EQ(state.take_startup_profile(), "nurse");
  EXPECT_EQ(state.take_startup_profile(), std::nullopt);
}
