#include <set>

#include <giomm/init.h>
#include <gtest/gtest.h>

#include "business/care/medication_sheet.h"
#include "db/medication_db.h"
#include "support/hand.h"
#include "support/patients.h"
#include "support/screen.h"
#include "support/timers.h"
#include "support/wall_clock.h"
#include "ui/kit/background.h"
#include "ui/kit/windows.h"
#include "ui/shell/app_window.h"
#include "ui/shell/match_poll.h"
#include "ui/shell/medication_check.h"

using base::take;
using models::medication::Medication;
using support::Screen;
using namespace std::chrono_literals;

namespace {

void add_patient(const char* name) { take(db::with_store(&db::patient_db::PatientDb::insert, support::patient(name))); }
void add(const Medication& medication) { take(db::with_store(&db::medication_db::MedicationDb::insert, medication)); }

class MedicationPage : public testing::Test, protected Screen {
 protected:
  MedicationPage() {
    add_patient("Zeder");
    add_patient("Ahorn");
    log_in("admin");
  }

  void open_plan() {
    state.set_current_patient_id(1);
    open("medication");
  }

  // The slots, where one that cannot be pressed stands in brackets.
  static std::string marks() {
    std::string text;
    for (const Gtk::Button* button : all<Gtk::Button>()) {
      const std::string mark = button->get_label();
      if (mark == "○" || mark == "✓") text += button->get_sensitive() ? mark : "[" + mark + "]";
    }
    return text;
  }

  std::string stored(const std::string& sql) { return support::value(database, "SELECT " + sql); }

  const support::WallClock evening{18h};
  SQLite::Database database = folder.database();
};

// A session bus of the test's own, on which it takes the program's notices as a desktop does.
class Desktop {
 public:
  Desktop() {
    Gio::init();
    const std::string display = Glib::getenv("DISPLAY");
    g_test_dbus_up(bus_);
    Glib::setenv("DISPLAY", display);  // which that has taken away
    connection_ = Gio::DBus::Connection::get_sync(Gio::DBus::BusType::SESSION);
    connection_->set_exit_on_close(false);
    const auto node = Gio::DBus::NodeInfo::create_for_xml(R"(<node><interface name="org.freedesktop.Notifications">
      <method name="Notify"><arg type="s"/><arg type="u"/><arg type="s"/><arg type="s"/><arg type="s"/><arg type="as"/>
        <arg type="a{sv}"/><arg type="i"/><arg type="u" direction="out"/></method>
      <method name="CloseNotification"><arg type="u"/></method></interface></node>)");
    object_ = connection_->register_object("/org/freedesktop/Notifications", node->lookup_interface(), table_);
    bool there = false;
    name_ = Gio::DBus::own_name(Gio::DBus::BusType::SESSION, "org.freedesktop.Notifications", {},
                                [&](const auto&, const auto&) { there = true; });
    while (!there) Glib::MainContext::get_default()->iteration(true);
  }
  ~Desktop() {
    Gio::DBus::unown_name(name_);
    connection_->unregister_object(object_);
    connection_.reset();
    g_test_dbus_stop(bus_);
  }

  std::vector<std::string> heard;  // every notice as it came
  std::set<guint32> shown;         // by their numbers, until they are taken back

 private:
  void answer(const Glib::ustring& method, const Glib::VariantContainerBase& arguments,
              const Glib::RefPtr<Gio::DBus::MethodInvocation>& call) {
    Glib::Variant<guint32> number;
    if (method == "Notify") {
      heard.push_back(arguments.print());
      arguments.get_child(number, 1);  // of the notice that this one replaces
      const guint32 id = number.get() ? number.get() : static_cast<guint32>(heard.size());
      shown.insert(id);
      return call->return_value(Glib::VariantContainerBase::create_tuple(Glib::Variant<guint32>::create(id)));
    }
    arguments.get_child(number, 0);
    shown.erase(number.get());
    call->return_value({});
  }

