#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/dates.h"
#include "base/progress.h"
#include "base/result.h"

// A month's DTA export, from the stores to the files in the data folder, told as a log.
namespace business::dta_export {

// The month that somebody typed. An empty field means today's month or year; what is no month of a year is none.
std::optional<date::year_month> month_from(std::string_view month, std::string_view year, base::dates::Date today);

// The log of what the month's services lack.
std::string check(date::year_month month);

struct Outcome {
  std::string log;
  int exported = 0;
  int errors = 0;  // whoever is left out counts as well, and so does what the services lack
};

// A file for every payer, or for those with that IK. One payer's failure is logged and does not keep the others back.
Outcome export_month(date::year_month month, std::string_view only_ik = {}, const base::Progress& progress = {});

struct ExportedFile {
  std::string name;
  std::optional<std::uintmax_t> size;
};

// The greatest name first.
std::vector<ExportedFile> exported_files();

// "BARMER / Pflegekasse" as a part of a file's name.
std::string without_slashes(std::string payer_name);
// What else such a name is made of may come from outside, and must not lead a file out of the data folder.
base::Result<> check_file_name(std::string_view name);

}  // namespace business::dta_export
