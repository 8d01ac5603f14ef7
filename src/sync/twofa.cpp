#include "sync/twofa.h"

#include <algorithm>
#include <array>

#include <fmt/format.h>
#include <glib.h>

#include "base/http.h"
#include "base/json.h"
#include "base/log.h"
#include "base/refusal.h"
#include "base/text.h"
#include "service_addresses.h"

namespace syncing::twofa {
namespace {

using base::fail;
using base::Result;
using base::http::Response;
using base::json::Json;
using base::json::member;
using base::json::text_of;

// The body as a record, whatever the status: the service explains its refusals in the same form.
template <class Record>
Result<Record> read_answer(const Response& answer) {
  return base::prefixed("Antwort-Parse: ", base::json::parse_as<Record>(answer.body));
}

Result<Response> post(const std::string& url, const Json& body, std::chrono::seconds timeout,
                      const char* method = "POST") {
  return base::http::send({.method = method,
                           .url = url,
                           .headers = {"Content-Type: application/json"},
                           .body = base::json::compact(body),
                           .timeout = timeout});
}

// The body as free JSON, whatever the status. `unreachable` stands before the reason why there is no answer.
Result<Json> body_of(const Result<Response>& answer, const char* unreachable) {
  if (!answer) return fail(unreachable + answer.error().text);
  return base::prefixed("Antwort-Parse: ", base::json::parse(answer->body));
}

Result<> succeeded(const Json& body) {
  if (member(body, "success") == true) return {};
  return fail(member(body, "message").is_string() ? text_of(body, "message") : "Fehler");
}

constexpr std::array names{"username", "display_name"};

bool refuses_in_words(const Json& told) {
  if (told.is_string()) {
    // Whole words, however they end in German and whatever became of the "ü", but no address that ends in ".invalid".
    constexpr char refusing[] = R"((?<![\pL.])(invalid|incorrect|wrong|(ung.{1,2}ltig|falsch)(e[mnrs]?)?)(?!\pL))";
    return g_regex_match_simple(refusing, told.get<std::string>().c_str(), G_REGEX_CASELESS, GRegexMatchFlags());
  }
  if (told.is_array()) return std::ranges::any_of(told, refuses_in_words);
  if (!told.is_object()) return false;
  for (const auto& [name, value] : told.items())
    if (value.is_string() && std::ranges::count(names, base::text::lower(name)) == 0 && refuses_in_words(value))
      return true;
  return false;
}

// Whether an answer that is otherwise fine refuses the code, in words of the service's own. An outer "success" may only
// say that the request was understood, so what it wraps counts as well. What a service tells of the person, a device or
// an e-mail address does not: nobody could log in any more.
bool refuses_code(const Json& said) {
  if (said.is_string()) return refuses_in_words(said);
  if (said.is_array()) return std::ranges::any_of(said, refuses_code);
  if (!said.is_object()) return false;
  constexpr std::array consents{"success", "ok", "accepted", "valid", "verified", "authenticated"};
  constexpr std::array wrappers{"data", "result", "response"};
  bool agrees = false, is_unclear = false;
  for (const auto& [name, value] : said.items()) {
    const std::string plain = base::text::lower(name);
    const std::string word = value.is_string() ? base::text::lower(value.get<std::string>()) : "";
    if (std::ranges::count(consents, plain) > 0) {
      if (value == false || value == 0 || word == "false") return true;
      (value == true || value == 1 || word == "true" ? agrees : is_unclear) = true;
    } else if (std::ranges::count(wrappers, plain) > 0) {
      if (value == false || refuses_code(value)) return true;
    } else if (!value.is_object() && std::ranges::count(names, plain) == 0) {
      if (refuses_in_words(value)) return true;  // in a list of devices, one may not be "verified"
    }
  }
  return is_unclear && !agrees;  // beside a plain yes, "verified" may be a date
}

struct Channel {
  const char* id;
  const char* label;
};

Channel channel_of(const std::string& name) {
  if (name == "sms") return {"sms", "SMS"};
  if (name == "telegram") return {"telegram", "Telegram"};
  return {"totp", "TOTP (Authenticator-App)"};
}

}  // namespace

TwoFaClient::TwoFaClient(std::string base_url, std::string username)
    : base_url_(base_url.empty() ? service_addresses::twofa() : std::move(base_url)), username_(std::move(username)) {
  base::log::information(fmt::format("[2FA] Client initialisiert – Server: {}", base_url_));
}

Result<TwoFaStatus> TwoFaClient::get_status() const {
  const auto answer = base::http::send({.url = user_url()});
  if (!answer) return fail("Status-Abfrage fehlgeschlagen: " + answer.error().text);
  return read_answer<TwoFaStatus>(*answer);
}

Result<bool> TwoFaClient::check_health() const {
  const auto answer = base::http::send({.url = base_url_ + "/api/v1/health"});
  if (!answer) return fail("2FA-Server nicht erreichbar: " + answer.error().text);
  if (!answer->ok()) return fail("Server-Status: " + base::http::status_text(answer->status));
  const auto body = base::json::parse(answer->body);
  if (!body) return fail("Antwort-Parse fehlgeschlagen: " + body.error().text);
  return body->is_object() && body->contains("status") && body->at("status") == "ok";
}

Result<std::pair<bool, std::string>> TwoFaClient::is_2fa_required_and_ready() const {
  return get_status().map([](const TwoFaStatus& status) -> std::pair<bool, std::string> {
    if (!status.twofa_enabled) return {false, "2FA nicht aktiviert"};
    const auto [id, label] = channel_of(status.primary_channel);
    const auto& configured = status.channels_configured;
    if (std::find(configured.begin(), configured.end(), id) != configured.end())
      return {true, fmt::format("2FA aktiv – Kanal: {}", label)};
    return {true,
            fmt::format("2FA aktiv, aber Kanal '{}' ist nicht konfiguriert. Bitte 2FA-Einstellungen prüfen.", label)};
  });
}

Result<std::optional<ChallengeResponse>> TwoFaClient::request_challenge() const {
  const auto status = get_status();
  if (!status) return tl::unexpected(status.error());
  if (!status->twofa_enabled) return std::nullopt;
  const auto answer = post(base_url_ + "/api/v1/challenge",
                           {{"channel", status->primary_channel}, {"username", username_}}, std::chrono::seconds(15));
  if (!answer) return fail("Challenge fehlgeschlagen: " + answer.error().text);
  auto challenge = read_answer<ChallengeResponse>(*answer);
  if (!challenge) return tl::unexpected(challenge.error());
  if (challenge->success)
    base::log::information(fmt::format("[2FA] Challenge angefordert (Kanal: {})", status->primary_channel));
  if (!challenge->totp_required && !challenge->challenge_token) return fail("Keine gültige Challenge erhalten");
  return std::move(*challenge);
}

Result<> TwoFaClient::verify(const ChallengeResponse& challenge, const std::string& code) const {
  // An app's code may come without a challenge of its own; the service then needs to know whose code it is.
  const Json body = challenge.challenge_token ? Json{{"challenge_token", *challenge.challenge_token}, {"code", code}}
                                              : Json{{"code", code}, {"username", username_}};
  const auto answer = post(base_url_ + "/api/v1/verify", body, std::chrono::seconds(30));
  if (!answer) return fail("Verbindungsfehler: " + answer.error().text);
  // A proxy may answer with a page of its own, and a service in Latin-1.
  const std::string said = base::text::valid(answer->body);
  const bool refused = base::refusal_in(said) || refuses_code(base::json::parse(said).value_or(said));
  if (!answer->ok() || refused) return fail("Falscher 2FA-Code");
  return {};
}

Result<Overview> TwoFaClient::overview() const {
  const auto body = body_of(base::http::send({.url = user_url(), .timeout = std::chrono::seconds(30)}),
                            "2FA-Server nicht erreichbar: ");
  if (!body) return tl::unexpected(body.error());
  // Whoever is told that there is none sets up a new one, and the codes of the old one end.
  if (!member(*body, "twofa_enabled").is_boolean()) return fail("Der 2FA-Server nannte keinen Status.");
  if (member(*body, "twofa_enabled") != true)
    return Overview{false, "2FA NICHT aktiv. Richte TOTP ein und aktiviere 2FA."};
  std::vector<std::string> channels;
  if (const Json& configured = member(*body, "channels_configured"); configured.is_array())
    for (const Json& channel : configured)
      if (channel.is_string()) channels.push_back(channel.get<std::string>());
  const Json& primary = member(*body, "primary_channel");
  return Overview{
      true, fmt::format("2FA AKTIV – Kanal: {} – Konfiguriert: {}",
                        primary.is_string() ? primary.get<std::string>() : "totp", base::text::join(channels, ", "))};
}

Result<std::optional<std::string>> TwoFaClient::set_up_totp() const {
  const std::chrono::seconds timeout(15);
  // Refused for whoever is registered already.
  static_cast<void>(
      post(base_url_ + "/api/v1/register", {{"display_name", username_}, {"username", username_}}, timeout));
  const auto body =
      body_of(post(base_url_ + "/api/v1/totp/setup", {{"username", username_}}, timeout), "Server nicht erreichbar: ");
  if (!body) return tl::unexpected(body.error());
  if (const auto done = succeeded(*body); !done) return fail("TOTP-Fehler: " + done.error().text);
  if (!member(*body, "otpauth_uri").is_string()) return std::nullopt;
  return text_of(*body, "otpauth_uri");
}

Result<> TwoFaClient::activate() const {
  const Json wish = {{"enabled_channels", Json::array({"totp"})}, {"primary_channel", "totp"}, {"twofa_enabled", true}};
  return body_of(post(user_url(), wish, std::chrono::seconds(30), "PUT"), "Server nicht erreichbar: ")
      .and_then(succeeded);
}

Result<> TwoFaClient::deactivate() const {
  return body_of(post(base_url_ + "/api/v1/deactivate", {{"username", username_}}, std::chrono::seconds(30)),
                 "Fehler: ")
      .and_then(succeeded);
}

std::string TwoFaClient::user_url() const { return base_url_ + "/api/v1/users/" + base::http::encode(username_); }

}  // namespace syncing::twofa
