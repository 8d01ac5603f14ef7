#include "business/billing/dta.h"

#include <gtest/gtest.h>

#include "base/crypto.h"
#include "base/files.h"
#include "business/billing/dta_export.h"
#include "business/billing/payer_keys.h"
#include "db/billing_channel_db.h"
#include "db/dta_keys_db.h"
#include "db/payer_db.h"
#include "support/invoices.h"
#include "support/shell.h"

using namespace business;
using base::take;
namespace fs = std::filesystem;

namespace {

constexpr date::year_month december = date::year(2025) / 12;

bool holds(const std::string& text, const std::string& part) { return text.find(part) != text.npos; }

class Dta : public testing::Test {
 protected:
  Dta() { data_dir::init(); }
  static void add_payer(const std::string& name, const std::string& ik) {
    take(db::with_store(&db::payer_db::PayerDb::insert, dta::Payer{.name = name, .ik_number = ik}));
  }
  std::int64_t add_patient(const std::string& ik, const std::string& insurer = "") {
    auto patient = support::patient("Müller");
    patient.insurance_company_id = ik;
    patient.insurance_name = insurer;
    patient.insurance_id = "A123456780";
    return practice.add(patient);
  }

  support::Practice practice;
};

}  // namespace

TEST(DtaDocument, CutsNamesAndLetsOtherFieldsPush) {
  auto patient = support::patient("Müller-Lüdenscheidt-Überlingen");
  patient.insurance_id = "A123456789";
  patient.insurance_name = "B";
  patient.insurance_company_id = "11";
  patient.care_level = "3";
  patient.street = "Weg";
  patient.street_number = "1";
  patient.postal_code = "12345";
  patient.city = "Köln";
  const base::dates::Date day = december / 5;
  const auto batch = dta::generate_batch(
      {patient},
      {{.service_date = day, .service_type = "Bad", .duration_minutes = 30, .billing_category = "SGB V"},
       {.service_date = day, .service_type = "Bad", .duration_minutes = 30},
       {.service_date = day, .duration_minutes = 30, .billing_category = "Privat"},
       {.service_date = day,
        .service_type = "Grundpflege",
        .duration_minutes = 45,
        .billing_category = "SGB XI §37.3"}},
      {{.name = "B"},
       {.name = "0", .ik_number = "9"},
       {.name = "A", .ik_number = "11"},
       {.name = "B", .ik_number = "22"}},
      december / 31);
  ASSERT_EQ(batch.size(), 1u);
  const std::string who = "  A123456789Müller-Lüdenscheidt-ÜberlEva                 07031950  ";
  EXPECT_EQ(batch[0].text(),
            "VSATKestrowandelin  123456789       113112202500000100000003\r\n" +
                fmt::format("DB02{}{:30}       113  {:30}12345   {:25}\r\n", who, "B", "Weg 1", "Köln") +  //
                "DB01" + who + "Bad       05122025        1500SGB V   0030    \r\n" +                      //
                "DB01" + who + "Grundpflege05122025        2250SGB XI §37.30045    \r\n" +
                "NSAT  00000003000000003750\r\n");
}

TEST(DtaDocument, MonthsAsTyped) {
  const base::dates::Date today = december / 24;
  EXPECT_EQ(dta_export::month_from("+03", "2024", today), date::year(2024) / 3);
  EXPECT_EQ(dta_export::month_from(" 11 ", " ", today), date::year(2025) / 11);
  EXPECT_EQ(dta_export::month_from("", "2024 ", today), date::year(2024) / 12);
  for (const auto& [month, year] : {std::pair{"0", ""}, {"13", ""}, {"257", ""}, {"1", "67561"}, {"x", ""}, {"", "x"}})
    EXPECT_FALSE(dta_export::month_from(month, year, today)) << month;
}

