#include <gtest/gtest.h>

#include "base/crypto.h"
#include "gkv/auftragssatz.h"
#include "gkv/cms.h"
#include "gkv/dateiname.h"
#include "gkv/leistungsbereich.h"
#include "gkv/nutzdaten.h"
#include "models/rueckmelde.h"
#include "models/stammdaten.h"
#include "support/bytes.h"

using namespace gkv;
using support::bytes;
using support::refusal;

namespace {

std::string blanks(std::size_t count) { return std::string(count, ' '); }
const tp5::Vosz vorlauf{"EPFL0", "12345678", "87654321", "20260101", 7, "Müller"};

}  // namespace

TEST(GkvFormats, PayloadFileByteForByte) {
  const nutzdaten::Abrechnungsdatensatz satz{"R1",       "B", "G", "20260102", "20260103",
                                             "20260104", "K", "P", 12345,      "07 §"};
  const std::string kopf = "EPFL012345678       87654321       20260101000007";
  EXPECT_EQ((nutzdaten::Nutzdatendatei{vorlauf, {satz}}.kodieren().value()),
            "VOSZ" + kopf + "M\xFCller" + blanks(44) + "01\r\n" +  //
                "DSKTEPFL0R1        B              G              202601022026010320260104K         P     000012345" +
                "07 \xA7" + blanks(114) + "\r\n" +  //
                "NCSZ" + kopf + "0000000101\r\n");
}