  GTestDBus* bus_ = g_test_dbus_new(G_TEST_DBUS_NONE);
  Glib::RefPtr<Gio::DBus::Connection> connection_;
  guint object_ = 0, name_ = 0;
  const Gio::DBus::InterfaceVTable table_{[this](const auto&, const auto&, const auto&, const auto&, const auto& method,
                                                 const auto& arguments,
                                                 const auto& call) { answer(method, arguments, call); }};
};

}  // namespace

TEST_F(MedicationPage, TheMorningDoseLeavesTheEveningOpenAndNamesWhoGaveIt) {
  open("medication");
  click("Neues Medikament hinzufügen");
  EXPECT_TRUE(shows("Bitte wählen Sie zuerst einen Patienten aus."));
  click("OK");
  choose("Patient auswählen:", "Zeder Eva (ID: 1)");
  EXPECT_EQ(state.get_current_patient_id(), 1);
  click("Neues Medikament hinzufügen");
  click("Speichern");
  EXPECT_TRUE(shows("Bitte geben Sie den Medikamentennamen an."));
  type("Medikamentenname", "Ramipril");
  type("Zeitpunkt (z.B. 1-0-1)", "1-0-1");
  type("Gültig von – bis (optional, TT.MM.JJJJ):", "31.02.2020");
  click("Speichern");
  EXPECT_TRUE(shows("Ungültiges Datum. Bitte TT.MM.JJJJ."));
  type("Gültig von – bis (optional, TT.MM.JJJJ):", "1.2.2020");
  type("–", "30.1.2020");
  click("Speichern");
  EXPECT_TRUE(shows("Das Ende liegt vor dem Beginn."));
  type("–", "31.1.2020");
  click("Speichern");
  EXPECT_TRUE(shows("Ramipril  [bis 31.01.2020]  [nicht aktiv]"));
  click("Bearbeiten");
  type("–", "");
  click("Speichern");
  EXPECT_EQ(stored("start_date || (scheduled_time IS NULL) FROM medications"), "2020-02-01 00:00:001");

  click("Neues Medikament hinzufügen");
  type("Medikamentenname", "ramipril");
  type("Zeitpunkt (z.B. 1-0-1)", "1-0-1");
  click("Speichern");
  EXPECT_TRUE(shows("Dieses Medikament steht für diese Tage schon im Plan."));
  click("Zurück");
  click("Abbrechen");

  click("○");
  EXPECT_EQ(marks(), "[✓]○○○");
  EXPECT_EQ(stored("notes || ' ' || administered_by FROM medication_administrations"),
            "Morgens · Ramipril · Geplant: 1-0-1 " + state.get_current_user()->display_name);
  click("○", 2);
  EXPECT_EQ(marks(), "[✓]○[✓]○");
  click("Löschen");
  click("OK");
  EXPECT_TRUE(shows("Gaben dokumentiert"));
  click("OK");
  EXPECT_TRUE(shows("Ramipril"));

  state.set_current_patient_id(0);
  settle();
  EXPECT_TRUE(shows("Bitte wählen Sie einen Patienten aus, um den Medikationsplan anzuzeigen."));
  EXPECT_EQ(marks(), "");
}

TEST_F(MedicationPage, ANewMedicineThatIsPlannedForItsDaysAlreadyIsAskedAbout) {
  const auto day = [](int days) { return base::dates::shown(base::dates::days_after(base::dates::today(), days)); };
  const std::pair<int, std::string> cases[] = {{1, ""}, {0, "14 IE  [bis " + day(0) + "]\n0-0-1"}, {0, "18 IE\n0-0-1"}};
  add({.patient_id = 1, .name = "Insulin", .dosage = "14 IE", .timing = "0-0-1", .end_date = base::dates::now()});
  open_plan();
  for (const auto& [first_day, planned] : cases) {
    click("Neues Medikament hinzufügen");
    type("Medikamentenname", "Insulin");
    type("Dosierung:", "18 IE");
    type("Zeitpunkt (z.B. 1-0-1)", "0-0-1");
    type("Gültig von – bis (optional, TT.MM.JJJJ):", day(first_day));
    click("Speichern");
    if (planned.empty()) continue;
    EXPECT_TRUE(shows("Dieses Medikament steht für diese Tage schon im Plan."));
    EXPECT_TRUE(shows("Insulin · Dosierung: " + planned)) << planned;
    click("Trotzdem speichern");
  }
  EXPECT_EQ(stored("group_concat(dosage) FROM medications"), "14 IE,18 IE,18 IE,18 IE");
}

