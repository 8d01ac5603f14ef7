#include <gtest/gtest.h>

#include "base/files.h"
#include "business/planning/roster.h"

#include "support/hand.h"
#include "support/http_server.h"
#include "support/planning.h"
#include "support/screen.h"
#include "support/stand_in.h"
#include "ui/kit/background.h"
#include "ui/kit/page.h"

namespace {

struct PlanningPages : testing::Test, support::Screen, support::Service {
  void refuse(const std::string& change) {
    database.exec("CREATE TRIGGER refuse BEFORE " + change + " BEGIN SELECT RAISE(ABORT, 'Platte voll'); END");
  }

  template <class Controller>
  static Glib::RefPtr<Controller> on_line(const std::string& text) {
    for (Gtk::Label* label : all<Gtk::Label>()) {
      if (label->get_text().raw().find(text) == std::string::npos) continue;
      Gtk::Widget* line = label;
      while (line->get_parent() && !line->get_parent()->has_css_class("list-card")) line = line->get_parent();
      const auto controllers = line->observe_controllers();
      for (guint place = 0; place < controllers->get_n_items(); ++place)
        if (const auto found = std::dynamic_pointer_cast<Controller>(controllers->get_object(place))) return found;
    }
    return {};
  }

  // GTK has no way to make up a drag, so the lines that show the texts hear of it directly. Where none shows the second
  // text, that itself is dropped, as from another program.
  static bool drop_on(const std::string& text, const char* dragged) {
    finish_work();
    Glib::Value<Glib::ustring> value;
    value.init(G_TYPE_STRING);
    value.set(dragged);
    if (const auto source = on_line<Gtk::DragSource>(dragged)) {
      GdkContentProvider* content = nullptr;
      g_signal_emit_by_name(source->gobj(), "prepare", 1.0, 1.0, &content);
      gdk_content_provider_get_value(content, value.gobj(), nullptr);
      g_object_unref(content);
    }
    gboolean taken = false;
    g_signal_emit_by_name(on_line<Gtk::DropTarget>(text)->gobj(), "drop", value.gobj(), 0.0, 0.0, &taken);
    settle();
    return taken;
  }

  // The list of visits is read beside the window.
  static bool shows(const std::string& text) {
    finish_work();
    return Screen::shows(text);
  }

