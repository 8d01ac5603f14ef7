#include "pipe_cleaner/phases.h"

#include <signal.h>

#include <fstream>

#include <gtest/gtest.h>

#include "base/files.h"
#include "db/approval_queue_db.h"
#include "support/data_folder.h"

// A self-check is worth what it notices: here each phase meets something broken.
namespace {

namespace fs = std::filesystem;
using namespace pipe_cleaner;
using base::take;
using Lines = std::vector<std::string>;

Lines failures_of(const Report& report) {
  Lines found;
  for (const std::string& line : report.lines)
    if (line.starts_with("[FAIL] ")) found.push_back(line.substr(7));
  return found;
}

// What C, D and H say about a sandbox that this was done to.
Lines failures_after(const std::string& damage) {
  const Sandbox sandbox = take(Sandbox::create("kx-pipe-test-"));
  take(init_schema(sandbox.file()));
  take(db::approval_queue_db::ApprovalQueueDb::open(sandbox.file()));
  sandbox.db()->exec(damage);
  Report report;
  run_phase_c(report, sandbox, 1);
  run_phase_d(report, sandbox, 1);
  run_phase_h(report, sandbox, 1);
  return failures_of(report);
}

class Children : public testing::Test {
 protected:
  Children() { setenv("TMPDIR", temporary.c_str(), 1); }

  // In place of the program.
  fs::path script(const std::string& commands) const {
    const fs::path file = folder.path() / "program";
    std::ofstream(file) << "#!/bin/sh\ncd '" << folder.path().string() << "'\n" << commands << '\n';
    fs::permissions(file, fs::perms::owner_all);
    return file;
  }
  std::string noted(const char* file) const { return take(base::files::read(folder.path() / file)); }

  support::DataFolder folder;
  const fs::path temporary = folder.path() / "tmp";
  Report report;
};

}  // namespace

TEST(SelfCheckPhases, NoticeABrokenDatabase) {
  const std::pair<const char*, Lines> cases[] = {
      {"DROP TABLE payers", {"C · CRUD chaos — bulk create short (patients=20 staff=20 payers=0, want ≥20)"}},
      {"CREATE TRIGGER t AFTER INSERT ON patients WHEN new.last_name = 'Chaos4' "
       "BEGIN UPDATE patients SET last_name = NULL WHERE id = new.id; END",
       {"C · CRUD chaos (read) — only 19/20 patients round-tripped"}},
      {"CREATE TRIGGER t BEFORE UPDATE ON patients BEGIN SELECT RAISE(IGNORE); END",
       {"C · CRUD chaos (update) — expected 7 updated, found 0"}},
      {"CREATE TRIGGER t BEFORE DELETE ON care_services BEGIN SELECT RAISE(IGNORE); END; DROP TABLE prescriptions",
       {"C · CRUD chaos (delete) — count drift: patients=10 (want 10), orphan services=10, orphan prescriptions=-1"}},
      {"DROP TABLE budgets", {"D · business pipeline — budget could not be read back"}},
      {"CREATE TRIGGER t BEFORE INSERT ON patients WHEN new.last_name IN ('C7', 'Beta') "
       "BEGIN SELECT RAISE(ABORT, 'no'); END",
       {"D · churn stress — only 29/30 cycles clean", "H · agent chaos — patient seeding failed"}},
      // The key of one proposal is forgotten, so that sending it again makes a second item.
      {"CREATE TRIGGER t AFTER INSERT ON approval_queue WHEN new.client_idempotency_key IN ('agent3-prop1', "
       "'dup-key-1') BEGIN UPDATE approval_queue SET client_idempotency_key = NULL WHERE id = new.id; END",
       {"H · agent proposal storm — ok=15/16 pending=17 rows=17 care_services=11 (baseline 11, expected 16 pending, 0 "
        "new writes)",
        "H · idempotency key — expected 1 row(s), found 3; failures: H.3: idempotency broken on attempt 1 (new id 19); "
        "H.3: idempotency broken on attempt 2 (new id 20)"}},
      {"CREATE TRIGGER t AFTER INSERT ON care_services WHEN new.performed_by IN ('Chaos-Agent', 'Race-Agent') BEGIN "
       "INSERT INTO care_services SELECT NULL, patient_id, service_type, service_date, 1, 'twin', '', '', '', '' "
       "FROM care_services WHERE id = new.id; END",
       {"H · human gate (approve+apply) — applied=16/16 rows=43; failures: ",
        "H · double-apply race — expected 1 row, found 2 (winners: 1)",
        "H · ledger consistency — queue rows=21 pending=0 approved=0 applied=18 (want ≥16) failed=3 rejected=0; "
        "terminal=21/21; care_services delta=35 — inconsistent"}},
      {"CREATE TRIGGER t AFTER INSERT ON approval_queue WHEN new.summary = 'poison-patient' "
       "BEGIN INSERT INTO patients (id) VALUES (9999999); END",
       {"H · poisoned payloads — only 2/3 landed as failed; failures: H.3: decide attempt 1 failed; H.3: decide "
        "attempt 2 failed; H.4: poison-patient ended applied"}},
  };
  for (const auto& [damage, expected] : cases) EXPECT_EQ(failures_after(damage), expected) << damage;
}

