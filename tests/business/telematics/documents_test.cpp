#include <gtest/gtest.h>

#include "base/files.h"
#include "business/telematics/medication_service.h"
#include "business/telematics/pio.h"
#include "db/settings_db.h"
#include "support/data_folder.h"
#include "support/telematics.h"

namespace {

using namespace business;
using namespace business::medication_service;
using base::json::Json;
using support::refusal;

TEST(MedicationLines, AreReadOrRefusedByTheirNumber) {
  EXPECT_EQ(parse_entries("# Plan\r\n\n| Tee\r\n 02567012|Ibu|1-0-1|stopped|a|b|Dr|8|9\n").value(),
            (Entries{{"Tee"}, {"Ibu", "02567012", "1-0-1", "stopped", "a", "b", "Dr"}}));
  const std::pair<const char*, const char*> cases[] = {
      {"#\n\nIbuprofen", "Zeile 3: erwartet mindestens 'PZN | Name' (PZN darf leer sein)"},
      {"1234 | ", "Zeile 1: Arzneimittelname fehlt"},
      {"|a\n1234567x | Ibu", "Zeile 2: PZN '1234567x' ist keine 8-stellige Nummer"}};
  for (const auto& [lines, error] : cases) EXPECT_EQ(refusal(parse_entries(lines)), error);
}

TEST(MedicationLines, AreAddedBelowWhatIsTyped) {
  const Entries entries{{"Ibu", "02567012", "1-0-1"}, {"Tee", "", "abends"}};
  const std::string ibu = "02567012 | Ibu | 1-0-1 |  |  |  | ", tea = " | Tee | abends |  |  |  | ";
  const std::pair<const char*, std::string> cases[] = {
      {" \n", ibu + "\n" + tea},
      {"# Plan\nkaputt\n", "# Plan\nkaputt\n" + ibu + "\n" + tea},
      {"02567012|Ibuprofen|1-0-1", "02567012|Ibuprofen|1-0-1\n" + tea},
      {"02567012|Ibu|1-0-0\n|Tee|abends\n", "02567012|Ibu|1-0-0\n|Tee|abends\n" + ibu}};
  for (const auto& [typed, expected] : cases) EXPECT_EQ(add_entries(typed, entries), expected);
}

TEST(MedicationEntry, TakesThePznFromTheFrontOfAPrescription) {
  const std::array<const char*, 3> cases[] = {{" 02567012 — Ibu — 400 ", "02567012", "Ibu — 400"},
                                              {"0256701 — Ibu", "", "0256701 — Ibu"},
                                              {"02567012", "02567012", ""}};
  for (const auto& [medication, pzn, name] : cases) {
    const MedicationEntry entry = from_erezept({.medication = medication, .valid_until = "2026-02-01"});
    EXPECT_EQ(entry.to, "") << "the treatment does not end with the days for redeeming it";
    EXPECT_EQ(entry.pzn, pzn);
    EXPECT_EQ(entry.name, name);
  }
}

TEST(MedicationBundle, IsAPlanOrAList) {
  const Entries entries{{"Tee"}, {"Ibu", "02567012", "1-0-1", "stopped", "a", "b", "Dr", "Notiz"}};
  const Json plan = build_bundle("7", entries, Kind::plan).value();
  EXPECT_EQ(base::text::replace_all(plan["entry"].dump(), plan["timestamp"].get<std::string>(), "T"), Json::parse(R"([
      {"resource":{"id":"p-7","identifier":[{"system":"urn:kx:patient-id","value":"7"}],"resourceType":"Patient"}},
      {"resource":{"date":"T","resourceType":"Composition","section":[{"entry":[{},{}],"title":"Medikation"}],
        "status":"final","subject":{"reference":"Patient/p-7"},"type":{"text":"Elektronischer Medikationsplan"}}},
      {"resource":{"dosage":[{"text":""}],"medicationCodeableConcept":{"coding":[],"text":"Tee"},
        "resourceType":"MedicationStatement","status":"active"}},
      {"resource":{"dosage":[{"text":"1-0-1"}],"effectivePeriod":{"end":"b","start":"a"},
        "informationSource":{"display":"Dr"},"medicationCodeableConcept":{
          "coding":[{"code":"02567012","system":"http://fhir.de/CodeSystem/bfarm/pzn"}],"text":"Ibu"},
        "note":[{"text":"Notiz"}],"resourceType":"MedicationStatement","status":"stopped"}}])")
                                                                                                          .dump());
  EXPECT_EQ(parse_epa_document(plan.dump()).value().at(1),
            (MedicationEntry{"Ibu", "02567012", "1-0-1, Notiz", "stopped", "a", "b", "Dr"}));

  const Json list = build_bundle("7", entries, Kind::list).value();
  EXPECT_EQ(list["entry"].size(), 3U);
  EXPECT_TRUE(list["meta"]["profile"][0].get<std::string>().ends_with("/fhir/StructureDefinition/eML"));
  EXPECT_EQ(refusal(build_bundle("7", {{"Tee"}, {" "}}, Kind::list)), "Arzneimittelname fehlt");
}

