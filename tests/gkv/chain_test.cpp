#include <future>

#include <gtest/gtest.h>

#include "base/files.h"
#include "business/admin/approval_apply.h"
#include "business/billing/payer_keys.h"
#include "db/payer_db.h"
#include "db/restore_lock.h"
#include "db/settings_db.h"
#include "gkv/berichte.h"
#include "gkv/uebermittlung.h"
#include "support/bytes.h"
#include "support/envelope.h"
#include "support/invoices.h"

using namespace db::billing_channel_db;
using namespace gkv::uebermittlung;
using base::take;
using support::refusal;

namespace {

// Channel 1 takes Eva Adler's invoice of two lines to the office Nord, which has no key yet.
class GkvChannel : public testing::Test {
 protected:
  GkvChannel() {
    data_dir::init();
    auto patient = support::patient("Adler");
    patient.insurance_id = " A123456789 ";
    practice.add_invoice(practice.add(patient), "2025-03", "SGB XI §39", {12.345, 0.29});
    store.seed_verfahren();
    take(store.annahmestelle_einfuegen(
        {.betriebsnummer = "87654321", .name = "Nord", .empfaenger_email = "n@b.invalid"}));
    take(store.kanal_anlegen(1, 1, "smtp", "+7", "042"));
  }
  std::string channel(const std::string& columns) {
    return practice.rows("SELECT " + columns + " FROM tbl_invoice_channel WHERE id = 1");
  }

  support::Practice practice;
  KassenanbindungDb store = take(KassenanbindungDb::open());
};

class GkvChain : public GkvChannel {
 protected:
  GkvChain() {
    take(db::with_store(&db::payer_db::PayerDb::insert, models::payer::Payer{.name = "Kasse"}));
    business::payer_keys::generate(1);
    take(store.annahmestelle_schluessel_setzen(1, 1));
  }
  static base::Result<Kettenbericht> run() { return Uebermittler::open().value().kette_durchlaufen("a/b", 1); }
  static support::Outcome tp5(const std::string& arguments) {
    return support::shell("env -u DISPLAY '" + support::program() + "' tp5 " + arguments);
  }
};

}  // namespace

TEST_F(GkvChannel, CountsFailedTransportsAndKeepsItsTimes) {
  const auto record = [&](Aktion aktion, Ergebnis ergebnis = Ergebnis::erfolgreich) {
    take(store.aktion_aufzeichnen(1, aktion, ergebnis));
  };
  record(Aktion::verpackt);
  record(Aktion::gesendet);
  practice.run("UPDATE tbl_invoice_channel SET gesendet_am = '2020-01-02T03:04:05.678', letzte_fehler = 'alt'");
  practice.run("INSERT INTO tbl_invoice_action VALUES (NULL, 1, 'Server_angenommen', 'erfolgreich', '', NULL)");
  record(Aktion::gesendet);
  record(Aktion::gesendet, Ergebnis::ignoriert);
  record(Aktion::technischer_fehler);
  EXPECT_EQ(channel("zustand, versuche, transport_ergebnis, letzte_fehler IS NULL"), "in_uebertragung|0|ignoriert|1");
  EXPECT_EQ(store.kanal(1).value()->gesendet_am, base::dates::parse_datetime("2020-01-02 03:04:05"));
  for (int attempt = 0; attempt < 4; ++attempt) record(Aktion::gesendet, Ergebnis::fehl_geschlagen);
  EXPECT_EQ(channel("zustand"), "transport_fehlgeschlagen");
  record(Aktion::erneut_gesendet, Ergebnis::fehl_geschlagen);
  EXPECT_EQ(channel("zustand, versuche"), "fehlgeschlagen_endgueltig|5");
  EXPECT_EQ(store.zustand_abgeleitet(1).value(), Kanalzustand::transport_fehlgeschlagen);
}

TEST_F(GkvChannel, RecordsAllOfAnActionOrNothing) {
  practice.run(
      "CREATE TRIGGER no BEFORE UPDATE OF zustand ON tbl_invoice_channel BEGIN SELECT raise(ABORT, 'no'); END");
  EXPECT_FALSE(store.aktion_aufzeichnen(1, Aktion::gesendet, Ergebnis::fehl_geschlagen));
  EXPECT_EQ(channel("versuche, (SELECT count(*) FROM tbl_invoice_action)"), "0|0");
}

