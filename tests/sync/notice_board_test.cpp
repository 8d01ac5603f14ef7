#include "sync/notice_board.h"

#include <gtest/gtest.h>

#include "db/pinnwand_db.h"
#include "db/with_store.h"
#include "support/data_folder.h"
#include "support/http_server.h"

using namespace syncing::notice_board;
namespace server_api = syncing::pinnwand_api;
using base::take;
using db::pinnwand_db::PinnwandDb;

namespace {

struct NoticeBoard : testing::Test {
  NoticeBoard() { take(server_api::set_server_url(" " + server.url() + "// ")); }

  static void write(const std::string& title) {
    take(write_entry({.type = "suche",
                      .category = "wg",
                      .title = title,
                      .location = "Köln",
                      .contact_name = "Eva",
                      .contact_email = "e@example.org"}));
  }
  static std::string published() {
    const Published outcome = take(publish_unsent({"1+1?", "t"}, " 2 "));
    return fmt::format("{}/{} {}", outcome.stored, outcome.failed, outcome.first_failure);
  }
  static std::vector<PinnwandEntry> stored() { return take(db::with_store(&PinnwandDb::load_listings)); }

  support::DataFolder folder;
  support::HttpServer server;
};

std::string post(const std::string& id, const std::string& more = R"("created":0)") {
  return fmt::format(R"({{"id":"{}","title":"T","body":"B","category":"wg",{}}})", id, more);
}

}  // namespace

TEST_F(NoticeBoard, ReadsAnOlderTableAndPassesOverADamagedRow) {
  folder.database().exec(R"(CREATE TABLE pinnwand (id TEXT PRIMARY KEY, type, category, title, description DEFAULT '',
      location DEFAULT '', contact_name DEFAULT '', contact_email DEFAULT '', contact_phone DEFAULT '',
      contact_website DEFAULT '', created_at);
      INSERT INTO pinnwand (id, type, category, title, created_at) VALUES ('a', '', '', 'A', '2025-01-31T23:59:59.999Z'),
      ('b', '', '', x'00', '2025-02-02'), ('c', '', '', 'C', '2025-02-01T08:00:00.000Z'))");
  const auto entries = stored();
  ASSERT_EQ(entries.size(), 2u);
  EXPECT_EQ(entries[0].id + entries[1].id + entries[1].server_id, "ca");
}

TEST_F(NoticeBoard, SendsAnEntryUntilTheServerHasAcceptedIt) {
  write("Zimmer");
  server.answer("POST /api/pinnwand", R"({"error":"falsch"})", 400);
  EXPECT_EQ(published(), "0/1 HTTP 400 Bad Request: falsch");
  EXPECT_EQ(server.requests().at(0),
            R"(POST /api/pinnwand {"title":"Zimmer","body":"","category":"wg","type":"suche","location":"Köln",)"
            R"("contact":"e@example.org","contact_name":"Eva","contact_phone":"","contact_website":"","website":"",)"
            R"("captcha_token":"t","captcha_answer":"2"})");
  server.answer("POST /api/pinnwand", R"({"id":"s1"})", 201);
  folder.database().exec("CREATE TRIGGER full BEFORE UPDATE ON pinnwand BEGIN SELECT RAISE(ABORT, 'voll'); END");
  EXPECT_EQ(published(), "0/1 voll");
  folder.database().exec("DROP TRIGGER full");
  EXPECT_EQ(published(), "1/0 ");
  EXPECT_EQ(stored().at(0).server_id, "s1");

  write("Bett");
  server.answer("POST /api/pinnwand", "<html>Anmeldung</html>");
  EXPECT_EQ(published(), "0/1 Server meldet Fehler: eine Webseite statt einer Quittung");
  server.answer("POST /api/pinnwand", "");  // accepted, without an id
  EXPECT_EQ(published(), "1/0 ");
  EXPECT_EQ(published(), "0/0 ");
}

TEST_F(NoticeBoard, SendsNothingTwiceFromTwoRunsAtOnce) {
  write("Zimmer");
  server.answer("POST /api/pinnwand", R"({"id":"s1"})");
  {
    auto silence = server.hold_back();
    std::atomic<int> ended = 0;
    const auto run = [&] { published(), ++ended; };
    const std::jthread one(run), other(run);
    while (ended == 0) std::this_thread::sleep_for(std::chrono::milliseconds(5));
    silence.unlock();
  }
  EXPECT_EQ(server.requests().size(), 1u);
}

