#include "sync/twofa.h"

#include <gtest/gtest.h>

#include "base/log.h"
#include "support/http_server.h"

using syncing::twofa::ChallengeResponse;
using syncing::twofa::TwoFaClient;

namespace {

struct TwoFa : testing::Test {
  void user(bool enabled, const std::string& primary, const std::string& configured) {
    service.answer("GET /api/v1/users/Eva%20%2F%20M%C3%BCller",
                   fmt::format(R"({{"success":false,"username":"x","twofa_enabled":{},"primary_channel":"{}",)"
                               R"("enabled_channels":[],"channels_configured":[{}],"more":1}})",
                               enabled, primary, configured));
  }

  support::HttpServer service;
  const TwoFaClient client{service.url(), "Eva / Müller"};
};

std::string words(const base::Result<>& outcome) { return outcome ? "" : outcome.error().text; }

}  // namespace

TEST_F(TwoFa, TellsWhetherAFactorIsRequired) {
  struct Case {
    bool enabled;
    const char *primary, *configured, *description;
  };
  const Case cases[] = {
      {true, "sms", R"("totp","sms")", "2FA aktiv – Kanal: SMS"},
      {true, "email", R"("totp")", "2FA aktiv – Kanal: TOTP (Authenticator-App)"},
      {true, "telegram", "",
       "2FA aktiv, aber Kanal 'Telegram' ist nicht konfiguriert. Bitte 2FA-Einstellungen prüfen."},
      {false, "sms", R"("sms")", "2FA nicht aktiviert"},
  };
  for (const Case& expected : cases) {
    user(expected.enabled, expected.primary, expected.configured);
    const auto factor = client.is_2fa_required_and_ready();
    ASSERT_TRUE(factor) << factor.error().text;
    EXPECT_EQ(*factor, std::pair(expected.enabled, std::string(expected.description)));
  }
  service.answer(
      "GET /api/v1/users/Eva%20%2F%20M%C3%BCller",
      R"({"success":true,"username":"x","twofa_enabled":false,"primary_channel":"","channels_configured":[]})");
  EXPECT_EQ(client.get_status().error().text, "Antwort-Parse: missing field `enabled_channels`");
}

TEST_F(TwoFa, KnowsAHealthyService) {
  struct Case {
    int status;
    const char *body, *outcome;
  };
  const Case cases[] = {{200, R"({"status":"ok"})", "healthy"},
                        {200, R"({"status":"OK"})", "ill"},
                        {200, R"(["ok"])", "ill"},
                        {503, R"({"status":"ok"})", "Server-Status: 503 Service Unavailable"},
                        {599, "", "Server-Status: 599 <unknown status code>"},
                        {200, "", "Antwort-Parse fehlgeschlagen: "}};
  for (const Case& expected : cases) {
    service.answer("GET /api/v1/health", expected.body, expected.status);
    const auto healthy = client.check_health();
    const std::string outcome = !healthy ? healthy.error().text : *healthy ? "healthy" : "ill";
    EXPECT_TRUE(outcome.starts_with(expected.outcome)) << outcome;
  }
  EXPECT_TRUE(TwoFaClient("http://127.0.0.1:1", "eva")
                  .check_health()
                  .error()
                  .text.starts_with("2FA-Server nicht erreichbar: "));
}

TEST_F(TwoFa, ChecksACodeWithTheService) {
  std::string log;
  base::log::send_to([&](auto, const std::string& text) { log += text + "\n"; });
  user(true, "sms", "");
  service.answer("POST /api/v1/challenge",
                 R"({"success":true,"message":"Code gesendet","challenge_token":"t-1","totp_required":false})");
  const auto challenge = client.request_challenge();
  ASSERT_TRUE(challenge && *challenge);
  service.answer("POST /api/v1/verify", "", 204);
  EXPECT_EQ(words(client.verify(**challenge, "12ä\"5")), "");
  service.answer("POST /api/v1/verify", R"({"success":true})", 401);
  EXPECT_EQ(words(client.verify({.totp_required = true}, "123456")), "Falscher 2FA-Code");
  EXPECT_EQ(service.requests(),
            (std::vector<std::string>{"GET /api/v1/users/Eva%20%2F%20M%C3%BCller",
                                      R"(POST /api/v1/challenge {"channel":"sms","username":"Eva / Müller"})",
                                      R"(POST /api/v1/verify {"challenge_token":"t-1","code":"12ä\"5"})",
                                      R"(POST /api/v1/verify {"code":"123456","username":"Eva / Müller"})"}));
  base::log::send_to({});
  EXPECT_EQ(log, "[2FA] Challenge angefordert (Kanal: sms)\n");
  const auto verify = [&](const char* body) {
    service.answer("POST /api/v1/verify", body);
    return words(client.verify(**challenge, "999999"));
  };
  for (const char* refusal :
       {R"({"success":false})", "<html>WLAN-Anmeldung</html>", R"({"success":"false"})", R"({"Authenticated":false})",
        R"({"success":true,"data":[{"verified":null}]})", R"([{"valid":0}])", R"({"result":false})", R"({"ok":0})",
        R"({"message":"INVALID_CODE"})", R"({"reasons":["Falscher Code"]})",
        R"({"success":true,"messages":[{"text":"Invalid code"}]})", R"(["wrong"])", "Falscher Code",
        "\uFEFF{\"code\":\"ung\xFCltig\"}"})
    EXPECT_EQ(verify(refusal), "Falscher 2FA-Code") << refusal;
  for (const char* consent : {"", "ok", "true", R"({"success":"True","data":{"valid":1,"invalid":false}})",
                              R"({"authenticated":true,"message":"other sessions invalidated"})",
                              R"({"success":true,"verified":"2026-12-28","issuer":"https://a.invalid",)"
                              R"("username":"falsch","user":{"name":"Eva Falsch","email":{"verified":false}}})",
                              R"({"data":{"display_name":"Falsch","devices":[{"verified":false}]},"result":0})"})
    EXPECT_EQ(verify(consent), "") << consent;

  service.answer("POST /api/v1/challenge", R"({"success":true,"message":"","totp_required":false})");
  EXPECT_EQ(client.request_challenge().error().text, "Keine gültige Challenge erhalten");
  user(false, "sms", "");
  EXPECT_EQ(client.request_challenge().value(), std::nullopt);
  EXPECT_TRUE(words(TwoFaClient("http://127.0.0.1:1", "eva").verify({}, "123456")).starts_with("Verbindungsfehler: "));
}
