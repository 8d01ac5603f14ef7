#pragma once

#include <array>
#include <filesystem>
#include <string>
#include <vector>

#include "base/dates.h"
#include "base/result.h"
#include "db/shift_db.h"
#include "models/staff.h"

// One week of the duty roster, and what is made of it: cells, a text, a PDF, an e-mail.
namespace business::roster {

struct Shift {
  const char* code;
  const char* letter;
  const char* name;
  int from_hour, to_hour;
};

inline constexpr std::array shifts = {Shift{"frueh", "F", "Früh", 6, 14}, Shift{"spaet", "S", "Spät", 14, 22},
                                      Shift{"nacht", "N", "Nacht", 22, 6}};

struct Week {
  date::sys_days monday;
  std::vector<db::shift_db::ShiftEntry> entries;
  std::vector<models::staff::StaffRow> staff;
  base::dates::Date today;  // from here on, the entries of those who are not active name nobody

  // Monday is 0.
  base::dates::Date day(int index) const { return monday + date::days(index); }
  bool operator==(const Week&) const = default;
};

date::sys_days monday_of(base::dates::Date day);
// The week that holds the day.
base::Result<Week> load_roster_week(base::dates::Date day, base::dates::Date today = base::dates::today());

std::string heading(const Week& week);  // "KW 10  (3.3 – 9.3)"
// A line for each member, "M. A" for Meier, Anna; "[ ]" for nobody.
std::string cell_text(const Week& week, int day, const Shift& shift);

// "Meier Anna, Schulz Bernd (krank)": whoever has a note has it in brackets.
std::string names_on(const Week& week, int day, const Shift& shift, const char* between = ", ");

std::string generate_dienstplan_text(const Week& week);
// Writes it into the folder and returns its file name.
base::Result<std::string> export_dienstplan_pdf(const Week& week, const std::filesystem::path& folder);
// A new e-mail with the text, to nobody yet.
std::string mail_link(const Week& week);

}  // namespace business::roster
