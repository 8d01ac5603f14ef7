#include <gtest/gtest.h>

#include "db/budget_db.h"
#include "db/care_plan_db.h"
#include "db/deployment_db.h"
#include "db/medication_db.h"
#include "db/payer_db.h"
#include "db/prescription_db.h"
#include "db/report_db.h"
#include "db/service_catalog_db.h"
#include "db/sis_db.h"
#include "db/staff_db.h"
#include "db/ti_db.h"
#include "db/user_db.h"
#include "db/with_store.h"
#include "db/wound_db.h"
#include "support/planning.h"

// Two people have the same record open. The second to save must not undo what the first has stored.
namespace {

using namespace db;

template <class Store, class Record>
Record read(Result<std::optional<Record>> (Store::*get)(std::int64_t) const) {
  return take(with_store(get, 1)).value();
}

struct Case {
  const char* table;
  const char* column;
  std::function<std::function<Result<>()>()> open;  // reads the record; what it returns saves it
};

template <class Store, class Record>
std::function<std::function<Result<>()>()> form(Result<std::optional<Record>> (Store::*get)(std::int64_t) const,
                                                Result<> (Store::*save)(Record, const Record&)) {
  return [=] { return [=, opened = read(get)] { return with_store(save, opened, opened); }; };
}
template <class Store, class Record, class Saved>
std::function<std::function<Result<>()>()> form(Result<std::optional<Record>> (Store::*get)(std::int64_t) const,
                                                Result<Saved> (Store::*save)(const Record&, const Record&)) {
  return [=] {
    return [=, opened = read(get)]() -> Result<> { return with_store(save, opened, opened).map([](auto&&...) {}); };
  };
}

const Case cases[] = {
    {"medications", "dosage", form(&medication_db::MedicationDb::get_by_id, &medication_db::MedicationDb::update)},
    {"prescriptions", "notes",
     form(&prescription_db::PrescriptionDb::get_by_id, &prescription_db::PrescriptionDb::update)},
    {"care_reports", "report_text", form(&report_db::ReportDb::get_by_id, &report_db::ReportDb::save)},
    {"sis_records", "notes", form(&sis_db::SISDb::get_by_id, &sis_db::SISDb::save)},
    {"wound_records", "treatment", form(&wound_db::WoundDb::get_by_id, &wound_db::WoundDb::save)},
    {"care_plan_entries", "goal", form(&care_plan_db::CarePlanDb::get_entry, &care_plan_db::CarePlanDb::update_entry)},
    {"staff", "phone", form(&staff_db::StaffDb::get_by_id, &staff_db::StaffDb::save_details)},
    {"payers", "city", form(&payer_db::PayerDb::get_by_id, &payer_db::PayerDb::save)},
    {"service_types", "description",
     form(&service_catalog_db::ServiceCatalogDb::get_service_type_by_id,
          &service_catalog_db::ServiceCatalogDb::update_service_type)},
    {"users", "display_name",
     [] {
       return [opened = read(&user_db::UserDb::get_user_by_id)] {
         return with_store<user_db::UserDb>([&](auto& users) {
           return users.update_user(opened, opened.username, opened.display_name, true, {1}, opened.sync_enabled);
         });
       };
     }},
    {"ti_config", "telematik_id",
     [] {
       return [opened = take(with_store(&ti_db::TiDb::get_config))] {
         return with_store(&ti_db::TiDb::save_config, opened, opened);
       };
     }},
    {"budget_limits", "notes",
     [] {
       const base::dates::Date day = date::year(2025) / 1 / 1;
       return [day, opened = take(with_store(&budget_db::BudgetDb::get_limit_at, 1, "Privat", day))] {
         return with_store(&budget_db::BudgetDb::set_limit, 1, "Privat", day, day, 500.0, "", opened)
             .map([](std::int64_t) {});
       };
     }},
    {"deployments", "notes",
     [] {
       return [opened = read(&deployment_db::DeploymentDb::row_of)] {
         return with_store<deployment_db::DeploymentDb>([&](auto& visits) {
           return visits.save({.id = 1, .staff_id = 1, .patient_id = 1, .notes = opened.notes}, opened);
         });
       };
     }},
};

}  // namespace

TEST(TwoEditors, TheSecondIsToldAndStoresNothing) {
  support::Planning practice;
  const base::dates::Date today = base::dates::today();
  take(with_store(&user_db::UserDb::seed_default_roles));
  take(with_store(&user_db::UserDb::seed_default_users));
  take(take(service_catalog_db::ServiceCatalogDb::open()).insert_service_type({.name = "Baden"}));
  take(with_store(&medication_db::MedicationDb::insert, models::medication::Medication{.patient_id = 1}));
  take(with_store(&prescription_db::PrescriptionDb::insert,
                  models::prescription::Prescription{.patient_id = 1, .issued_date = today, .valid_until = today}));
  take(take(report_db::ReportDb::open()).save({.patient_id = "1"}));
  take(take(sis_db::SISDb::open()).save({.patient_id = 1, .assessment_date = today}));
  take(take(wound_db::WoundDb::open()).save({.patient_id = 1}));
  take(with_store(&care_plan_db::CarePlanDb::insert_entry, models::care_plan::CarePlanEntry{.patient_id = 1}));
  take(take(payer_db::PayerDb::open()).save({.name = "AOK"}));
  const base::dates::Date day = date::year(2025) / 1 / 1;
  take(take(budget_db::BudgetDb::open()).set_limit(1, "Privat", day, day, 500, ""));
  practice.plan(1, 1, "2025-03-04", "08:00", "09:00");

  for (const Case& kind : cases) {
    SCOPED_TRACE(kind.table);
    const auto first = kind.open(), second = kind.open();
    const auto unchanged = first();
    ASSERT_TRUE(unchanged) << unchanged.error().text;
    practice.database.exec(fmt::format("UPDATE {} SET {} = 'neu' WHERE id = 1", kind.table, kind.column));
    for (int press = 0; press < 2; ++press) {
      const auto refused = second();
      ASSERT_FALSE(refused);
      EXPECT_EQ(refused.error().text, changed_meanwhile);
    }
    EXPECT_EQ(practice.value(fmt::format("SELECT {} FROM {} WHERE id = 1", kind.column, kind.table)), "neu");
    EXPECT_TRUE(kind.open()());
  }
}