TEST_F(Dta, ChecksTheMonthFromItsFirstDayToItsLast) {
  EXPECT_EQ(dta_export::check(december),
            "Prüfung für 12.2025 ...\n✗ Keine Leistungen im ausgewählten Zeitraum gefunden.\n"
            "0 Leistungen im Zeitraum gefunden.\n");
  for (const char* day : {"2025-11-30", "2025-12-01", "2026-01-01"})
    practice.add_service(add_patient(""), day, "Bad", 5, "SGB V");
  practice.add_service(99, "2025-12-31", "Bad", 5, "");
  practice.add_service(2, "2025-12-31", "Bad", 5, "SGB V");
  practice.run("UPDATE patients SET insurance_id = ' '");
  EXPECT_EQ(dta_export::check(december),
            "Prüfung für 12.2025 ...\n"
            "✗ Patient 'Eva Müller' (Krankenkasse: keine eingetragen) gehört zu keinem Kostenträger mit IK und fehlt "
            "im Export.\n"
            "✗ Patient 'Eva Müller' hat keine Versicherten-ID (KVNR).\n"
            "✗ Leistung #4 verweist auf nicht existierenden Patienten #99.\n"
            "! Patient 'Eva Müller' hat keine Abrechnungsinformationen.\n"
            "! Leistung #4 hat keine Abrechnungskategorie (wird als Privat behandelt).\n"
            "3 Leistungen im Zeitraum gefunden.\n");
}

TEST_F(Dta, ExportsWhatThePayerCanOpenAndGoesOnAfterAFailure) {
  for (const auto& [name, ik] : {std::pair{"A", "1/../../B"}, {"Kasse Nord", "2"}, {"Ohne", "3"}, {"Defekt", "4"}}) {
    add_payer(name, ik);
    practice.add_service(add_patient(ik + std::string(" ")), "2025-12-31", "Bad", 30, "SGB V");
  }
  payer_keys::generate(1);
  payer_keys::generate(2);
  payer_keys::generate(4);
  practice.run("UPDATE dta_keys SET public_key_pem = '*' WHERE payer_id = 4");
  fs::create_directory("DTA_1");
  take(base::files::write(".enc", ""));
  take(base::files::write("x.ENC", ""));

  const auto [log, exported, errors] = dta_export::export_month(december);
  EXPECT_EQ(exported, 1);
  EXPECT_EQ(errors, 3);
  for (const char* line : {"4 DTA-Dokument(e) erstellt.\n", "(IK: 1/../../B)\n    Fehler: Der Dateiname ",
                           "  - Kostenträger: Kasse Nord (IK: 2)\n    Exportiert: DTA_2_Kasse Nord_",
                           "    Kein aktiver Schlüssel für IK 3. Überspringe.\n",
                           "    Fehler: Ungültiger RSA Public Key: ", "\n\nZusammenfassung: 1 exportiert, 3 Fehler\n"})
    EXPECT_TRUE(holds(log, line)) << log;
  const auto files = dta_export::exported_files();
  ASSERT_EQ(files.size(), 1u);

  const std::string file = base::files::read(files[0].name).value();
  EXPECT_EQ(files[0].size, file.size());
  EXPECT_EQ(file.substr(0, 2), std::string("\1\0", 2));
  take(base::files::write("wrapped", file.substr(2, 256)));
  const std::string key = support::shell(
                              "openssl pkeyutl -decrypt -in wrapped -inkey DTA_private_key_payer_2.pem "
                              "-pkeyopt rsa_padding_mode:oaep -pkeyopt rsa_oaep_md:sha256 -pkeyopt rsa_mgf1_md:sha256")
                              .output;
  EXPECT_TRUE(base::crypto::aes_gcm_decrypt(key, file.substr(258, 12), file.substr(270))
                  .value()
                  .ends_with("NSAT  00000002000000001500\r\n"));

  const std::string alone = dta_export::export_month(december, "2").log;
  EXPECT_TRUE(holds(alone, "1 DTA-Dokument(e) erstellt. Nur für IK 2, 3 weitere(s) ausgelassen.\n")) << alone;
  EXPECT_TRUE(alone.ends_with("1 exportiert, 0 Fehler\n")) << alone;
  EXPECT_NE(base::files::read(files[0].name).value().substr(258), file.substr(258));
}

