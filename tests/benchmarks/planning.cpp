#include "benchmarks/benchmark.h"
#include "business/planning/geocoding.h"
#include "db/database.h"

namespace benchmark {
namespace {

constexpr int members = 200, visits = 250'000, visits_a_day = 400, days_ahead = 28;

// Every member has patients of their own. The visits end four weeks from now, and those of the past are confirmed.
void fill_planning(SQLite::Database& database) {
  database.exec(numbers(members) + R"(
    INSERT INTO staff (first_name, last_name, phone, sync_token, created_at, updated_at)
    SELECT 'Maria', char(65 + n % 26) || 'ermann-' || n, '0171 ' || n, printf('usr-%032x', n), '2024-01-01 08:00:00',
      '2024-01-01 08:00:00' FROM numbers)");
  db::execute(database, numbers(visits) + R"(
    INSERT INTO deployments (staff_id, patient_id, service_date, start_time, end_time, status, notes,
      travel_time_minutes, break_time_minutes, created_at, updated_at)
    SELECT 1 + n % ?1, 1 + n % ?2, date('now', 'localtime', (n / ?3 - ?4) || ' days'),
      printf('%02d:%02d', 6 + n % 13, n % 7 * 5), printf('%02d:55', 6 + n % 13),
      CASE WHEN n % 50 = 0 THEN 'storniert' WHEN n / ?3 < ?4 THEN 'erledigt' ELSE 'geplant' END, '', 10, 0,
      '2024-01-01 08:00:00', '2024-01-01 08:00:00' FROM numbers)",
              members, number_of_patients, visits_a_day, visits / visits_a_day - days_ahead);
  database.exec(R"(
    INSERT INTO visit_confirmations (deployment_id, patient_id, patient_name, staff_id, staff_name, visit_date,
      start_time, end_time, confirmed_by)
    SELECT id, patient_id, 'Anna Müller', staff_id, 'Maria Muster', service_date, start_time, end_time, 'Maria Muster'
    FROM deployments WHERE status = 'erledigt')");
  db::execute(database, numbers(members * 400) + R"(
    INSERT INTO shifts (staff_id, date, shift_type)
    SELECT 1 + n % ?1, date('now', 'localtime', (?2 - n / ?1) || ' days'),
      CASE n % 5 WHEN 0 THEN 'nacht' WHEN 1 THEN 'spaet' WHEN 2 THEN 'spaet' ELSE 'frueh' END
    FROM numbers WHERE (n + n / ?1) % 7 < 5)",
              members, days_ahead);
}

// Every patient has a house of their own, which the geocoder has found before.
void fill_positions(SQLite::Database& database) {
  using namespace business::geocoding;
  database.exec("UPDATE patients SET street = 'Lindenweg', street_number = id, postal_code = '10115', city = 'Berlin'");
  for (int id = 1; id <= number_of_patients; ++id)
    db::execute(database, "INSERT INTO geocache (address_hash, lat, lon) VALUES (?1, ?2, ?3)",
                address_hash(build_address("Lindenweg", std::to_string(id), "10115", "Berlin")), 52.4 + id % 71 / 350.0,
                13.2 + id % 97 / 250.0);
}

void turn_the_pages(support::Screen& screen) {
  screen.open("deployment");
  press("deployment", "↻");
  const auto scroll = screen.all<Gtk::ScrolledWindow>().back()->get_vadjustment();
  held("deployment: scrolling by a page", [&] { scroll->set_value(scroll->get_value() + 600); });
  held("deployment: scrolling by a year", [&] { scroll->set_value(scroll->get_value() / 2); });
  Gtk::DropDown& member = *screen.all<Gtk::DropDown>().at(1);
  held("deployment: one member's visits", [&] { member.set_selected(5); });
  screen.open("calendar");
  press("calendar", "Vorheriger Monat");
  press("calendar", "15");
  screen.open("dienstplan");
  press("roster", "Vorwoche");
}

const bool planning = add({"planning", 50, fill_planning, turn_the_pages});
const bool positions = add({"positions", 50, fill_positions});

}  // namespace
}  // namespace benchmark