TEST_F(MedicationPage, EditingKeepsWhatTheFormDoesNotOfferAndTheInputOfAFailure) {
  add({.patient_id = 1, .name = "Fentanyl", .scheduled_time = base::dates::parse_time("08:50"), .route = "Pflaster"});
  open_plan();
  click("Bearbeiten");
  type("Stärke", " 25 µg ");
  database.exec("CREATE TRIGGER full BEFORE UPDATE ON medications BEGIN SELECT RAISE(FAIL, 'voll'); END");
  click("Speichern");
  EXPECT_TRUE(shows("Fehler beim Speichern: voll"));
  database.exec("DROP TRIGGER full");
  click("Speichern");
  EXPECT_TRUE(shows("Fentanyl · 25 µg · Pflaster"));
  EXPECT_TRUE(shows("08:50"));

  click("Löschen");
  EXPECT_TRUE(shows("Fentanyl · 25 µg · Pflaster\n08:50"));
  click("OK");
  EXPECT_TRUE(shows("Keine Medikamente für diesen Patienten hinterlegt."));
}

TEST_F(MedicationPage, AFormShowsWhatIsStoredAndUndoesNothingThatWasStoredMeanwhile) {
  add({.patient_id = 1, .name = "Ramipril", .dosage = "1/2"});
  open_plan();
  database.exec("UPDATE medications SET dosage = '1/4'");  // since the list was filled
  click("Bearbeiten");
  EXPECT_EQ(typed("Dosierung:"), "1/4");
  type("Notizen:", "vor dem Essen");
  database.exec("UPDATE medications SET dosage = '1'");
  for (int press = 0; press < 2; ++press) click("Speichern");
  EXPECT_TRUE(shows("inzwischen anderswo geändert. Bitte öffnen Sie ihn neu"));
  EXPECT_EQ(typed("Notizen:"), "vor dem Essen");
  click("Abbrechen");
  click("Bearbeiten");
  type("Notizen:", "vor dem Essen");
  click("Speichern");
  EXPECT_EQ(stored("dosage || notes FROM medications"), "1vor dem Essen");
}

TEST_F(MedicationPage, ASecondKeyPressGivesNoSecondDose) {
  add({.patient_id = 1, .name = "ASS"});
  open_plan();
  const auto buttons = all<Gtk::Button>();
  (*std::ranges::find_if(buttons, [](Gtk::Button* button) { return button->get_label() == "○"; }))->grab_focus();
  Gtk::Window other;  // GTK then forgets in which list the keyboard is
  other.present();
  until([] { return !windows().front()->is_active(); }, 1s);
  click("○");
  EXPECT_EQ(marks(), "[✓]○○○");
  EXPECT_FALSE(dynamic_cast<Gtk::Button*>(windows().front()->get_focus()));
}

TEST_F(MedicationPage, CutsOffNeitherAStrengthNorACondition) {
  add({.patient_id = 1,
       .name = "Insulin glargin, Injektionslösung in einem Fertigpen",
       .timing = "morgens und abends, nicht bei Zucker unter 100",
       .strength = "100 E/ml",
       .frequency = "2x täglich, jeweils eine halbe Stunde vor dem Essen"});
  open_plan();
  EXPECT_TRUE(shows("100 E/ml") && shows("unter 100"));
  for (Gtk::Label* label : all<Gtk::Label>()) EXPECT_FALSE(label->get_layout()->is_ellipsized()) << label->get_text();
}

