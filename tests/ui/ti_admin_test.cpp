#include <gtest/gtest.h>

#include "business/telematics/ti_abstraction.h"
#include "support/certificates.h"
#include "support/http_server.h"
#include "support/screen.h"
#include "support/telematics.h"

namespace {

using business::ti_abstraction::TiEngine;

struct TiPage : testing::Test, support::Screen {
  TiPage() {
    unsetenv("KX_TI_GATEWAY_URL");
    log_in("admin");
    support::store_insured("Klein <b>");
  }

  static void press(const std::string& button) {
    click(button);
    finish_work();
  }
  // Presses the button, and confirms the message that it must bring.
  static void expect_told(const std::string& button, const std::string& message) {
    press(button);
    EXPECT_TRUE(shows(message)) << button << ": " << message;
    click("OK");
  }
  static std::string note(std::size_t place = 0) { return all<Gtk::TextView>().at(place)->get_buffer()->get_text(); }
  static void ask_about_the_patient(const std::string& tab) {
    click(tab);
    choose("Patient:", "Eva Klein <b> (#1)");
    click(tab + " abfragen");
  }
};

TEST_F(TiPage, AsksAndSendsInTheSimulation) {
  open("ti");
  press("Verbindung testen");
  EXPECT_EQ(note(), "Verbindungstest OK (Mock — Simulationsmodus, kein echter Konnektor getestet).");
  EXPECT_TRUE(shows("Status: Simulationsmodus"));

  click("VSDM");
  expect_told("VSDM abfragen", "Bitte einen Patienten auswählen.");
  for (const auto& [tab, line] : {std::pair{"VSDM", "Status:           Mitglied (Simulation)\n"},
                                  {"eAU", "=== eAU #1 ===\nPatient:        Eva Klein <b> (A123456789)\n"},
                                  {"eRezept", "Apotheke:       \n\n=== eRezept #2 ===\n"}}) {
    ask_about_the_patient(tab);
    finish_work();
    EXPECT_NE(note().find(line), std::string::npos) << note();
  }

  click("KIM (Kommunikation)");
  EXPECT_TRUE(shows("Keine Nachrichten."));
  type("Empfänger-Telematik-ID (z.B. Arztpraxis)", "praxis");
  for (const auto& [number, name] : {std::pair("2", "kein Patient"), {"1 ", "Eva Klein <b>"}}) {
    type("Patienten-ID (z.B. 1, 2, 3…)", number);
    finish_work();
    EXPECT_TRUE(shows(name)) << number;
  }
  expect_told("Pflegebericht senden", "Ungültige Patienten-ID.");
  type("Patienten-ID (z.B. 1, 2, 3…)", "+1");
  press("Pflegebericht senden");
  EXPECT_TRUE(shows("Pflegebericht gesendet. ID: KIM-") && shows(" (Simulation)"));
  click("OK");
  EXPECT_TRUE(shows("KESTROWANDELIN-001 → praxis : Pflegebericht Eva Klein <b> vom "));
  folder.database().exec("UPDATE ti_config SET telematik_id = '3-1'");
  expect_told("Pflegebericht senden", "Pflegebericht gesendet. ID: KIM-");
  EXPECT_TRUE(shows("] 3-1 → praxis : "));

  click("ePA (Akte)");
  type("Patienten-ID (z.B. 1, 2, 3…)", "1");
  expect_told("FHIR-Bundle erstellen & hochladen", "FHIR-Bundle hochgeladen. ID: EPA-");
  EXPECT_TRUE(shows("1 Dokumente"));
  type("Patienten-ID", "2");
  press("Abfragen");
  EXPECT_TRUE(shows("Keine Dokumente für diesen Patienten.") && !shows("1 Dokumente"));

  click("C5 Compliance");
  EXPECT_TRUE(shows("Erfüllungsgrad: 100%") && shows("Geprüft wurde nichts."));
}

TEST_F(TiPage, TakesMedicationAndATransferSheetIntoTheRecord) {
  open("ti");
  click("Medikation & PIO");
  expect_told("eMP in ePA hochladen", "Upload: Bitte Patienten-ID eingeben.");
  type("Patienten-ID / Versichertennummer", "1");
  press("eRezepte übernehmen");
  const std::string prescribed = note();
  EXPECT_TRUE(prescribed.starts_with("02567012 | Ibuprofen 400 mg Tabletten | 1-0-1 | active | "));
  expect_told("eML in ePA hochladen", "eML hochgeladen. ID: ");
  all<Gtk::TextView>().at(0)->get_buffer()->set_text("| Tee");
  press("eRezepte übernehmen");
  EXPECT_EQ(note(), "| Tee\n" + prescribed);
  all<Gtk::TextView>().at(0)->get_buffer()->set_text("Tee");
  expect_told("eMP in ePA hochladen", "Zeile 1: erwartet mindestens");
  expect_told("eMP aus ePA laden", "2 Einträge aus ePA geladen.");
  EXPECT_EQ(note(), prescribed);
  expect_told("eMP in ePA hochladen", "eMP hochgeladen. ID: ");

  type("Patienten-ID", "1");
  expect_told("In ePA hochladen", "Upload: Zieleinrichtung fehlt im Überleitungsbogen");
  type("Einrichtung nach (Pflegeheim / Dienst)", "Heim");
  click("XML anzeigen");
  EXPECT_NE(note(1).find("<EinrichtungNach>Heim<"), std::string::npos);
  expect_told("In ePA hochladen", "PIO hochgeladen. ID: ");

  click("ePA (Akte)");
  type("Patienten-ID", "1");
  press("Abfragen");
  EXPECT_TRUE(shows("] eML · ") && shows("] eMP · ") && shows("] PIO-Ueberleitungsbogen · "));
}

TEST_F(TiPage, PassesNothingOnToTheNextPatient) {
  support::store_insured("Groß", "B987654321");
  open("ti");
  const auto name = [](const char* field, const char* number) {
    find(field)->grab_focus();
    type(field, number);
    windows().back()->unset_focus();
  };
  click("eLNW");
  const auto ticked = [] { return all<Gtk::CheckButton>().at(0)->get_active(); };
  const auto fill = [&](const char* confirming) {
    type("Name der pflegebedürftigen Person", confirming);
    type("Leistungen:", "Waschen");
    if (!ticked()) click("SES-Bestätigung erfasst (Name, Zeitpunkt, Einwilligung)");
  };
  const auto filled = [&] {
    return fmt::format("{}, {}, {}", typed("Name der pflegebedürftigen Person"), typed("Leistungen:"), ticked());
  };
  fill("Eva");
  name("Patienten-ID", "1");
  name("Patienten-ID", "9");  // nobody's
  name("Patienten-ID", "1");
  EXPECT_EQ(filled(), "Eva, Waschen, true");
  name("Patienten-ID", "2");
  EXPECT_EQ(filled(), ", , false");
  name("Patienten-ID", "");
  fill("Eva");
  name("Patienten-ID", "1");
  EXPECT_EQ(filled(), "Eva, Waschen, false") << "typed for the next patient, but for the tick";
  name("Patienten-ID", "9");
  click("Nachweise anzeigen");
  EXPECT_TRUE(shows("Keine Nachweise für diesen Patienten."));
  name("Patienten-ID", "1");
  EXPECT_FALSE(shows("Keine Nachweise für diesen Patienten."));

  click("Medikation & PIO");
  constexpr char number[] = "Patienten-ID / Versichertennummer";
  name(number, "1");
  press("eRezepte übernehmen");
  name(number, "a123456789");
  EXPECT_NE(note(), "") << "the same patient";
  name(number, "2");
  EXPECT_EQ(note(), "");
  for (const char* each : {"2", "2", "1"}) {
    name(number, each);
    expect_told("eMP in ePA hochladen", "Die Zeilen gehörten zu einem anderen Patienten");
  }
  const auto write = [](const char* lines) { all<Gtk::TextView>().at(0)->get_buffer()->set_text(lines); };
  name(number, "78");  // nobody's
  write("| Tee");
  name(number, "1");
  name(number, "78");
  for (const char* button : {"eML in ePA hochladen", "eRezepte übernehmen", "eMP aus ePA laden"})
    expect_told(button, "die Zeilen gehören zum vorigen");
  EXPECT_EQ(note(), "| Tee");
  write("| Saft");
  name(number, "2");
  EXPECT_EQ(note(), "| Saft") << "written at a slip, in place of another patient's";
  name(number, "X999888777");
  EXPECT_EQ(note(), "") << "somebody whom only the gateway knows";
  write("| Milch");
  name(number, "x999 888 777");
  EXPECT_EQ(note(), "| Milch");
  name(number, "78");
  write("| Brot");
  press("eML in ePA hochladen");
  EXPECT_TRUE(until([] { return shows("eML hochgeladen. ID: "); }));
  click("OK");
  name(number, "1");
  EXPECT_EQ(note(), "") << "sent already, under another number";
  const auto lines = all<Gtk::TextView>().at(0)->get_buffer();
  const auto type_over = [&](const char* text) {
    lines->begin_user_action();
    lines->erase(lines->begin(), lines->end());
    lines->insert_at_cursor(text);
    lines->end_user_action();
    settle();
  };
  type_over("| Tee");
  name(number, "78");
  type_over("| Saft");
  lines->undo();
  EXPECT_EQ(note(), "| Saft") << "no way back to another patient's";
  name(number, "1");
  name(number, "");
  type_over("");
  lines->undo();
  EXPECT_EQ(note(), "| Saft");
  name(number, "2");
  EXPECT_EQ(note(), "") << "brought back, and still another patient's";

  type("Patienten-ID", "1");
  type("Diagnose", "Diabetes");
  name("Patienten-ID", "2");
  name("Patienten-ID", "1");
  EXPECT_EQ(typed("Diagnose"), "");

  ask_about_the_patient("VSDM");
  finish_work();
  EXPECT_NE(note(), "");
  choose("Patient:", "Eva Groß (#2)");
  EXPECT_EQ(note(), "");
}

TEST_F(TiPage, SignsAProofOfServiceWithTheSavedTelematikId) {
  const support::KimCertificate signer(folder.path() / "kim");
  open("ti");
  EXPECT_TRUE(shows("QES konfiguriert & lesbar (CN: Pflege & Co, gültig bis "));
  type("Telematik-ID:", "3-1");
  expect_told("Konfiguration speichern", "Konfiguration gespeichert.");
  for (int change = 0; change < 2; ++change) {
    click("Simulationsmodus (Mock) — empfohlen für Tests");
    expect_told("Konfiguration speichern", "erst mit der nächsten Anmeldung.");
  }

  click("eLNW");
  type("Patienten-ID", "1");
  type("Empfänger-Telematik-ID (Pflegekasse)", "kasse");
  type("Zeitraum von (YYYY-MM-DD)", "2026-03-01");
  type("bis (YYYY-MM-DD)", "2026-03-31");
  type("Leistungen:", "Waschen");
  type("Name der pflegebedürftigen Person", "Eva");
  choose("Verfahren:", "video");
  type("Wortlaut der Einwilligung:", "Ja,\ngern");
  expect_told("eLNW signieren & per KIM senden", "Signatur: Patientsbestätigung nicht erfasst");
  constexpr char tick[] = "SES-Bestätigung erfasst (Name, Zeitpunkt, Einwilligung)";
  auto database = folder.database();
  click(tick);
  database.exec("CREATE TRIGGER full BEFORE INSERT ON elnw_nachweise BEGIN SELECT RAISE(ABORT, 'Platte voll'); END");
  expect_told("eLNW signieren & per KIM senden", "Speichern: Platte voll");
  database.exec("DROP TRIGGER full");
  EXPECT_FALSE(all<Gtk::CheckButton>().at(0)->get_active()) << "the insurer has it";
  click(tick);
  press("eLNW signieren & per KIM senden");
  EXPECT_TRUE(shows(" | 2026-03-01 – 2026-03-31 | signiert | QES-CMS-SHA256 | KIM: KIM-") && shows(" (Simulation)"));
  EXPECT_FALSE(all<Gtk::CheckButton>().at(0)->get_active()) << "a proof needs a confirmation of its own";
  EXPECT_EQ(support::value(database, "SELECT service_summary || patient_confirmation_method FROM elnw_nachweise"),
            "Waschenvideo");
  EXPECT_EQ(support::value(database, "SELECT patient_consent_text FROM elnw_nachweise"), "Ja, gern");

  const std::string review = R"({"item":{"id":")" + support::value(database, "SELECT id FROM elnw_nachweise") +
                             R"(","consent_text":"Ja"},"signature":{"name":"Uta","confirmed_at":"heute",)"
                             R"("method":"app","consent_text":"","confirmed":true}})";
  setenv("KX_PHONE_ELNW_FILE", (folder.path() / "review.json").c_str(), 1);
  base::take(base::files::write(folder.path() / "review.json", "[" + review + "]"));
  database.exec("UPDATE elnw_nachweise SET document_hash = 'anders'");  // as an older version did
  expect_told("Handy-/App-SES übernehmen", "1 schon gesendet.");
  EXPECT_TRUE(shows(" | signiert, danach geändert | "));
  EXPECT_EQ(support::value(database, "SELECT patient_name FROM elnw_nachweise"), "Eva");
  database.exec("UPDATE elnw_nachweise SET signature_value = '', signed_at = '', kim_message_id = ''");
  expect_told("Handy-/App-SES übernehmen", "1 SES-Bestätigung(en)");
  EXPECT_TRUE(
      support::value(database, "SELECT old_value FROM audit_log WHERE entity_type = 'elnw'").ends_with("Ja, gern"));
}

