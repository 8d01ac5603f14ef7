#include "business/billing/billing_run.h"

#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <future>

#include <gtest/gtest.h>

#include "support/invoices.h"

using namespace date::literals;
using base::take;
using business::billing_run::bill_month;

namespace {

struct BillingRun : testing::Test {
  support::Practice practice;

  void add_patients(int count, int services_each) {
    practice.run("BEGIN");
    for (int id = 1; id <= count; ++id) {
      practice.run(fmt::format(
          "INSERT INTO patients (first_name, last_name, birth_date, insurance_name, created_at, updated_at) "
          "VALUES ('Eva', 'Nr. {}', '1950-03-07', 'AOK', '2025-01-01 08:00:00', '2025-01-01 08:00:00')",
          id));
      for (int day = 1; day <= services_each; ++day)
        practice.add_service(id, fmt::format("2025-03-{:02}", day), "Injektion", 10, "SGB V");
    }
    practice.run("COMMIT");
  }
  static std::string told(base::dates::Date today = 2025_y / 3 / 31) {
    const auto outcome = bill_month("SGB V", 2025_y / 3);
    return outcome ? outcome->title() + ": " + outcome->text(today) : outcome.error().text;
  }
};

}  // namespace

TEST_F(BillingRun, SaysWhyNobodyWasBilled) {
  EXPECT_EQ(told(), "Hinweis: Keine Patienten vorhanden.");
  add_patients(1, 0);
  practice.run("INSERT INTO service_types (name) VALUES ('Injektion')");
  practice.add_service(1, "2025-04-01", "Injektion", 10, "SGB V");
  practice.add_service(1, "2025-03-01", "Injektion", 10, "Privat");
  EXPECT_EQ(told(), "Hinweis: Keine Leistungen der Kategorie 'SGB V' im aktuellen Monat gefunden.");
  EXPECT_EQ(told(2025_y / 4 / 1), "Hinweis: Keine Leistungen der Kategorie 'SGB V' im ausgewählten Zeitraum.");
  practice.add_service(1, "2025-03-02", "Injektion", 10, "SGB V");
  EXPECT_EQ(told(), "Rechnungen erstellt: 1 Rechnung(en) erstellt.\n\nPrüfungshinweise:\n\nKeine Auffälligkeiten.");
  EXPECT_EQ(told(), "Hinweis: Alle Leistungen der Kategorie 'SGB V' in diesem Monat sind abgerechnet.");
  // It may be one of this month's.
  practice.add_service(1, "7.3.2025", "Injektion", 10, "SGB V");
  EXPECT_TRUE(told().starts_with("Fehler beim Laden der Leistungen: ")) << told();
}

TEST_F(BillingRun, BillsNobodyWhileAPriceOrThePointValueCannotBeRead) {
  add_patients(2, 1);
  practice.run(R"(INSERT INTO service_types (name) VALUES ('Injektion');
    INSERT INTO price_list (service_type_id, rate_per_minute, valid_from) VALUES (1, 2, '');
    INSERT INTO app_config VALUES ('lk_punktwert', '0,1'))");
  for (const auto& [damage, repair] :
       {std::pair{"UPDATE price_list SET rate_per_minute = '2,00'", "UPDATE price_list SET rate_per_minute = 2"},
        {"UPDATE service_types SET default_duration_minutes = 'lang'",
         "UPDATE service_types SET default_duration_minutes = 5"},
        {"ALTER TABLE app_config RENAME value TO lost", "ALTER TABLE app_config RENAME lost TO value"}}) {
    practice.run(damage);
    EXPECT_TRUE(told().starts_with("Fehler beim Laden der Preise: ")) << damage;
    practice.run(repair);
  }
  take(bill_month("SGB V", 2025_y / 3));
  EXPECT_EQ(practice.rows("SELECT total_amount FROM invoices"), "20.0\n20.0");
}