TEST_F(Dta, TellsAndCountsTheErrorsOfWhatItExportsEachOnce) {
  add_payer("Kasse Nord", "2");
  payer_keys::generate(1);
  const std::int64_t patient = add_patient("2");
  practice.run("UPDATE patients SET insurance_id = ''");
  for (int visit = 0; visit < 3; ++visit) practice.add_service(patient, "2025-12-31", "Bad", 30, "SGB V");
  practice.add_service(99, "2025-12-31", "Bad", 5, "SGB V");
  const auto [log, exported, errors] = dta_export::export_month(december);
  EXPECT_TRUE(
      log.starts_with("Generiere DTA-Dokumente für 12.2025 ...\n"
                      "✗ Patient 'Eva Müller' hat keine Versicherten-ID (KVNR).\n"
                      "✗ Leistung #4 verweist auf nicht existierenden Patienten #99.\n"
                      "1 DTA-Dokument(e) erstellt.\n"))
      << log;
  EXPECT_TRUE(log.ends_with("1 exportiert, 2 Fehler\n")) << log;
  EXPECT_EQ(std::pair(exported, errors), std::pair(1, 2));
}

TEST_F(Dta, BillsEachPatientToOnePayerAndNamesWhoIsLeftOutOrInDoubt) {
  for (const auto& [name, ik] : {std::pair{"A / B", "1"}, {"C", "1"}, {"D", "2"}, {"Ohne", ""}}) add_payer(name, ik);
  const std::tuple<const char*, const char*, const char*> patients[] = {
      {"1", "C", "Passt"}, {"1", "D", "Uneins"}, {"9", "D", "Name"}, {"", "Ohne", "Fehlt"}, {"", "", "Privat"}};
  for (const auto& [ik, insurer, last_name] : patients) {
    const std::int64_t id = add_patient(ik, insurer);
    practice.run(fmt::format("UPDATE patients SET last_name = '{}' WHERE id = {}", last_name, id));
    practice.add_service(id, "2025-12-31", "Bad", 10, id == 5 ? "Privat" : "SGB XI");
  }
  payer_keys::generate(1);
  payer_keys::generate(3);
  const std::string findings =
      "✗ Patient 'Eva Fehlt' (Krankenkasse: Ohne) gehört zu keinem Kostenträger mit IK und fehlt im Export.\n"
      "! Patient 'Eva Uneins': IK und Krankenkasse gehören zu verschiedenen Kostenträgern. Abgerechnet wird mit A / B "
      "(IK: 1).\n";
  EXPECT_TRUE(holds(dta_export::check(december), findings)) << dta_export::check(december);
  const std::string log = dta_export::export_month(december).log;
  EXPECT_TRUE(holds(log, findings + "2 DTA-Dokument(e) erstellt.\n")) << log;
  EXPECT_TRUE(log.ends_with("2 exportiert, 1 Fehler\n")) << log;

  // Another month has files of its own.
  practice.run("UPDATE care_services SET service_date = '2025-11-30'");
  dta_export::export_month(date::year(2025) / 11);
  std::string names;
  for (const auto& file : dta_export::exported_files()) names += file.name + "\n";
  const std::string today = base::text::replace_all(base::dates::shown(base::dates::today()), ".", "");
  EXPECT_EQ(names, fmt::format("DTA_2_D_{0}_2025-12.enc\nDTA_2_D_{0}_2025-11.enc\nDTA_1_A _ B_{0}_2025-12.enc\n"
                               "DTA_1_A _ B_{0}_2025-11.enc\n",
                               today));
}