TEST_F(MedicationPage, AFailureNeverPassesForAGivenOrAnOpenDose) {
  add({.patient_id = 1, .name = "ASS"});
  open_plan();
  database.exec(
      "CREATE TRIGGER full BEFORE INSERT ON medication_administrations BEGIN SELECT RAISE(FAIL, 'voll'); END");
  const auto place_of_slot = [] {
    double x = 0, y = 0;
    all<Gtk::Button>().back()->translate_coordinates(*windows().front(), 0, 0, x, y);
    return y;
  };
  const double before = place_of_slot();
  click("○");
  EXPECT_TRUE(shows("Die Gabe wurde nicht gespeichert: voll"));
  click("OK");
  EXPECT_EQ(place_of_slot(), before) << "a second try would hit another medicine";
  EXPECT_EQ(marks(), "○○○○");

  database.exec("ALTER TABLE medication_administrations DROP COLUMN status");
  state.refresh_current_page();
  settle();
  EXPECT_TRUE(shows("Fehler: no such column"));
  EXPECT_EQ(marks(), "");
}

TEST_F(MedicationPage, ADoseGivenElsewhereShowsByItselfAndIsNotGivenAgain) {
  add({.patient_id = 1, .name = "Insulin", .dosage = "12 IE", .strength = "100 IE/ml"});
  open_plan();
  EXPECT_TRUE(shows("Insulin · 100 IE/ml · Dosierung: 12 IE"));
  const auto give_elsewhere = [&](std::size_t slot) {
    const auto medicine = take(db::with_store(&db::medication_db::MedicationDb::get_by_patient, 1)).at(0);
    take(business::medication_sheet::give(medicine, slot, "Elif Demir"));
  };
  give_elsewhere(0);
  click("○");
  EXPECT_TRUE(shows("Die Gabe wurde nicht gespeichert: „Morgens“ wurde schon gegeben: "));
  EXPECT_TRUE(shows("von Elif Demir."));
  click("OK");
  EXPECT_EQ(marks(), "[✓]○○○");
  EXPECT_EQ(stored("count(*) FROM medication_administrations"), "1");

  give_elsewhere(2);
  EXPECT_TRUE(until([] { return marks() == "[✓]○[✓]○"; }));
  const auto buttons = all<Gtk::Button>();
  const auto given = std::ranges::find(buttons, "✓", [](Gtk::Button* button) { return button->get_label(); });
  const std::string told = (*given)->get_tooltip_text();
  EXPECT_TRUE(told.ends_with(" von Elif Demir\nMorgens · Insulin · 100 IE/ml · Dosierung: 12 IE")) << told;
}

TEST_F(MedicationPage, ATickAfterWhichTheRowsStandElsewhereLetsNoClickMeetAnotherMedicine) {
  add({.patient_id = 1, .name = "Ramipril", .timing = "1-0-1"});
  open_plan();
  add({.patient_id = 1, .name = "ASS", .timing = "0-0-1"});  // by a colleague, and above the other
  support::Hand hand;
  for (int press = 0; press < 2; ++press) hand.click(*find("○", 3));
  EXPECT_EQ(marks(), "○○○○○○[✓]○");
}

TEST_F(MedicationPage, APressThatMayStandForSeveralDosesAsksWhichItWas) {
  support::WallClock::turn_to(12h);
  add({.patient_id = 1, .name = "Ramipril", .timing = "1-0-0"});
  open_plan();
  const auto circles = all<Gtk::Button>();
  EXPECT_TRUE(std::ranges::count(circles, "Mittags, nicht geplant", &Gtk::Button::get_tooltip_text) == 1);
  click("○", 2);
  EXPECT_TRUE(shows("Welche Gabe war es?"));
  click("Abbrechen");
  EXPECT_EQ(marks(), "○○○○");
  click("○", 2);
  click("Zusätzliche Gabe");
  EXPECT_EQ(marks(), "○[✓]○○");
  click("○", 2);
  click("Heute Morgen");
  EXPECT_EQ(marks(), "[✓][✓]○○");
  click("○");
  click("✓ Heute Morgen");
  EXPECT_TRUE(shows("Es wurde nichts gespeichert."));
  EXPECT_TRUE(shows("Gegeben: " + base::dates::shown(base::dates::today())));
  click("OK");
  EXPECT_EQ(marks(), "[✓][✓]○○");
  click("○");
  click("Neue Gabe");
  EXPECT_EQ(marks(), "[✓][✓][✓]○");
}

