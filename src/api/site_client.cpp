#include "api/site_client.h"

#include "base/json.h"
#include "base/log.h"
#include "base/refusal.h"
#include "base/text.h"
#include "db/config_db.h"
#include "db/with_store.h"
#include "sync/pinnwand_api.h"

namespace api::site_client {
namespace {

using base::fail;
using base::Result;
using base::http::Request;
using base::http::Response;

constexpr char passkey_key[] = "site_passkey";

struct MeResponse {
  SiteMember member;
  std::int64_t schema = 0;

  static constexpr const char* record_name = "MeResponse";
  static constexpr auto fields() {
    return std::tuple{base::field("member", &MeResponse::member),
                      base::field("schema", &MeResponse::schema, base::Absent::defaulted)};
  }
};

struct MatchListResponse {
  std::vector<SiteMatch> matches;

  static constexpr const char* record_name = "MatchListResponse";
  static constexpr auto fields() {
    return std::tuple{base::field("matches", &MatchListResponse::matches, base::Absent::defaulted)};
  }
};

Result<Response> ask(Request request) {
  const bool asks = request.method == "GET";
  auto answer = syncing::pinnwand_api::client(std::move(request));
  if (!answer && !asks && answer.error().code == base::http::unanswered) return answer;
  if (!answer) return fail(fmt::format("Server nicht erreichbar ({})", base::http::host_of(site_url())));
  if (!answer->ok()) return fail(status_text(answer->status));
  if (const auto reason = base::refusal_in(answer->body)) return fail("Server meldet Fehler: " + *reason);
  return answer;
}

Result<Response> ask_as_member(Request request) {
  const std::string key = passkey();
  if (key.empty()) return fail("Kein Passkey gespeichert – bitte verbinden.");
  request.headers.push_back("X-Auth-Token: " + key);
  return ask(std::move(request));
}

template <class Record>
Result<Record> get(const char* path, const char* what) {
  return ask_as_member({.url = site_url() + path}).and_then([&](const Response& answer) -> Result<Record> {
    auto record = base::json::parse_as<Record>(answer.body);
    if (!record) return fail(fmt::format("Ungültige Antwort vom Server ({})", what));
    return record;
  });
}

}  // namespace

std::string site_url() { return syncing::pinnwand_api::address_under("site_server_url"); }

std::string passkey() { return db::config_db::text_of(passkey_key); }

Result<> set_passkey(const std::string& typed) {
  return db::with_store(&db::config_db::ConfigDb::set, passkey_key, std::string(base::text::trim(typed)));
}

Result<> disconnect() { return set_passkey(""); }

std::string status_text(long status) {
  switch (status) {
    case 401:
      return "Passkey ungültig – bitte neu verbinden (Passkey kommt per E-Mail).";
    case 403:
      return "Konto gesperrt oder abgelaufen – wenden Sie sich an den Admin.";
    case 422:
      return "Eingaben unvollständig oder Antispam-Frage falsch.";
    case 500:
      return fmt::format("Serverfehler auf {}.", base::http::host_of(site_url()));
    case 503:
      return "Service vorübergehend nicht verfügbar (Wartung).";
    default:
      return fmt::format("Server antwortete mit Code {}.", status);
  }
}

Result<SiteMember> get_me() {
  return get<MeResponse>("/api/me", "me").map([](MeResponse answer) { return std::move(answer.member); });
}

Result<std::vector<SiteMatch>> get_matches() {
  return get<MatchListResponse>("/api/me/matches", "matches").map([](MatchListResponse answer) {
    return std::move(answer.matches);
  });
}

Result<std::string> token_reset() {
  return ask_as_member({.method = "POST", .url = site_url() + "/api/token-reset", .body = "{}"})
      .map([](const Response&) -> std::string {
        base::log::information("token-reset: neuer Passkey angefordert (Mail folgt)");
        return "Neuer Passkey angefordert – bitte E-Mail abrufen und in der\n        Website-Verbindung neu eintragen.";
      });
}

Result<> relay(const std::string& subject, const std::string& text, const std::string& to, const std::string& heading) {
  const std::string token = syncing::pinnwand_api::admin_token();
  if (token.empty()) return fail("Kein Admin-Token konfiguriert (Pinnwand-Seite → Moderation).");
  return ask({.method = "POST",
              .url = site_url() + "/api/relay",
              .headers = {"X-Admin-Token: " + token},
              .body = base::json::compact({{"heading", heading}, {"subject", subject}, {"text", text}, {"to", to}})})
      .map([&](const Response&) { base::log::information(fmt::format("relay '{}' → {}", heading, to)); });
}

Result<> send_invoice_reminder(const std::string& to, const std::string& subject, const std::string& text) {
  return relay(subject, text, to, "Rechnungs-Erinnerung");
}

Result<> send_appointment_reminder(const std::string& to, const std::string& subject, const std::string& text) {
  return relay(subject, text, to, "Terminerinnerung");
}

}  // namespace api::site_client