TEST_F(TiPage, LeavesAConfigurationThatSomebodyElseHasStoredMeanwhile) {
  auto database = folder.database();
  open("ti");
  type("Telematik-ID:", "3-1");
  click("VSDM");
  click("Konfiguration");
  EXPECT_EQ(typed("Telematik-ID:"), "3-1");
  database.exec("UPDATE ti_config SET institution_id = '123456789'");
  for (int press = 0; press < 2; ++press)
    expect_told("Konfiguration speichern", "wurde inzwischen anderswo geändert. Bitte öffnen Sie ihn neu");
  EXPECT_EQ(typed("Telematik-ID:"), "3-1");
  click("VSDM");
  click("Konfiguration");
  EXPECT_EQ(typed("Institutionskennung (IK):"), "123456789");
  type("Telematik-ID:", "3-2");
  expect_told("Konfiguration speichern", "Konfiguration gespeichert.");
  EXPECT_EQ(support::value(database, "SELECT institution_id || telematik_id FROM ti_config"), "1234567893-2");
}

TEST_F(TiPage, ImportsPayersIntoTheAddressBook) {
  base::take(base::files::write(folder.path() / "payers",
                                "101575519;Nord & S\xfc"
                                "d\n108310400;West"));
  open("ti");
  click("KIM-Adressen");
  expect_told("Importieren", "Datei nicht lesbar: ");
  type("Pfad zur Kostenträgerdatei (ISO-8859-1)", folder.path() / "payers");
  press("Importieren");
  EXPECT_TRUE(shows("2 Kostenträger importiert") && shows("West | IK:108310400"));
  type("Name, IK oder Telematik-ID suchen", "nord");
  click("Suchen");
  EXPECT_TRUE(shows("1 Kontakte") && shows("Nord & Süd | IK:101575519 | IK 101575519 | "));
}