TEST_F(BillingRun, GoesOnAfterAFailureNamesItAndMendsItTheNextTime) {
  add_patients(2, 1);
  practice.run(R"(CREATE TRIGGER full BEFORE INSERT ON invoice_items
                  WHEN NEW.care_service_id = 1 BEGIN SELECT raise(ABORT, 'voll'); END)");
  const std::string failed = "Fehler bei Rechnungserstellung für Nr. 1: Fehler beim Speichern: voll";
  const std::string made = "Rechnungen erstellt: 1 Rechnung(en) erstellt.\n\n";
  const std::string no_hints = "Prüfungshinweise:\n\nKeine Auffälligkeiten.";
  EXPECT_EQ(told(), made + failed + "\n\n" + no_hints);
  EXPECT_EQ(told(), "Fehler: " + failed);
  practice.run("DROP TRIGGER full");
  EXPECT_EQ(told(), made + no_hints);
  EXPECT_EQ(practice.rows("SELECT patient_id, total_amount FROM invoices"), "2|12.0\n1|12.0");
}

TEST_F(BillingRun, CountsWholeWeeksButHintsOnlyAtTheMonth) {
  add_patients(1, 0);
  practice.run("INSERT INTO service_types (name) VALUES ('Behandlungspflege')");
  // Monday of the week in which March begins, and Sunday of the one in which it ends.
  for (const char* day : {"2025-02-24", "2025-04-06"}) practice.add_service(1, day, "Behandlungspflege", 800, "Privat");
  for (const char* day : {"2025-03-01", "2025-03-31"}) practice.add_service(1, day, "Behandlungspflege", 41, "SGB V");
  EXPECT_EQ(told(),
            "Rechnungen erstellt: 1 Rechnung(en) erstellt.\n\nPrüfungshinweise:\n\n"
            "Eva Nr. 1: [Wochenlimit] 'Behandlungspflege' in Woche 2025-W09: 841 Min (Limit: 840 Min)\n"
            "Eva Nr. 1: [Wochenlimit] 'Behandlungspflege' in Woche 2025-W14: 841 Min (Limit: 840 Min)");
}

TEST_F(BillingRun, FinishesTheMonthWhenNobodyWaitsUnlessItFails) {
  add_patients(5, 1);
  std::stop_source source;
  source.request_stop();
  const base::Progress unwanted([](std::size_t, std::size_t) {}, source.get_token());
  EXPECT_EQ(take(bill_month("SGB V", 2025_y / 3, unwanted)).made, 5u);
  practice.run(R"(UPDATE invoices SET status = 'storniert';
    CREATE TRIGGER full BEFORE INSERT ON invoices BEGIN SELECT raise(ABORT, 'voll'); END)");
  EXPECT_EQ(take(bill_month("SGB V", 2025_y / 3, unwanted)).failures.size(), 1u);
}

TEST_F(BillingRun, DoesNotBeginOnALockedDatabase) {
  add_patients(2, 1);
  practice.run("BEGIN IMMEDIATE");
  const std::string said = told();
  EXPECT_TRUE(said.starts_with("Es wurde keine Rechnung erstellt. Fehler beim Speichern: Die Datenbank ist")) << said;
}

TEST_F(BillingRun, BillsEachServiceOnceThoughTwoProgramsBillOrOneIsKilled) {
  add_patients(40, 2);
  // An end without a word, in the middle of the month.
  if (const pid_t other = fork(); other == 0) {
    static_cast<void>(bill_month("SGB V", 2025_y / 3, {[](std::size_t done, std::size_t) {
                                   if (done == 10) kill(getpid(), SIGKILL);
                                 }}));
    _exit(0);
  } else {
    int status = 0;
    ASSERT_EQ(waitpid(other, &status, 0), other);
    ASSERT_TRUE(WIFSIGNALED(status));
  }
  ASSERT_EQ(practice.rows("SELECT count(*) FROM invoices"), "10");

  const auto bill = [] { return take(bill_month("SGB V", 2025_y / 3)); };
  auto other = std::async(std::launch::async, bill);
  const auto here = bill(), there = other.get();
  EXPECT_EQ(here.made + there.made, 30u);
  EXPECT_EQ(here.failures.size() + there.failures.size(), 0u);
  EXPECT_EQ(practice.rows("SELECT count(*), count(DISTINCT patient_id), min(total_amount), max(total_amount), "
                          "(SELECT count(DISTINCT care_service_id) FROM invoice_items) FROM invoices "
                          "WHERE invoice_number = printf('INV-2025-03-%04d', id)"),
            "40|40|24.0|24.0|80");
}

