#pragma once

#include <string>
#include <vector>

#include "base/dates.h"
#include "models/patient.h"

// Services that nobody would ever look for: those of months that were billed without them, and those that lie in the
// future because of a slip.
namespace business::overlooked {

// A line for each of the two kinds, with the first patients and the first day of each.
std::vector<std::string> hints(const std::string& category, date::year_month billed,
                               const std::vector<models::patient::Patient>& patients);

}  // namespace business::overlooked
