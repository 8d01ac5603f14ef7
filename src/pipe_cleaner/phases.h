#pragma once

#include <cstdint>
#include <filesystem>

#include "base/dates.h"
#include "pipe_cleaner/report.h"
#include "pipe_cleaner/sandbox.h"

// The phases that need no widget of this process. Each tells what it found through the report alone.
namespace pipe_cleaner {

// The names under which the driver skips a phase.
inline constexpr char phase_a[] = "A · GUI launch";
inline constexpr char phase_b[] = "B · Lösch-Absturz";
inline constexpr char phase_e[] = "E · GUI ant-swarm";
inline constexpr char phase_f[] = "F · 2026/27 features";
inline constexpr char phase_g[] = "G · full-page walk";
inline constexpr char phase_h[] = "H · agent chaos";

// Empty where the system does not tell.
std::filesystem::path own_executable();

// The program starts and stays alive: on no database at all (A), and on the sandbox's with a few rows (E).
void run_phase_a(Report& report, const std::filesystem::path& program = own_executable());
void run_phase_e(Report& report, const std::filesystem::path& program = own_executable());

// Rows are created, read, changed and deleted in bulk (C), and one after the other (D).
void run_phase_c(Report& report, const Sandbox& sandbox, std::uint32_t rounds);
void run_phase_d(Report& report, const Sandbox& sandbox, std::uint32_t rounds);

// The program's tables and functions follow the law of 2026 and 2027.
void run_phase_f(Report& report, base::dates::Date today = base::dates::today());

// The approval queue loses nothing and does nothing twice, however many agents use it at once.
void run_phase_h(Report& report, const Sandbox& sandbox, std::uint32_t rounds);

}  // namespace pipe_cleaner
