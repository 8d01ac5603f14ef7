#include "sync/pinnwand_api.h"

#include "base/json.h"
#include "base/log.h"
#include "base/refusal.h"
#include "base/text.h"
#include "db/config_db.h"
#include "db/with_store.h"
#include "service_addresses.h"

namespace syncing::pinnwand_api {
namespace {

using base::fail;
using base::Result;
using base::http::Request;
using base::http::Response;
using db::config_db::ConfigDb;

constexpr char url_key[] = "pinnwand_server_url";
constexpr char token_key[] = "pinnwand_admin_token";

struct PostsResponse {
  std::vector<ServerPost> posts;

  static constexpr const char* record_name = "PostsResponse";
  static constexpr auto fields() { return std::tuple{base::field("posts", &PostsResponse::posts)}; }
};

Result<Response> ask(Request request) { return base::prefixed("HTTP-Anfrage: ", client(std::move(request))); }

Result<Response> accepted(Response answer) {
  if (!answer.ok()) return fail("HTTP " + base::http::status_text(answer.status));
  if (const auto reason = base::refusal_in(answer.body)) return fail("Server meldet Fehler: " + *reason);
  return answer;
}

Result<Response> ask_as_admin(Request request) {
  const std::string token = admin_token();
  if (token.empty()) return fail("Kein Admin-Token konfiguriert");
  request.headers.push_back("X-Admin-Token: " + token);
  return ask(std::move(request));
}

template <class Record>
Result<Record> read(const Response& answer) {
  return base::prefixed("JSON-Parse: ", base::json::parse_as<Record>(answer.body));
}

Result<std::vector<ServerPost>> read_posts(const Response& answer) {
  return read<PostsResponse>(answer).map([](PostsResponse list) { return std::move(list.posts); });
}

}  // namespace

std::string address_under(const std::string& key) {
  const std::string stored = base::http::base_address(db::config_db::text_of(key));
  return stored.empty() ? service_addresses::website() : stored;
}

std::string server_url() { return address_under(url_key); }

Result<> set_server_url(const std::string& url) {
  return db::with_store(&ConfigDb::set, url_key, base::http::base_address(url));
}

std::string admin_token() { return db::config_db::text_of(token_key); }

Result<> set_admin_token(const std::string& token) {
  return db::with_store(&ConfigDb::set, token_key, std::string(base::text::trim(token)));
}

Result<Response> client(Request request) {
  request.headers.push_back("User-Agent: Kestrowandelin-Desktop");
  if (!request.body.empty()) request.headers.push_back("Content-Type: application/json");
  request.largest_answer = 4 << 20;  // thousands of posts; storing them must not lock the database for long
  const bool asks = request.method == "GET";
  auto answer = base::http::send_following(std::move(request));
  // What stands in front of the server says 502 and 504 where the server's own answer broke off or came too late.
  const bool is_lost = answer ? answer->status == 502 || answer->status == 504 : answer.error().code != 0;
  if (asks || !is_lost) return answer;
  return fail(fmt::format("Die Sendung kann angekommen sein ({})",
                          answer ? "HTTP " + base::http::status_text(answer->status) : answer.error().text),
              base::http::unanswered);
}

Result<CaptchaChallenge> fetch_captcha() {
  return ask({.url = server_url() + "/api/captcha"}).and_then(accepted).and_then(read<CaptchaChallenge>);
}

Result<std::vector<ServerPost>> fetch_approved() {
  const std::string url = server_url() + "/api/pinnwand";
  base::log::information("[Pinnwand/API] Lade Einträge: " + url);
  return ask({.url = url}).and_then(accepted).and_then(read_posts);
}

Result<std::string> publish(const NewPost& post) {
  const std::string url = server_url() + "/api/pinnwand";
  base::log::information("[Pinnwand/API] Eintrag einreichen: " + url);
  const auto answer = ask({.method = "POST", .url = url, .body = base::json::compact(base::json::write(post))});
  if (!answer) return tl::unexpected(answer.error());
  const auto body = base::json::parse(answer->body).value_or(nullptr);
  if (answer->ok()) return accepted(*answer).map([&](const Response&) { return base::json::text_of(body, "id"); });
  return fail(fmt::format(
      "HTTP {}: {}", base::http::status_text(answer->status),
      base::json::member(body, "error").is_string() ? base::json::text_of(body, "error") : "unbekannter Fehler"));
}

Result<std::vector<ServerPost>> fetch_all() {
  return ask_as_admin({.url = server_url() + "/api/pinnwand?all=1"}).and_then(accepted).and_then(read_posts);
}

Result<> moderate(const std::string& post_id, const std::string& decision) {
  // No encoding makes a segment of these: the DELETE would go to the whole board, or above it.
  if (post_id.empty() || post_id == "." || post_id == "..") return fail("Ungültige Eintrags-ID");
  const std::string post = server_url() + "/api/pinnwand/" + base::http::encode(post_id);
  return ask_as_admin({.method = "DELETE", .url = base::http::with_query(post, {{"decision", decision}})})
      .and_then([&](Response answer) {
        // Some servers answer with the post as it is now, and "rejected" is then what was asked for.
        auto said = base::json::parse(answer.body).value_or(nullptr);
        if (decision == "reject" && base::json::text_of(said, "status") == "rejected") {
          said.erase("status");
          answer.body = base::json::compact(said);
        }
        return accepted(std::move(answer));
      })
      .map([](const Response&) {});
}

}  // namespace syncing::pinnwand_api
