#include <gtest/gtest.h>

#include "base/csv.h"
#include "base/json.h"
#include "db/all_stores.h"
#include "db/care_service_db.h"
#include "db/service_catalog_db.h"
#include "support/data_folder.h"

using namespace db;
using care_service_db::add_care_service;
using care_service_db::CareServiceDb;
using models::care_service::CareService;
using models::service_catalog::PriceListItem;
using models::service_catalog::ServiceType;
using service_catalog_db::ServiceCatalogDb;

namespace {

base::dates::Date day(const char* text) { return *base::dates::parse_date(text); }

struct ServiceStores : testing::Test {
  ServiceStores() {
    EXPECT_TRUE(open_all_stores(data_dir::db_path()));
    connection = *open_connection(data_dir::db_path());
    connection->exec(
        "INSERT INTO patients (first_name, last_name, birth_date, created_at, updated_at) VALUES "
        "('Jörg', 'Groß', '1950-03-07', '2024-01-01 08:00:00', '2024-01-01 08:00:00')");
  }

  ServiceType add_type(const std::string& name, const std::string& category, bool active = true) {
    ServiceType type{.name = name, .category = category, .active = active};
    type.id = ServiceCatalogDb::open()->insert_service_type(type)->type_id;
    return type;
  }

  static Result<service_catalog_db::Recategorised> change(const ServiceType& type) {
    auto catalog = *ServiceCatalogDb::open();
    return catalog.update_service_type(type, **catalog.get_service_type_by_id(type.id));
  }

  support::DataFolder folder;
  Connection connection;
};

}  // namespace

TEST_F(ServiceStores, RecordAServiceUnderTheCataloguesNameAndCategory) {
  add_type("Große Körperpflege", "SGB XI");
  add_type("Beratung", "Alle");
  add_type("Baden", "SGB V", false);
  const std::vector<std::array<std::string, 3>> cases = {{" große  KÖRPERPFLEGE\t", "Große Körperpflege", "SGB XI"},
                                                         {"beratung", "Beratung", "Privat"},
                                                         {"baden", "baden", "Privat"},
                                                         {" Robert'); --", " Robert'); --", "Privat"}};
  for (const auto& [typed, name, category] : cases) {
    EXPECT_EQ(add_care_service(*connection, 1, day("2025-03-05"), typed, "", 30), 1);
    const CareService stored = CareServiceDb::open()->get_by_patient(1)->back();
    EXPECT_EQ(stored.service_type, name);
    EXPECT_EQ(stored.billing_category, category) << typed;
  }
  EXPECT_FALSE(add_care_service(*connection, 99, day("2025-03-05"), "Baden", "", 30));
  EXPECT_EQ(CareServiceDb::open()->get_by_patient(1)->size(), cases.size());
}

TEST_F(ServiceStores, ReadServicesByDayAndHideNone) {
  connection->exec(R"(
    INSERT INTO care_services (patient_id, service_type, service_date, duration_minutes, performed_by, description,
        created_at, updated_at, billing_category) VALUES
      (1, 'Baden, kurz', '2025-03-06', 20, 'Eva', NULL, '2025-03-06 09:00:00', '2025-03-06 09:00:01', NULL),
      (1, 'Betten', '2025-03-05', 10, 'Eva', 'im "Liegen"', '2025-03-06 09:00:00', '2025-03-06 09:00:00', 'SGB XI');)");
  const auto services = CareServiceDb::open()->get_by_patient(1);
  ASSERT_TRUE(services) << services.error().text;
  EXPECT_EQ(services->front().service_type, "Betten");
  const std::string written =
      R"({"id":1,"patient_id":1,"service_date":"2025-03-06","service_type":"Baden, kurz","duration_minutes":20,)"
      R"("performed_by":"Eva","description":"","status":"confirmed","created_at":"2025-03-06T09:00:00",)"
      R"("updated_at":"2025-03-06T09:00:01","billing_category":"Privat","note":null,"category":null,"unit":null,)"
      R"("staff_id":null})";
  EXPECT_EQ(base::json::write(services->back()).dump(), written);
  EXPECT_EQ(base::json::write(*base::json::read<CareService>(*base::json::parse(written))).dump(), written);
  EXPECT_EQ(base::csv::write(std::vector{services->back()}),
            "id,patient_id,service_date,service_type,duration_minutes,performed_by,description,status,created_at,"
            "updated_at,billing_category,note,category,unit,staff_id\n"
            "1,1,2025-03-06,\"Baden, kurz\",20,Eva,,confirmed,2025-03-06T09:00:00,2025-03-06T09:00:01,Privat,,,,\n");

  connection->exec("UPDATE care_services SET service_date = '06.03.2025' WHERE id = 1");
  EXPECT_FALSE(CareServiceDb::open()->get_by_patient(1));
  EXPECT_TRUE(CareServiceDb::open()->get_by_patient(2)->empty());
}

