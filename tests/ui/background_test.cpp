#include "ui/kit/background.h"

#include <gtest/gtest.h>

#include "base/http.h"
#include "support/http_server.h"
#include "support/screen.h"

TEST(Background, TheEndOfTheProgramWaitsForNoServer) {
  support::HttpServer service;
  support::Screen screen;
  Gtk::Box page;
  const auto silence = service.hold_back();
  ui::background::run(
      page, [url = service.url()] { return base::http::send({.url = url}); },
      [](const auto& answer) { EXPECT_FALSE(answer); });
  screen.settle();  // the request is on its way
  const auto closed = std::chrono::steady_clock::now();
  ui::background::end();
  EXPECT_LT(std::chrono::steady_clock::now() - closed, std::chrono::seconds(5));
}