TEST_F(GkvChannel, SequenceNumbersRiseAndGoRound) {
  const std::pair<const char*, const char*> steps[] = {{"abc", "008"}, {"003", "008"}, {"1000", "008"},
                                                       {"998", "999"}, {"999", "001"}, {"001", "002"}};
  for (const auto& [added, next] : steps) {
    take(store.kanal_anlegen(1, 1, "smtp", added));
    EXPECT_EQ(store.naechste_folgenummer().value(), next) << added;
  }
}

TEST_F(GkvChannel, KeepsItsPatient) {
  EXPECT_FALSE(db::patient_db::delete_with_records(*take(db::open_connection(data_dir::db_path())), 1));
  EXPECT_EQ(practice.rows("SELECT count(*) FROM patients, invoices, invoice_items, care_services"), "4");
}

TEST_F(GkvChannel, OverviewSaysWhySendingIsBlockedWithoutWaitingForAWriter) {
  const auto summary = [] { return gkv::berichte::uebersicht().value().zusammenfassung; };
  EXPECT_EQ(summary(), "Senden blockiert — kein eigenes Zertifikat eingerichtet");
  take(store.zertifikat_einfuegen({.zustand = "anders"}));
  take(store.zertifikat_einfuegen({.zustand = "fertig_konfiguriert", .ablauf_warnung = true}));
  EXPECT_EQ(summary(), "Senden blockiert — Fertig eingerichtet  Mindestens ein Zertifikat läuft bald ab.");
  for (const char* passed : {" 2026-01-31", "1.2.2026"}) {
    take(store.zertifikat_einfuegen({.zustand = "fertig_konfiguriert", .gueltig_bis = passed}));
    EXPECT_TRUE(summary().starts_with("Senden blockiert — Zertifikat abgelaufen")) << passed;
    practice.run("UPDATE tbl_certificate SET zustand = 'abgelaufen', gueltig_bis = NULL WHERE id > 2");
  }
  take(store.zertifikat_einfuegen({.zustand = "fertig_konfiguriert", .gueltig_bis = "31.12.9999"}));
  practice.run("BEGIN IMMEDIATE");
  EXPECT_TRUE(summary().starts_with("Senden möglich · 1 Kanal/Kanäle in der Übersicht · 1 Annahmestellen registriert"));
}

TEST_F(GkvChannel, InvoiceLinesAreMadeToFit) {
  const auto first = [&](const std::string& change) {
    practice.run(change);
    return rechnungspositionen(store, 1).value().at(0);
  };
  for (const auto& [stored, sent] : {std::pair{"INV-2025-03-0042", "2025030042"},
                                     {"INV-2025-11-12345", "251112345"},
                                     {"R-2025/042", "R-2025/042"},
                                     {"INV-2025-11-1234567", "INV-2025-11-1234567"}})
    EXPECT_EQ(first(fmt::format("UPDATE invoices SET invoice_number = '{}'", stored)).rechnungsnummer, sent);
  EXPECT_EQ(first("UPDATE invoices SET patient_insurance = ' B987654321'").versichertennummer, "A123456789");
  EXPECT_EQ(first("UPDATE patients SET insurance_id = ' '").versichertennummer, "B987654321");
  EXPECT_EQ(first("UPDATE invoice_items SET service_type = 'LK 1 – a — €'").text, "07 SGB XI §39 LK 1 - a - € min 30");
  EXPECT_EQ(first("UPDATE invoice_items SET amount = 1e300").betrag_cent, INT64_MAX);
  practice.run("UPDATE invoices SET patient_insurance = 'Kasse Nord'");
  EXPECT_EQ(refusal(rechnungspositionen(store, 1)),
            "Die Rechnung konnte nicht gelesen werden: für Eva Adler ist keine Versichertennummer eingetragen");
}

