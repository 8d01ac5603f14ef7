#pragma once

#include <cstddef>
#include <string>
#include <vector>

#include "base/dates.h"
#include "base/progress.h"
#include "base/result.h"

// A month's billing of one category: an invoice for every patient who had such a service.
namespace business::billing_run {

struct Outcome {
  std::string category;
  date::year_month month;
  bool has_patients = false;
  std::size_t made = 0;
  std::vector<std::string> failures;  // above all, a line for each patient who got no invoice and should have
  std::vector<std::string> hints;

  // What the office is told.
  std::string title() const;
  std::string text(base::dates::Date today = base::dates::today()) const;
};

// Fails, and bills nobody, when the patients, their services or the prices cannot be read, or the database is locked
// from the start. A patient whose invoice fails does not keep the others from theirs. Told to stop, it goes on until
// one fails: the rest of a month could only be billed by billing everybody again.
base::Result<Outcome> bill_month(const std::string& category, date::year_month month,
                                 const base::Progress& progress = {});

}  // namespace business::billing_run