TEST(GkvFormats, NothingIsCutOrReplaced) {
  const auto line = [](const nutzdaten::Abrechnungsdatensatz& satz) {
    return refusal(nutzdaten::Nutzdatendatei{vorlauf, {satz}}.kodieren());
  };
  EXPECT_EQ(line({.betr = 999'999'999, .lfz = "ä" + blanks(117)}), "(no error)");
  EXPECT_EQ(line({.rgnr = "\"äöü\"\n12345", .lfz = blanks(119)}),
            R"(Der Wert für das Feld RGNR ist zu lang: "\"äöü\"\n12345" überschreitet die Breite 10 und darf nicht )"
            "gekürzt werden.");
  EXPECT_EQ(line({.rgnr = blanks(11), .betr = -1}), R"(Das Feld BETR darf nur Ziffern enthalten, gefunden: "-1".)");
  EXPECT_EQ(line({.betr = 4'294'967'297}), R"(Das Feld BETR darf nur Ziffern enthalten, gefunden: "4294967297".)");
  EXPECT_EQ(line({.lfz = "ä€"}), "Das Zeichen '€' an Position 99 ist im Zeichensatz ISO-8859-1 nicht darstellbar.");
  EXPECT_EQ(refusal(auftragssatz::Auftragssatz{.datei_bezeichnung = "€"}.kodieren()),
            "Das Zeichen '€' an Position 318 ist im Zeichensatz ISO-8859-1 nicht darstellbar.");
}

TEST(GkvFormats, ServiceAreas) {
  using namespace leistungsbereich;
  EXPECT_EQ(mit_leistungsbereich("07Pflege", "SGB XI §39/§42"), "07 07Pflege");
  EXPECT_EQ(mit_leistungsbereich("08 Pflege", "SGB XI §42"), "08 Pflege");
  EXPECT_EQ(mit_leistungsbereich("08 Pflege", "SGB XI §37.3"), "09 08 Pflege");
  EXPECT_EQ(mit_leistungsbereich("Pflege", "SGB XI"), "Pflege");
  EXPECT_EQ(kennung_von_text("  10\tEntlastung"), "10");
  EXPECT_EQ(kennung_von_text("07"), "07");
  for (const char* text : {"07Pflege", "7 Pflege", "11 Pflege", ""}) EXPECT_FALSE(kennung_von_text(text)) << text;
}

TEST(GkvFormats, FileNamesAndMasterData) {
  using dateiname::Dateiname;
  const auto read = [](const char* name) { return refusal(Dateiname::zerlegen(name, {"EPFL"})); };
  const auto written = [](const Dateiname& name) { return refusal(name.zusammensetzen()); };
  EXPECT_EQ((Dateiname{'T', "PFU", 0, 99}.zusammensetzen().value()), "TPFU0099");
  EXPECT_EQ(Dateiname::zerlegen("EPFL1+12", {"TPFL", "EPFL"}).value(), (Dateiname{'E', "PFL", 1, 12}));
  EXPECT_EQ(read("EPFL100"),
            "Die Datei entspricht nicht der Namenskonvention: 7 Zeichen statt 8 (z. B. EDUA0xxx / ESOL0xxx)!");
  const std::pair<std::string, const char*> cases[] = {
      {read("ÄPFL1001"), "Kennzeichen 'Ä'"},
      {read("EPFÜ1001"), "Präfix 'EPFÜ'"},
      {read("EPFLä001"), "Versionsziffer 'ä'"},
      {read("EPFL1-01"), "Nummer '-01'"},
      {written({'X', "PFL"}), "Kennzeichen 'X'"},
      {written({'E', "PF"}), "Präfix 'EPF'"},
      {written({'E', "PFL", 10}), "Versionsziffer '?'"},
      {refusal(models::stammdaten::verfahrensmerkmal("PFLX", true, 0)), "gefunden: \"PFLX\"."},
      {refusal(models::stammdaten::verfahrensmerkmal("PFL", true, 12)), "gefunden: 12."},
      {refusal(models::stammdaten::betriebsnummer_validieren("1234567 ")), "gefunden: \"1234567 \"."}};
  for (const auto& [said, part] : cases) EXPECT_NE(said.find(part), said.npos) << said;
}

TEST(GkvFormats, EnvelopeLayoutAndFreshKeys) {
  const std::string pem = base::crypto::RsaPrivateKey::generate()->public_key().pkcs1_pem().value();
  const std::string payload = "ab\r\n" + blanks(26) + "\r\n";
  const cms::Umschlag first = cms::bauen("EPFL0001", bytes("00 09"), pem, payload).value();
  const std::string head = bytes(
      "30 82 019B 06 09 2A864886F70D010703 A0 82 018C 30 82 0188 02 01 03 A1 82 0121 30 82 011D 02 01 00"
      "30 05 0500 020109 30 0D 06 09 2A864886F70D010101 0500 04 82 0100");
  const std::string middle = bytes("30 5E 06 09 2A864886F70D010701 30 0D 06 09 608648016503040207 0500 A0 42 04 40");
  EXPECT_EQ(first.daten.substr(0, head.size()), head);
  EXPECT_EQ(first.daten.substr(head.size() + 256, middle.size()), middle);
  EXPECT_EQ(first.umschlag_groesse, head.size() + 256 + middle.size() + 64);
  EXPECT_EQ(first.satzlaenge, 26u);

  // Without markers, with other line ends and without its "=": still the key.
  std::string sheet = " \r\n" + pem.substr(pem.find('\n'), pem.find("-----END") - pem.find('\n'));
  sheet.insert(20, "\t\r\n ");
  const cms::Umschlag second = cms::bauen("EPFL0001", bytes("00 09"), sheet, payload).value();
  for (const std::size_t from_end : {16, 64})  // the last block and the IV
    EXPECT_NE(second.daten.substr(second.daten.size() - from_end, 16),
              first.daten.substr(first.daten.size() - from_end, 16));

  const auto refused = [&](std::string_view key) { return refusal(cms::bauen("N", "1", key, "x")); };
  EXPECT_TRUE(refused("AA*A").ends_with("unerwartetes Format: der Schlüssel ist nicht als Base64 kodiert"));
  EXPECT_TRUE(refused("AAAAA").starts_with("Das Empfängerkennblatt hat ein unerwartetes Format: PKCS#1-Lesefehler: "));
  EXPECT_EQ(
      refused(base::crypto::RsaPrivateKey::generate(1024)->public_key().pkcs1_pem().value()),
      "Der Schlüsselsatz der Annahmestelle ist zu klein: 32 Byte brauchen, 117 passen — ein Schlüssel ab 2048 Bit "
      "ist erforderlich.");
  support::for_each_damaged(pem, 2000, [&](std::string_view damaged) {
    EXPECT_TRUE(!cms::bauen("N", cms::serialnummer_aus_dem_pem(damaged), damaged, "x") || damaged.size() > 390);
  });

  EXPECT_EQ(cms::serialnummer_aus_dem_pem(" -----99\na1b2\n3456789"), bytes("01 02 03 04 05 06 07 08"));
  EXPECT_EQ(cms::serialnummer_aus_dem_pem("12345"), bytes("5994471abb01112a"));
}

TEST(GkvStates, FollowFromTheHistory) {
  using namespace models::rueckmelde;
  using enum Aktion;
  using enum Kanalzustand;
  const auto ok = [](Aktion aktion) { return RueckmeldeEintrag{Ergebnis::erfolgreich, aktion}; };
  const auto bad = [](Aktion aktion) { return RueckmeldeEintrag{Ergebnis::fehl_geschlagen, aktion}; };
  // What follows once the file has been packed and sent.
  const std::pair<std::vector<RueckmeldeEintrag>, Kanalzustand> cases[] = {
      {{ok(archiviert), ok(verpackt), ok(zertifikat_fehler), {Ergebnis::ignoriert, server_angenommen}},
       in_uebertragung},
      {{bad(gesendet), bad(erneut_gesendet)}, transport_fehlgeschlagen},
      {{bad(server_angenommen), ok(erneut_gesendet), ok(server_angenommen)}, zugestellt},
      {{bad(gesendet), ok(status_abgefragt), ok(erneut_gesendet)}, status_anfrage_offen},
      {{ok(server_angenommen), ok(status_abgefragt)}, status_anfrage_offen},
      {{ok(server_angenommen), ok(nutzdaten_bestaetigt)}, verarbeitet},
      {{ok(server_angenommen), bad(quittung_empfangen), ok(nutzdaten_bestaetigt)}, inhalt_abgelehnt},
      {{ok(server_angenommen), bad(quittung_empfangen), ok(archiviert)}, abgeschlossen},
      {{bad(zertifikat_fehler), ok(verpackt), ok(server_angenommen)}, sende_blockiert}};
  for (auto [history, expected] : cases) {
    history.insert(history.begin(), {ok(verpackt), ok(gesendet)});
    EXPECT_STREQ(bezeichnung(ableiten(history)), bezeichnung(expected));
    EXPECT_EQ(uebersichtszustand(history, 5),
              expected == transport_fehlgeschlagen ? fehlgeschlagen_endgueltig : expected);
  }
}