TEST_F(GkvChannel, SenderProfileIsChecked) {
  const std::tuple<std::string, std::string, std::string> cases[] = {
      {"bbnr", "1234567", "8-stellige Betriebsnummer muss genau 8 Ziffern haben, es sind 7"},
      {"eigner", "1a", "Eigner-Kennung des übermittelnden Dienstes muss aus Ziffern bestehen"},
      {"name", "ä" + std::string(50, 'x'), "Absendername im Vorlaufsatz darf höchstens 50 Zeichen haben, es sind 51"},
      {"gikz", "€",
       "Gläubiger-Identifikationsnummer: Das Zeichen '€' an Position 0 ist im Zeichensatz ISO-8859-1 nicht "
       "darstellbar."}};
  auto settings = take(db::settings_db::SettingsDb::open());
  for (const auto& [key, value, said] : cases) {
    take(settings.set("kxm_absender_" + key, value));
    EXPECT_EQ(Uebermittler::open().error().text,
              "Das Absenderprofil passt nicht: Einstellung kxm_absender_" + key + ": " + said);
    take(settings.set("kxm_absender_" + key, " "));
  }
  take(settings.set("kxm_absender_bbnr", " 12345678 "));
  EXPECT_EQ(Uebermittler::open()->absender().bbnr, "12345678");
  EXPECT_EQ(Uebermittler::open()->absender().eigner, "500000011");
}

TEST_F(GkvChain, LeavesFilesThatTheOfficeCanOpen) {
  const Kettenbericht report = run().value();
  EXPECT_EQ(report.paket.summe_cent, 1264);
  const std::string payload = support::open_envelope("a/b/EPFL0007.dta", "DTA_private_key_payer_1.pem");
  ASSERT_EQ(payload.size(), 172u + 2 * 218);
  const std::string day = payload.substr(39, 8);
  EXPECT_EQ(payload.substr(0, 76), "VOSZEPFL086011111       87654321       " + day + "000007Kestrowandelin Ambulant");
  EXPECT_EQ(payload.substr(107, 131), "DSKTEPFL0202503000186011111       987654321098765" + day +
                                          "2025030120250301A123456789      00000123507 SGB XI \xA7"
                                          "39 Grundpflege min 30 ");
  const std::string envelope = base::files::read("a/b/EPFL0007.dta").value();
  EXPECT_EQ(base::files::read("a/b/archiv/EPFL0007.dta").value(), envelope);
  const std::string order = base::files::read("a/b/EPFL0007.AUF").value();
  EXPECT_EQ(order, fmt::format("5000000100000348000EPFL0042     500000011      dta@kx.invalid 87654321       87654321"
                               "{0:19}EPFL0007   {1}{0:42}0000000000000000608{2:012}I1000303TP50021600000016000"
                               "2{0:10}000000{0:28}{3:44}{4:30}",
                               "", order.substr(115, 14), envelope.size(), "n@b.invalid", "Rechnung 1"));
  EXPECT_EQ(channel("zustand, anfrage_id, antwort_id, bericht_code, quittung_am <= archiviert_am"),
            "abgeschlossen|A86011111000001|EEPFL0007000001|0000|1");

  EXPECT_EQ(run().value().endzustand, Kanalzustand::abgeschlossen);
  EXPECT_EQ(practice.rows("SELECT group_concat(aktion, ' ') FROM tbl_invoice_action WHERE id <= 10"),
            "validiert verpackt gesendet server_angenommen quittung_empfangen nutzdaten_bestaetigt archiviert "
            "validiert verpackt erneut_gesendet");
}

