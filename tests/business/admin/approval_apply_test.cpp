#include "business/admin/approval_apply.h"

#include <gtest/gtest.h>

#include "base/json.h"
#include "business/admin/approval_texts.h"
#include "db/all_stores.h"
#include "db/with_store.h"
#include "support/data_folder.h"
#include "support/patients.h"

using namespace db::approval_queue_db;
using base::take;
using base::json::Json;
using enum ApprovalKind;

namespace {

const char* const service =
    R"({"patient_id":1,"service_type":"Waschen","service_date":"2025-03-04","duration_minutes":30,"performed_by":"Uta"})";
const char* const invoice = R"({"patient_id":1,"category":"SGB V","period_start":"2025-03-01","period_end":"2025-03-01",
    "invoice_number":" ","items":[{"service_type":"A","service_date":"2025-03-01","amount":10.504,"duration_minutes":"5"},
    {"service_type":"B","service_date":"2025-03-01","amount":20.004,"billing_category":"Privat"}]})";

struct ApprovalApply : testing::Test {
  void SetUp() override {
    take(db::open_all_stores());
    take(db::with_store(&db::patient_db::PatientDb::insert, support::patient("Adler")));
  }

  // What the inbox says after approving and applying the payload with these changes; null removes a member.
  static std::string outcome(ApprovalKind kind, const char* payload, const std::string& changes = "{}") {
    Json changed = Json::parse(payload);
    changed.merge_patch(Json::parse(changes));
    ApprovalQueueDb queue = take(ApprovalQueueDb::open());
    const auto id = take(queue.decide(take(queue.propose({.kind = kind, .payload_json = changed.dump()})).id, true)).id;
    const auto applied = business::approval_apply::apply_one(id);
    return applied ? *applied : applied.error().text;
  }
  std::string value(const char* sql) {
    SQLite::Database database = folder.database();
    return support::value(database, sql);
  }

  support::DataFolder folder;
};

TEST_F(ApprovalApply, AServiceIsStoredWithItsAuditEntry) {
  EXPECT_EQ(outcome(Service, service, R"({"billing_category":7})"),
            "Leistung erfasst (id=1): Waschen am 2025-03-04 · 30 min (status: applied)");
  EXPECT_EQ(value("SELECT performed_by || billing_category FROM care_services"), "UtaPrivat");
  EXPECT_EQ(value("SELECT action || entity_id || changed_by FROM audit_log"), "kx_ui_apply_service1ui");
  EXPECT_EQ(business::approval_apply::apply_one(1).error().text,
            "Fehler: Antrag #1 ist nicht genehmigt (status: applied)");
  folder.database().exec("UPDATE approval_queue SET kind = 'x', status = 'approved'");
  EXPECT_EQ(business::approval_apply::apply_one(1).error().text, "unbekannter Typ 'x'");
}

TEST_F(ApprovalApply, AServiceWithoutACategoryIsBilledAsATypedOne) {
  folder.database().exec("INSERT INTO service_types (name, category) VALUES ('Waschen', 'SGB XI')");
  EXPECT_EQ(outcome(Service, service, R"({"service_type":"waschen"})"),
            "Leistung erfasst (id=1): Waschen am 2025-03-04 · 30 min (status: applied)");
  outcome(Service, service, R"({"service_type":"WASCHEN","billing_category":"SGB V"})");
  EXPECT_EQ(value("SELECT group_concat(service_type || billing_category) FROM care_services"),
            "WaschenSGB XI,WaschenSGB V");
  // Nobody is asked here, as at typing.
  EXPECT_EQ(outcome(Service, service, R"({"service_type":"Wäsche"})"),
            "Leistung erfasst (id=3): Wäsche am 2025-03-04 · 30 min · keine aktive Leistungsart, wird privat berechnet "
            "(status: applied)");
}