TEST_F(ServiceStores, FindThePriceOfTheServicesDay) {
  const ServiceType care = add_type("Körperpflege", "SGB XI"), old = add_type("Alt", "SGB XI", false);
  auto catalog = *ServiceCatalogDb::open();
  const auto add = [&](const ServiceType& type, double rate, const char* from, std::optional<std::string> until) {
    EXPECT_TRUE(catalog.insert_price({.service_type_id = type.id,
                                      .billing_category = "SGB XI",
                                      .rate_per_minute = rate,
                                      .valid_from = from,
                                      .valid_until = until}));
  };
  add(care, 0.5, "", "2023-12-31");
  add(care, 0.85, "2025-01-01", "2025-06-30");
  add(care, 0.9, "2025-06-01", {});
  add(old, 0.1, "", {});
  const std::vector<std::pair<const char*, double>> cases = {{"2023-12-31", 0.5}, {"2024-01-01", 0},
                                                             {"2024-12-31", 0},   {"2025-01-01", 0.85},
                                                             {"2025-06-01", 0.9}, {"2026-01-01", 0.9}};
  for (const auto& [when, rate] : cases) {
    const auto price = catalog.get_active_price_by_service_name("Körperpflege", "SGB XI", day(when));
    ASSERT_TRUE(price) << price.error().text;
    EXPECT_EQ(price->value_or(PriceListItem{.rate_per_minute = 0}).rate_per_minute, rate) << when;
  }
  EXPECT_EQ(catalog.get_active_price_by_service_name("Körperpflege", "SGB XI")->value().rate_per_minute, 0.9);
  EXPECT_FALSE(*catalog.get_active_price_by_service_name("Körperpflege", "SGB XI §39"));
  EXPECT_FALSE(*catalog.get_active_price_by_service_name("körperpflege", "SGB XI"));
  // What was entered later corrects what it replaces, and an inactive type prices its services until there is another.
  add(care, 0.95, "2025-06-01", {});
  EXPECT_EQ(catalog.get_active_price_by_service_name("Körperpflege", "SGB XI")->value().rate_per_minute, 0.95);
  add(add_type("Alt", "SGB XI", false), 0.2, "", {});
  EXPECT_EQ(catalog.get_active_price_by_service_name("Alt", "SGB XI")->value().rate_per_minute, 0.2);
  const ServiceType first = add_type("Alt", "SGB XI"), second = add_type("Neu", "SGB XI");
  add(first, 0.3, "", {});
  add(second, 0.4, "", {});
  connection->exec("UPDATE service_types SET name = 'Alt' WHERE name = 'Neu'");
  EXPECT_EQ(catalog.get_active_price_by_service_name("Alt", "SGB XI")->value().rate_per_minute, 0.3);
}

