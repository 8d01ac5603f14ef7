#include "business/admin/approval_apply.h"

#include <fmt/format.h>

#include "base/json.h"
#include "base/numbers.h"
#include "base/text.h"
#include "db/care_service_db.h"
#include "db/invoice_db.h"
#include "gkv/uebermittlung.h"

using namespace db::approval_queue_db;
using base::prefixed;
using base::Result;
using base::take;
using base::json::Json;
using models::invoice::InvoiceItem;

namespace business::approval_apply {
namespace {

[[noreturn]] void refuse(std::string reason) { throw base::Failure({std::move(reason)}); }

const Json& require(const Json& payload, const char* name) {
  if (!payload.contains(name)) refuse(fmt::format("payload fehlt Feld '{}'", name));
  return payload[name];
}

template <class Value>
Value field(const Json& payload, const char* name, const char* expected) {
  auto value = base::json::read<Value>(require(payload, name));
  if (!value) refuse(fmt::format("payload-Feld '{}' muss {} sein", name, expected));
  return std::move(*value);
}

template <class Integer = std::int64_t>
Integer int_field(const Json& payload, const char* name) {
  return field<Integer>(payload, name, "eine Zahl");
}
std::string str_field(const Json& payload, const char* name) { return field<std::string>(payload, name, "ein String"); }

// A member that is absent or of another type takes the default.
template <class Value = std::string>
Value field_or(const Json& payload, const char* name, std::type_identity_t<Value> otherwise) {
  return base::json::read<Value>(base::json::member(payload, name)).value_or(otherwise);
}

base::dates::Date date_in(const std::string& text, const char* called) {
  const auto day = base::dates::parse_date(text);
  if (!day) refuse(fmt::format("{} ungültig: \"{}\" ist kein Datum der Form JJJJ-MM-TT", called, text));
  return *day;
}

// The id of the new row.
template <class... Values>
std::int64_t insert(SQLite::Database& connection, const std::string& table, const char* rest, const Values&... values) {
  take(db::attempt([&] { db::execute(connection, "INSERT INTO " + table + " " + rest, values...); }),
       table + " INSERT: ");
  return connection.getLastInsertRowid();
}

std::int64_t insert_service(SQLite::Database& connection, std::int64_t patient_id, const InvoiceItem& service,
                            const std::string& performed_by, const std::string& description,
                            base::dates::DateTime now) {
  return insert(connection, "care_services",
                "(patient_id, service_type, service_date, duration_minutes, performed_by, description, "
                "billing_category, created_at, updated_at) VALUES (?1, ?2, ?3, ?4, ?5, ?6, ?7, ?8, ?8)",
                patient_id, service.service_type, service.service_date, service.duration_minutes, performed_by,
                description, service.billing_category, now);
}

Applied apply_care_service(SQLite::Database& connection, const Json& payload) {
  const std::int64_t patient_id = int_field(payload, "patient_id");
  // More minutes than a service can hold would make the patient's whole list unreadable.
  InvoiceItem service{.service_type = str_field(payload, "service_type"),
                      .service_date = date_in(str_field(payload, "service_date"), "service_date"),
                      .duration_minutes = int_field<std::int32_t>(payload, "duration_minutes"),
                      .billing_category = field_or(payload, "billing_category", "")};
  const std::string performed_by = str_field(payload, "performed_by");
  const auto known = db::attempt(
      [&] { return db::query(connection, "SELECT 1 FROM patients WHERE id = ?1", patient_id).executeStep(); });
  if (!take(known, "Patient check fehlgeschlagen: ")) refuse(fmt::format("Patient {} existiert nicht.", patient_id));
  if (service.duration_minutes < 1) refuse("duration_minutes muss > 0 sein.");
  const char* unexpected = "";
  const auto kind = take(db::care_service_db::kind_of(connection, service.service_type));
  service.service_type = kind.service_type;  // the catalogue prices no other spelling
  if (service.billing_category.empty()) {
    service.billing_category = kind.billing_category;
    if (kind.unknown) unexpected = " · keine aktive Leistungsart, wird privat berechnet";
  }
  const std::int64_t id = insert_service(connection, patient_id, service, performed_by,
                                         field_or(payload, "description", ""), base::dates::now());
  return {id, fmt::format("Leistung erfasst (id={}): {} am {} · {} min{}", id, service.service_type,
                          base::dates::format(service.service_date), service.duration_minutes, unexpected)};
}

// The patient's name and insurer as stored, or else as the payload gives them.
std::pair<std::string, std::string> addressee(SQLite::Database& connection, std::int64_t patient_id,
                                              const Json& payload) {
  const auto stored = db::attempt([&] {
    SQLite::Statement row = db::query(
        connection, "SELECT first_name || ' ' || last_name, insurance_name FROM patients WHERE id = ?1", patient_id);
    row.executeStep();
    return std::pair(db::value_at<std::string>(row, 0), db::value_at<std::string>(row, 1));
  });
  if (stored) return *stored;
  const std::string name = field_or(payload, "patient_name", "");
  if (name.empty()) refuse(fmt::format("Patient {} existiert nicht und patient_name fehlt.", patient_id));
  return {name, field_or(payload, "patient_insurance", "")};
}

InvoiceItem line_of(const Json& item, const std::string& category) {
  InvoiceItem line{.service_type = str_field(item, "service_type"),
                   .service_date = date_in(str_field(item, "service_date"), "Item service_date"),
                   .duration_minutes = field_or<std::int32_t>(item, "duration_minutes", 0),
                   .billing_category = field_or(item, "billing_category", category)};
  const Json& amount = base::json::member(item, "amount");
  if (!amount.is_number()) refuse("Item-Feld 'amount' fehlt (Zahl in EUR)");
  line.amount = base::numbers::whole_cents(amount.get<double>());
  return line;
}

Applied apply_invoice(SQLite::Database& connection, const Json& payload) {
  const std::int64_t patient_id = int_field(payload, "patient_id");
  const std::string category = str_field(payload, "category");
  const std::string from = str_field(payload, "period_start"), to = str_field(payload, "period_end");
  const base::dates::Date start = date_in(from, "period_start"), end = date_in(to, "period_end");
  if (end < start) refuse("period_end liegt vor period_start.");
  const Json& items = require(payload, "items");
  if (!items.is_array()) refuse("payload-Feld 'items' muss ein Array sein");
  if (items.empty()) refuse("Rechnung braucht mindestens ein Item.");
  const auto [name, insurance] = addressee(connection, patient_id, payload);

  std::vector<InvoiceItem> lines;
  double total = 0;
  for (const Json& item : items) total += lines.emplace_back(line_of(item, category)).amount;
  total = base::numbers::whole_cents(total);
  std::string number = field_or(payload, "invoice_number", "");
  if (base::text::trim(number).empty())
    number = take(db::invoice_db::next_invoice_number(connection, start), "next invoice id: ");

  const base::dates::DateTime now = base::dates::now();
  const std::int64_t id = insert(
      connection, "invoices",
      "(patient_id, patient_name, patient_insurance, invoice_number, category, status, period_start, period_end, "
      "total_amount, item_count, created_at, updated_at) VALUES (?1, ?2, ?3, ?4, ?5, 'geplant', ?6, ?7, ?8, ?9, ?10, "
      "?10)",
      patient_id, name, insurance, number, category, start, end, total, lines.size(), now);
  for (const InvoiceItem& line : lines)
    insert(connection, "invoice_items",
           "(invoice_id, care_service_id, service_type, service_date, duration_minutes, billing_category, "
           "rate_per_minute, amount) VALUES (?1, ?2, ?3, ?4, ?5, ?6, 0, ?7)",
           id, insert_service(connection, patient_id, line, "", "Per Rechnungsantrag erstellt", now), line.service_type,
           line.service_date, line.duration_minutes, line.billing_category, line.amount);
  return {id, fmt::format("Rechnung {} erstellt (id={}): {} · {} Positionen · {:.2f} €", number, id, category,
                          lines.size(), total)};
}

Applied apply_billing(const Json& payload) {
  const std::int64_t kanal_id = int_field(payload, "kanal_id");
  const auto ablage = (data_dir::folder() / field_or(payload, "ablage", "./dta_ablage")).lexically_normal();
  auto sender = gkv::uebermittlung::Uebermittler::open();
  if (!sender) {
    constexpr std::array steps = {"KassenanbindungDb: ", "DTAKeysDb: ", "SettingsDb: ", "Absenderprofil: "};
    refuse(steps.at(static_cast<std::size_t>(sender.error().stufe)) + sender.error().text);
  }
  const auto paket = take(sender->bauen_und_verpacken(ablage, kanal_id), "bauen_und_verpacken: ");
  return {kanal_id, fmt::format("DTA-Paket gestaggt (Kanal {}): {} · {} Datensätze · {} Cent → {}", kanal_id,
                                paket.dateiname, paket.anzahl_saetze, paket.summe_cent, paket.umschlag_pfad)};
}

// On the queue's connection, so that the entry stands or falls with the change. Without it the change stands too.
void log_applied(SQLite::Database& connection, const ApprovalItem& item, const Applied& applied) {
  static_cast<void>(db::attempt([&] {
    insert(connection, "audit_log",
           "(action, entity_type, entity_id, changed_by, new_value, created_at) "
           "VALUES (?1, 'approval_applied', ?2, 'ui', ?3, ?4)",
           "kx_ui_apply_" + item.kind, applied.reference.value_or(0), applied.text, base::dates::now());
  }));
}

}  // namespace

Result<Applied> apply(ApprovalKind kind, SQLite::Database& connection, const Json& payload) {
  return db::attempt([&] {
    if (kind == ApprovalKind::Service) return apply_care_service(connection, payload);
    return kind == ApprovalKind::Invoice ? apply_invoice(connection, payload) : apply_billing(payload);
  });
}

Result<std::string> apply_one(std::int64_t id) {
  return db::attempt([&] {
    ApprovalQueueDb queue = take(ApprovalQueueDb::open(), "DB: ");
    const ApprovalItem item = take(queue.get(id), "nicht lesbar: ");
    const auto kind = kind_of(item.kind);
    if (!kind) refuse(fmt::format("unbekannter Typ '{}'", item.kind));
    const Json payload = base::json::parse(item.payload_json).value_or(Json::object());
    const ApprovalItem after = take(prefixed("Fehler: ", queue.apply(id, [&](SQLite::Database& connection) {
      const Result<Applied> applied = apply(*kind, connection, payload);
      if (applied) log_applied(connection, item, *applied);
      return applied;
    })));
    const std::string outcome = fmt::format("{} (status: {})", after.applied_result.value_or(""), after.status);
    if (after.status != "applied") refuse(outcome);
    return outcome;
  });
}

}  // namespace business::approval_apply