TEST_F(BillingRun, AsksBeforeItBillsAtAPriceThatNobodyEntered) {
  add_patients(2, 0);
  practice.run(R"(UPDATE patients SET care_level = id;
    INSERT INTO service_types (name, category) VALUES ('Besuch', 'SGB XI'), ('Geschenk', 'SGB XI');
    INSERT INTO price_list (service_type_id, billing_category, rate_per_minute, flat_rate_per_visit, valid_from)
    VALUES (1, 'SGB V', 2, NULL, ''), (2, 'SGB XI', 0, NULL, '');
    INSERT INTO service_types (name, category, lk_code) VALUES ('Waschen', 'SGB XI', '4'))");
  for (const char* type : {"Besuch", "Geschenk", "Kuchen", "Grundpflege", "Waschen"})
    practice.add_service(2, "2025-03-03", type, 10, "SGB XI");
  practice.add_service(2, "2025-03-03", "Betreuung", 0, "SGB XI");
  practice.add_service(1, "2025-03-03", "Grundpflege", 252, "SGB XI");  // 131.04 €, 4 cents too much
  auto alone = support::patient("Ohne");
  alone.insurance_name = " ";
  practice.add_service(practice.add(alone), "2025-03-03", "Grundpflege", 10, "SGB XI");

  const auto first = take(bill_month("SGB XI", 2025_y / 3));
  EXPECT_EQ(first.doubts,
            (std::vector<std::string>{
                "'Besuch': Kein Preis im Katalog gilt für diese Kategorie und diesen Tag. Berechnet werden 0.50 €/Min.",
                "'Betreuung': Leistungen ohne Minuten kosten 0.00 €.", "'Geschenk': Der Preis ist 0.00 €.",
                "'Kuchen': Im Katalog steht kein Preis. Berechnet werden 0.50 €/Min.",
                "Im Leistungskatalog ist kein Punktwert gespeichert. Berechnet werden 0.0975 €/Punkt.",
                "Eva Nr. 1: Bei Pflegegrad 1 gilt kein Höchstbetrag. Die Rechnungen des Monats machen 131.04 € aus, "
                "der Entlastungsbetrag 131.00 €.",
                "Eva Ohne: Es ist keine Krankenkasse eingetragen.",
                "Eva Ohne: Ohne Pflegegrad von 1 bis 5 gilt kein Höchstbetrag."}));
  EXPECT_EQ(practice.rows("SELECT count(*) FROM invoices"), "0");
  // Somebody enters another such service while the question stands.
  practice.add_service(2, "2025-03-04", "Torte", 10, "SGB XI");
  const auto second = take(bill_month("SGB XI", 2025_y / 3, {}, first.doubts));
  EXPECT_EQ(second.made, 0u);
  practice.run("INSERT INTO app_config VALUES ('lk_punktwert', '0,0975')");
  EXPECT_EQ(take(bill_month("SGB XI", 2025_y / 3)).doubts.size(), second.doubts.size() - 1);
  EXPECT_EQ(take(bill_month("SGB XI", 2025_y / 3, {}, second.doubts)).made, 3u);
}

TEST_F(BillingRun, AsksBeforeTheInsuredPayForWhatIsNotPrivateInTheCatalogue) {
  add_patients(4, 0);
  practice.run(R"(UPDATE patients SET insurance_name = '' WHERE id = 1;
    UPDATE patients SET insurance_name = ' selbstzahler ' WHERE id = 2;
    INSERT INTO service_types (name, category, active) VALUES ('Injektion', 'SGB V', 0), ('Injektion', 'Privat', 1),
      ('Betreuung', 'Privat', 0), ('Absaugen', 'SGB V', 0), ('Mobilität', 'Alle', 1);
    INSERT INTO price_list (service_type_id, billing_category, rate_per_minute, valid_from)
    VALUES (4, 'Privat', 2, ''), (5, 'Privat', 2, ''))");
  const auto record = [&](int patient, std::initializer_list<const char*> types) {
    for (const char* type : types) practice.add_service(patient, "2025-03-03", type, 10, "Privat");
  };
  for (const int uninsured : {1, 2}) record(uninsured, {"Injektion", "Betreuung", "Absaugen", "Mobilität"});
  EXPECT_EQ(take(bill_month("Privat", 2025_y / 3)).made, 2u);

  record(1, {"Absaugen"});
  record(3, {"Grundpflege", "Kuchen", "Injektion", "Betreuung", "Absaugen", "Absaugen", "Mobilität"});
  record(4, {"Absaugen"});
  const auto asked = take(bill_month("Privat", 2025_y / 3)).doubts;
  const std::string lacks = "Die Leistungsart fehlt im Katalog, also zahlt der Patient. Berechnet werden ";
  const std::string elsewhere = "Im Katalog steht die Leistungsart nicht unter 'Privat', aber ";
  EXPECT_EQ(asked,
            (std::vector<std::string>{"'Absaugen': " + elsewhere + "2 versicherte Patienten zahlen.",
                                      "'Grundpflege': " + lacks + "0.68 €/Min.", "'Kuchen': " + lacks + "0.50 €/Min.",
                                      "'Mobilität': " + elsewhere + "1 versicherter Patient zahlt."}));
  EXPECT_EQ(take(bill_month("Privat", 2025_y / 3, {}, asked)).made, 3u);
}

