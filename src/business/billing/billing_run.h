#pragma once

#include <cstddef>
#include <string>
#include <vector>

#include "base/dates.h"
#include "base/progress.h"
#include "base/result.h"

// A month's billing of one category: an invoice for every patient who had such a service that stands on none yet.
namespace business::billing_run {

using Texts = std::vector<std::string>;

struct Outcome {
  std::string category;
  date::year_month month;
  bool has_patients = false;
  bool has_services = false;
  Texts doubts;          // where there are any, nobody was billed: somebody must agree to them first
  bool goes_on = false;  // the month is not over yet, which is then the first doubt
  std::size_t made = 0;
  bool beyond_the_cap = false;  // somebody got no invoice because no cent of the cap was left
  Texts failures;               // above all, a line for each patient who got no invoice and should have
  Texts hints;

  // What the office is told.
  std::string title() const;
  std::string text(base::dates::Date today = base::dates::today()) const;

 private:
  std::string why_nobody(base::dates::Date today) const;
};

// Fails, and bills nobody, when the patients, their services or the prices cannot be read, or the database is locked
// from the start. It looks at all prices before it stores anything, and goes on only when every doubt was agreed to. A
// patient whose invoice fails does not keep the others from theirs. Told to stop, it goes on until one fails; a run
// that broke off is taken up by the next.
base::Result<Outcome> bill_month(const std::string& category, date::year_month month,
                                 const base::Progress& progress = {}, const Texts& agreed = {});

}  // namespace business::billing_run
