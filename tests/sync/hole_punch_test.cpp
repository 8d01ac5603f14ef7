#include "sync/hole_punch.h"

#include <gtest/gtest.h>

#include "base/http.h"
#include "support/bytes.h"
#include "support/data_folder.h"
#include "support/rendezvous_server.h"

using namespace std::chrono_literals;
using syncing::hole_punch::RendezvousClient;

namespace {

RendezvousClient client() { return {"gbl-1", "gruppe", "usr-1"}; }

struct Rendezvous : testing::Test {
  support::DataFolder folder;
  support::RendezvousServer server{folder.path(), "IP:127.0.0.1,DNS:localhost"};
};

}  // namespace

TEST_F(Rendezvous, RegistersAtTheFirstServerThatAnswersThenStoresAndFetches) {
  RendezvousClient one = client();
  one.servers = {"no-port", "127.0.0.1:1", fmt::format("localhost:{}", server.port())};
  one.email = "a@example.org";
  const auto seen_as = one.connect();
  ASSERT_TRUE(seen_as) << support::refusal(seen_as);
  EXPECT_EQ(seen_as->text(), "192.0.2.7:4711");
  EXPECT_EQ(one.offline_store_group("QUJD", "Tk9O").value_or(""), "m1");
  EXPECT_EQ(server.lines(),
            (std::vector<std::string>{"REGISTER|gbl-1|Kestrowandelin-Global|0|gruppe|usr-1|global|a@example.org",
                                      "OFFLINE_STORE_GROUP|QUJD|Tk9O"}));
  server.answer("OFFLINE_STORE_GROUP", "REPLAY|x\n");
  EXPECT_EQ(one.offline_store_group("QUJD", "Tk9O").value_or(""), "REPLAY");
  server.answer("OFFLINE_STORE_GROUP", "STORED\n");
  EXPECT_EQ(support::refusal(one.offline_store_group("QUJD", "Tk9O")), "Group-Store fehlgeschlagen: STORED");

  // It ends without "FETCH_DONE" and without a goodbye.
  server.answer("OFFLINE_FETCH",
                "\nERROR|x\nMESSAGE|short|x|QQ==\nMESSAGE|1|x|QQ==|Tg==|more\r\nMESSAGE|2|x|Qg==|Tg==");
  const auto messages = one.offline_fetch();
  ASSERT_TRUE(messages) << support::refusal(messages);
  ASSERT_EQ(messages->size(), 2u);
  EXPECT_EQ(messages->at(0).nonce_b64, "Tg==");
  EXPECT_EQ(messages->at(1).ciphertext_b64, "Qg==");
}

TEST_F(Rendezvous, TakesNoOtherAnswerForARegistration) {
  const std::pair<std::string, const char*> cases[] = {{"ERROR\n", "Server-Fehler: ?"},
                                                       {"ERROR|gesperrt|x\n", "Server-Fehler: gesperrt"},
                                                       {"OK|192.0.2.7\n", "Unbekannte Server-Antwort: OK|192.0.2.7"},
                                                       {"OK|192.0.2.7|70000\n", "Ungültiger Port in Server-Antwort"},
                                                       {"", "Unbekannte Server-Antwort: "},
                                                       {"OK\xff\n", "Server-Antwort ist kein gültiges UTF-8"},
                                                       {std::string(3 << 20, 'x') + "\n", "Server-Antwort zu groß"}};
  for (const auto& [answer, error] : cases) {
    server.answer("REGISTER", answer);
    EXPECT_EQ(support::refusal(client().connect()), error);
  }
}

TEST_F(Rendezvous, SendsNoFieldThatWouldForgeAnother) {
  for (const char* email : {"a|b", "a\nOFFLINE_FETCH"}) {
    RendezvousClient forger = client();
    forger.email = email;
    EXPECT_FALSE(forger.connect());
  }
  EXPECT_FALSE(client().offline_store_group("a|b", "c"));
  EXPECT_TRUE(server.lines().empty());
}

TEST_F(Rendezvous, GivesItsTokenToNoStranger) {
  unsetenv("SSL_CERT_FILE");
  EXPECT_EQ(support::refusal(client().connect()), "TLS-Handshake fehlgeschlagen: self-signed certificate");
  const support::RendezvousServer other(folder.path(), "DNS:other.example");
  EXPECT_EQ(support::refusal(client().connect()), "TLS-Handshake fehlgeschlagen: IP address mismatch");
  RendezvousClient by_name = client();
  by_name.servers = {fmt::format("localhost:{}", other.port())};
  EXPECT_EQ(support::refusal(by_name.connect()), "TLS-Handshake fehlgeschlagen: hostname mismatch");
  EXPECT_TRUE(server.lines().empty() && other.lines().empty());
}

TEST_F(Rendezvous, WaitsForASilentServerOnlyAsLongAsItIsWanted) {
  const auto silence = server.hold_back();
  RendezvousClient impatient = client();
  impatient.patience = 200ms;
  EXPECT_FALSE(impatient.connect());

  // Without the stop this would outlast the test's own time.
  const std::jthread worker([](const std::stop_token& stop) {
    base::http::end_requests_on(stop);
    RendezvousClient patient = client();
    patient.patience = 1h;
    EXPECT_FALSE(patient.connect());
  });
  std::this_thread::sleep_for(100ms);
}