TEST_F(BillingRun, AsksOnceForEachTypeThatTheInsurersOtherBranchPays) {
  add_patients(2, 0);
  practice.run(R"(UPDATE patients SET care_level = 2;
    INSERT INTO service_types (name, lk_code) VALUES ('Grundpflege', '2'), ('Waschen & Kämmen', '4');
    INSERT INTO price_list (service_type_id, rate_per_minute, valid_from) VALUES (1, 2, ''), (2, 2, ''))");
  for (const int patient : {1, 2})
    for (const char* category : {"SGB V", "SGB XI"}) {
      practice.add_service(patient, "2025-03-03", "Injektion", 10, category);
      practice.add_service(patient, "2025-03-03", "Unterstützung im Alltag", 10, category);
    }
  for (const char* type : {"Grundpflege", "Waschen & Kämmen"}) practice.add_service(1, "2025-03-03", type, 10, "SGB V");
  const std::string care = "ist eine Pflegeleistung (SGB XI), wird aber als SGB V abgerechnet.";
  EXPECT_EQ(take(bill_month("SGB V", 2025_y / 3)).doubts,
            (std::vector<std::string>{
                "'Grundpflege' " + care, "'Unterstützung im Alltag' " + care,
                "'Unterstützung im Alltag': Im Katalog steht kein Preis. Berechnet werden 0.50 €/Min.",
                "'Waschen & Kämmen' hat einen Leistungskomplex (SGB XI), wird aber als SGB V abgerechnet."}));
  EXPECT_EQ(take(bill_month("SGB XI", 2025_y / 3)).doubts.front(),
            "'Injektion' ist eine Behandlungspflege (SGB V), wird aber als SGB XI abgerechnet.");
}

TEST_F(BillingRun, AsksBeforeItClaimsFromAnotherInsurerThanLastTime) {
  add_patients(21, 1);
  practice.run("UPDATE patients SET last_name = printf('Nr. %02d', id)");  // by which they are sorted
  const auto billed = [&](int patient, const char* month, const char* insurer, const char* category = "SGB V") {
    const auto id = practice.add_invoice(patient, month, category, {10});
    practice.run(fmt::format("UPDATE invoices SET patient_insurance = '{}' WHERE id = {}", insurer, id));
  };
  // Of these, nobody has changed.
  billed(1, "2025-02", " aok ");
  billed(1, "2025-03", "TK", "SGB XI");
  billed(3, "2025-04", "TK");
  billed(4, "2025-02", "");
  billed(5, "2025-01", "AOK");
  billed(5, "2025-02", "TK");
  practice.run("UPDATE invoices SET status = 'storniert' WHERE patient_id = 5 AND patient_insurance = 'TK'");
  billed(6, "2025-03", "TK");
  billed(6, "2025-03", "AOK");
  billed(7, "2025-02", "TK");
  practice.run("UPDATE patients SET insurance_name = ' ' WHERE id = 7");

  billed(2, "2025-02", "TK", "SGB XI");  // and nothing under SGB V
  billed(8, "2025-03", "BKK & Söhne");
  billed(8, "2025-02", "AOK");
  practice.run("UPDATE patients SET first_name = 'Jörg', insurance_name = 'Aok' WHERE id = 9");
  for (int patient = 9; patient <= 17; ++patient) billed(patient, "2024-12", patient % 2 ? "TK" : "tk");
  const std::string ten =
      "Eva Nr. 02, Jörg Nr. 09, Eva Nr. 10, Eva Nr. 11, Eva Nr. 12, Eva Nr. 13, Eva Nr. 14, Eva Nr. 15, Eva Nr. 16, "
      "Eva Nr. 17";
  const auto asked = [] { return take(bill_month("SGB V", 2025_y / 3)).doubts; };
  EXPECT_EQ(asked(),
            (std::vector<std::string>{ten + ": Die letzten Rechnungen gingen an „TK“, diese gehen an „AOK“.",
                                      "Eva Nr. 08: Die letzte Rechnung ging an „BKK & Söhne“, diese geht an „AOK“.",
                                      "Eva Nr. 07: Es ist keine Krankenkasse eingetragen."}));
  billed(19, "2025-02", "TK");
  const auto eleven = asked();
  EXPECT_EQ(eleven.at(0), ten + " … (insgesamt 11): Die letzten Rechnungen gingen an „TK“, diese gehen an „AOK“.");
  // Whoever has agreed is not asked again, not even for a late service.
  EXPECT_EQ(take(bill_month("SGB V", 2025_y / 3, {}, eleven)).made, 21u);
  practice.add_service(8, "2025-03-31", "Injektion", 10, "SGB V");
  practice.add_service(9, "2025-04-01", "Injektion", 10, "SGB V");
  EXPECT_EQ(take(bill_month("SGB V", 2025_y / 3)).made, 1u);
  EXPECT_EQ(take(bill_month("SGB V", 2025_y / 4)).made, 1u);
}

