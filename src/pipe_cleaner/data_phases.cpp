#include <algorithm>
#include <thread>
#include <vector>

#include <fmt/format.h>

#include "pipe_cleaner/phases.h"

namespace pipe_cleaner {
namespace {

using Ids = std::vector<std::int64_t>;

// Seeded from the clock, so that each run deletes other rows.
class Xorshift {
 public:
  Xorshift() {
    const std::uint64_t nanos = std::max<std::int64_t>(base::dates::now_utc().time_since_epoch().count(), 0);
    keep((nanos & mask) ^ (nanos >> 33));
  }

  std::uint64_t next() {
    std::uint64_t x = state_;
    x ^= x << 13;
    x ^= x >> 7;
    x ^= x << 17;
    return keep(x & mask);
  }

  // So many of them at most, in any order.
  Ids some_of(Ids ids, std::size_t count) {
    for (std::size_t k = ids.size(); k >= 2; --k) std::swap(ids[k - 1], ids[next() % k]);
    ids.resize(std::min(count, ids.size()));
    return ids;
  }

 private:
  static constexpr std::uint64_t mask = 0x7FFFFFFFFFFFFFFF;

  // From 0 it would never get away.
  std::uint64_t keep(std::uint64_t state) { return state_ = state != 0 ? state : 0x9E3779B97F4A7C15; }

