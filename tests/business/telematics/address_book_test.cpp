#include <gtest/gtest.h>

#include "base/files.h"
#include "business/telematics/kim_registry.h"
#include "business/telematics/kostentraeger.h"
#include "support/data_folder.h"
#include "support/http_server.h"
#include "support/telematics.h"

namespace {

using namespace business::kim_registry;
using namespace business::kostentraeger;
using support::refusal;
using Payers = std::vector<Kostentraeger>;

base::Result<Payers> read(const std::string& bytes) { return parse(bytes, erkenne_format(bytes)); }

std::string found(const std::string& text = "") {
  std::string listed;
  for (const auto contacts = db::with_store(&KimRegistry::find, text).value(); const KimContact& one : contacts)
    listed += fmt::format("[{} {} {} {}]", one.telematik_id, one.name, one.contact_type, one.kim_address);
  return listed;
}

TEST(PayerFile, IsReadInEitherLayout) {
  EXPECT_EQ(read("12 345 678 90;Kasse\r\n \n 101-575-519\t\xa0S\xfc"
                 "d; West \ts\tp\to\tt\tv\tmehr")
                .value(),
            (Payers{{"1234567890", "Kasse"}, {"101575519", "Süd; West", "s", "p", "o", "t", "v"}}));
  const std::string line = "101575519 K\xf6ln" + fmt::format("{:36}{:40}50667{:40}0220240101", "", "Weg 1", "Ort");
  EXPECT_EQ(read(line + "\r\n" + line + "; mehr").value(),
            Payers(2, {"101575519", "Köln", "Weg 1", "50667", "Ort", "02", "20240101"}));

  const std::pair<std::string, std::string> cases[] = {
      {"IK;NAME", "Zeile 1: IK 'IK' ist keine 10-stellige Kennziffer"},
      {"101575519X;a", "Zeile 1: IK '101575519X' ist keine 10-stellige Kennziffer"},
      {"101575519;a\n 12345678901;b", "Zeile 2: IK ' 12345678901' ist keine 10-stellige Kennziffer"},
      {"\n\n" + line.substr(1) + "\r\n", "Zeile 3 zu kurz: 144 Zeichen, 145 erwartet"}};
  for (const auto& [bytes, error] : cases) EXPECT_EQ(refusal(read(bytes)), error);
}

TEST(KimAddressBook, TakesThePayersOfAFileUpToOneThatIsRefused) {
  const support::DataFolder folder;
  const auto import = [&](const std::string& bytes) {
    base::take(base::files::write(folder.path() / "payers", bytes));
    return import_payers(folder.path() / "payers");
  };
  EXPECT_TRUE(refusal(import("111111111;Alt\n2;Falsch")).starts_with("Kostenträgerdatei: Zeile 2"));
  EXPECT_EQ(found(), "");
  EXPECT_EQ(import("111111111;Alt\n222222222;Zeta\n111111111;alpha\n222222222"), 3U);
  EXPECT_EQ(found(), "[IK:222222222 Zeta krankenkasse ][IK:111111111 alpha krankenkasse ]");
  EXPECT_EQ(found("ZET"), found("222222222"));
  EXPECT_EQ(found("22222222"), "");

  folder.database().exec(
      "CREATE TRIGGER full BEFORE INSERT ON kim_addresses WHEN new.name = 'Neu B' BEGIN SELECT raise(ABORT, 'voll'); "
      "END");
  EXPECT_EQ(refusal(import("333333333;Neu A\n444444444;Neu B\n555555555;Neu C")), "Speichern: voll");
  EXPECT_EQ(found("Neu"), "[IK:333333333 Neu A krankenkasse ]");
}

TEST(KimAddressBook, AsksTheDirectory) {
  const support::DataFolder folder;
  support::HttpServer directory;
  setenv("KX_TI_VZD_URL", (directory.url() + "/vzd/").c_str(), 1);
  const auto answered = [&](const std::string& body, int status = 200) {
    directory.answer("GET /vzd/entries?telematikID=3+1&domainID=&entryType=5", body, status);
    return refusal(add_from_directory(" 3 1 "));
  };
  EXPECT_EQ(answered(R"([{"telematikID":"3 10"}])"), "Telematik-ID im VZD nicht gefunden.");
  EXPECT_EQ(answered("[1]"), "VZD-Abfrage fehlgeschlagen: VZD-Eintrag ist kein Objekt");
  EXPECT_EQ(answered("1"), "VZD-Abfrage fehlgeschlagen: unerwartete VZD-Antwort");
  EXPECT_EQ(answered(R"({"error":"Wartung"})"), "VZD-Abfrage fehlgeschlagen: VZD meldet Fehler: Wartung");
  EXPECT_EQ(answered("", 500), "VZD-Abfrage fehlgeschlagen: VZD antwortete mit HTTP 500 Internal Server Error");
  EXPECT_EQ(found(), "");

  answered(
      R"([{}, {"telematikID":"3 1","displayName":"Haus Über See","organization":"PFLEGEdienst","domainID":"Kim.De"}])");
  EXPECT_EQ(answered(R"({"telematikID":"3 1"})"), "VZD-Abfrage fehlgeschlagen: VZD-Eintrag ohne Namen");
  EXPECT_EQ(found(), "[3 1 Haus Über See pflegedienst haus-über-see@Kim.De]");
  answered(R"({"telematikID":"3 1","displayName":"Kasse"})");
  EXPECT_EQ(found(), "[3 1 Kasse krankenkasse 3 1]");

  setenv("KX_TI_VZD_URL", "", 1);
  EXPECT_EQ(refusal(add_from_directory("3 1")), "VZD: VZD-URL ist nicht konfiguriert");
}

}  // namespace
