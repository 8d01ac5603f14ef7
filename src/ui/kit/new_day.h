#pragma once

#include <functional>
#include <string>

#include "base/dates.h"
#include "ui/kit/fields.h"
#include "ui/kit/page.h"

namespace ui::kit {

// For a view that tells what is today: on a screen that stayed on overnight, it is refilled once the new day has begun,
// which need not be at midnight.
void refill_each_day(View& view, base::dates::Date (*today)() = base::dates::today);

// Fields that begin with the current month or year. A page that calls `follow` when it is refilled has them go with the
// calendar, all together, unless somebody has changed one of them.
class CurrentMonth {
 public:
  // The first fills the fields, at once and for each new month. The second tells what stands in them.
  CurrentMonth(std::function<void(date::year_month)> fill, std::function<std::string()> typed);
  CurrentMonth(TextField& month, TextField& year);

  void follow(base::dates::Date today = base::dates::today());
  // The one that the fields were last filled with.
  date::year_month filled() const { return filled_; }

 private:
  const std::function<void(date::year_month)> fill_;
  const std::function<std::string()> typed_;
  date::year_month filled_{};
  std::string shown_;
};

}  // namespace ui::kit
