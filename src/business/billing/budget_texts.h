#pragma once

#include <string>
#include <vector>

#include "base/result.h"
#include "models/budget.h"

// A patient's ledger and projections, in words for a font of fixed width.
namespace business::budget_texts {

struct Line {
  std::string text;
  const char* color = nullptr;
};

std::string history(const base::Result<std::vector<models::budget::BudgetTransaction>>& transactions);
std::vector<Line> outlook(const base::Result<std::vector<models::budget::BudgetProjection>>& projections);

}  // namespace business::budget_texts
