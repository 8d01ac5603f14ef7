#include "benchmarks/benchmark.h"
#include "ui/kit/background.h"

namespace benchmark {
namespace {

void fill(SQLite::Database& database) {
  db::execute(database, numbers(25'000) + R"(
    INSERT INTO medications (patient_id, name, dosage, timing, strength, notes, created_at, updated_at)
    SELECT 1 + n % ?1, 'Präparat ' || (n / ?1), '1 Tablette', iif(n % 2, '1-0-1', '1-1-1-1'), '5 mg', '',
      '2024-01-01 08:00:00', '2024-01-01 08:00:00' FROM numbers)",
              number_of_patients);
  database.exec(numbers(30) + R"(
    INSERT INTO medication_administrations (medication_id, patient_id, administered_at, administered_by, status, notes)
    SELECT id, patient_id, date('now', 'localtime', -n || ' days') || ' 08:00:00', 'Maria Muster', 'Given', 'Morgens'
    FROM numbers, medications WHERE id % 5 = 0)");
  db::execute(database, numbers(15'000) + R"(
    INSERT INTO prescriptions (patient_id, prescription_type, issued_date, valid_until, diagnosis_key, doctor_name,
      quantity_approved, quantity_used, status, created_at, updated_at)
    SELECT 1 + n % ?1, 'Häusliche Krankenpflege', date('now', (n / 20 - 750) || ' days'),
      date('now', (n / 20 - 660) || ' days'), 'I10.0', 'Dr. Sommer', 90, n % 90, iif(n % 3, 'used_up', 'active'),
      '2024-01-01 08:00:00', '2024-01-01 08:00:00' FROM numbers)",
              number_of_patients);
}

void measure(support::Screen& screen) {
  // Whenever this runs, every patient has something due.
  db::execute(*base::take(db::open_connection(data_dir::db_path())),
              "UPDATE medications SET scheduled_time = strftime('%H:%M', 'now', 'localtime') WHERE id <= ?1",
              number_of_patients);
  Gtk::Window& window = *screen.state.get_window();
  held("medication: a check, and its notices for 30 seconds", [&] {
    window.activate_action("win.check-medication");
    const auto keep_measuring = []() -> base::Result<> {
      g_usleep(30 * G_USEC_PER_SEC);
      return {};
    };
    ui::background::run(window, keep_measuring, [](const base::Result<>&) {});
  });
  held("medication: the next check", [&] { window.activate_action("win.check-medication"); });
}

const bool added = add({.name = "medication", .fill = fill, .measure = measure});

}  // namespace
}  // namespace benchmark