TEST_F(Dta, GoesToTheActivePayerHoweverNamesAndNumbersAreWritten) {
  for (const auto& [name, ik] :
       {std::pair{"AOK NordWest", "1"}, {"AOK NordWest", " 109 519\u00A0005"}, {"Alt", "7"}, {"ALT", "8"}})
    add_payer(name, ik);
  practice.run("UPDATE payers SET active = 0 WHERE id <> 2");
  practice.add_service(add_patient("1", "aok nordwest"), "2025-12-31", "Bad", 10, "SGB XI");
  const std::int64_t moved = add_patient("109519 005");
  practice.add_service(moved, "2025-12-31", "Bad", 10, "SGB XI");
  practice.run("UPDATE patients SET insurance_id = 'A123 456 780'");
  practice.add_service(add_patient("", "ALT"), "2025-12-31", "Bad", 10, "SGB XI");
  payer_keys::generate(2);
  const std::string log = dta_export::export_month(december, "109 519 005").log;
  EXPECT_TRUE(holds(log,
                    "! Patient 'Eva Müller': Es gibt nur einen inaktiven Kostenträger, Alt (IK: 7). Abgerechnet "
                    "wird mit ihm.\n1 DTA-Dokument(e) erstellt. Nur für IK 109519005, "))
      << log;
  EXPECT_TRUE(holds(log, "Exportiert: DTA_109519005_AOK NordWest_")) << log;

  const auto batch = dta::generate_batch(take(db::with_store(&db::patient_db::PatientDb::get_all<dta::Patient>)),
                                         {{.patient_id = moved, .billing_category = "SGB XI"}},
                                         take(db::with_store(&db::payer_db::PayerDb::get_all)), december / 31);
  ASSERT_EQ(batch.size(), 1u);
  EXPECT_EQ(batch[0].records[0].substr(0, 16), "DB02  A123456780");
}

TEST_F(Dta, LeavesTheInvoicesOfPrivatelyInsuredPatientsToThem) {
  for (const auto& [name, ik, art] : {std::tuple{"Gesetzlich", "1", "gesetzlich"},
                                      {"Privat", "2", "privat"},
                                      {"Ohne IK", "", "privat"},
                                      {"Selbstzahler", "", "privat"},
                                      {"Amt", "3", "beihilfe"}})
    take(db::with_store(&db::payer_db::PayerDb::insert, dta::Payer{.name = name, .ik_number = ik, .art = art}));
  for (const auto& [ik, insurer] : {std::pair{"2", "Gesetzlich"}, {"", "Ohne IK"}, {"3", ""}, {"1", "selbstzahler"}})
    practice.add_service(add_patient(ik, insurer), "2025-12-31", "Bad", 10, "SGB XI");
  practice.add_service(add_patient("1"), "2025-12-31", "Begleitung", 10, "Privat");
  std::string findings;
  for (const char* insurer : {"Privat", "Ohne IK", "Amt", "Selbstzahler"})
    findings += fmt::format(
        "! Patient 'Eva Müller' ist privat versichert ({}), bekommt die Rechnung selbst und fehlt im Export.\n",
        insurer);
  EXPECT_EQ(dta_export::check(december),
            "Prüfung für 12.2025 ...\n" + findings + "5 Leistungen im Zeitraum gefunden.\n");
  EXPECT_TRUE(
      dta_export::export_month(december).log.ends_with(findings + "Keine Leistungen für DTA-Export gefunden.\n"));
}

TEST_F(Dta, PrivateKeyIsWrittenForItsOwnerAndOnlyWhenStored) {
  EXPECT_TRUE(payer_keys::generate(1).log.starts_with("Fehler beim Speichern: "));
  const fs::path file = "DTA_private_key_payer_1.pem";
  EXPECT_FALSE(fs::exists(file));
  add_payer("Kasse Nord", "2");
  take(base::files::write(file, "readable by all"));
  ASSERT_TRUE(payer_keys::generate(1).success);
  ASSERT_TRUE(payer_keys::generate(1).success);
  EXPECT_EQ(fs::status(file).permissions(), fs::perms::owner_read | fs::perms::owner_write);
  EXPECT_EQ(practice.rows("SELECT is_active, payer_name, ik_number FROM dta_keys"), "0|Kasse Nord|2\n1|Kasse Nord|2");

  EXPECT_EQ(payer_keys::export_public_key(1).log, "Public Key exportiert: DTA_public_key_payer_1_Kasse_Nord.pem\n");
  EXPECT_EQ(base::files::read("DTA_public_key_payer_1_Kasse_Nord.pem").value(),
            support::shell("openssl rsa -RSAPublicKey_out 2>/dev/null <" + file.string()).output);
  practice.run("UPDATE dta_keys SET payer_name = 'a/../b'");
  EXPECT_EQ(payer_keys::export_public_key(1).log, "Public Key exportiert: DTA_public_key_payer_1_a_.._b.pem\n");
}