TEST(MedicationBundle, OfOthersIsReadForWhatItHas) {
  EXPECT_EQ(
      parse_epa_document(R"({"resourceType":"Bundle","entry":[5, {},
      {"resource":{"resourceType":"MedicationRequest","medicationReference":{"text":"A"},"effectiveDateTime":"d",
        "dosageInstruction":[{"text":"morgens 12 IE"},{},{"text":"abends 18 IE"}],"note":[{"text":"s.c."}]}},
      {"resource":{"resourceType":"MedicationStatement","status":"","effectivePeriod":null,"effectiveDateTime":"d",
        "medicationCodeableConcept":{"coding":[{"system":"x","code":"1"},
          {"system":"http://fhir.de/CodeSystem/bfarm/pzn","code":2},
          {"system":"http://fhir.de/CodeSystem/bfarm/pzn","code":"3"}]},"medicationReference":{"text":"B"}}}]})")
          .value(),
      (Entries{{.name = "A", .dosage = "morgens 12 IE, abends 18 IE, s.c.", .status = "active", .from = "d"}, {}}));
  const std::pair<const char*, const char*> without_text[] = {
      {R"({"timing":{"repeat":{"when":["MORN","EVE"]}},"doseAndRate":[{"doseQuantity":{"value":0.5,"unit":"Tablette",
        "system":"x","code":"1"}}],"sequence":1})",
       "morgens abends 0,5 Tablette"},
      {R"({"timing":{"repeat":{"dayOfWeek":["mon"],"timeOfDay":["08:00"]}},"asNeededBoolean":false})",
       "montags 08:00 Uhr"},
      {R"({"timing":{"repeat":{"frequency":1,"period":3,"periodUnit":"d"}},"maxDosePerPeriod":{"value":4}})",
       "1x in 3 Tag(en) (weitere Angaben in der ePA)"}};
  for (const auto& [dosage, expected] : without_text) {
    const std::string statement = fmt::format(R"({{"resourceType":"MedicationStatement","dosage":[{}]}})", dosage);
    const auto read = parse_epa_document(R"({"resourceType":"Bundle","entry":[{"resource":)" + statement + "}]}");
    EXPECT_EQ(read.value().at(0).dosage, expected);
  }
  EXPECT_EQ(refusal(parse_epa_document("[]")), "Kein FHIR-Bundle");
  EXPECT_EQ(refusal(parse_epa_document(R"({"resourceType":"Bundle","entry":{}})")), "Bundle enthält keine Einträge");
}

TEST(Simulation, KeepsDocumentsInItsFolderAndGivesTheLatestMedication) {
  const support::DataFolder folder;
  base::take(db::with_store(&db::settings_db::SettingsDb::set, "ti_mock_path", " probe "));
  const auto adapter = ti_abstraction::load_adapter().value();
  const std::string patient = "../1";
  EXPECT_EQ(refusal(load_latest(*adapter, patient)), "Kein eMP/eML-Dokument in der ePA gefunden.");

  upload_plan(*adapter, patient, {{"Alt"}}).value();
  upload_list(*adapter, patient, {{"Neu"}}).value();
  upload_plan(*adapter, "2", {{"Fremd"}}).value();
  const std::string id = adapter->upload_epa_document(patient, "Brief", "\xff", {{"documentType", "eMP-Plan"}}).value();
  EXPECT_TRUE(exists(folder.path() / "probe" / "epa_documents" / (id + ".json")));
  EXPECT_EQ(adapter->query_epa_documents(patient).value().at(2).content, "\xff");
  EXPECT_EQ(load_latest(*adapter, patient).value().at(0).name, "Neu");

  adapter->upload_epa_document(patient, "Brief", "?", {{"documentType", "EML"}}).value();
  EXPECT_TRUE(refusal(load_latest(*adapter, patient)).starts_with("Parsen: ePA-Medikationsdokument kein JSON: "));
  upload_plan(*adapter, patient, {}).value();
  EXPECT_EQ(refusal(load_latest(*adapter, patient)), "ePA-Dokument enthält keine Medikationseinträge.");
}

TEST(TransferSheet, IsWrittenOnceItSaysWhoWhenAndWhereTo) {
  const auto now = *base::dates::parse_datetime("2026-03-07 09:05:01");
  pio::Ueberleitungsbogen typed{.patientenname = "O'Neil", .datum = " ", .massnahmen = "a<b"};
  EXPECT_EQ(refusal(pio::to_xml(typed)), "Patienten-ID fehlt im Überleitungsbogen");
  typed.patienten_id = "7";
  EXPECT_EQ(refusal(pio::to_fhir_bundle(pio::completed(typed))), "Datum fehlt im Überleitungsbogen");
  typed.datum = "";
  EXPECT_EQ(refusal(pio::to_xml(pio::completed(typed))), "Zieleinrichtung fehlt im Überleitungsbogen");
  typed.einrichtung_nach = "Heim";

  const std::string xml = pio::to_xml(pio::completed(typed, now)).value();
  EXPECT_NE(xml.find("<PIO xmlns=\"urn:kx:pio:1.0\">\n  <ID>PIO-20260307-090501</ID>\n"), xml.npos) << xml;
  EXPECT_TRUE(xml.ends_with("  <Kompetenz></Kompetenz>\n  <Unterschrift>O&apos;Neil</Unterschrift>\n</PIO>")) << xml;
  const Json composition = pio::to_fhir_bundle(pio::completed(typed, now)).value()["entry"][1]["resource"];
  EXPECT_EQ(composition["date"], "2026-03-07");
  EXPECT_EQ(composition["custodian"]["display"], "Heim");
  EXPECT_EQ(composition["section"][4]["title"], "Maßnahmen");
  EXPECT_TRUE(composition["section"][4]["text"]["div"].get<std::string>().ends_with(">a&lt;b</div>"));

  typed.risiken = "Sturz\f";
  EXPECT_TRUE(refusal(pio::to_xml(pio::completed(typed))).starts_with("Der Text enthält nach 'Sturz' "));
}

}  // namespace
