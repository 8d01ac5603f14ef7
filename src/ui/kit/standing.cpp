#include "ui/kit/standing.h"

#include <utility>

namespace ui::standing {
namespace {

sigc::slot<bool(Step)> answer;

}  // namespace

bool allows(Step step) {
  const auto rule = answer;  // it may close the window that has set it
  return rule.empty() || rule(step);
}

void set_rule(sigc::slot<bool(Step)> rule) { answer = std::move(rule); }

}  // namespace ui::standing