TEST_F(TiPage, AnswersWhileTheGatewayIsSilentAndAsksItOneThingAtATime) {
  support::HttpServer gateway;
  gateway.answer("GET /kim/messages", "", 500);
  gateway.answer("GET /health", "{}");
  gateway.answer("GET /eau?patientId=1", "[]");
  base::take(TiEngine::save_config({.kim_endpoint = gateway.url(), .use_mock = false}));
  auto silence = gateway.hold_back();
  open("ti");
  ask_about_the_patient("eAU");
  EXPECT_TRUE(shows("Anfrage läuft"));
  EXPECT_FALSE(all<Gtk::DropDown>().at(0)->is_sensitive());

  silence.unlock();
  finish_work();
  EXPECT_EQ(gateway.requests(), (std::vector<std::string>{"GET /kim/messages", "GET /health", "GET /eau?patientId=1"}));
  EXPECT_EQ(note(), "Keine eAU-Daten gefunden.");
  EXPECT_TRUE(all<Gtk::DropDown>().at(0)->is_sensitive());
  EXPECT_TRUE(shows("Status: Verbunden"));
  click("KIM (Kommunikation)");
  EXPECT_TRUE(shows("Fehler: TI-Gateway HTTP 500 Internal Server Error: kim/messages"));
  click("ePA (Akte)");
  EXPECT_FALSE(shows("Mock-Modus"));
  gateway.answer("POST /epa/documents", R"({"errorCode":"7"})");
  type("Patienten-ID (z.B. 1, 2, 3…)", "1");
  press("FHIR-Bundle erstellen & hochladen");
  EXPECT_TRUE(shows("Das Gateway hat geantwortet, aber keine lesbare ID genannt.") && !shows("hochgeladen"));
}