TEST_F(ServiceStores, ATypeAnswersForTheServicesThatItPricesUntilTheyAreBilled) {
  ServiceType bath = add_type("Bad", "SGB XI"), twin = add_type("Zwilling", "SGB XI");
  connection->exec("UPDATE service_types SET name = 'Bad'");  // the first prices them all
  for (int number = 0; number < 3; ++number)
    ASSERT_TRUE(add_care_service(*connection, 1, day("2025-03-05"), "bad", "", 30));
  connection->exec(R"(
    INSERT INTO invoices (patient_id, patient_name, invoice_number, status, period_start, period_end, created_at, updated_at)
    VALUES (1, '', 'A', 'bezahlt', '', '', '', ''), (1, '', 'B', 'storniert', '', '', '', '');
    INSERT INTO invoice_items (invoice_id, care_service_id, service_type, service_date) VALUES (1, 1, '', ''), (2, 2, '', ''))");
  const auto names = [&] {
    return support::value(*connection, "SELECT group_concat(service_type) FROM care_services");
  };
  auto catalog = *ServiceCatalogDb::open();
  twin.name = "Dusche";
  EXPECT_TRUE(change(twin));
  EXPECT_EQ(names(), "Bad,Bad,Bad");
  bath.name = "Vollbad";
  EXPECT_TRUE(change(bath));
  EXPECT_EQ(names(), "Bad,Vollbad,Vollbad");
  EXPECT_EQ(catalog.delete_service_type(bath.id).error().text,
            "Zu dieser Leistungsart gehören noch 2 nicht abgerechnete Leistung(en). Deaktivieren Sie sie stattdessen.");
  EXPECT_EQ(catalog.delete_service_type(twin.id), 1);
  connection->exec(
      "UPDATE invoice_items SET invoice_id = 1; INSERT INTO invoice_items "
      "(invoice_id, care_service_id, service_type, service_date) VALUES (1, 3, '', '')");
  EXPECT_EQ(catalog.delete_service_type(bath.id), 1);
}

TEST_F(ServiceStores, NoTypeBecomesActiveUnderTheNameOfAnotherActiveOne) {
  ServiceType bath = add_type("Bad", "SGB XI"), old = add_type("BAD", "SGB XI", false),
              other = add_type("Neu", "SGB V");
  auto catalog = *ServiceCatalogDb::open();
  const std::string refusal = "Es gibt schon eine aktive Leistungsart 'Bad'.";
  EXPECT_EQ(catalog.insert_service_type({.name = "bad"}).error().text, refusal);
  other.name = "bad";
  EXPECT_EQ(change(other).error().text, refusal);
  old.active = true;
  EXPECT_EQ(change(old).error().text, refusal);
  // A pair from before can still be edited.
  connection->exec("UPDATE service_types SET active = 1");
  old.description = "in der Wanne";
  EXPECT_TRUE(change(old));
  EXPECT_TRUE(change(bath));
  connection->exec(
      "UPDATE service_types SET name = 'Im  Bad' WHERE name = 'BAD'; "
      "UPDATE service_types SET name = 'Im Bad' WHERE name = 'Bad'");
  old = **catalog.get_service_type_by_id(old.id);
  old.name = "Im Bad";
  EXPECT_FALSE(change(old)) << "one would price the services of both";
}