TEST_F(GkvChain, StopsAtTheFirstObstacleAndWritesNothing) {
  // Each obstacle is met before those above it.
  const std::pair<const char*, const char*> cases[] = {
      {"UPDATE tbl_annahmestelle SET empfaenger_email = hex(zeroblob(23))",
       "Das Verpacken schlug fehl: Der Wert für das Feld DATEINAME_PHYSIKALISCH_ODER_EMAIL ist zu lang"},
      {"UPDATE dta_keys SET public_key_pem = '*'", "Das Verpacken schlug fehl: Das Empfängerkennblatt hat"},
      {"UPDATE invoice_items SET amount = 1e7", "Die Rechnung konnte nicht gelesen werden: Das Feld BETR"},
      {"DELETE FROM invoice_items", "Die Rechnung konnte nicht gelesen werden: die Rechnung hat keine Positionen"},
      {"UPDATE tbl_invoice_channel SET datei_folge_nr = '1000'",
       "Die Datei konnte nicht geschrieben werden: Die Datei"},
      {"UPDATE tbl_verfahren SET aktiv = 0", "Die Datenbank meldete: kein aktives Verfahren im Register"},
      {"UPDATE dta_keys SET is_active = 0",
       "Es fehlt ein Empfängerkennblatt: der gebundene Schlüssel 1 ist deaktiviert"},
      {"UPDATE tbl_invoice_channel SET dta_key_id = 9",
       "Es fehlt ein Empfängerkennblatt: der gebundene Schlüssel 9 ist nicht"},
      {"UPDATE tbl_invoice_channel SET dta_key_id = NULL; UPDATE tbl_annahmestelle SET dta_key_id = NULL",
       "Es fehlt ein Empfängerkennblatt: weder Kanal noch Annahmestelle Nord haben"},
      {"DELETE FROM tbl_annahmestelle",
       "Es fehlt ein Empfängerkennblatt: die Annahmestelle 1 des Kanals existiert nicht"}};
  for (const auto& [obstacle, said] : cases) {
    practice.run(obstacle);
    const std::string error = refusal(run());
    EXPECT_TRUE(error.starts_with(said)) << error;
  }
  EXPECT_FALSE(std::filesystem::exists("a"));
  EXPECT_EQ(practice.rows("SELECT aktion, ergebnis FROM tbl_invoice_action WHERE id > 2"), "validiert|fehl_geschlagen");
  EXPECT_EQ(channel("zustand"), "angelegt");
}

TEST_F(GkvChain, KeepsWhatWasDoneWhenTheArchiveCannotBeWritten) {
  take(base::files::make_folder("a/b"));
  take(base::files::write("a/b/archiv", ""));
  EXPECT_TRUE(
      refusal(run()).starts_with("Die Datei konnte nicht geschrieben werden: Archiv a/b/archiv/EPFL0007.dta: "));
  EXPECT_EQ(channel("zustand"), "verarbeitet");
}

TEST_F(GkvChain, ArchivesBesideAnotherChannelOfTheSameNumberAndOverItself) {
  take(run());
  const Kettenbericht first = run().value();
  EXPECT_EQ(first.archiv_pfad, "a/b/archiv/EPFL0007.dta");
  take(store.kanal_anlegen(1, 1, "smtp", "007"));
  const Kettenbericht second =
      Uebermittler::open().value().kette_durchlaufen("a/b", 2, Zweitversand::bestaetigt).value();
  EXPECT_EQ(base::files::read(first.archiv_pfad).value(), first.paket.umschlag.daten);
  EXPECT_EQ(base::files::read("a/b/archiv/kanal-2/EPFL0007.dta").value(), second.paket.umschlag.daten);
}

TEST_F(GkvChain, LeavesWhatWaitsForAnotherInvoiceOrOffice) {
  take(run());
  const std::string waiting = base::files::read("a/b/EPFL0007.dta").value();
  practice.add_invoice(1, "2025-04", "SGB XI", {1});
  take(store.annahmestelle_einfuegen({.betriebsnummer = "12345678", .name = "Süd", .dta_key_id = 1}));
  take(store.kanal_anlegen(2, 1, "smtp", "7"));
  take(store.kanal_anlegen(1, 2, "smtp", "7"));
  const auto sent = [](std::int64_t channel) {
    return Uebermittler::open()->kette_durchlaufen("a/b", channel, Zweitversand::bestaetigt);
  };
  const std::string said = "Die Datei konnte nicht geschrieben werden: a/b/EPFL0007.";
  for (const std::int64_t other : {2, 3}) {
    EXPECT_TRUE(refusal(sent(other)).starts_with(said + "AUF wartet noch")) << refusal(sent(other));
    EXPECT_EQ(base::files::read("a/b/EPFL0007.dta").value(), waiting);
  }
  std::filesystem::remove("a/b/EPFL0007.AUF");
  EXPECT_TRUE(refusal(sent(1)).starts_with(said + "dta wartet noch"));
  std::filesystem::remove("a/b/EPFL0007.dta");
  take(sent(2));
  // As a run leaves it that ends between the two files.
  std::filesystem::remove("a/b/EPFL0007.dta");
  take(sent(2));
}