TEST_F(Dta, ANewKeyPairKeepsEveryEarlierPrivateKey) {
  add_payer("Kasse Nord", "2");
  ASSERT_TRUE(payer_keys::generate(1).log.starts_with("Schlüsselpaar generiert"));
  const std::string said = "Bisheriger privater Schlüssel aufbewahrt: ";
  std::vector<std::pair<std::string, std::string>> copies;
  for (int round = 0; round < 2; ++round) {
    const std::string before = take(base::files::read("DTA_private_key_payer_1.pem"));
    const std::string log = payer_keys::generate(1).log;
    ASSERT_TRUE(log.starts_with(said + "DTA_private_key_payer_1_2")) << log;
    copies.emplace_back(log.substr(said.size(), log.find('\n') - said.size()), before);
  }
  for (const auto& [file, key] : copies) {
    EXPECT_EQ(base::files::read(file), key);
    EXPECT_EQ(fs::status(file).permissions(), fs::perms::owner_read | fs::perms::owner_write);
  }
}

TEST_F(Dta, KeysAreReplacedAndDeletedWhollyOrNotAtAll) {
  add_payer("Kasse", "1");
  add_payer("Ohne", "2");
  const auto import = [](const std::string& text) {
    take(base::files::write("key", text));
    return payer_keys::import_public_key(1, "key");
  };
  const auto made = [](const std::string& command) { return support::shell(command + " 2>/dev/null").output; };
  take(base::files::write("own.pem", made("openssl genrsa 3072")));
  const std::string pkcs1 = made("openssl rsa -in own.pem -RSAPublicKey_out");
  const std::string usual = made("openssl pkey -in own.pem -pubout");
  ASSERT_TRUE(usual.starts_with("-----BEGIN PUBLIC KEY"));
  ASSERT_TRUE(import(pkcs1).success);
  EXPECT_TRUE(holds(import(usual).success->text, " von Kasse "));
  EXPECT_EQ(practice.rows("SELECT count(DISTINCT public_key_pem) FROM dta_keys"), "1");
  EXPECT_EQ(payer_keys::describe({})->text, "• #1 Kasse (IK: 1)\no #2 Ohne (IK: 2)");

  // An earlier import stored it as it came.
  practice.run("UPDATE dta_keys SET public_key_pem = '" + usual + "' WHERE is_active");
  EXPECT_EQ(take(db::with_store(&db::dta_keys_db::DTAKeysDb::get_active_key_for_payer, 1))->public_key_pem, pkcs1);

  const std::pair<std::string, const char*> refused[] = {
      {"BEGIN RSA PRIVATE KEY", "Ungültiges PEM-Format: Kein RSA Public Key erkannt.\n"},
      {"BEGIN PUBLIC KEY\xFF", "Fehler beim Lesen der Datei: "},
      {"BEGIN PUBLIC KEY", "Die Datei enthält keinen brauchbaren RSA-Schlüssel: "},
      {made("openssl genpkey -algorithm ED25519 | openssl pkey -pubout"), "Die Datei enthält keinen brauchbaren"},
      {made("openssl genrsa 1024 | openssl rsa -pubout"), "Der RSA-Schlüssel ist zu kurz: 1024 Bit"}};
  for (const auto& [text, said] : refused) EXPECT_TRUE(import(text).log.starts_with(said)) << import(text).log;
  practice.run("CREATE TRIGGER no BEFORE INSERT ON dta_keys BEGIN SELECT raise(ABORT, 'no'); END");
  EXPECT_EQ(import(usual).log, "Fehler beim Speichern: no\n");
  auto offices = take(db::billing_channel_db::KassenanbindungDb::open());
  take(offices.annahmestelle_einfuegen({.betriebsnummer = "12345678", .dta_key_id = 2}));
  EXPECT_EQ(payer_keys::delete_all(1).log, "Datenbankfehler: FOREIGN KEY constraint failed\n");
  EXPECT_EQ(practice.rows("SELECT key_type, is_active FROM dta_keys"), "RSA-3072|0\nRSA-3072|1");
  take(offices.annahmestelle_schluessel_setzen(1, {}));
  EXPECT_EQ(payer_keys::delete_all(1).log, "Schlüssel für Kostenträger #1 gelöscht.\n");
  EXPECT_EQ(practice.rows("SELECT * FROM dta_keys"), "");
}