TEST_F(ServiceStores, ACorrectedCategoryAlsoGoesToWhatIsNotBilled) {
  struct Case {
    const char *before, *after, *services;
    int moved;
  };
  for (const auto& [before, after, services, moved] : {Case{"SGB V", "SGB XI", "SGB XI,SGB V,SGB XI,Privat", 2},
                                                       {"Alle", "SGB XI", "SGB V,SGB V,SGB V,SGB XI", 1},
                                                       {"SGB V", "Alle", "SGB V,SGB V,SGB V,Privat", 0}}) {
    connection->exec(R"(DELETE FROM invoices; DELETE FROM care_services; DELETE FROM service_types)");
    ServiceType type = add_type("Bad", before);
    connection->exec(R"(INSERT INTO care_services (id, patient_id, service_type, service_date, duration_minutes,
        performed_by, created_at, updated_at, billing_category)
      VALUES (1, 1, 'Bad', '2025-03-07', 5, '', '', '', 'SGB V'), (2, 1, 'Bad', '2025-03-01', 5, '', '', '', 'SGB V'),
        (3, 1, 'Bad', '2025-03-05', 5, '', '', '', 'SGB V'), (4, 1, 'Bad', '2025-03-09', 5, '', '', '', 'private');
      INSERT INTO invoices (id, patient_id, patient_name, invoice_number, period_start, period_end, created_at,
        updated_at) VALUES (1, 1, '', 'A', '', '', '', '');
      INSERT INTO invoice_items (invoice_id, care_service_id, service_type, service_date) VALUES (1, 2, '', ''))");
    type.category = after;
    type.name = "Dusche";
    const auto changed = change(type);
    ASSERT_TRUE(changed) << changed.error().text;
    EXPECT_EQ(changed->number, moved);
    EXPECT_EQ(changed->first_day, moved == 2 ? "2025-03-05" : moved == 1 ? "2025-03-09" : "");
    EXPECT_EQ(support::value(*connection,
                             "SELECT group_concat(iif(billing_category = 'private', 'Privat', "
                             "billing_category)) FROM care_services"),
              services);
  }
}

TEST_F(ServiceStores, ATypeTakesAlongWhatWasRecordedWhileTheCatalogueLackedIt) {
  const auto services = [&] {
    return support::value(*connection,
                          "SELECT group_concat(service_type || ' ' || billing_category) FROM care_services");
  };
  for (const char* way : {"new", "renamed", "active again"}) {
    connection->exec("DELETE FROM invoices; DELETE FROM care_services; DELETE FROM service_types");
    ServiceType bath{.name = "Im Bad", .category = "SGB XI"};
    if (way == std::string("renamed")) bath = add_type("Bda", "SGB XI");
    if (way == std::string("active again")) bath = add_type("Im Bad", "SGB XI", false);
    for (const auto& [when, typed] : {std::pair{"2025-03-05", "Im Bad"},
                                      {"2025-03-01", "Im Bad"},
                                      {"2025-03-03", " im  bad"},
                                      {"2025-03-02", "Fußbad"}})
      ASSERT_TRUE(add_care_service(*connection, 1, day(when), typed, "", 30));
    connection->exec(R"(
      INSERT INTO invoices (id, patient_id, patient_name, invoice_number, period_start, period_end, created_at,
        updated_at) VALUES (1, 1, '', 'A', '', '', '', '');
      INSERT INTO invoice_items (invoice_id, care_service_id, service_type, service_date)
        SELECT 1, id, '', '' FROM care_services WHERE service_date = '2025-03-01')");
    bath.name = "Im Bad";
    bath.active = true;
    const auto moved = bath.id ? change(bath) : ServiceCatalogDb::open()->insert_service_type(bath);
    ASSERT_TRUE(moved) << moved.error().text;
    EXPECT_EQ(fmt::format("{} {}", moved->number, moved->first_day), "2 2025-03-03") << way;
    EXPECT_EQ(services(), "Im Bad SGB XI,Im Bad Privat,Im Bad SGB XI,Fußbad Privat") << way;
  }
  // It leaves another type's services alone.
  add_type("IM BAD", "SGB V", false);
  EXPECT_EQ(services(), "Im Bad SGB XI,Im Bad Privat,Im Bad SGB XI,Fußbad Privat");
}

TEST_F(ServiceStores, NoTypeTakesTheNameOfAnInactiveOneWithServicesToBill) {
  ServiceType old = add_type("Bad", "SGB XI"), other = add_type("Neu", "SGB XI");
  ASSERT_TRUE(add_care_service(*connection, 1, day("2025-03-05"), "Bad", "", 30));
  old.active = false;
  ASSERT_TRUE(change(old));
  const std::string refusal =
      "Zur inaktiven Leistungsart 'Bad' gehören noch 1 nicht abgerechnete Leistung(en). "
      "Aktivieren Sie stattdessen diese wieder.";
  other.name = "Bad";
  EXPECT_EQ(change(other).error().text, refusal);
  EXPECT_EQ(ServiceCatalogDb::open()->insert_service_type(other).error().text, refusal);
  old.description = "in der Wanne";
  EXPECT_TRUE(change(old));
  old.active = true;
  EXPECT_TRUE(change(old));
}

