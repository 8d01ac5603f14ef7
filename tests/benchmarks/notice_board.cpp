#include "benchmarks/benchmark.h"

namespace benchmark {
namespace {

void fill(SQLite::Database& database) {
  database.exec(numbers(5000) + R"(
    INSERT INTO pinnwand (id, type, category, title, description, location, contact_email, created_at, server_id)
    SELECT 's' || n, iif(n % 3, 'biete', 'suche'), iif(n % 2, 'pflegeheim', 'wg'), 'Freier Platz ' || n,
      'Helles Zimmer mit Blick in den Garten, ab sofort.', '12345 Musterstadt', 'haus@example.org',
      strftime('%Y-%m-%dT%H:%M:%fZ', 1700000000 + n * 600, 'unixepoch'), 's' || n FROM numbers)");
}

void scroll(support::Screen& screen) {
  screen.open("pinnwand");
  screen.finish_work();
  const auto position = screen.all<Gtk::ScrolledWindow>().back()->get_vadjustment();
  held("pinnwand: scrolling to the middle", [&] { position->set_value(position->get_upper() / 2); });
}

const bool added = add({.name = "notice_board", .fill = fill, .measure = scroll});

}  // namespace
}  // namespace benchmark