TEST_F(ApprovalApply, AnInvoiceBringsAServiceForEachLine) {
  EXPECT_EQ(outcome(Invoice, invoice),
            "Rechnung INV-2025-03-0001 erstellt (id=1): SGB V · 2 Positionen · 30.50 € (status: applied)");
  EXPECT_EQ(value("SELECT patient_name || status || total_amount || '/' || item_count FROM invoices"),
            "Eva Adlergeplant30.5/2");
  EXPECT_EQ(value("SELECT group_concat(s.service_type || s.duration_minutes || s.billing_category || i.amount) "
                  "FROM invoice_items i JOIN care_services s ON s.id = i.care_service_id"),
            "A0SGB V10.5,B0Privat20.0");
}

TEST_F(ApprovalApply, AFaultyPayloadFailsAndWritesNothing) {
  folder.database().exec(
      "CREATE TRIGGER no BEFORE INSERT ON invoice_items WHEN NEW.amount = 20 BEGIN SELECT RAISE(ABORT, 'nein'); END");
  const std::tuple<ApprovalKind, const char*, const char*> cases[] = {
      {Service, "[1]", "payload fehlt Feld 'patient_id'"},
      {Service, R"({"duration_minutes":5.0})", "payload-Feld 'duration_minutes' muss eine Zahl sein"},
      {Service, R"({"duration_minutes":3000000000})", "payload-Feld 'duration_minutes' muss eine Zahl sein"},
      {Service, R"({"patient_id":"1"})", "payload-Feld 'patient_id' muss eine Zahl sein"},
      {Service, R"({"performed_by":1})", "payload-Feld 'performed_by' muss ein String sein"},
      {Service, R"({"service_date":"2025-02-30"})", "service_date ungültig: "},
      {Service, R"({"patient_id":9,"duration_minutes":0})", "Patient 9 existiert nicht."},
      {Service, R"({"duration_minutes":0})", "duration_minutes muss > 0 sein."},
      {Invoice, R"({"period_end":"2025-02-28"})", "period_end liegt vor period_start."},
      {Invoice, R"({"items":"x"})", "payload-Feld 'items' muss ein Array sein"},
      {Invoice, R"({"items":[]})", "Rechnung braucht mindestens ein Item."},
      {Invoice, R"({"patient_id":9})", "Patient 9 existiert nicht und patient_name fehlt."},
      {Invoice, R"({"items":[{"service_type":"A","service_date":"2025-03-01","amount":"1"}]})", "Item-Feld 'amount'"},
      {Invoice, "{}", "invoice_items INSERT: nein"},
      {Billing, R"({"kanal_id":4})", "bauen_und_verpacken: "}};
  for (const auto& [kind, changes, error] : cases) {
    const std::string said = outcome(kind, kind == Service ? service : invoice, changes);
    EXPECT_TRUE(said.starts_with(error) && said.ends_with(" (status: failed)")) << said;
  }
  EXPECT_EQ(value("SELECT 1 FROM care_services UNION SELECT 1 FROM invoices UNION SELECT 1 FROM audit_log"), "NULL");
}

TEST(ApprovalTexts, DetailsSortThePayloadAndLeaveOutAnEmptyValidation) {
  ApprovalItem item{.id = 3,
                    .kind = "service",
                    .status = "pending",
                    .origin = "mcp",
                    .agent = "a1",
                    .payload_json = R"({"b":1,"a":2})",
                    .summary = "Waschen",
                    .validation = "[]"};
  EXPECT_EQ(business::approval_texts::details(item),
            "#3 [pending] service\nZusammenfassung: Waschen\n\nHerkunft: mcp | agent: a1 | session: —\n"
            "\nPayload:\n{\n  \"a\": 2,\n  \"b\": 1\n}");
  item.validation = "[1,2]";
  EXPECT_EQ(business::approval_texts::problems(item), 2u);
  item.validation = "kein JSON";
  EXPECT_EQ(business::approval_texts::problems(item), 1u);
}

}  // namespace