TEST_F(ServiceStores, AServiceTypeTakesItsPricesWithIt) {
  ServiceType type = add_type("Baden", "SGB XI");
  auto catalog = *ServiceCatalogDb::open();
  EXPECT_TRUE(catalog.insert_price({.service_type_id = type.id, .flat_rate_per_visit = 5}));
  EXPECT_FALSE(catalog.insert_price({.service_type_id = 99}));
  type.name = "Duschen";
  type.lk_code = "7a";
  type.active = false;
  EXPECT_TRUE(change(type));
  EXPECT_EQ(catalog.get_service_type_by_id(type.id)->value().lk_code, "7a");
  EXPECT_TRUE(catalog.get_active_service_types()->empty());
  EXPECT_EQ(catalog.get_all_prices()->front().service_type_name, "Duschen");
  EXPECT_EQ(catalog.delete_service_type(type.id), 1);
  EXPECT_TRUE(catalog.get_all_prices()->empty());
  EXPECT_FALSE(catalog.update_service_type(type, type));
  EXPECT_EQ(catalog.delete_service_type(type.id), 0);
}

TEST_F(ServiceStores, OpenWhileSomebodyWrites) {
  EXPECT_EQ(support::value(*connection, "PRAGMA journal_mode"), "wal");
  for (const char* mode : {"wal", "delete"}) {
    connection->exec(std::string("PRAGMA journal_mode = ") + mode);
    SQLite::Transaction writing(*connection, SQLite::TransactionBehavior::IMMEDIATE);
    const auto catalog = ServiceCatalogDb::open();
    ASSERT_TRUE(catalog) << mode << ": " << catalog.error().text;
    EXPECT_TRUE(catalog->get_all_service_types());
  }
}

TEST(OlderServiceStores, GainTheirNewerColumns) {
  const support::DataFolder folder;
  folder.database().exec(R"(
    CREATE TABLE care_services (id INTEGER PRIMARY KEY AUTOINCREMENT, patient_id INTEGER NOT NULL,
      service_type TEXT NOT NULL, service_date TEXT NOT NULL, duration_minutes INTEGER NOT NULL,
      performed_by TEXT NOT NULL, description TEXT, created_at TEXT NOT NULL, updated_at TEXT NOT NULL);
    INSERT INTO care_services SELECT row_number() OVER (), 1, column1, '2020-01-01', 5, 'Eva', '', '2020-01-01 08:00:00',
      '2020-01-01 08:00:00' FROM (VALUES ('Baden'), ('baden '), ('Alt'), ('Beratung'), ('Unbekannt'));
    CREATE TABLE service_types (id INTEGER PRIMARY KEY AUTOINCREMENT, name TEXT NOT NULL,
      description TEXT NOT NULL DEFAULT '', default_duration_minutes INTEGER NOT NULL DEFAULT 30,
      category TEXT NOT NULL DEFAULT 'SGB V', active INTEGER NOT NULL DEFAULT 1,
      created_at TEXT NOT NULL DEFAULT (datetime('now')), updated_at TEXT NOT NULL DEFAULT (datetime('now')));
    INSERT INTO service_types (name, category, active) VALUES ('Baden', 'SGB XI', 0), ('Baden', 'SGB V', 1),
      ('Alt', 'SGB XI', 0), ('Beratung', 'Alle', 1);)");
  for (int opening = 0; opening < 2; ++opening) {
    std::string categories;
    const auto services = CareServiceDb::open()->get_by_patient(1);
    for (const auto& service : *services) categories += service.billing_category + ";";
    EXPECT_EQ(categories, "SGB V;SGB V;SGB XI;Privat;Privat;");
    EXPECT_EQ(ServiceCatalogDb::open()->get_all_service_types()->front().lk_code, std::nullopt);
  }
}