TEST(SelfCheckPhases, PassOverATemporaryFolderThatAChildWouldNotFind) {
  for (const char* named : {"", "relative", "/tmp/t\xe4"}) {
    setenv("TMPDIR", named, 1);
    EXPECT_EQ(temporary_folder(), "/tmp");
  }
}

TEST(SelfCheckPhases, HoldTheYearsOwnRatesAgainstTheLaw) {
  Report now, earlier;
  run_phase_f(now, date::year(2027) / 12 / 31);
  EXPECT_EQ(now.pass, 14);
  run_phase_f(earlier, date::year(2024) / 6 / 1);
  EXPECT_EQ(failures_of(earlier),
            Lines{"F · SGB-XI Sätze (2025/2026) — Sachleistung PG2=761.00, Pflegegeld "
                  "PG2=332.00, Entlastung/Mon=125.00, /Jahr=1500.00 (erwartet 796/347/131/1572)"});
}

TEST_F(Children, ThatEndOrNeverStartFailWithOneLine) {
  run_phase_a(report, script("echo main window ready >&2; sleep 0.4; exit 3"));
  run_phase_e(report, script("kill -KILL $$"));
  run_phase_a(report, folder.path() / "missing");
  ASSERT_EQ(report.lines.size(), 3);
  EXPECT_EQ(report.lines[0], "[FAIL] A · GUI launch — app exited early with ExitStatus(ExitStatus(3)) (startup crash)");
  EXPECT_EQ(report.lines[1], "[FAIL] E · GUI ant-swarm — app crashed during GUI drive (ExitStatus(ExitStatus(137)))");
  EXPECT_TRUE(report.lines[2].starts_with("[FAIL] A · GUI launch — spawn failed: ")) << report.lines[2];
  EXPECT_TRUE(fs::is_empty(temporary));
}

TEST_F(Children, WithoutAMainWindowFailAndAreEnded) {
  setenv("KESTTROWANDELIN_DATA_ROOT", folder.path().c_str(), 1);
  run_phase_a(report, script("echo $$ > pid; env | grep -e DATA_ROOT -e KX_AUTO > environment; exec sleep 100"));
  EXPECT_EQ(report.lines, Lines{"[FAIL] A · GUI launch — app is running, but built no main window"});
  EXPECT_EQ(noted("environment"), "KX_AUTO_LOGIN=admin\n");
  EXPECT_NE(kill(std::stoi(noted("pid")), 0), 0);
  EXPECT_TRUE(fs::is_empty(temporary));
}