  const std::string today = base::dates::format(base::dates::today());
  const std::string tomorrow = base::dates::format(base::dates::days_after(base::dates::today(), 1));
};

TEST_F(PlanningPages, AMemberIsEnteredChangedAndDeleted) {
  open("staff");
  click("Neuer Mitarbeiter");
  type("Vorname:", " ");
  type("Nachname:", "<Öz> & Co");
  click("Speichern");
  EXPECT_TRUE(shows("Bitte Vor- und Nachname angeben."));
  type("Vorname:", "Ute");
  click("Speichern");
  click("<Öz> & Co, Ute");
  click("Deaktivieren");
  EXPECT_TRUE(shows("Inaktiv"));

  click("<Öz> & Co, Ute");
  click("Bearbeiten");
  type("Telefon:", "110");
  refuse("UPDATE ON staff");
  click("Speichern");
  EXPECT_TRUE(shows("Platte voll"));
  database.exec("DROP TRIGGER refuse");
  click("Speichern");
  EXPECT_EQ(value("SELECT first_name || phone || active FROM staff WHERE id = 3"), "Ute1100");

  const auto ask_to_remove = [] {
    click("<Öz> & Co, Ute");
    click("Löschen");
    EXPECT_TRUE(shows("Möchten Sie Ute <Öz> & Co wirklich löschen?"));
  };
  ask_to_remove();
  database.exec("UPDATE staff SET notes = 'Schlüssel 7' WHERE id = 3");  // in another window
  click("OK");
  EXPECT_TRUE(shows("inzwischen anderswo geändert. Bitte sehen Sie ihn sich noch einmal an."));
  click("OK");
  ask_to_remove();
  click("OK");
  EXPECT_FALSE(shows("Öz"));

  base::take(staff.save_details({.first_name = "Anna", .last_name = "Meier"}));
  click("Liste aktualisieren");
  EXPECT_TRUE(shows("Meier, Anna (#1)") && shows("Meier, Anna (#4)") && !shows("Schulz, Bernd (#"));
}

TEST_F(PlanningPages, TheStaffPageSaysWhatItCouldNotDo) {
  plan(1, 1, today, "08:00", "09:00");
  database.exec("UPDATE staff SET sync_token = NULL, created_at = 'gestern' WHERE id = 2");
  refuse("UPDATE ON staff");
  open("staff");
  click("Meier, Anna");
  click("Löschen");
  click("OK");
  EXPECT_TRUE(shows("Es gibt noch Einsätze"));
  click("OK");
  click("Token generieren & QR-Code");
  EXPECT_TRUE(shows("Der Token konnte nicht gespeichert werden."));
  click("OK");
  click("Schulz, Bernd");
  click("Bearbeiten");
  EXPECT_TRUE(shows("Der Mitarbeiter konnte nicht geladen werden."));
  EXPECT_FALSE(shows("Vorname:"));
}

TEST_F(PlanningPages, AVisitIsPlannedConfirmedAndFoundInTheCalendar) {
  open("deployment");
  EXPECT_TRUE(shows("Keine Einsätze gefunden."));
  click("Neuer Einsatz");
  type("Patienten-ID:", "7");
  choose("Mitarbeiter-ID:", "Schulz, Bernd");
  type("Datum (YYYY-MM-DD):", today);
  type("Startzeit (HH:MM):", "8:00");
  type("Endzeit (HH:MM):", "09:00");
  type("Wegezeit (Min):", "12");
  click("Speichern");
  EXPECT_TRUE(shows("Patienten-ID: Diese ID gibt es nicht."));
  type("Patienten-ID:", "1");
  click("Speichern");
  EXPECT_TRUE(shows("[--]") && shows("Maria Becker") && shows("Bernd Schulz - 09:00") && shows("[S]"));
  EXPECT_TRUE(shows("Gespeichert: Becker, Maria am " + today + ", 08:00 – 09:00."));
  EXPECT_TRUE(shows("Tagesgesamt: 1 Einsätze | Wege 12 Min | Pause 0 Min"));

  for (const char* note : {"Stolperfalle im Flur", ""}) {
    click("Bestätigen");
    if (*note) type("Notizen:", note);
    click("Besuch bestätigen");
    finish_work();
  }
  EXPECT_EQ(value("SELECT notes FROM visit_confirmations"), "Stolperfalle im Flur");
  click("Bearbeiten");
  click("Speichern");
  EXPECT_TRUE(shows("Übersicht: 0 geplant | 1 erledigt | 0 storniert | 1 gesamt"));

  open("calendar");
  click("● 1 Einsatz ✓ 1 bestätigt");
  EXPECT_TRUE(shows("08:00 – 09:00 | Patient #1 | Mitarbeiter #2 | erledigt"));
  EXPECT_TRUE(shows("✓ 08:00 – 09:00 | Bernd Schulz bei Maria Becker (von Bernd Schulz)"));
  click("Nächster Monat ▶");
  EXPECT_FALSE(shows("08:00") || shows("1 Einsatz"));
  click("Heute");
  EXPECT_TRUE(shows("1 Einsatz"));
}

TEST_F(PlanningPages, VisitsAreSwappedMovedFilteredAndDeleted) {
  plan(1, 1, "2020-03-04", "08:00", "09:00");
  plan(2, 2, today, "10:00", "11:00");
  db::execute(database,
              "INSERT INTO patient_absences (patient_id, from_date, to_date) "
              "VALUES (2, '2020-01-01', '2999-01-01')");
  open("deployment");
  EXPECT_TRUE(shows("Abwesend: Otto Krause (bis 2999-01-01) — Einsätze entsprechend anpassen!"));
  EXPECT_FALSE(drop_on("Maria Becker", "Maria Becker"));
  EXPECT_FALSE(drop_on("Maria Becker", "eine Notiz"));
  EXPECT_TRUE(drop_on("Maria Becker", "Otto Krause"));
  EXPECT_TRUE(shows("Anna Meier - 11:00"));
  EXPECT_TRUE(drop_on(today, "Maria Becker"));
  choose("Ansicht:", "Heute");
  EXPECT_TRUE(shows("Tagesgesamt: 2 Einsätze"));

  choose("Filter:", "Anna Meier");
  finish_work();
  all<Gtk::DropDown>().back()->set_selected(2);
  EXPECT_TRUE(shows("[CRT]"));
  EXPECT_TRUE(shows("Maria Becker, " + std::string(today) + ", 10:00 – 11:00: storniert.")) << "its row may be gone";
  EXPECT_FALSE(shows("Bernd Schulz -"));
  refuse("UPDATE ON deployments");
  all<Gtk::DropDown>().back()->set_selected(1);
  EXPECT_TRUE(shows("Platte voll"));
  EXPECT_EQ(all<Gtk::DropDown>().back()->get_selected(), 2u);

  click("Löschen");
  click("OK");
  EXPECT_EQ(value("SELECT group_concat(id) FROM deployments"), "2");
}

TEST_F(PlanningPages, NothingHappensToAVisitThatIsNoLongerAsItWasSeen) {
  plan(1, 1, today, "08:00", "09:00");
  open("deployment");
  for (const char* button : {"Bestätigen", "Löschen"}) {
    database.exec("UPDATE deployments SET staff_id = 3 - staff_id");  // in another window
    click(button);
    click(button == std::string("Löschen") ? "OK" : "Besuch bestätigen");
    EXPECT_TRUE(shows("inzwischen anderswo geändert")) << button;
    if (windows().size() > 1) click("Abbrechen");
    finish_work();
  }
  EXPECT_TRUE(shows("Anna Meier - 09:00")) << "the list shows it as it is";
  EXPECT_EQ(value("SELECT status || (SELECT count(*) FROM visit_confirmations) FROM deployments"), "geplant0");
  database.exec("UPDATE deployments SET status = 'storniert'");
  click("Bearbeiten");
  EXPECT_TRUE(shows("inzwischen anderswo geändert") && shows("[CRT]"));
  EXPECT_EQ(windows().size(), 1u);
  support::Hand hand;
  find("Löschen")->grab_focus();
  plan(2, 2, today, "07:00", "07:30");
  EXPECT_TRUE(until([] { return shows("Bernd Schulz - 07:30"); }, std::chrono::seconds(20))) << "an open list keeps up";
  hand.key("space");
  EXPECT_TRUE(shows("Maria Becker, " + std::string(today) + ", 08:00 – 09:00")) << "the keyboard stays with its visit";
}

TEST_F(PlanningPages, TheListOfVisitsOpensAtTodayAndStaysThere) {
  for (int each = 0; each < 60; ++each) {
    plan(1, 1, "2020-03-04", "08:00", "09:00");
    plan(2, 2, today, "10:00", "11:00");
  }
  open("deployment");
  EXPECT_TRUE(shows(today));
  click("↻");
  EXPECT_TRUE(shows(today));
  EXPECT_FALSE(shows("2020-03-04"));

  all<Gtk::ScrolledWindow>().back()->get_vadjustment()->set_value(0);
  settle();
  open("dashboard");
  open("deployment");
  EXPECT_TRUE(shows("2020-03-04"));
  open("dashboard");
  click("Heutige Einsätze");
  EXPECT_TRUE(shows(today));
  EXPECT_FALSE(shows("2020-03-04"));
}

// Else the last visits of the day before would stand above it, without their date.
TEST_F(PlanningPages, TodayStandsAtTheTopHoweverLittleIsPlanned) {
  for (int each = 0; each < 60; ++each) plan(1, 1, "2020-03-04", "08:00", "09:00");
  plan(2, 2, today, "10:00", "11:00");
  open("deployment");
  std::string day = today;
  const auto is_at_top = [&day] {
    Gtk::Widget& list = *all<Gtk::ScrolledWindow>().back();
    double left = 0, top = -1;
    for (Gtk::Label* label : all<Gtk::Label>())
      if (label->get_text().raw().find(day) != std::string::npos && label->is_ancestor(list))
        label->translate_coordinates(list, 0, 0, left, top);
    return top >= 0 && top < 30;
  };
  EXPECT_TRUE(until(is_at_top));
  for (int each = 0; each < 5; ++each) plan(1, 1, "2020-03-04", "08:00", "09:00");  // at another desk
  click("↻");
  finish_work();
  EXPECT_TRUE(until(is_at_top));
  Gtk::Window& window = *windows().front();
  window.set_default_size(window.get_width(), window.get_height() + 100);
  settle();
  EXPECT_TRUE(until(is_at_top));
  support::Hand().wheel(*all<Gtk::ScrolledWindow>().back(), -1);
  EXPECT_FALSE(is_at_top());

  day = base::dates::format(base::dates::days_after(base::dates::today(), -1));
  plan(1, 1, day, "23:59", "23:58");  // and still lasts
  choose("Ansicht:", "Heute");
  finish_work();
  EXPECT_TRUE(until(is_at_top));
  click("Neuer Einsatz");
  type("Patienten-ID:", "1");
  type("Mitarbeiter-ID:", "1");
  type("Datum (YYYY-MM-DD):", today);
  click("Speichern");
  finish_work();
  EXPECT_TRUE(until(is_at_top)) << "last night's visit stays in sight";
}

// Last night's visit leaves the screen once it is done, and the next patient's row takes its place.
TEST_F(PlanningPages, AVisitThatIsDoneHandsNeitherClickNorKeyToTheNextPatients) {
  support::WallClock::turn_to(std::chrono::hours(0));
  const std::string last_night = base::dates::format(base::dates::days_after(base::dates::today(), -1));
  for (const char* start : {"20:00", "21:00", "22:00"}) plan(1, 1, last_night, start, "23:00");
  open("deployment");
  finish_work();
  support::Hand hand;
  Gtk::DropDown& status = *all<Gtk::DropDown>()[3];  // of the second one
  status.child_focus(Gtk::DirectionType::TAB_FORWARD);
  status.set_selected(1);
  finish_work();
  const auto confirm_first = [&] { hand.click(*find("Bestätigen", 2)); };  // what is done lies above the edge
  confirm_first();
  EXPECT_EQ(windows().size(), 1u);
  for (const char* key : {"space", "Down", "Return", "Down", "Return"}) hand.key(key);
  EXPECT_EQ(value("SELECT group_concat(start_time) FROM deployments WHERE status <> 'geplant'"), "21:00");
  until([] { return false; }, std::chrono::seconds(2));
  hand.key("Down");
  EXPECT_TRUE(windows().front()->get_focus()->is_ancestor(*all<Gtk::DropDown>()[4]))
      << "by now, it is meant for the next";
  confirm_first();
  EXPECT_TRUE(shows("20:00 – 23:00"));
}

TEST_F(PlanningPages, NobodyConfirmsTomorrowNorWithYesterdaysWords) {
  plan(1, 1, tomorrow, "08:00", "09:00");
  open("deployment");
  finish_work();
  click("Bestätigen");
  EXPECT_TRUE(shows("Dieser Einsatz ist erst am " + tomorrow + "."));
  EXPECT_EQ(windows().size(), 1u);
  all<Gtk::DropDown>().back()->set_selected(1);
  EXPECT_TRUE(shows("Dieser Einsatz ist erst am " + tomorrow + ".") && shows("[--]"));

  db::execute(database, "UPDATE deployments SET service_date = ?1", today);
  database.exec(
      "INSERT INTO visit_confirmations (deployment_id, patient_id, visit_date, confirmed_by, notes) "
      "VALUES (1, 1, '2025-03-04', 'Tochter', 'Schlüssel fehlt')");
  click("Bestätigen");  // the list shows the visit tomorrow, and is read anew
  finish_work();
  click("Bestätigen");
  EXPECT_EQ(typed("Bestätigt von:") + typed("Notizen:"), "Anna Meier");
  click("Besuch bestätigen");
  EXPECT_EQ(value("SELECT group_concat(visit_date || notes) FROM visit_confirmations"), today);
}

TEST_F(PlanningPages, TonightsVisitIsNotConfirmedInPlaceOfLastNights) {
  plan(1, 1, today, "23:59", "06:00");
  open("deployment");
  finish_work();
  click("Bestätigen");
  EXPECT_TRUE(shows("Beginnt erst um 23:59 Uhr. Schon gemacht?"));
  click("Nein");
  EXPECT_EQ(windows().size(), 1u);
  for (const char* answer : {"Nein", "Ja"}) {
    all<Gtk::DropDown>().back()->set_selected(1);
    EXPECT_TRUE(shows("Schon gemacht?"));
    click(answer);
    finish_work();
    const bool done = answer == std::string("Ja");
    EXPECT_EQ(value("SELECT status FROM deployments"), done ? "erledigt" : "geplant");
    EXPECT_EQ(all<Gtk::DropDown>().back()->get_selected(), done ? 1u : 0u);
  }
}

TEST_F(PlanningPages, WhoeverIsLoggedInConfirmsTheVisit) {
  plan(1, 1, today, "00:00", "00:10");
  log_in("admin");
  const std::string user = state.get_current_user()->display_name;
  database.exec(
      "INSERT INTO visit_confirmations (deployment_id, patient_id, visit_date, confirmed_by, notes) "
      "SELECT 1, 1, service_date, 'Bernd Schulz', 'Gestürzt' FROM deployments");  // he took it back
  open("deployment");
  finish_work();
  click("Bestätigen");
  EXPECT_EQ(typed("Bestätigt von:") + typed("Notizen:"), user);
  click("Besuch bestätigen");
  finish_work();  // the row is read anew
  click("Löschen");
  EXPECT_TRUE(shows("Eine Bestätigung bleibt unter „Besuche“ stehen.")) << "where nobody can take it back";
  click("Cancel");
  state.set_current_patient_id(1);
  open("patient_detail");
  click("Besuche");
  EXPECT_TRUE(shows("Anna Meier (bestätigt von " + user + ")"));
}

TEST_F(PlanningPages, NothingIsPlannedForADayThatIsOverWithoutAQuestion) {
  const std::string yesterday = base::dates::format(base::dates::days_after(base::dates::today(), -1));
  const std::string question = "Der " + yesterday + " ist schon vorbei.";
  open("deployment");
  click("Neuer Einsatz");
  type("Patienten-ID:", "1");
  type("Mitarbeiter-ID:", "1");
  type("Datum (YYYY-MM-DD):", yesterday);
  click("Speichern");
  EXPECT_TRUE(shows(question));
  click("Nein");
  EXPECT_EQ(typed("Datum (YYYY-MM-DD):") + value("SELECT count(*) FROM deployments"), yesterday + "0");
  click("Speichern");
  click("Ja");
  EXPECT_EQ(value("SELECT service_date FROM deployments"), yesterday);

  plan(2, 2, today, "10:00", "11:00");
  click("↻");
  for (const auto& [answer, day] : {std::pair("Nein", today), std::pair("Ja", yesterday)}) {
    EXPECT_TRUE(drop_on(yesterday, "Otto Krause"));
    EXPECT_TRUE(shows(question));
    click(answer);
    EXPECT_EQ(value("SELECT service_date FROM deployments WHERE id = 2"), day);
  }
}

TEST_F(PlanningPages, WhoLeftTheServiceIsOfferedOnlyForTheVisitsSheHas) {
  plan(2, 1, today, "08:00", "09:00");
  base::take(staff.set_active(2, false));
  open("deployment");
  EXPECT_TRUE(shows("Bernd Schulz (inaktiv) - 09:00"));
  click("Neuer Einsatz");
  type("Mitarbeiter-ID:", "2");
  EXPECT_FALSE(shows("Schulz, Bernd"));
  click("Abbrechen");
  click("Bearbeiten");
  EXPECT_TRUE(shows("Schulz, Bernd (inaktiv)"));
}

TEST_F(PlanningPages, ManyAbsencesLeaveTheVisitsTheirRoom) {
  plan(1, 1, today, "08:00", "09:00");
  for (int each = 0; each < 200; ++each)
    database.exec(
        "INSERT INTO patient_absences (patient_id, from_date, to_date) VALUES (2, '2020-01-01', '2999-01-01')");
  open("deployment");
  ASSERT_TRUE(shows("Einsätze entsprechend anpassen!"));
  int least = 0, natural = 0, baseline = 0;
  all<ui::kit::Page>().front()->measure(Gtk::Orientation::VERTICAL, 1000, least, natural, baseline, baseline);
  EXPECT_LT(least, 500);
}

TEST_F(PlanningPages, AShiftIsAssignedInTheWeekThatIsShown) {
  open("dienstplan");
  click("Vorwoche");
  choose("Mitarbeiter:", "Meier Anna");
  choose("Tag:", "Dienstag");
  click("Zuweisen");
  EXPECT_TRUE(shows("Kein Schichtplan vorhanden"));
  choose("Schicht:", "Spät (14–22 Uhr)");
  type("Notiz (optional)", "Auto 2");
  click("Zuweisen");
  EXPECT_TRUE(shows("M. A"));
  EXPECT_EQ(value("SELECT date || shift_type || notes FROM shifts"),
            value("SELECT date('" + today + "', 'weekday 0', '-12 days') || 'spaetAuto 2'"));
  for (const char* note : {"Auto 3", "ab 15 Uhr"}) {
    database.exec("UPDATE shifts SET notes = 'ab 15 Uhr'");  // in another window
    type("Notiz (optional)", "Auto 3");
    click("Zuweisen");
    EXPECT_EQ(shows("inzwischen anderswo eine andere Notiz"), note == std::string("Auto 3"));
  }
  EXPECT_EQ(value("SELECT notes FROM shifts"), "Auto 3");
  EXPECT_EQ(typed("Notiz (optional)"), "") << "the next member is not ill, too";
  for (const char* answer : {"Nein", "Ja"}) {
    click("Zuweisen");
    EXPECT_TRUE(shows("Notiz „Auto 3“ wirklich löschen?"));
    click(answer);
    EXPECT_EQ(value("SELECT notes FROM shifts"), answer == std::string("Ja") ? "" : "Auto 3");
  }
  type("Notiz (optional)", "Auto 4");
  choose("Mitarbeiter:", "Schulz Bernd");
  EXPECT_EQ(typed("Notiz (optional)"), "Auto 4");
  click("Drucken");
  EXPECT_TRUE(shows("Dienstag:\n  Spät (14-22): Meier Anna"));
  click("OK");
  click("PDF erstellen");
  EXPECT_TRUE(shows("PDF erstellt: Dienstplan_KW_"));
  click("OK");
  click("Nächste Woche ▶");
  EXPECT_TRUE(shows("Kein Schichtplan vorhanden"));
  database.exec("ALTER TABLE shifts RENAME COLUMN notes TO damaged");
  click("Nächste Woche ▶");
  const auto next_week = business::roster::monday_of(base::dates::days_after(base::dates::today(), 7));
  EXPECT_TRUE(shows("konnte nicht geladen werden") && shows(business::roster::heading({.monday = next_week})));
}

TEST_F(PlanningPages, TasksAreEnteredAndRemindersMade) {
  database.exec(
      "INSERT INTO patient_absences (patient_id, from_date, to_date) "
      "VALUES (2, '2020-01-01', date('now', '+1 day'))");
  open("tasks");
  finish_work();
  EXPECT_TRUE(shows("1 neue Erinnerung(en) erzeugt.") && shows("Krause, Otto"));
  click("Erinnerungen prüfen");
  finish_work();
  EXPECT_TRUE(shows("0 neue Erinnerung(en) erzeugt."));

  type("Titel *", " Schlüssel holen ");
  type("Fällig (JJJJ-MM-TT)", "2020-02-30");
  click("Aufgabe anlegen");
  EXPECT_EQ(value("SELECT count(*) FROM tasks"), "1");
  type("Fällig (JJJJ-MM-TT)", "2020-02-28");
  Gtk::DropDown& patient = *all<Gtk::DropDown>().back();
  patient.set_selected(1);
  click("Aufgabe anlegen");
  finish_work();
  EXPECT_EQ(patient.get_selected(), 0u) << "the next task may be about somebody else";
  EXPECT_NE(value("SELECT patient_id FROM tasks WHERE source = 'manuell'"), "NULL");
  EXPECT_TRUE(shows("2 offene Aufgabe(n):"));
  EXPECT_EQ(typed("Titel *"), "");

  click("Als erledigt markieren");
  finish_work();
  click("Aufgabe löschen");
  finish_work();
  EXPECT_TRUE(shows("Keine offenen Aufgaben."));
  EXPECT_EQ(value("SELECT group_concat(title || status) FROM tasks"), "Schlüssel holenerledigt");
}

TEST_F(PlanningPages, RoutesAreScoredBesideTheWindowOnceThePageIsShown) {
  support::HttpServer geocoder;
  setenv("KX_GEOCODER_URL", geocoder.url().c_str(), 1);
  plan(1, 1, today, "08:00", "09:00");
  plan(2, 1, today, "10:00", "11:00");
  plan(2, 2, today, "12:00", "13:00");
  open("staff");
  EXPECT_TRUE(ui::background::idle());
  {
    const auto slow = geocoder.hold_back();
    open("route_optimization");
    EXPECT_TRUE(Screen::shows("Adressen werden gesucht"));
  }
  finish_work();
  EXPECT_EQ(geocoder.requests().size(), 2u);  // the depot, and the address that both patients have
  EXPECT_TRUE(shows("120.0") && shows("2 Adresse(n) nicht gefunden"));

  const auto first_name = [] {
    for (Gtk::Label* label : all<Gtk::Label>())
      if (label->get_text() == "Anna Meier" || label->get_text() == "Bernd Schulz") return label->get_text().raw();
    return std::string();
  };
  EXPECT_EQ(first_name(), "Bernd Schulz");
  for (Gtk::Label* title : all<Gtk::Label>())
    if (title->get_text() == "Mit.")
      g_signal_emit_by_name(title->observe_controllers()->get_object(0)->gobj(), "released", 1, 0.0, 0.0);
  EXPECT_EQ(first_name(), "Anna Meier");

  click("Karte");
  EXPECT_TRUE(shows("● Bernd Schulz"));
  EXPECT_EQ(base::take(base::files::read("/proc/self/maps")).find("libwebkit"), std::string::npos);
}

TEST_F(PlanningPages, TheStreetMapIsNotStartedWithoutItsSandbox) {
  support::stand_in(data_dir::folder() / "bwrap", "exit 1");
  open("route_optimization");
  finish_work();
  click("OSM Karte");
  EXPECT_TRUE(shows("Die eingebettete Karte konnte nicht geladen werden."));
}

TEST_F(PlanningPages, NamesThatCannotBeReadAreNotTakenForUnknownIds) {
  open("deployment");
  finish_work();
  database.exec("ALTER TABLE staff RENAME COLUMN phone TO damaged");
  click("Neuer Einsatz");
  type("Patienten-ID:", "1");
  type("Mitarbeiter-ID:", "1");
  click("Speichern");
  EXPECT_TRUE(shows("Mitarbeiter-ID: Die Namen konnten nicht geladen werden"));
}

}  // namespace