TEST_F(MedicationPage, TheQuestionTakesNoClickOfWhoeverTicksOneRowAfterTheOther) {
  support::WallClock::turn_to(12h);
  add({.patient_id = 1, .name = "Ramipril", .timing = "1-0-0"});
  open_plan();
  support::Hand hand;
  hand.click(*find("○", 2));
  for (const auto begin = std::chrono::steady_clock::now(); std::chrono::steady_clock::now() < begin + 2s;)
    for (const char* dose : {"Heute Morgen", "Zusätzliche Gabe"}) hand.click(dose);
  EXPECT_TRUE(shows("Welche Gabe war es?"));
  EXPECT_EQ(stored("count(*) FROM medication_administrations"), "0");
}

TEST_F(MedicationPage, AnAnswerStoresNothingWhereAColleagueWasQuicker) {
  support::WallClock::turn_to(12h);
  add({.patient_id = 1, .name = "Ramipril", .timing = "1x täglich"});
  open_plan();
  click("○", 3);
  const auto medicine = take(db::with_store(&db::medication_db::MedicationDb::get_by_patient, 1)).at(0);
  take(business::medication_sheet::give(medicine, 0, "Elif Demir"));
  click("Für heute Abend");
  EXPECT_TRUE(shows("Die Gabe wurde nicht gespeichert: „Morgens“ wurde schon gegeben: "));
  click("OK");
  EXPECT_EQ(marks(), "[✓]○○○");
  EXPECT_EQ(stored("count(*) FROM medication_administrations"), "1");
}

TEST_F(MedicationPage, WhatStaysOpenOvernightTurnsToTheNewDayAtFour) {
  support::WallClock::turn_to(3h);
  add({.patient_id = 1, .name = "Insulin", .timing = "0-0-0-1", .end_date = base::dates::now() - 24h});
  const auto turns_at_four = [&] {
    support::WallClock::turn_to(3h);
    state.refresh_current_page();
    const bool is_valid = shows("Insulin  [bis ") && !shows("[nicht aktiv]");
    support::WallClock::turn_to(4h);
    return is_valid && until([] {
             support::let_pass(10s);
             return shows("[nicht aktiv]");
           });
  };
  state.set_current_patient_id(1);
  open("patient_detail");
  click("Medikation");
  EXPECT_TRUE(turns_at_four()) << "in the record's list of medicines";
  click("Pflegeplan");
  EXPECT_TRUE(turns_at_four()) << "in its overview";
  open("medication");
  EXPECT_TRUE(turns_at_four());
}

TEST_F(MedicationPage, LastNightsDoseDoesNotCountForTonight) {
  support::WallClock::turn_to(7h);
  add({.patient_id = 1, .name = "Insulin", .timing = "0-0-0-1"});
  open_plan();
  click("○", 4);
  click("Letzte Nacht");
  EXPECT_TRUE(shows("Die Gabe von gestern gehört in die Pflegedokumentation."));
  click("OK");
  EXPECT_EQ(marks(), "○○○○");

  click("○", 4);
  support::WallClock::turn_to(0h);  // as the day before it was
  click("Kommende Nacht");
  EXPECT_TRUE(shows("Die Gabe wurde nicht gespeichert: Inzwischen hat ein neuer Tag begonnen."));
  click("OK");
  support::WallClock::turn_to(7h);
  click("○", 4);
  click("Kommende Nacht");
  EXPECT_EQ(marks(), "○○○[✓]");
}

TEST_F(MedicationPage, WhoeverWritesOrFollowsAPlanSeesHowItIsRead) {
  add({.patient_id = 1, .name = "Ramipril", .timing = "1-0-1"});
  add({.patient_id = 1, .name = "beendet", .timing = "nur montags", .end_date = base::dates::now() - 48h});
  open_plan();
  EXPECT_FALSE(shows("Gemeldet wird"));
  click("Neues Medikament hinzufügen");
  EXPECT_TRUE(shows("Nicht gemeldet: kein Zeitpunkt."));
  type("Medikamentenname", "Metex 15");
  type("Zeitpunkt (z.B. 1-0-1)", "1 Metex");
  EXPECT_TRUE(shows("Gemeldet wird: täglich, morgens."));
  type("Frequenz", "nur montags nach Dialyse");
  EXPECT_TRUE(shows("Gemeldet wird: täglich, morgens. Nicht beachtet: »nur montags nach Dialyse«."));
  type("Frequenz", "nur montags");
  click("Keine feste Uhrzeit");
  type("Geplante Uhrzeit (optional):", "21");
  EXPECT_TRUE(shows("Gemeldet wird: montags, 21:00."));
  click("Speichern");
  EXPECT_TRUE(shows("\nGemeldet wird: montags, 21:00.")) << "below the medicine";
}

