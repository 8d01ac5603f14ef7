#include "base/http.h"

#include <gtest/gtest.h>

#include "base/json.h"
#include "support/data_folder.h"
#include "support/http_server.h"
#include "support/rendezvous_server.h"

namespace {

namespace http = base::http;
namespace json = base::json;

TEST(Http, CutsOffAnAnswerThatIsTooLarge) {
  support::HttpServer server;
  server.answer("GET /fits", "1234");
  server.answer_endlessly("GET /endless", std::string(4096, 'x'));

  EXPECT_EQ(http::send({.url = server.url() + "/fits", .largest_answer = 4}).value().body, "1234");
  EXPECT_FALSE(http::send({.url = server.url() + "/fits", .largest_answer = 3}));
  const auto endless = http::send({.url = server.url() + "/endless", .timeout = std::chrono::seconds(100)});
  ASSERT_FALSE(endless);
  EXPECT_EQ(endless.error().text, "Antwort größer als 16777216 Bytes");
  EXPECT_EQ(endless.error().code, 200);
}

TEST(Http, SpeaksToTheWebOnly) {
  for (const std::string address : {"file:///etc/hostname", "ftp://127.0.0.1/x", "dict://127.0.0.1/x", "127.0.0.1/x"})
    EXPECT_EQ(http::send({.url = address}).error().text, "Ungültige Adresse: " + address);
}

TEST(Http, AsksOnlyAServerWhoseCertificateIsGood) {
  const support::DataFolder folder;
  support::RendezvousServer server(folder.path());  // certified as 127.0.0.1
  server.answer("GET / HTTP/1.1\r", "HTTP/1.1 200 OK\r\nContent-Length: 4\r\n\r\ngood");
  setenv("no_proxy", "*", 1);
  const auto ask = [&](const char* host) {
    return http::send({.url = fmt::format("https://{}:{}/", host, server.port())});
  };
  EXPECT_EQ(ask("127.0.0.1").value().body, "good");
  EXPECT_FALSE(ask("localhost")) << "it names another host";
  unsetenv("SSL_CERT_FILE");
  EXPECT_FALSE(ask("127.0.0.1")) << "no authority vouches for it";
  EXPECT_EQ(server.lines().size(), 1u);
}

TEST(Http, PutsAddressesTogether) {
  EXPECT_EQ(http::with_query("/a", {}), "/a");
  EXPECT_EQ(http::with_query("/a", {{"name", "Eva Mü+&%20"}, {"id", ""}}), "/a?name=Eva+M%C3%BC%2B%26%2520&id=");
  EXPECT_EQ(http::base_address(" http://host/ti// \n"), "http://host/ti");
  EXPECT_EQ(http::base_address(" // "), "");
}

TEST(JsonAnswers, AreBoundedInDepth) {
  EXPECT_TRUE(json::parse(std::string(128, '[') + std::string(128, ']')));
  EXPECT_FALSE(json::parse(std::string(129, '[') + std::string(129, ']')));
}

TEST(JsonAnswers, CarryBytesAsNumbers) {
  const json::Json read = json::parse_with_bytes(R"({"content":[0,255],"other":[256]})", "content").value();
  EXPECT_EQ(read["content"], json::Json::binary({0, 255}));
  EXPECT_EQ(read["other"], json::Json::array({256}));
  for (const std::string no_byte : {"256", "-1", "1.5", "\"1\"", "[1]"})
    EXPECT_FALSE(json::parse_with_bytes("{\"content\":[1," + no_byte + "]}", "content")) << no_byte;
}

}  // namespace