TEST_F(NoticeBoard, StoresFetchedPostsOnceAndNeverOverOurOwn) {
  write("Zimmer");
  const PinnwandEntry own = stored().at(0);
  server.answer("GET /api/pinnwand",
                fmt::format(R"({{"posts":[{},{},{},{}]}})", post("s1", R"("created":0,"type":"Suche","contact":"k")"),
                            post("s2", R"("created":1714564800,"type":"suche")"), post(own.id), post("")));
  take(load_from_server());
  take(load_from_server());
  const auto entries = stored();
  ASSERT_EQ(entries.size(), 3u);
  EXPECT_EQ(entries[0], own);
  EXPECT_EQ(entries[1].type + entries[1].created_at, "suche2024-05-01T12:00:00.000Z");
  EXPECT_EQ(entries[2],
            (PinnwandEntry{"s1", "biete", "wg", "T", "B", "", "", "k", "", "", "1970-01-01T00:00:00.000Z", "s1"}));
  EXPECT_TRUE(server_post_to_entry({.created = INT64_MAX}).created_at.ends_with("+00:00"));

  for (const char* faulty : {R"("created":1.0)", R"("created":0,"type":null)", R"("expires":0)"}) {
    server.answer("GET /api/pinnwand", fmt::format(R"({{"posts":[{},{}]}})", post("s3"), post("s4", faulty)));
    EXPECT_TRUE(load_from_server().error().text.starts_with("JSON-Parse: ")) << faulty;
  }
  EXPECT_EQ(stored().size(), 3u);
}

TEST_F(NoticeBoard, ModeratesOnlyWithATokenAndOnlyTheOnePost) {
  EXPECT_EQ(fetch_pending().error().text, "Kein Admin-Token konfiguriert");
  take(server_api::set_admin_token(" geheim "));
  EXPECT_FALSE(server_api::moderate("..", "reject"));
  EXPECT_TRUE(server.requests().empty());
  EXPECT_EQ(server_api::moderate("../a?b#", "reject").error().text, "HTTP 404 Not Found");
  EXPECT_EQ(server.requests().at(0), "DELETE /api/pinnwand/..%2Fa%3Fb%23?decision=reject");
  EXPECT_NE(server.last_head().find("\r\nX-Admin-Token: geheim\r\n"), std::string::npos);
  server.answer("DELETE /api/pinnwand/a?decision=reject", R"({"id":"a","status":"rejected"})");
  EXPECT_TRUE(server_api::moderate("a", "reject"));
  server.answer("DELETE /api/pinnwand/a?decision=reject", R"({"ok":false,"status":"rejected"})");
  EXPECT_FALSE(server_api::moderate("a", "reject"));
}

TEST_F(NoticeBoard, FollowsARedirectButLeavesTheTokenAtItsOwnServer) {
  take(server_api::set_admin_token("geheim"));
  support::HttpServer stranger;
  const std::string list =
      fmt::format(R"({{"posts":[{},{}]}})", post("a"), post("b", R"("created":0,"status":"pending")"));
  server.answer("GET /moved", list);
  stranger.answer("GET /moved", list);
  server.redirect("GET /api/pinnwand?all=1", "/moved");
  EXPECT_EQ(take(fetch_pending()).at(0).id, "b");
  EXPECT_NE(server.last_head().find("geheim"), std::string::npos);
  server.redirect("GET /api/pinnwand?all=1", stranger.url() + "/moved");
  EXPECT_EQ(take(fetch_pending()).size(), 1u);
  EXPECT_EQ(stranger.last_head().find("geheim"), std::string::npos);

  // Neither may a post go to a stranger, nor turn into a GET that passes for its acceptance.
  server.redirect("POST /api/pinnwand", stranger.url() + "/moved", 307);
  EXPECT_FALSE(server_api::publish({}));
  server.redirect("POST /api/pinnwand", "/moved");
  EXPECT_FALSE(server_api::publish({}));
  EXPECT_EQ(stranger.requests().size(), 1u);
  server.redirect("GET /api/captcha", "/api/captcha");
  EXPECT_EQ(server_api::fetch_captcha().error().text, "HTTP 302 Found");
}
