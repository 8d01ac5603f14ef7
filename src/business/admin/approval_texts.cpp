#include "business/admin/approval_texts.h"

#include <fmt/format.h>

#include "base/json.h"
#include "base/text.h"
#include "db/patient_db.h"
#include "db/with_store.h"

namespace business::approval_texts {
namespace {

std::string pretty_json(const std::string& text) {
  const auto value = base::json::parse(text);
  return value ? base::json::pretty(base::json::sorted(*value)) : text;
}

}  // namespace

std::string kind_label(const ApprovalItem& item) {
  if (item.kind == "service") return "Pflegeleistung";
  if (item.kind == "invoice") return "Rechnung";
  return item.kind == "billing" ? "DTA/KIM" : item.kind;
}

std::string origin_text(const ApprovalItem& item) {
  if (!item.agent) return item.origin;
  return "agent=" + *item.agent + (item.session_id ? " session=" + *item.session_id : "");
}

std::string patient_text(const ApprovalItem& item) {
  const auto payload = base::json::parse(item.payload_json).value_or(nullptr);
  const auto id = base::json::read<std::int64_t>(base::json::member(payload, "patient_id"));
  if (!id) return "";
  const auto patient = db::with_store(&db::patient_db::PatientDb::get_by_id, *id);
  return fmt::format("Patient: {} (#{})",
                     !patient    ? "nicht lesbar"
                     : !*patient ? "nicht gespeichert"
                                 : models::person::full_name(**patient),
                     *id);
}

std::optional<std::size_t> problems(const ApprovalItem& item) {
  if (!item.validation || base::text::trim(*item.validation).empty() || item.validation == "[]") return std::nullopt;
  const auto remarks = base::json::parse(*item.validation);
  return remarks && remarks->is_array() ? remarks->size() : 1;
}

std::string details(const ApprovalItem& item) {
  std::string text =
      fmt::format("#{} [{}] {}\nZusammenfassung: {}\n\nHerkunft: {} | agent: {} | session: {}\n", item.id, item.status,
                  item.kind, item.summary, item.origin, item.agent.value_or("—"), item.session_id.value_or("—"));
  if (problems(item)) text += fmt::format("Validierung:\n  {}\n", pretty_json(*item.validation));
  if (item.applied_result) text += fmt::format("Ergebnis: {}\n", *item.applied_result);
  return text + "\nPayload:\n" + pretty_json(item.payload_json);
}

}  // namespace business::approval_texts
