#include <gtest/gtest.h>

#include "base/files.h"
#include "base/json.h"
#include "base/text.h"
#include "business/admin/data_export.h"
#include "business/admin/data_import.h"
#include "db/all_stores.h"
#include "db/audit_db.h"
#include "db/payer_db.h"
#include "db/staff_db.h"
#include "db/with_store.h"
#include "db/wound_db.h"
#include "support/data_folder.h"
#include "support/patients.h"

namespace fs = std::filesystem;
using namespace business::data_export;
using namespace business::data_import;
using base::take;
using base::json::Json;
using db::patient_db::PatientDb;
using db::payer_db::PayerDb;
using db::staff_db::StaffDb;
using enum ConflictStrategy;
using enum EntityType;

namespace {

std::vector<EntityType> everything() {
  std::vector<EntityType> all;
  for (const Kind& kind : kinds) all.push_back(kind.type);
  return all;
}

// The people and payers of the current data folder, without what differs between installations.
Json master_data() {
  take(DataExporter::export_selected({Patients, Staff, Payers}, ExportFormat::Json, "master.json"));
  Json document = Json::parse(take(base::files::read(data_dir::folder() / "master.json")));
  document.erase("export_date");
  for (const char* list : {"patients", "staff", "payers"})
    for (Json& record : document[list]) record.erase("id"), record.erase("updated_at");
  return document;
}

struct Transfer : testing::Test {
  void SetUp() override {
    take(db::open_all_stores());
    take(db::with_store(&PatientDb::insert, support::full_patient("Zander")));
    take(db::with_store(&PatientDb::insert, support::patient("Adler")));
    take(db::with_store(&StaffDb::insert, models::staff::StaffMember{.first_name = "Uta", .last_name = "Pfleg"}));
    for (const auto& [name, ik, city] : {std::tuple("Kasse Nord", "1", "Kiel"), std::tuple("Kasse Süd", "1", "Ulm"),
                                         std::tuple("Beihilfe", "", "Bonn"), std::tuple("Beihilfe", "", "Jena")})
      take(db::with_store(&PayerDb::insert, models::payer::Payer{.name = name, .ik_number = ik, .city = city}));
    take(take(db::wound_db::WoundDb::open()).save({.patient_id = 1, .width_cm = 4.2f, .length_cm = 125}));
    folder.database().exec(R"(
        INSERT INTO care_services (patient_id, service_type, service_date, duration_minutes, performed_by, created_at,
          updated_at) SELECT id, 'Waschen, "groß"', '2024-05-02', 30, 'Uta', created_at, created_at FROM patients;
        UPDATE patients SET notes = 'C:\neu', biography = 'zwei' || char(10, 9) || 'Zeilen' WHERE id = 2;
        UPDATE audit_log SET agent = 'a1' WHERE id = 1)");
  }

  std::string read(const std::string& file) { return take(base::files::read(folder.path() / file)); }
  fs::path exported(const std::vector<EntityType>& entities = {Patients, Staff, Payers}) {
    take(DataExporter::export_selected(entities, ExportFormat::Json, "export.json"));
    return folder.path() / "export.json";
  }
  fs::path written(const std::string& text) {
    take(base::files::write(folder.path() / "by-hand.json", text));
    return folder.path() / "by-hand.json";
  }
  std::string value(const char* sql) {
    SQLite::Database database = folder.database();
    return support::value(database, sql);
  }

