#include "db/patient_db.h"

#include <gtest/gtest.h>

#include "base/json.h"
#include "support/data_folder.h"
#include "support/patients.h"

using db::patient_db::Patient;
using db::patient_db::PatientDb;
using support::patient;
using support::value;

namespace {

struct PatientStore : testing::Test {
  support::DataFolder folder;
  PatientDb store = *PatientDb::open();
  SQLite::Database database = folder.database();

  std::string names(const base::Result<std::vector<Patient>>& patients) {
    std::string names;
    if (!patients) return patients.error().text;
    for (const Patient& found : *patients) names += found.last_name + " " + found.first_name + ";";
    return names;
  }
};

base::json::Json without(base::json::Json record, std::initializer_list<const char*> names) {
  for (const char* name : names) record.erase(name);
  return record;
}

}  // namespace

TEST_F(PatientStore, KeepsEveryField) {
  Patient entered = support::full_patient("O'Brien");
  entered.middle_name = "";  // which is not the same as none
  entered.biography.reset();
  EXPECT_EQ(store.insert(entered), 1);
  entered.id = 1;
  EXPECT_EQ(base::json::write(**store.get_by_id(1)).dump(1), base::json::write(entered).dump(1));

  Patient changed = patient("Groß");
  changed.id = 1;
  changed.created_at += std::chrono::hours(1);
  EXPECT_EQ(store.update(changed), 1);
  const Patient stored = **store.get_by_id(1);
  EXPECT_EQ(without(base::json::write(stored), {"sync_token", "created_at"}).dump(1),
            without(base::json::write(changed), {"sync_token", "created_at"}).dump(1));
  EXPECT_EQ(stored.sync_token, entered.sync_token);
  EXPECT_EQ(stored.created_at, entered.created_at);
  changed.id = 7;
  EXPECT_EQ(store.update(changed), 0);
}

TEST_F(PatientStore, InsertsWithATokenOrNotAtAll) {
  ASSERT_TRUE(store.insert(patient("Klein")));
  EXPECT_EQ(value(database, "SELECT sync_token GLOB 'pat-*' AND length(sync_token) = 36 FROM patients"), "1");
  database.exec("CREATE TRIGGER full BEFORE UPDATE ON patients BEGIN SELECT RAISE(ABORT, 'voll'); END");
  EXPECT_EQ(store.insert(patient("Groß")).error().text, "voll");
  EXPECT_EQ(value(database, "SELECT count(*) FROM patients"), "1");
}

TEST_F(PatientStore, MakesATokenOnlyWhereThereIsNone) {
  for (const char* name : {"Klein", "Groß"}) ASSERT_TRUE(store.insert(patient(name)));
  database.exec("UPDATE patients SET sync_token = '' WHERE id = 1");
  const std::string token = *store.sync_token_of(1);
  EXPECT_EQ(token.size(), 36u);
  EXPECT_EQ(store.sync_token_of(1), token);
  EXPECT_EQ(value(database, "SELECT sync_token FROM patients WHERE id = 1"), token);
  EXPECT_NE(value(database, "SELECT sync_token FROM patients WHERE id = 2"), token);
  EXPECT_FALSE(store.sync_token_of(3));
}

TEST_F(PatientStore, FindsByPartOfAName) {
  for (const auto& [last, first] : {std::pair("Zimmer", "Anton"),
                                    {"de Vries", "Eva"},
                                    {"Ölberg", "Stefan"},
                                    {"Müller", "Ute"},
                                    {"Müller", "Bernd"}})
    ASSERT_TRUE(store.insert(patient(last, first)));
  // By bytes: capitals, small letters, umlauts.
  EXPECT_TRUE(names(store.get_all()).ends_with("Zimmer Anton;de Vries Eva;Ölberg Stefan;"));
  ASSERT_TRUE(store.insert(patient("Groß-Yılmaz", "Ida")));
  for (const auto& [text, found] :
       {std::pair("mül", "Müller Bernd;Müller Ute;"),
        {"MÜL", "Müller Bernd;Müller Ute;"},
        {"ölb", "Ölberg Stefan;"},
        {"GROSS-YILMAZ", "Groß-Yılmaz Ida;"},
        {"Gross Yilmaz", "Groß-Yılmaz Ida;"},
        {"Olberg", "Ölberg Stefan;"},
        {"O\u0308lberg", "Ölberg Stefan;"},
        {"AN", "Zimmer Anton;Ölberg Stefan;"},
        {"ute müller", "Müller Ute;"},
        {"Müller, U", "Müller Ute;"},
        {"Müller,  ", "Müller Bernd;Müller Ute;"},
        {"Müller Stefan", ""},
        {"eva vries", "de Vries Eva;"},
        {"'", ""},
        {"V%s", "de Vries Eva;"},
        {"_", "Groß-Yılmaz Ida;Müller Bernd;Müller Ute;Zimmer Anton;de Vries Eva;Ölberg Stefan;"}})
    EXPECT_EQ(names(store.search_by_name(text)), found) << text;
}

