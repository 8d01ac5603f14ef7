#include "pipe_cleaner/pipe_cleaner.h"

#include <set>

#include <gtest/gtest.h>

#include "base/files.h"
#include "base/json.h"
#include "base/text.h"
#include "support/data_folder.h"
#include "support/http_server.h"
#include "support/shell.h"

// The self-check as a whole, on the program itself.
namespace {

namespace fs = std::filesystem;
using base::take;
using base::json::Json;
using Names = std::set<std::string>;

class SelfCheck : public testing::Test {
 protected:
  // The output is standard output and standard error.
  support::Outcome run(const std::string& arguments, const std::string& environment = "") const {
    return support::shell(fmt::format("env {} TMPDIR='{}' '{}' pipe-cleaner {} 2>&1", environment,
                                      (scratch.path() / "tmp").string(), support::program(), arguments));
  }
  std::string content(const char* file) const { return take(base::files::read(folder.path() / file)); }
  Json document() const { return Json::parse(content("pipe-cleaner-report.json")); }
  Names files() const {
    Names names;
    for (const auto& file : fs::directory_iterator(folder.path())) names.insert(file.path().filename());
    return names;
  }

  support::DataFolder scratch, folder;  // the last is the installation's
  // What GTK stands on keeps memory to the end.
  const std::string with_toolkit = "ASAN_OPTIONS=detect_leaks=0";
};

bool has(const std::string& text, const std::string& part) { return text.find(part) != text.npos; }

}  // namespace

TEST(SelfCheckOptions, AreReadInTheirOrder) {
  const std::pair<const char*, pipe_cleaner::PipeCleanerOptions> cases[] = {
      {"", {}},
      {"--rounds 5 --no-walk --gui --no-gui", {.rounds = 5, .walk = false}},
      {"--no-gui what --gui --headless-safe --keep-running",
       {.gui = true, .headless_safe = true, .keep_running = true}},
      {"--rounds +3 --rounds 7", {.rounds = 3}},
      {"--rounds --gui", {.gui = true}},
      {"--rounds 0", {}},
      {"--rounds -2", {}},
      {"--rounds 4294967296", {}},
      {"--rounds", {}}};
  for (const auto& [line, expected] : cases)
    EXPECT_TRUE(pipe_cleaner::read_options(base::text::listed(line, ' ')) == expected) << line;
}

TEST_F(SelfCheck, PassesWithoutAScreenAndLeavesOnlyItsReports) {
  const auto [code, output] = run("--headless-safe --rounds 2", "-u DISPLAY -u WAYLAND_DISPLAY TZ=XXX3:30");
  EXPECT_EQ(code, 0) << output;
  EXPECT_EQ(files(), (Names{"pipe-cleaner-report.json", "pipe-cleaner-report.txt"}));
  EXPECT_TRUE(fs::is_empty(scratch.path() / "tmp"));

  const std::string text = content("pipe-cleaner-report.txt");
  EXPECT_TRUE(output.starts_with(
      "══════════════════ PIPE CLEANER (v0.1.5.8) ══════════════════\n"
      "  GUI phases: off   Chaos rounds: 2   Headless-safe: on\n"
      "  ⏭  A · GUI launch: skipped (headless / --no-gui)\n"
      "  ⏭  B · Lösch-Absturz: skipped (--headless-safe)\n"
      "  ✅ C · CRUD chaos (create): 40 patients + 40 staff + 40 payers + 40 prescriptions + 40 services created\n"))
      << output;
  EXPECT_TRUE(output.ends_with("pipe-cleaner-report.txt\"\n\n" + text + "\n")) << output;
  EXPECT_TRUE(has(text, "─\nPASS 26   FAIL 0   SKIP 4   (")) << text;
  EXPECT_TRUE(text.ends_with("s)\nVERDICT: 🟢 ALL GREEN — no regressions found\n")) << text;

  const Json json = document();
  EXPECT_EQ(json["verdict"], true);
  EXPECT_EQ(json["phases"].size(), 30);
  EXPECT_EQ(json["phases"][27].dump(),
            R"({"detail":"queue ledger: 37 rows, all terminal (applied=34 failed=3 rejected=0); care_services )"
            R"(delta=34 — nothing lost, nothing stuck pending","name":"H · ledger consistency","status":"PASS"})");
  const std::string generated = json["generated"];
  EXPECT_TRUE(generated.ends_with("-03:30")) << generated;
  EXPECT_LT(std::chrono::abs(base::dates::now_utc() - base::dates::parse_instant(generated).value()),
            std::chrono::minutes(10));
}

TEST_F(SelfCheck, SaysSoWhereItHasNeitherScreenNorTemporaryFolder) {
  take(base::files::write(scratch.path() / "tmp", "in the way"));
  fs::create_directory(folder.path() / "pipe-cleaner-report.txt");
  const auto [code, output] = run("--gui", "-u WAYLAND_DISPLAY DISPLAY=none " + with_toolkit);
  EXPECT_EQ(code, 1);
  EXPECT_TRUE(has(output, "  ! could not write \"" + folder.path().string() + "/pipe-cleaner-report.txt\": "));
  EXPECT_TRUE(output.ends_with("VERDICT: 🔴 PROBLEMS FOUND — see ❌ lines above\n\n")) << output;
  const Json json = document();
  EXPECT_EQ(json["verdict"], false);
  std::string phases;
  for (const Json& phase : json["phases"])
    phases += fmt::format("{} {:.1}, ", phase["status"].get<std::string>(), phase["name"].get<std::string>());
  EXPECT_EQ(phases, "FAIL A, FAIL B, FAIL S, SKIP F, SKIP H, FAIL E, FAIL G, ");
}

TEST_F(SelfCheck, RunsEveryPhaseBesideAnInstallationWithoutTouchingIt) {
  // Whoever opened this would fail, or set it aside.
  take(base::files::write(folder.path() / "praxis.db", "no database"));
  take(base::files::write(folder.path() / "Kestrowandelin.exe.running", "pid=1"));
  const support::HttpServer outside;
  // With standard output closed, as a script may start it: its number must not go to a file or to the screen's socket.
  const auto [code, output] =
      run(fmt::format("--gui --db '{}/praxis.db' 2>&1 >&- #", folder.path().string()),
          fmt::format("{0} KESTTROWANDELIN_DATA_ROOT='{1}' KESTTROWANDELIN_DB='{1}/twin.db' XDG_DATA_HOME='{1}' "
                      "KX_GEOCODER_URL={2} KX_WEBSITE_URL={2} KX_MAP_LIBRARY_URL={2} KX_TI_VZD_URL={2}",
                      with_toolkit, folder.path().string(), outside.url()));
  EXPECT_EQ(code, 0) << output;
  const std::string text = content("pipe-cleaner-report.txt");
  EXPECT_TRUE(has(text, "\nPASS 30   FAIL 0   SKIP 0 ")) << text;
  EXPECT_TRUE(has(text, "all 41 admin pages opened")) << text;
  EXPECT_EQ(files(),
            (Names{"Kestrowandelin.exe.running", "pipe-cleaner-report.json", "pipe-cleaner-report.txt", "praxis.db"}));
  EXPECT_EQ(content("praxis.db"), "no database");
  EXPECT_EQ(content("Kestrowandelin.exe.running"), "pid=1");
  EXPECT_TRUE(fs::is_empty(scratch.path() / "tmp"));
  EXPECT_EQ(outside.requests(), std::vector<std::string>());
}
