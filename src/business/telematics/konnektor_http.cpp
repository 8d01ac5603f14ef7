#include "business/telematics/konnektor_http.h"

#include "base/crypto.h"
#include "base/environment.h"
#include "base/json.h"
#include "base/refusal.h"
#include "base/text.h"
#include "base/xml.h"
#include "business/telematics/epa_fhir.h"
#include "business/telematics/kim_crypto.h"
#include "business/telematics/patient_care.h"
#include "db/ti_db.h"
#include "db/with_store.h"

namespace business::konnektor_http {
namespace {

namespace json = base::json;
using base::fail;
using base::take;
using db::ti_db::log;
using db::ti_db::TiDb;
using json::Json;

constexpr char kim_path[] = "kim/messages";
constexpr char epa_path[] = "epa/documents";

constexpr std::size_t largest_records = 1 << 20;
constexpr std::size_t largest_inbox = 32 << 20;
// Two bytes of an answer make a message, which takes a hundred times their room.
constexpr std::size_t most_messages = 100'000;
// A listed document takes up to five characters a byte: "255, ".
constexpr std::size_t largest_listing = 6 * epa_fhir::largest_document;

std::string variable(const char* name) { return std::string(base::text::trim(base::environment::value(name))); }

Result<std::string> env_path(const char* name) {
  std::string path = variable(name);
  if (path.empty()) return fail(fmt::format("KIM-Signatur fehlt: {} setzen", name));
  return path;
}

// What was read from the answer for that path, or why the answer is of no use.
template <class Value>
Result<Value> from_answer(const char* path, Result<Value> read) {
  return base::prefixed(fmt::format("TI-Gateway Antwort ungültig ({}): ", path), std::move(read));
}

Result<std::string> unless_refused(std::string answer) {
  const auto reason = base::refusal_in(answer);
  if (reason == base::without_reason) return fail("TI-Gateway meldet Fehlerstatus");
  if (reason) return fail("TI-Gateway meldet Fehler: " + *reason);
  return answer;
}

Result<std::vector<KimMessage>> read_messages(const Json& list) {
  if (!list.is_array()) return json::detail::expected("a list", list);
  if (list.size() > most_messages) return fail(fmt::format("mehr als {} Nachrichten", most_messages));
  std::vector<KimMessage> messages;
  for (const Json& message : list)
    messages.push_back({.id = json::text_of(message, "id"),
                        .sender_telematik_id = json::text_of(message, "senderTelematikId"),
                        .recipient_telematik_id = json::text_of(message, "recipientTelematikId"),
                        .subject = json::text_of(message, "subject"),
                        .body = json::text_of(message, "body"),
                        .sent_at = json::text_of(message, "sentAt"),
                        .is_read = json::member(message, "isRead") == true});
  return messages;
}

EpaDocument read_document(const Json& listed) {
  const auto required = [&](const char* name, Json::value_t type) -> const Json& {
    const Json& value = json::member(listed, name);
    if (value.type() != type) throw base::Failure({fmt::format("missing or invalid field `{}`", name)});
    return value;
  };
  const auto text = [&](const char* name) { return required(name, Json::value_t::string).get<std::string>(); };
  EpaDocument document;
  document.id = text("id");
  document.patient_id = text("patient_id");
  document.document_type = text("document_type");
  document.uploaded_at = text("uploaded_at");
  const auto& bytes = required("content", Json::value_t::binary).get_binary();
  document.content.assign(bytes.begin(), bytes.end());
  for (const auto& entry : required("metadata", Json::value_t::object).items())
    document.metadata[entry.key()] = take(json::read<std::string>(entry.value()));
  return document;
}

Result<std::vector<EpaDocument>> read_documents(const Json& list) {
  if (!list.is_array()) return json::detail::expected("a list", list);
  return db::attempt([&] {
    std::vector<EpaDocument> documents;
    for (const Json& listed : list) documents.push_back(read_document(listed));
    return documents;
  });
}

}  // namespace

KonnektorHttpAdapter::KonnektorHttpAdapter(TiConfig config, std::chrono::milliseconds timeout)
    : config_(std::move(config)), base_url_(base::http::base_address(variable(gateway_variable))), timeout_(timeout) {
  if (base_url_.empty()) base_url_ = base::http::base_address(config_.kim_endpoint);
}

Result<std::string> KonnektorHttpAdapter::exchange(const char* path, const base::http::Query& query,
                                                   base::http::Request request) const {
  if (base_url_.empty())
    return fail("TI-Gateway nicht konfiguriert: KX_TI_GATEWAY_URL setzen (oder TiConfig.kim_endpoint)");
  request.url = base::http::with_query(base_url_ + "/" + path, query);
  request.timeout = timeout_;
  const bool sends = request.method == "POST";
  auto answer = base::http::send(request);
  const long status = answer ? answer->status : answer.error().code;
  const bool ok = base::http::Response{status}.ok();
  // A server in front of the gateway answers 502 and 504 where the gateway's own answer broke off or came too late.
  if (sends && (status == 502 || status == 504 || status == base::http::unanswered || (ok && !answer)))
    return fail(fmt::format("Die Sendung kann angekommen sein (TI-Gateway: {})",
                            answer ? "HTTP " + base::http::status_text(status) : answer.error().text),
                base::http::unanswered);
  if (status <= 0) return fail("TI-Gateway nicht erreichbar: " + answer.error().text);
  if (!ok)
    return fail(fmt::format("TI-Gateway HTTP {}: {}", base::http::status_text(status), path), static_cast<int>(status));
  if (!answer) return from_answer<std::string>(path, fail(answer.error().text));
  return sends ? unless_refused(std::move(answer->body)) : std::move(answer->body);
}

template <class Records>
Result<Records> KonnektorHttpAdapter::query_patient(const char* path, std::int64_t patient_id) const {
  return exchange(path, {{"patientId", std::to_string(patient_id)}}, {.largest_answer = largest_records})
      .and_then([&](const std::string& body) { return from_answer(path, json::parse_as<Records>(body)); });
}

Result<Status> KonnektorHttpAdapter::get_status() const {
  return test_connection() ? Status::connected : Status::error;
}

Result<> KonnektorHttpAdapter::test_connection() const {
  return db::attempt([&] {
    const std::string body = take(exchange("health", {}, {.largest_answer = largest_records}).and_then(unless_refused));
    take(from_answer("health", json::parse(body)));
    log("connection_test", std::nullopt,
        fmt::format("health; institution={}; workplace={}", config_.institution_id, config_.workplace_id));
  });
}

Result<VsdmData> KonnektorHttpAdapter::query_vsdm(std::int64_t patient_id) const {
  const auto patient = patient_care::patient(patient_id);
  if (!patient) return fail(patient.error().text);
  const auto answer = query_patient<VsdmData>("vsdm", patient_id);
  if (answer) {
    static_cast<void>(db::with_store(&TiDb::save_vsdm_cache, *answer));
    log("VSDM", patient_id, std::to_string(patient_id));
    return answer;
  }
  const auto cached = db::with_store(&TiDb::get_vsdm_cache, patient->insurance_id).value_or(std::nullopt);
  log("VSDM", patient_id, std::to_string(patient_id), "CACHE", cached.has_value(), answer.error().text);
  return cached ? *cached : answer;
}

Result<std::vector<EauRecord>> KonnektorHttpAdapter::query_eau(std::int64_t patient_id) const {
  auto notes = query_patient<std::vector<EauRecord>>("eau", patient_id);
  if (notes) log("eAU", patient_id, std::to_string(patient_id));
  return notes;
}

Result<std::vector<ERezeptRecord>> KonnektorHttpAdapter::query_erezept(std::int64_t patient_id) const {
  auto prescriptions = query_patient<std::vector<ERezeptRecord>>("erezept", patient_id);
  if (prescriptions) log("eRezept", patient_id, std::to_string(patient_id));
  return prescriptions;
}

KonnektorHttpAdapter::Envelope KonnektorHttpAdapter::seal(kim::KimMessage message) {
  const std::string certificate = take(env_path(kim_crypto::certificate_variable));
  const std::string key = take(env_path(kim_crypto::key_variable));
  take(take(kim_crypto::KimSigningIdentity::from_pem_files(certificate, key)).sign_message(message));
  Envelope envelope{message.message_id, kim::build_kim_envelope_xml(message)};
  take(base::xml::check_characters(envelope.xml));
  return envelope;
}

Result<std::string> KonnektorHttpAdapter::send_envelope(kim::KimMessage message) const {
  return db::attempt([&] {
    const Content content{message.sender.telematik_id, message.receiver.telematik_id, message.subject, message.body};
    const std::lock_guard one_at_a_time(guard_);
    const auto before = unanswered_.find(content);
    const Envelope envelope = before == unanswered_.end() ? seal(std::move(message)) : before->second;
    const auto answer =
        exchange(kim_path, {},
                 {.method = "POST", .headers = {"Content-Type: application/xml; charset=utf-8"}, .body = envelope.xml});
    if (answer)
      unanswered_.erase(content);
    else if (answer.error().code == base::http::unanswered)
      unanswered_[content] = envelope;
    std::string id = extract_id(take(answer));
    if (id.empty()) id = envelope.id;
    log("KIM", std::nullopt, "messageId=" + envelope.id, id);
    return id;
  });
}

Result<std::string> KonnektorHttpAdapter::send_kim_message(const std::string& sender, const std::string& recipient,
                                                           const std::string& subject, const std::string& body) const {
  return send_envelope(kim::KimMessage::create(sender, recipient, subject, body));
}

Result<std::string> KonnektorHttpAdapter::send_kim_nursing_report(const std::string& sender,
                                                                  const std::string& recipient,
                                                                  std::int64_t patient_id) const {
  return patient_care::care_report(sender, recipient, patient_id).and_then([&](kim::KimMessage report) {
    return send_envelope(std::move(report));
  });
}

Result<std::vector<KimMessage>> KonnektorHttpAdapter::receive_kim_messages() const {
  return exchange(kim_path, {}, {.largest_answer = largest_inbox}).and_then([](const std::string& body) {
    return from_answer(kim_path, json::parse(body).and_then(read_messages));
  });
}

Result<std::string> KonnektorHttpAdapter::upload_epa_document(const std::string& patient_id,
                                                              const std::string& document_type,
                                                              const std::string& content,
                                                              const Metadata& metadata) const {
  if (content.size() > epa_fhir::largest_document)
    return fail(
        fmt::format("ePA-Dokument zu groß: {} Bytes (max. {} MB)", content.size(), epa_fhir::largest_document >> 20));
  return db::attempt([&] {
    const Json upload = {{"contentBase64", base::crypto::base64_encode(content)},
                         {"documentType", document_type},
                         {"metadata", metadata},
                         {"patientId", patient_id}};
    const std::string body = take(
        exchange(epa_path, {},
                 {.method = "POST", .headers = {"Content-Type: application/json"}, .body = json::compact(upload)}));
    const Json receipt = take(from_answer(epa_path, json::parse(body)), "Die Sendung kann angekommen sein: ");
    const bool names_nothing = receipt.is_null() || receipt.is_boolean() || receipt == "";
    const std::string id = names_nothing ? "" : extract_id(json::compact(receipt));
    log("ePA", std::nullopt, document_type, id);
    return id;
  });
}

Result<std::string> KonnektorHttpAdapter::upload_epa_care_bundle(std::int64_t patient_id) const {
  return epa_fhir::build_care_bundle_json(patient_id).and_then([&](const epa_fhir::Document& bundle) {
    return upload_epa_document(std::to_string(patient_id), "Pflegebericht", bundle.content, bundle.metadata);
  });
}

Result<std::vector<EpaDocument>> KonnektorHttpAdapter::query_epa_documents(const std::string& patient_id) const {
  return exchange(epa_path, {{"patientId", patient_id}}, {.largest_answer = largest_listing})
      .and_then([](const std::string& body) {
        return from_answer(epa_path, json::parse_with_bytes(body, "content").and_then(read_documents));
      });
}

std::string extract_id(std::string_view answer) {
  answer = base::text::trim(answer);
  if (const auto value = json::parse(answer))
    for (const char* name : {"id", "messageId", "documentId", "KIM-ID"})
      if (json::member(*value, name).is_string()) return json::text_of(*value, name);
  return answer.starts_with('{') || answer.starts_with('[') ? "" : base::text::valid(answer);
}

}  // namespace business::konnektor_http