TEST_F(PatientStore, NamesWhomATypedNumberMeans) {
  for (const char* last_name : {"Klein", "Groß"}) ASSERT_TRUE(store.insert(patient(last_name)));
  database.exec("UPDATE patients SET insurance_id = 'A12345678' || id || ' '");
  for (const auto& [number, id] : {std::pair("2", 2), {"+1", 1}, {"a123456782", 2}, {"3", 0}, {"A1", 0}, {"", 0}}) {
    const auto named = store.by_number(number);
    ASSERT_TRUE(named) << named.error().text;
    EXPECT_EQ(*named ? (*named)->id : 0, id) << number;
  }
}

TEST_F(PatientStore, KnowsWhoSharesAName) {
  for (const auto& [last, first] :
       {std::pair("O'Müller", "Anna"), {"O´MÜLLER ", "Anna"}, {"Müller", "Anne"}, {"Anna", "Müller"}})
    ASSERT_TRUE(store.insert(patient(last, first)));
  const auto shown = [&] {
    std::string names;
    for (int id = 1; id <= 4; ++id) names += store.namesakes()->told_apart("Anna", id) + ";";
    return names;
  };
  EXPECT_EQ(shown(), "Anna (#1);Anna (#2);Anna;Anna;");
  ASSERT_TRUE(store.remove(2));
  EXPECT_EQ(shown(), "Anna;Anna;Anna;Anna;");
}

TEST_F(PatientStore, ReadsStrictlyWhereAValueWouldBeLost) {
  ASSERT_TRUE(store.insert(support::full_patient("Klein")));
  for (const char* change :
       {"birth_date = '07.03.1950'", "created_at = '2024-05-01T10:00:00'", "relief_budget = '12,50'"}) {
    database.exec(std::string("UPDATE patients SET ") + change);
    const auto read = store.get_all();
    EXPECT_TRUE(!read && read.error().text.starts_with("Patient 1: ")) << change;
    database.exec("UPDATE patients SET birth_date = '1950-03-07', created_at = updated_at, relief_budget = 100");
  }
  database.exec("UPDATE patients SET preferred_time_start = '08:30:00', phone = NULL");
  const auto lenient = store.get_by_id(1);
  ASSERT_TRUE(lenient) << lenient.error().text;
  EXPECT_EQ((*lenient)->preferred_time_start, std::nullopt);
  EXPECT_EQ((*lenient)->relief_budget, 100);
  EXPECT_EQ((*lenient)->phone, "");
}

TEST(OlderPatients, AreBroughtUpToDate) {
  for (const char* columns :
       {"birth_date TEXT, phone TEXT, required_qualifications TEXT, created_at TEXT, updated_at TEXT", ""}) {
    const support::DataFolder folder;
    SQLite::Database database = folder.database();
    database.exec(std::string("CREATE TABLE patients (id INTEGER PRIMARY KEY AUTOINCREMENT, first_name TEXT NOT NULL, "
                              "last_name TEXT NOT NULL") +
                  (*columns ? ", " : "") + columns + ")");
    database.exec("INSERT INTO patients (first_name, last_name) VALUES ('Eva', 'Klein')");
    auto store = PatientDb::open();
    ASSERT_TRUE(store) << store.error().text;
    EXPECT_EQ(value(database, "SELECT count(*) FROM pragma_table_info('patients')"), "54");
    // Nobody but the care service knows when she was born, and the form lets them say it.
    EXPECT_EQ((**store->get_by_id(1)).birth_date, date::year(1) / 1 / 1);
    ASSERT_TRUE(store->insert(support::full_patient("Groß")));
    const auto patients = store->get_all();
    ASSERT_TRUE(patients) << patients.error().text;
    EXPECT_EQ(patients->back().required_qualifications, "");
  }
}