TEST_F(BillingRun, AsksOnlyWhereACareLevelCutsWhatThePatientPaysAlone) {
  add_patients(7, 0);
  practice.run(R"(UPDATE patients SET insurance_name = ' selbstzahler ', care_level = 2;
    UPDATE patients SET care_level = '' WHERE id = 1;
    UPDATE patients SET care_level = 1 WHERE id = 2;
    INSERT INTO service_types (name, category) VALUES ('Besuch', 'SGB XI');
    INSERT INTO price_list (service_type_id, billing_category, rate_per_minute, valid_from)
    VALUES (1, 'SGB XI', 1, ''))");
  // The cap of 2025 is 796 €. The last three have been billed before.
  int patient = 0;
  for (const int euros : {958, 958, 796, 797, 96, 97, 5})
    practice.add_service(++patient, "2025-03-31", "Besuch", euros, "SGB XI");
  for (const int late : {5, 6}) practice.add_invoice(late, "2025-03", "SGB XI", {700});
  practice.add_invoice(7, "2025-03", "SGB XI", {958});
  const auto asked = take(bill_month("SGB XI", 2025_y / 3)).doubts;
  const auto cut = [](int id, const char* euros) {
    return fmt::format("Eva Nr. {}: Der Pflegegrad kürzt die Rechnung auf {} €, obwohl der Patient selbst zahlt.", id,
                       euros);
  };
  EXPECT_EQ(asked, (std::vector{cut(4, "796.00"), cut(6, "96.00"), cut(7, "0.00")}));
  take(bill_month("SGB XI", 2025_y / 3, {}, asked));
  EXPECT_EQ(practice.rows("SELECT patient_id, total_amount FROM invoices WHERE id > 3 ORDER BY patient_id"),
            "1|958.0\n2|958.0\n3|796.0\n4|796.0\n5|96.0\n6|96.0");
  // Nobody's limit keeps the last one from being billed.
  EXPECT_EQ(take(bill_month("SGB XI", 2025_y / 4)).hints,
            std::vector<std::string>{
                "1 Leistung(en) aus früheren Monaten sind noch nicht abgerechnet: Eva Nr. 7 (31.03.2025)"});
}

TEST_F(BillingRun, AsksFirstOfAllWhileTheMonthGoesOn) {
  add_patients(1, 0);
  const auto today = base::dates::today();
  const date::year_month month = today.year() / today.month();
  EXPECT_TRUE(take(bill_month("SGB V", month)).doubts.empty());
  for (const char* type : {"Injektion", "Kuchen"})
    practice.add_service(1, base::dates::format(month / 1), type, 10, "SGB V");
  const auto asked = take(bill_month("SGB V", month));
  EXPECT_TRUE(asked.goes_on);
  ASSERT_EQ(asked.doubts.size(), 2u);
  EXPECT_EQ(asked.doubts.front(), fmt::format("Der Monat {}/{} ist noch nicht zu Ende.",
                                              static_cast<unsigned>(month.month()), static_cast<int>(month.year())));
  EXPECT_EQ(take(bill_month("SGB V", month, {}, asked.doubts)).made, 1u);
}