TEST_F(MedicationPage, AnEndedMedicineStandsLastAndRecordsNothing) {
  add({.patient_id = 1, .name = "Marcumar alt", .end_date = base::dates::now() - 48h});
  add({.patient_id = 1, .name = "Marcumar neu"});
  open_plan();
  click("○", 5);
  EXPECT_TRUE(shows("Die Gabe wurde nicht gespeichert: Das Medikament endete am "));
  EXPECT_TRUE(shows("Marcumar alt"));
  click("OK");
  EXPECT_EQ(marks(), "○○○○○○○○");
}

// When a medicine is due that the next check announces.
base::dates::Time soon() {
  const auto now = base::dates::now();
  const auto minute = date::floor<std::chrono::minutes>(now - date::floor<date::days>(now));
  return {std::min(minute + 10min, 23h + 59min)};
}

TEST(MedicationCheck, EachWindowAnnouncesWhatIsDueAndTakesItsNoticesAlong) {
  Desktop desktop;
  Screen screen;
  add_patient("Zeder");
  add({.patient_id = 1, .name = "abgesetzt", .scheduled_time = soon(), .end_date = base::dates::now() - 48h});
  add({.patient_id = 1, .name = "Insulin", .scheduled_time = soon(), .notes = "bei BZ <180 nichts"});
  add({.patient_id = 1, .name = "Ramipril", .scheduled_time = soon()});

  for (std::size_t heard = 2; heard <= 4; heard += 2) {
    auto* window = new Gtk::ApplicationWindow(screen.app);
    ui::medication_check::start(*window, 100ms);
    ui::windows::present(window);
    ASSERT_TRUE(Screen::until([&] { return desktop.heard.size() >= heard; }, 30s));
    EXPECT_FALSE(Screen::until([&] { return desktop.heard.size() > heard; }, 400ms));
    EXPECT_NE(desktop.heard.front().find("bei BZ ‹180 nichts"), std::string::npos) << desktop.heard.front();
    EXPECT_EQ(desktop.shown.size(), 2U);
    if (heard == 4) {
      const auto ramipril = take(db::with_store(&db::medication_db::MedicationDb::get_by_patient, 1)).at(1);
      const auto slots = business::medication_timing::planned(ramipril);
      const auto slot = std::ranges::find_if(slots, [](const auto& dose) { return dose.has_value(); }) - slots.begin();
      take(business::medication_sheet::give(ramipril, static_cast<std::size_t>(slot), "Anna"));
      EXPECT_TRUE(Screen::until([&] { return desktop.shown.size() == 1; }));
    }
    g_object_ref(window->gobj());  // as a screen reader may
    window->close();
    EXPECT_TRUE(Screen::until([&] { return desktop.shown.empty(); }));
    EXPECT_TRUE(Screen::until(ui::background::idle));  // after the check that was going on
    EXPECT_FALSE(Screen::until([] { return !ui::background::idle(); }, 400ms));
  }
}

TEST(Notices, GoWithTheWindowOfWhomTheyAreFor) {
  Desktop desktop;
  Screen screen;
  add_patient("Zeder");
  add({.patient_id = 1, .name = "Insulin", .scheduled_time = soon()});
  setenv("KX_AUTO_LOGIN", "admin", 1);
  ui::app_window::start_app(screen.app, screen.state);
  screen.app->send_notification(ui::match_poll::notice_id, Gio::Notification::create("Neuer Treffer"));
  support::let_pass(1min);
  ASSERT_TRUE(Screen::until([&] { return desktop.shown.size() == 2; }));
  Screen::click("Abmelden");
  EXPECT_TRUE(Screen::until([&] { return desktop.shown.empty(); }));
}