TEST_F(TiPage, StaysOpenWhileItSendsAndAsksAgainWheneverItIsOpened) {
  const support::KimCertificate signer(folder.path() / "kim");
  support::store_insured("Groß", "B987654321");
  support::HttpServer gateway;
  gateway.answer("GET /kim/messages", "[]");
  gateway.answer("GET /health", "{}");
  gateway.answer("POST /kim/messages", "m-1");
  base::take(TiEngine::save_config({.kim_endpoint = gateway.url(), .use_mock = false}));
  open("ti");
  finish_work();
  click("KIM (Kommunikation)");
  constexpr char recipient[] = "Empfänger-Telematik-ID (z.B. Arztpraxis)", patient[] = "Patienten-ID (z.B. 1, 2, 3…)";
  type(recipient, "praxis");
  type(patient, "1");
  {
    const auto silence = gateway.hold_back();
    open("patients");
    open("ti");  // asks how the gateway is, and the report waits for the answer
    click("Pflegebericht senden");
    Gtk::Window* window = windows().at(0);
    window->close();
    EXPECT_TRUE(window->get_visible());
  }
  finish_work();
  EXPECT_TRUE(shows("Pflegebericht gesendet. ID: m-1"));
  click("OK");

  type(patient, "2");
  expect_told("Pflegebericht senden", "Bitte Empfänger-Telematik-ID");
  type(recipient, "neue Praxis");
  type(patient, "1");
  expect_told("Pflegebericht senden", "Pflegebericht gesendet.");

  gateway.answer("GET /kim/messages", R"([{"subject":"Marcumar pausieren!"}])");
  gateway.answer("GET /health", "", 500);
  open("patients");
  open("ti");
  finish_work();
  EXPECT_TRUE(shows("Marcumar pausieren!") && shows("Status: Fehler"));
}

TEST_F(TiPage, ShowsOnlyTheBeginningOfAnEndlessSubject) {
  support::HttpServer gateway;
  gateway.answer("GET /kim/messages", fmt::format(R"([{{"subject":"Befund\n{:1000}Ende"}}])", ""));
  base::take(TiEngine::save_config({.kim_endpoint = gateway.url(), .use_mock = false}));
  open("ti");
  click("KIM (Kommunikation)");
  finish_work();
  EXPECT_TRUE(shows(" : Befund ") && !shows("Ende"));
}

TEST_F(TiPage, StandsByWhereTheConfigurationCannotBeRead) {
  folder.database().exec("UPDATE ti_config SET use_mock = 'vielleicht'");
  open("ti");
  press("Verbindung testen");
  EXPECT_EQ(note(), "Verbindung fehlgeschlagen:\nKonfiguration konnte nicht geladen werden.");
  EXPECT_TRUE(shows("Status: Fehler"));
  ask_about_the_patient("VSDM");
  finish_work();
  EXPECT_EQ(note(), "Fehler:\nKonnte nicht geladen werden.");
}

}  // namespace