TEST_F(GkvChain, LetsOneOfTwoProgramsHaveAName) {
  practice.add_invoice(1, "2025-04", "SGB XI", {1});
  take(store.kanal_anlegen(2, 1, "smtp", "7"));
  for (int round = 0; round < 10; ++round) {
    std::filesystem::remove_all("a/b");
    const auto sent = [](std::int64_t channel) { return Uebermittler::open()->bauen_und_verpacken("a/b", channel); };
    auto other = std::async(std::launch::async, sent, 2);
    const auto here = sent(1), there = other.get();
    ASSERT_NE(here.has_value(), there.has_value()) << "round " << round;
  }
}

TEST_F(GkvChain, WaitsForARestore) {
  const auto restoring = take(db::restore_lock::keep_others_out());
  EXPECT_EQ(refusal(run()), refusal(db::restore_lock::keep_restores_out()));
  EXPECT_EQ(refusal(Uebermittler::open()->bauen_und_verpacken("a/b", 1)), refusal(run()));
}

TEST_F(GkvChain, SendsAnInvoiceThroughOneChannelOnlyUnlessSomebodyConfirmsIt) {
  take(store.annahmestelle_einfuegen({.betriebsnummer = "12345678", .name = "Süd", .dta_key_id = 1}));
  take(store.kanal_anlegen(1, 2, "smtp", "8"));
  EXPECT_EQ(gkv::berichte::schon_uebermittelt(2).value(), "");
  take(run());
  take(run());  // the same one again, which replaces its own files
  practice.run("UPDATE tbl_invoice_action SET zeitpunkt = '2026-01-31T08:05:09.123'");
  const std::string first = "Kanal #1 an Nord: 31.01.2026 08:05";
  EXPECT_EQ(gkv::berichte::schon_uebermittelt(2).value(), first);
  EXPECT_EQ(gkv::berichte::kanaele_der_rechnung(1).value(), first + "\nKanal #2 an Süd: noch nicht übermittelt");
  const std::string said = "Die Rechnung wurde schon übermittelt. " + first;
  EXPECT_EQ(refusal(Uebermittler::open()->bauen_und_verpacken("a/b", 2)), said);
  const auto sent = tp5("uebermitteln kestrowandelin.db 2 a/b");
  EXPECT_EQ(sent.code, 1);
  EXPECT_NE(sent.output.find(said), sent.output.npos) << sent.output;
  EXPECT_FALSE(std::filesystem::exists("a/b/EPFL0008.dta"));
  take(Uebermittler::open()->kette_durchlaufen("a/b", 2, Zweitversand::bestaetigt));
}

TEST_F(GkvChain, NeverTakesWhatNoStatutoryInsurerPays) {
  practice.run(
      "INSERT INTO payers (name, ik_number, art, created_at, updated_at) VALUES "
      "('Privat Süd', '168141347', 'privat', '2025-01-01 08:00:00', '2025-01-01 08:00:00'), "
      "('Amt', '', 'beihilfe', '2025-01-01 08:00:00', '2025-01-01 08:00:00')");
  const std::string usual =
      "UPDATE invoices SET status = 'gesendet', category = 'SGB XI', patient_insurance = 'Kasse'; "
      "UPDATE patients SET insurance_company_id = '', insurance_name = 'Kasse';";
  const std::pair<const char*, const char*> cases[] = {
      {"UPDATE invoices SET status = 'storniert'", "storniert"},
      {"UPDATE invoices SET status = 'bezahlt'", "bezahlt"},
      {"UPDATE invoices SET category = 'Selbstzahler'", "private Leistungen"},
      {"UPDATE invoices SET patient_insurance = 'selbstzahler '", "Selbstzahler"},
      {"UPDATE patients SET insurance_company_id = '168141347 '", "privat versichert"},
      {"UPDATE invoices SET patient_insurance = ''; UPDATE patients SET insurance_name = ' AMT'", "privat versichert"},
      {"UPDATE invoices SET patient_insurance = 'amt'", "privat versichert"}};
  for (const auto& [change, said] : cases) {
    practice.run(usual + change);
    EXPECT_NE(refusal(run()).find(said), std::string::npos) << refusal(run());
    EXPECT_NE(refusal(store.kanal_anlegen(1, 1, "smtp", "8")).find(said), std::string::npos) << change;
  }
  EXPECT_FALSE(std::filesystem::exists("a"));
  // She has moved on, and this invoice is still her old insurer's.
  practice.run(usual + "UPDATE patients SET insurance_company_id = '168141347', insurance_name = 'Privat Süd'");
  take(run());
}