  std::uint64_t state_;
};

struct Created {
  Ids payers, staff, patients;
};

Created create_rows(SQLite::Database& connection, std::int64_t count) {
  Created created;
  for (std::int64_t i = 0; i < count; ++i) {
    if (const auto payer = payer_insert(connection, fmt::format("900{:06}", i), fmt::format("Ant-Kasse {}", i)))
      created.payers.push_back(*payer);
    const auto staff = staff_insert(connection, fmt::format("Ant{}", i), fmt::format("Worker{}", i),
                                    fmt::format("ant{}{}", i, mail_domain));
    if (staff) created.staff.push_back(*staff);
    const auto patient = patient_insert(connection, fmt::format("Ant-Patient-{}", i), fmt::format("Chaos{}", i), i);
    if (!patient) continue;
    created.patients.push_back(*patient);
    try_execute(connection,
                "INSERT INTO prescriptions (patient_id, physician, diagnosis, status, created_at, updated_at) "
                "VALUES (?1,'Dr. Ameise','Ant-Diagnose','active',?2,?2)",
                *patient, now_str());
    care_service_insert(connection, *patient, staff.value_or(0), 30);
  }
  return created;
}

bool check_created(Report& report, SQLite::Database& connection, std::int64_t count) {
  const std::int64_t patients = count_rows(connection, "patients"), staff = count_rows(connection, "staff"),
                     payers = count_rows(connection, "payers");
  if (std::min({patients, staff, payers}) < count) {
    report.line(
        Status::fail, "C · CRUD chaos",
        fmt::format("bulk create short (patients={} staff={} payers={}, want ≥{})", patients, staff, payers, count));
    return false;
  }
  report.line(Status::pass, "C · CRUD chaos (create)",
              fmt::format("{} patients + {} staff + {} payers + {} prescriptions + {} services created", count, staff,
                          payers, count_rows(connection, "prescriptions"), count_rows(connection, "care_services")));
  return true;
}

void read_back(Report& report, SQLite::Database& connection, const Ids& patients) {
  const auto intact = std::ranges::count_if(patients, [&](std::int64_t id) {
    return try_select<std::string>(connection, "SELECT last_name FROM patients WHERE id=?1", id).has_value();
  });
  report.check("C · CRUD chaos (read)", intact == std::ssize(patients),
               fmt::format("{} patients read back intact", intact),
               fmt::format("only {}/{} patients round-tripped", intact, patients.size()));
}

void update_every_third(Report& report, SQLite::Database& connection, const Ids& patients) {
  for (std::size_t place = 0; place < patients.size(); place += 3)
    try_execute(connection, "UPDATE patients SET notes='ant-updated' WHERE id=?1", patients[place]);
  const std::int64_t expected = (std::ssize(patients) + 2) / 3;
  const auto found = try_select(connection, "SELECT COUNT(*) FROM patients WHERE notes='ant-updated'").value_or(0);
  report.check("C · CRUD chaos (update)", found == expected, fmt::format("{} patients updated", expected),
               fmt::format("expected {} updated, found {}", expected, found));
}

// -1 where they cannot be counted, which must not pass for none.
std::int64_t orphans_in(SQLite::Database& connection, const char* table) {
  const auto sql =
      fmt::format("SELECT COUNT(*) FROM {} c LEFT JOIN patients p ON c.patient_id=p.id WHERE p.id IS NULL", table);
  return try_select(connection, sql).value_or(-1);
}

void delete_half(Report& report, SQLite::Database& connection, const Created& created, std::int64_t count) {
  Xorshift random;
  const std::int64_t half = count / 2;
  const Ids deleted = random.some_of(created.patients, half);
  for (const std::int64_t id : deleted) {
    try_execute(connection, "DELETE FROM care_services WHERE patient_id=?1", id);
    try_execute(connection, "DELETE FROM prescriptions WHERE patient_id=?1", id);
    try_execute(connection, "DELETE FROM patients WHERE id=?1", id);
  }
  for (const std::int64_t id : random.some_of(created.staff, half))
    try_execute(connection, "DELETE FROM staff WHERE id=?1", id);
  for (const std::int64_t id : random.some_of(created.payers, half))
    try_execute(connection, "DELETE FROM payers WHERE id=?1", id);

  const std::int64_t remaining = count_rows(connection, "patients"), expected = count - half;
  const std::int64_t services = orphans_in(connection, "care_services");
  const std::int64_t prescriptions = orphans_in(connection, "prescriptions");
  report.check("C · CRUD chaos (delete)", remaining == expected && services == 0 && prescriptions == 0,
               fmt::format("{} patients + {} staff + {} payers deleted; {} patients remain (expected {}), 0 orphans",
                           deleted.size(), half, half, remaining, expected),
               fmt::format("count drift: patients={} (want {}), orphan services={}, orphan prescriptions={}", remaining,
                           expected, services, prescriptions));
}

void business_pipeline(Report& report, SQLite::Database& connection) {
  const std::int64_t patient = patient_insert(connection, "Pipeline", "Patient", 900001).value_or(0);
  const std::int64_t nurse =
      staff_insert(connection, "Pipeline", "Nurse", std::string("pipe") + mail_domain).value_or(0);
  const date::year year = base::dates::today().year();
  try_execute(connection,
              "INSERT INTO budgets (patient_id, billing_category, period_start, period_end, limit_amount, used_amount, "
              "balance, last_updated) VALUES (?1,'SGB XI',?2,?3,5000.0,0.0,5000.0,?4) "
              "ON CONFLICT(patient_id, billing_category, period_start) DO UPDATE SET limit_amount=5000.0",
              patient, year / 1 / 1, year / 12 / 31, now_str());
  const std::int64_t service = care_service_insert(connection, patient, nurse, 45);
  const auto used = try_select<double>(connection, "SELECT SUM(used_amount) FROM budgets WHERE patient_id=?1", patient);
  report.check("D · business pipeline", service > 0 && used,
               fmt::format("patient→service→budget (used={:.2f}), id={}", used.value_or(0), service),
               service > 0 ? "budget could not be read back" : "care service insert failed");
}

void churn(Report& report, SQLite::Database& connection, std::int64_t cycles) {
  Xorshift random;
  std::int64_t clean = 0;
  for (std::int64_t c = 0; c < cycles; ++c) {
    const auto id = patient_insert(connection, fmt::format("Churn{}", c), fmt::format("C{}", c), c);
    if (id && try_execute(connection, "DELETE FROM patients WHERE id=?1", *id)) ++clean;
    if (c % 7 == 0) std::this_thread::sleep_for(std::chrono::microseconds(random.next() % 400));
  }
  report.check("D · churn stress", clean == cycles,
               fmt::format("{} create+delete cycles clean; patients={}", cycles, count_rows(connection, "patients")),
               fmt::format("only {}/{} cycles clean", clean, cycles));
}

}  // namespace

void run_phase_c(Report& report, const Sandbox& sandbox, std::uint32_t rounds) {
  const db::Connection connection = sandbox.db();
  const std::int64_t count = std::int64_t{20} * rounds;
  const Created created = create_rows(*connection, count);
  if (!check_created(report, *connection, count)) return;
  read_back(report, *connection, created.patients);
  update_every_third(report, *connection, created.patients);
  delete_half(report, *connection, created, count);
}

void run_phase_d(Report& report, const Sandbox& sandbox, std::uint32_t rounds) {
  const db::Connection connection = sandbox.db();
  business_pipeline(report, *connection);
  churn(report, *connection, std::int64_t{30} * rounds);
}

}  // namespace pipe_cleaner
