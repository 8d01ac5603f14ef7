#include "pipe_cleaner/report.h"

#include <cstdio>

#include <fmt/format.h>

#include "base/files.h"
#include "base/text.h"
#include "version.h"

using base::json::Json;

namespace pipe_cleaner {
namespace {

constexpr std::string_view separator = " — ";

// "2026-03-12T14:30:15.123+01:00"
std::string local_now() {
  using namespace std::chrono;
  const base::dates::Instant now = base::dates::now_utc();
  const seconds utc = floor<seconds>(now).time_since_epoch();
  const minutes offset = round<minutes>(base::dates::local(utc.count()).time_since_epoch() - utc);
  return base::dates::format(now + offset,
                             (offset < 0min ? "-" : "+") + base::dates::format(base::dates::Time{abs(offset)}));
}

std::string quoted(const std::filesystem::path& file) {
  return '"' + base::text::replace_all(file.string(), "\\", "\\\\") + '"';
}

bool write(const std::filesystem::path& file, const std::string& content) {
  const auto written = base::files::write(file, content);
  if (!written) fmt::print(stderr, "  ! could not write {}: {}\n", quoted(file), written.error().text);
  return written.has_value();
}

}  // namespace

void Report::line(Status status, std::string_view name, std::string_view detail) {
  const auto [word, mark, counter] = status == Status::pass   ? std::tuple("PASS", "✅", &pass)
                                     : status == Status::fail ? std::tuple("FAIL", "❌", &fail)
                                                              : std::tuple("SKIP", "⏭ ", &skip);
  ++*counter;
  lines.push_back(fmt::format("[{}] {}{}{}", word, name, separator, detail));
  say(fmt::format("  {} {}: {}\n", mark, name, detail));
}

void Report::check(std::string_view name, bool holds, std::string_view passed, std::string_view failed) {
  line(holds ? Status::pass : Status::fail, name, holds ? passed : failed);
}

std::string Report::text() const {
  std::string text = fmt::format("\n{0:═<18} PIPE CLEANER REPORT {0:═<18}\n", "");
  for (const std::string& one : lines) text += one + '\n';
  const std::chrono::duration<float> taken = std::chrono::steady_clock::now() - started;
  return text +
         fmt::format("{:─<60}\nPASS {}   FAIL {}   SKIP {}   ({:.1f}s)\nVERDICT: {}\n", "", pass, fail, skip,
                     taken.count(),
                     fail > 0 ? "🔴 PROBLEMS FOUND — see ❌ lines above" : "🟢 ALL GREEN — no regressions found");
}

void say(std::string_view text) {
  std::fwrite(text.data(), 1, text.size(), stdout);
  std::fflush(stdout);
}

Json parse_phase_lines(std::string_view text) {
  Json phases = Json::array();
  for (std::string line : base::text::split(text, '\n')) {
    if (!line.starts_with("[PASS]") && !line.starts_with("[FAIL]") && !line.starts_with("[SKIP]")) continue;
    if (line.ends_with('\r')) line.pop_back();
    const std::string rest = line.size() > 7 ? line.substr(7) : "";
    const std::size_t middle = rest.find(separator);
    phases.push_back({{"detail", middle == rest.npos ? "" : rest.substr(middle + separator.size())},
                      {"name", rest.substr(0, middle)},
                      {"status", line.substr(1, 4)}});
  }
  return phases;
}

void write_report_files(const std::string& text, const std::filesystem::path& folder) {
  if (const auto file = folder / "pipe-cleaner-report.txt"; write(file, text))
    say(fmt::format("\n  📄 report written: {}\n", quoted(file)));
  write(folder / "pipe-cleaner-report.json", base::json::pretty({{"generated", local_now()},
                                                                 {"phases", parse_phase_lines(text)},
                                                                 {"verdict", text.find("ALL GREEN") != text.npos},
                                                                 {"version", version::number}}));
}

}  // namespace pipe_cleaner
