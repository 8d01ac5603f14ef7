#include "api/site_client.h"

#include <gtest/gtest.h>

#include "api/site_matches.h"
#include "base/text.h"
#include "db/config_db.h"
#include "support/data_folder.h"
#include "support/http_server.h"
#include "sync/pinnwand_api.h"

using namespace api::site_client;
using base::take;

namespace {

struct Site : testing::Test {
  Site() { setenv("KX_WEBSITE_URL", server.url().c_str(), 1); }

  void offer_matches(int first, int last) {
    std::vector<std::string> matches;
    for (int id = first; id <= last; ++id)
      matches.push_back(fmt::format(R"({{"match_id":"m,{}","category":"wg","km":{},"location":"Köln"}})", id, id));
    server.answer("GET /api/me/matches", R"({"matches":[)" + base::text::join(matches, ",") + "]}");
  }

  support::DataFolder folder;
  support::HttpServer server;
};

}  // namespace

TEST_F(Site, SaysWhyItIsNotConnected) {
  EXPECT_EQ(get_me().error().text, "Kein Passkey gespeichert – bitte verbinden.");
  take(set_passkey("a\r\nX-Other: 1"));
  EXPECT_EQ(get_me().error().text, "Server nicht erreichbar (127.0.0.1)");
  EXPECT_TRUE(server.requests().empty());
  take(set_passkey(" abc "));
  const std::tuple<const char*, int, const char*> cases[] = {
      {"", 401, "Passkey ungültig – bitte neu verbinden (Passkey kommt per E-Mail)."},
      {"", 502, "Server antwortete mit Code 502."},
      {R"({"schema":1})", 200, "Ungültige Antwort vom Server (me)"},
      {R"({"member":{"name":null}})", 200, "Ungültige Antwort vom Server (me)"}};
  for (const auto& [body, status, error] : cases) {
    server.answer("GET /api/me", body, status);
    EXPECT_EQ(get_me().error().text, error);
  }
  server.answer("GET /api/me", R"({"member":{"ort":"Köln","prefs":null}})");
  EXPECT_EQ(take(get_me()).ort, "Köln");
  EXPECT_NE(server.last_head().find("\r\nX-Auth-Token: abc\r\n"), std::string::npos);
}

TEST_F(Site, RelaysWithTheAdministratorsTokenAlone) {
  take(set_passkey("abc"));
  EXPECT_EQ(send_invoice_reminder("R", "S", "T").error().text,
            "Kein Admin-Token konfiguriert (Pinnwand-Seite → Moderation).");
  take(syncing::pinnwand_api::set_admin_token("geheim"));
  server.answer("POST /api/relay", R"({"ok":false,"message":"Postfach voll"})");
  EXPECT_EQ(send_invoice_reminder("R", "S", "T").error().text, "Server meldet Fehler: Postfach voll");
  server.answer("POST /api/relay", "");
  take(send_invoice_reminder("R", "S", "T"));
  EXPECT_EQ(server.requests().at(0),
            R"(POST /api/relay {"heading":"Rechnungs-Erinnerung","subject":"S","text":"T","to":"R"})");
  EXPECT_EQ(server.last_head().find("X-Auth-Token"), std::string::npos);
  server.answer_endlessly("POST /api/relay", std::string(65536, ' '));
  EXPECT_EQ(send_invoice_reminder("R", "S", "T").error().text,
            "Die Sendung kann angekommen sein (Antwort größer als 4194304 Bytes)");
  server.answer("POST /api/relay", "", 504);
  EXPECT_EQ(send_invoice_reminder("R", "S", "T").error().text,
            "Die Sendung kann angekommen sein (HTTP 504 Gateway Timeout)");
}

TEST_F(Site, AnnouncesThreeNewMatchesAtMostAndNoneTwice) {
  take(set_passkey("abc"));
  offer_matches(1, 100);
  EXPECT_EQ(take(api::site_matches::poll()).size(), 3u);
  EXPECT_TRUE(take(api::site_matches::poll()).empty());
  offer_matches(2, 101);
  const auto announced = take(api::site_matches::poll());
  ASSERT_EQ(announced.size(), 1u);
  EXPECT_EQ(announced[0].title, "Neuer Treffer: Gesuch");
  EXPECT_EQ(announced[0].body, "Kategorie wg\nWeg: 101 km\nOrt: Köln\nDetails in der Pinnwand.");
  EXPECT_EQ(base::text::split(db::config_db::text_of("site_seen_matches"), ',').size(), 100u);
  EXPECT_TRUE(take(api::site_matches::poll()).empty());
}