  support::DataFolder folder;
};

TEST_F(Transfer, TheDocumentIsPrettyJsonWithoutEmptyLists) {
  std::vector<std::string> said;
  const auto listen = [&](const std::string& message, std::size_t, std::size_t) { said.push_back(message); };
  const ExportResult result = take(DataExporter::export_selected(everything(), ExportFormat::Json, "all.json", listen));
  const std::string text = read("all.json");
  const Json document = Json::parse(text);
  EXPECT_EQ(document.dump(2), text);
  EXPECT_EQ(document["patients"],
            base::json::write(take(db::with_store(&PatientDb::get_all<models::patient::Patient>))));
  EXPECT_EQ(document["audit_logs"], base::json::write(take(db::with_store(&db::audit_db::AuditDb::get_all, -1))));
  std::string keys;
  for (const auto& member : document.items()) keys += member.key() + " ";
  EXPECT_EQ(keys, "export_date version patients staff payers care_services wound_records audit_logs ");
  EXPECT_EQ(document["care_services"][0]["patient_id"], 2);
  EXPECT_NE(text.find("\"width_cm\": 4.2,\n      \"length_cm\": 125.0,"), text.npos);
  EXPECT_NE(result.report().find("  • Kostenträger: 4\n  • Rechnungen: 0\n"), text.npos);
  EXPECT_EQ(std::tuple(said.front(), said.back()), std::tuple("Patienten laden…", "Export abgeschlossen."));
  EXPECT_EQ(take(DataImporter::preview(folder.path() / "all.json")).report(),
            "Gefundene Datensätze:\n  • 2 Patienten\n  • 1 Mitarbeiter\n  • 4 Kostenträger\n  • 2 Pflegeleistungen\n"
            "  • 1 Wunddokumente\n  • 5 Audit-Logs\n\nGesamt: 15 Datensätze");
}

TEST_F(Transfer, CsvHasOneLineOfNamesOrNothing) {
  const auto files =
      take(DataExporter::export_selected({CareServices, Invoices, AuditLogs}, ExportFormat::Csv, "no")).files;
  ASSERT_EQ(files.size(), 3u);
  EXPECT_TRUE(files[0].starts_with("exports/2") && files[0].ends_with("_pflegeleistungen.csv")) << files[0];
  const auto lines = base::text::split(read(files[0]), '\n');
  ASSERT_EQ(lines.size(), 4u);
  EXPECT_TRUE(lines[2].starts_with(R"(1,1,2024-05-02,"Waschen, ""groß""",30,)")) << lines[2];
  EXPECT_EQ(read(files[1]), "");
  EXPECT_NE(read(files[2]).find(",created_at,agent,session_id\n"), std::string::npos);
}

TEST_F(Transfer, WhatCannotBeReadOrWrittenEndsTheExportWithoutAFile) {
  const auto error = [](const char* path) {
    return DataExporter::export_selected(everything(), ExportFormat::Json, path).error().text;
  };
  EXPECT_TRUE(error("missing/all.json").starts_with("Datei konnte nicht geschrieben werden: "));
  folder.database().exec("UPDATE care_services SET service_date = 'gestern' WHERE id = 1");
  EXPECT_TRUE(error(DataExporter::usual_path(ExportFormat::Json).c_str()).starts_with("Pflegeleistungen: "));
  EXPECT_TRUE(fs::is_empty(folder.path() / "exports"));
}

TEST_F(Transfer, AnEmptyFolderGetsTheSameRecordsAndGetsThemOnce) {
  const Json before = master_data();
  const fs::path with_others = written(read(exported(everything()).filename())), file = exported();
  const support::DataFolder elsewhere;
  const ImportResult first = take(DataImporter::import_with_strategy(with_others, Skip));
  EXPECT_EQ(std::tuple(first.patients_written, first.staff_written, first.payers_written), std::tuple(2u, 1u, 4u));
  EXPECT_EQ(first.notes.at(0), "8 weitere Datensätze übersprungen (Vollimport in Entwicklung).");
  EXPECT_EQ(take(DataImporter::import_with_strategy(file, Skip)).report(),
            "Keine neuen Datensätze (alle bereits vorhanden oder übersprungen).");
  EXPECT_EQ(master_data(), before);
}

TEST_F(Transfer, OverwritingFindsTheRowWhateverItsId) {
  const Json before = master_data();
  const fs::path file = exported();
  folder.database().exec(R"(UPDATE patients SET id = 3 - id + 10, last_name = 'Anders'; UPDATE staff SET phone = '1';
      UPDATE payers SET id = id + 10, city = 'Anders')");
  const ImportResult result = take(DataImporter::import_with_strategy(file, Overwrite));
  EXPECT_EQ(std::tuple(result.created.size(), result.updated.size()), std::tuple(0u, 7u));
  EXPECT_EQ(master_data(), before);

  folder.database().exec(
      "UPDATE patients SET allergies = 'Penicillin', updated_at = '2099-01-01 08:00:00' WHERE last_name = 'Adler'");
  const ImportResult older = take(DataImporter::import_with_strategy(file, Overwrite));
  EXPECT_EQ(older.updated.size(), 6u);
  EXPECT_EQ(older.notes,
            std::vector<std::string>{"Patient Eva Adler: hier später geändert als in der Datei und deshalb "
                                     "nicht überschrieben"});
  EXPECT_EQ(value("SELECT allergies FROM patients WHERE last_name = 'Adler'"), "Penicillin");
}

TEST_F(Transfer, AlwaysInsertingGivesNewTokens) {
  EXPECT_EQ(take(DataImporter::import_with_strategy(exported(), AlwaysInsert)).created.size(), 7u);
  EXPECT_EQ(value("SELECT COUNT(DISTINCT sync_token) FROM patients"), "4");
  EXPECT_EQ(value("SELECT COUNT(DISTINCT sync_token) FROM staff"), "2");
}

TEST_F(Transfer, WithoutATokenNameAndBirthDateDecideAndARefusalIsANote) {
  auto known = support::patient("Adler"), namesake = known, twice = support::patient("Neu"), refused = twice;
  namesake.birth_date = *base::dates::parse_date("1960-01-01");
  known.last_name = "ADLER ";
  twice.sync_token = "pat-1";
  refused.last_name = "Nie";
  folder.database().exec(
      "CREATE TRIGGER no BEFORE INSERT ON patients WHEN NEW.last_name = 'Nie' BEGIN SELECT RAISE(ABORT, 'nein'); END");
  const Json document{{"export_date", ""},
                      {"version", "9"},
                      {"unknown", {1, 2}},
                      {"patients", base::json::write(std::vector{known, refused, namesake, twice, twice})}};
  EXPECT_EQ(take(DataImporter::import_with_strategy(written(document.dump()), Skip)).report(),
            "Import abgeschlossen.\n\nNeu angelegt:\n  + Patient Eva Adler\n  + Patient Eva Neu\n"
            "\nHinweise/Fehler (1):\n  ! Patient Eva Nie: nein\n");
  // An installation that knows the same people has other tokens for them.
  known.sync_token = "pat-elsewhere";
  const auto updated = [&] {
    const Json elsewhere{{"export_date", ""}, {"version", "9"}, {"patients", base::json::write(std::vector{known})}};
    return take(DataImporter::import_with_strategy(written(elsewhere.dump()), Overwrite)).updated.size();
  };
  EXPECT_EQ(updated(), 1u);
  // Without a birth date, nothing but the token tells her from a namesake.
  folder.database().exec("UPDATE patients SET birth_date = ''");
  known.birth_date = date::year(1) / 1 / 1;
  EXPECT_EQ(updated(), 0u);
  EXPECT_EQ(updated(), 1u);
}

TEST_F(Transfer, AnotherInstallationEmptiesNothing) {
  const auto stored = take(db::with_store(&PatientDb::get_by_id, 1)).value();
  models::patient::Patient known{.first_name = stored.first_name,
                                 .last_name = stored.last_name,
                                 .birth_date = stored.birth_date,
                                 .insurance_name = stored.insurance_name,
                                 .allergies = " ",
                                 .emergency_contact_name = "Murat",
                                 .phone = "0511 1",
                                 .sync_token = "pat-elsewhere",
                                 .updated_at = stored.updated_at};
  const auto overwritten = [&] {
    const Json document{{"export_date", ""}, {"version", "9"}, {"patients", base::json::write(std::vector{known})}};
    take(DataImporter::import_with_strategy(written(document.dump()), Overwrite));
    return take(db::with_store(&PatientDb::get_by_id, 1)).value();
  };
  auto expected = stored;
  expected.emergency_contact_name = "Murat";
  expected.emergency_contact_phone = expected.emergency_contact_relation = std::nullopt;
  expected.phone = "0511 1";
  EXPECT_EQ(base::json::write(overwritten()), base::json::write(expected));
  folder.database().exec("UPDATE patients SET emergency_contact_phone = '0171'");
  known.emergency_contact_name = "MURAT ";
  known.emergency_contact_relation = "Sohn";
  EXPECT_EQ(overwritten().emergency_contact_phone, "0171") << "the contact is the same";
  known.city = "Ulm";
  const auto moved = overwritten();
  EXPECT_EQ(moved.street + moved.street_number + moved.postal_code + moved.city, "Ulm");
  known.sync_token = stored.sync_token;
  EXPECT_EQ(overwritten().insurance_id, "") << "who has the token knows what is empty";
}

TEST_F(Transfer, PatientsWhoWereWrittenIntoCopiesOfAnotherAreNew) {
  auto copied = take(db::with_store(&db::patient_db::PatientDb::get_by_id, 1)).value(), anna = copied, twin = copied;
  anna.first_name = "Anna";
  anna.birth_date = *base::dates::parse_date("1940-01-01");
  twin.first_name = "Berta";
  const Json document{{"export_date", ""}, {"version", "9"}, {"patients", base::json::write(std::vector{anna, twin})}};
  const fs::path file = written(document.dump());
  EXPECT_EQ(take(DataImporter::import_with_strategy(file, Overwrite)).created.size(), 2u);
  EXPECT_EQ(take(DataImporter::import_with_strategy(file, Overwrite)).updated.size(), 2u);
  EXPECT_EQ(value("SELECT group_concat(first_name || sync_token) FROM patients WHERE id = 1"),
            copied.first_name + *copied.sync_token);
  EXPECT_EQ(value("SELECT COUNT(DISTINCT sync_token) FROM patients"), "4");
}

TEST_F(Transfer, ADocumentWithAFaultWritesNothing) {
  const std::string good =
      R"({"export_date":"","patients":[)" + base::json::write(support::patient("Neu")).dump() + "]";
  const std::pair<std::string, const char*> cases[] = {
      {"\xff", "Datei lesen: "},
      {"", "JSON parsen: "},
      {"[]", "JSON parsen: missing field `export_date`"},
      {good + "}", "JSON parsen: missing field `version`"},
      {good + R"(,"version":1})", "JSON parsen: version: "},
      {good + R"(,"version":""} x)", "JSON parsen: "},
      {good + R"(,"version":"","patients":[]})", "JSON parsen: duplicate field `patients`"},
      {good + R"(,"version":"","staff":null})", "JSON parsen: staff: "},
      {good + R"(,"version":"","budgets":[{"id":1}]})", "JSON parsen: budgets, Eintrag 1: missing field `patient_id`"}};
  for (const auto& [text, error] : cases) {
    const auto result = DataImporter::import_with_strategy(written(text), AlwaysInsert);
    ASSERT_FALSE(result) << text;
    EXPECT_TRUE(result.error().text.starts_with(error)) << result.error().text;
  }
  EXPECT_EQ(value("SELECT COUNT(*) FROM patients"), "2");
}

}  // namespace
