#include "ui/kit/latest.h"

#include <future>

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

TEST(Background, LocksItsButtonAndHandsOverEvenWhatWasThrown) {
  using namespace ui::kit;
  support::Screen screen;
  Button start("Los");
  StatusLine status;
  Gtk::Window window;
  window.set_child(column({start, status}));
  window.present();
  std::promise<void> go_on;
  const auto work = [&](const base::Progress& progress) -> base::Result<> {
    progress.report(1, 4);
    go_on.get_future().wait();
    throw std::runtime_error("kaputt");
  };
  ui::background::run(window, {{start}, &status, "Läuft …"}, work,
                      [&](const auto& outcome) { status.report(outcome); });
  EXPECT_TRUE(screen.until([&] { return !screen.all<Gtk::ProgressBar>().empty(); }));
  EXPECT_TRUE(screen.shows("Läuft …"));
  EXPECT_FALSE(start.is_sensitive());
  go_on.set_value();
  screen.finish_work();
  EXPECT_TRUE(screen.shows("Fehler: kaputt"));
  EXPECT_TRUE(start.is_sensitive());
}

TEST(Background, ASlowReadingNeverReplacesALaterOne) {
  support::Screen screen;
  Gtk::Box page;
  ui::background::Latest latest;
  std::promise<void> go_on;
  std::string shown;
  const auto show = [&](const base::Result<std::string>& read) { shown += *read; };
  const auto slow = [&]() -> base::Result<std::string> { return go_on.get_future().wait(), "alt"; };
  latest.run(page, slow, show);
  latest.run(
      page, []() -> base::Result<std::string> { return "neu"; }, show);
  EXPECT_TRUE(screen.until([&] { return shown == "neu"; }));
  go_on.set_value();
  screen.finish_work();
  EXPECT_EQ(shown, "neu");
}

TEST(Background, StopsWhatNobodyWaitsFor) {
  support::Screen screen;
  const auto work = [](const base::Progress& progress) {
    while (!progress.stopped()) g_usleep(1000);
    return base::Result<>();
  };
  ui::background::run(*std::make_unique<Gtk::Box>(), work, [](const auto&) { ADD_FAILURE() << "its page is gone"; });
  screen.finish_work();
}