// The tables of other stores, as far as they refer to a patient.
TEST_F(PatientStore, DeletesAPatientWithAllRecordsOrNothing) {
  database.exec(R"(
    CREATE TABLE deployments (id INTEGER PRIMARY KEY, patient_id INTEGER REFERENCES patients(id));
    CREATE TABLE care_services (id INTEGER PRIMARY KEY, patient_id INTEGER REFERENCES patients(id));
    CREATE TABLE medications (id INTEGER PRIMARY KEY, patient_id INTEGER REFERENCES patients(id));
    CREATE TABLE medication_administrations (id INTEGER PRIMARY KEY, patient_id INTEGER REFERENCES patients(id),
      medication_id INTEGER REFERENCES medications(id));
    CREATE TABLE invoices (id INTEGER PRIMARY KEY, patient_id INTEGER REFERENCES patients(id));
    CREATE TABLE invoice_items (invoice_id INTEGER REFERENCES invoices(id) ON DELETE CASCADE,
      care_service_id INTEGER REFERENCES care_services(id));
    CREATE TABLE budgets (id INTEGER PRIMARY KEY, patient_id INTEGER);
    CREATE TABLE patient_contacts (id INTEGER PRIMARY KEY, patient_id INTEGER REFERENCES patients(id));)");
  for (const int id : {1, 2, 3}) {
    ASSERT_TRUE(store.insert(patient("Klein")));
    for (const char* table : {"deployments", "care_services", "medications", "invoices", "budgets"})
      db::execute(database, std::string("INSERT INTO ") + table + " VALUES (?1, ?1)", id);
    db::execute(database, "INSERT INTO medication_administrations VALUES (?1, ?1, ?1)", id);
    db::execute(database, "INSERT INTO invoice_items VALUES (?1, ?1)", id);
  }
  database.exec("INSERT INTO patient_contacts VALUES (1, 2)");

  const auto left = [&] {
    std::string ids;
    for (const char* table : {"patients", "deployments", "care_services", "medications", "medication_administrations",
                              "invoices", "budgets"})
      ids += value(database, std::string("SELECT group_concat(id, '') FROM ") + table) + " ";
    return ids + value(database, "SELECT group_concat(invoice_id, '') FROM invoice_items");
  };
  EXPECT_TRUE(store.remove(1));
  EXPECT_EQ(left(), "23 23 23 23 23 23 23 23");
  EXPECT_EQ(store.remove(2).error().text, "FOREIGN KEY constraint failed");
  EXPECT_EQ(left(), "23 23 23 23 23 23 23 23") << "a contact keeps the patient and everything else";
  EXPECT_TRUE(store.remove(3));
  EXPECT_TRUE(store.remove(3)) << "somebody else was faster";
  EXPECT_EQ(left(), "2 2 2 2 2 2 2 2");
}

TEST(PatientNames, LeaveOutOnlyWhatCannotBeRead) {
  const support::DataFolder folder;
  SQLite::Database database = folder.database();
  database.exec(
      "CREATE TABLE patients (id INTEGER PRIMARY KEY, first_name, last_name);"
      "INSERT INTO patients VALUES (1, 'Eva', 'Zimmer'), (2, x'00ff', 'Blob'), (3, 'Jörg', 'Ähre'), (4, 'Ida', "
      "'Abel'), (5, 'Max', CAST(x'4bf6' AS TEXT))");
  const auto store = db::patient_db::PatientDb::open();
  const auto listed = [&](const std::string& text) {
    std::string names;
    for (const auto& patient : base::take(store->names(text))) names += patient.last_name + " ";
    return names;
  };
  EXPECT_EQ(listed(""), "Abel K\uFFFD Zimmer Ähre ") << "GTK ends the process over a byte that is no UTF-8";
  EXPECT_EQ(listed("I"), "Abel Zimmer ");
  EXPECT_EQ(listed("j_r"), "Ähre ");
  EXPECT_EQ(listed("' OR ''='"), "");
  database.exec("DROP TABLE patients");
  EXPECT_FALSE(store->names()) << "which is not the same as nobody";
}