TEST_F(BillingRun, NamesWhatNobodyWouldLookFor) {
  add_patients(2, 0);
  practice.run("UPDATE patients SET care_level = 2");
  // The cap of 2025 is 796 €: nothing is left of the first patient's February.
  practice.add_invoice(1, "2025-02", "SGB XI", {796});
  practice.add_invoice(2, "2025-02", "SGB XI", {795.99});
  for (const int patient : {1, 2}) practice.add_service(patient, "2025-02-03", "Grundpflege", 10, "SGB XI");
  // Cut when another cap held.
  practice.add_invoice(2, "2025-01", "SGB XI", {400});
  practice.run("UPDATE invoices SET total_amount = 347 WHERE id = 3");
  practice.add_service(2, "2025-01-03", "Grundpflege", 10, "SGB XI");
  practice.add_service(1, "2025-01-31", "Grundpflege", 10, "SGB XI");
  practice.add_service(1, "2062-03-03", "Grundpflege", 10, "SGB XI");
  for (const char* day : {"2025-01-03", "2025-03-31", "2025-04-01"})
    practice.add_service(1, day, "Grundpflege", 10, "SGB XI §45b");
  practice.run("INSERT INTO service_types (name, category) VALUES ('Kuchen', 'Privat')");
  practice.add_service(1, "2025-03-03", "Grundpflege", 10, "private");
  practice.add_service(1, "2025-01-03", "Grundpflege", 10, "Privat");
  practice.add_service(1, "2025-03-31", "", 10, "Privat");
  practice.add_service(1, "2025-03-31", "Kuchen", 10, "Privat");
  practice.add_service(1, "2025-04-01", "Torte", 10, "Privat");
  practice.add_invoice(1, "2025-03", "Privat", {10});
  const std::string nobody_pays =
      "3 private Leistung(en) des Monats und früherer Monate sind nicht abgerechnet, und ihre Leistungsart fehlt im "
      "Katalog: Grundpflege, (leer)";
  EXPECT_EQ(take(bill_month("SGB XI", 2025_y / 3)).text(),
            "Keine Leistungen der Kategorie 'SGB XI' im ausgewählten Zeitraum.\n\nPrüfungshinweise:\n\n"
            "2 Leistung(en) aus früheren Monaten sind noch nicht abgerechnet: Eva Nr. 1 (31.01.2025), "
            "Eva Nr. 2 (03.02.2025)\n"
            "1 Leistung(en) liegen in der Zukunft: Eva Nr. 1 (03.03.2062)\n"
            "2 Leistung(en) des Monats und früherer Monate rechnet keine Seite ab, wegen ihrer Kategorie: SGB XI "
            "§45b\n" +
                nobody_pays);
  EXPECT_EQ(take(bill_month("SGB V", 2025_y / 3)).hints, std::vector{nobody_pays});
  EXPECT_EQ(take(bill_month("Privat", 2025_y / 2)).hints.size(), 1u);  // January's
}

TEST_F(BillingRun, TellsOfAMonthThatTheCapLeavesNothingOf) {
  add_patients(1, 0);
  practice.run("UPDATE patients SET care_level = 2");
  practice.add_invoice(1, "2025-03", "SGB XI", {796});
  practice.add_service(1, "2025-03-03", "Grundpflege", 10, "SGB XI", "");
  EXPECT_EQ(take(bill_month("SGB XI", 2025_y / 3)).text(),
            "Es wurde keine Rechnung erstellt.\n\nPrüfungshinweise:\n\n"
            "Eva Nr. 1: Der Höchstbetrag des Monats ist ausgeschöpft, 1 Leistung(en) bleiben ohne Rechnung.");
  practice.run("UPDATE patients SET care_level = 3");
  EXPECT_TRUE(take(bill_month("SGB XI", 2025_y / 3))
                  .text()
                  .ends_with("[Qualifikation] 1 Leistung(en) haben keinen zugewiesenen Mitarbeiter"));
}