TEST_F(GkvChain, RunsFromTheCommandLineWithoutADisplay) {
  const auto sent = tp5("uebermitteln kestrowandelin.db +1");
  EXPECT_EQ(sent.code, 0);
  EXPECT_TRUE(sent.output.ends_with(
      "✅ Archiviert unter uebermittlung/archiv/EPFL0007.dta\n✅ Endzustand des Kanals: Abgeschlossen\n   Das "
      "Programm sendet und empfängt nichts: Annahme und Bestätigung der Annahmestelle sind nur vorgemerkt. Senden Sie "
      "Auftragssatz und Umschlag selbst.\n"))
      << sent.output;

  const std::pair<const char*, const char*> refused[] = {
      {"HILFE", "❌ Unbekannter TP5-Befehl: 'HILFE'\n\nTP5 – Kassenanbindung"},
      {"muster kestrowandelin.db/x", "❌ Zielordner kestrowandelin.db/x konnte nicht angelegt werden: "},
      {"uebermitteln", "❌ Es fehlt der Pfad zur Datenbankdatei.\n   Beispiel: "},
      {"uebermitteln nie.db", "❌ Es fehlt die Kanalnummer"},
      {"uebermitteln nie.db +0", "❌ Die Kanalnummer '+0' ist keine positive Zahl.\n"},
      {"uebermitteln kein/ordner.db 1", "❌ Die Kanaldatenbank 'kein/ordner.db' ist nicht lesbar: "},
      {"uebermitteln neu.db 1",
       "\n\n❌ Die Kette bricht an dieser Stufe ab: Die Datenbank meldete: kein Kanal mit der Id 1"}};
  for (const auto& [arguments, said] : refused) {
    const auto outcome = tp5(arguments);
    EXPECT_EQ(outcome.code, 1) << arguments;
    EXPECT_NE(outcome.output.find(said), std::string::npos) << outcome.output;
  }
  EXPECT_FALSE(std::filesystem::exists("nie.db"));
  EXPECT_TRUE(KassenanbindungDb::open("neu.db")->verfahren_alle().value().empty());
}

TEST_F(GkvChain, SamplesAreTheSameEveryTime) {
  EXPECT_EQ(tp5("muster").code, 0);
  EXPECT_EQ(tp5("muster zwei").code, 0);
  EXPECT_EQ(support::shell("diff -r tests/gkv_fixtures zwei && cat zwei/* | wc -c").output, "592\n");
  EXPECT_EQ(base::files::read("zwei/muster_dbfe.txt").value(),
            fmt::format("{:76}", "DBFENCSZH10 00000001 verarbeitete Datensaetze"));
  EXPECT_EQ(base::files::read("zwei/muster_EPFL1001.AUF").value().substr(171, 60),
            fmt::format("0000000{0:24}I1000303{0:19}0 ", ""));
}

TEST_F(GkvChain, AnApprovedProposalStagesThePackageAndSendsNothing) {
  auto queue = take(db::approval_queue_db::ApprovalQueueDb::open());
  take(queue.propose({.kind = db::approval_queue_db::ApprovalKind::Billing, .payload_json = R"({"kanal_id":1})"}));
  take(queue.decide(1, true));
  const std::string said = take(business::approval_apply::apply_one(1));
  EXPECT_TRUE(said.starts_with("DTA-Paket gestaggt (Kanal 1): ")) << said;
  EXPECT_NE(said.find(" · 2 Datensätze · 1264 Cent → " + (data_dir::folder() / "dta_ablage/").string()), said.npos)
      << said;
  EXPECT_EQ(std::distance(std::filesystem::directory_iterator(data_dir::folder() / "dta_ablage"), {}), 2);
  EXPECT_EQ(channel("gesendet_am IS NULL"), "1");
}
