#include "business/planning/calendar.h"

#include <algorithm>
#include <locale>

#include <date/iso_week.h>

#include "base/text.h"
#include "db/deployment_db.h"
#include "db/visit_db.h"
#include "db/with_store.h"

namespace business::calendar {

using base::dates::Date;
using models::deployment::DayCount;

int weekday_index(Date day) { return static_cast<int>(date::weekday(day).iso_encoding()) - 1; }

std::string short_weekday(int index) { return base::text::first(weekdays.at(index), 2); }

unsigned week_number(Date day) {
  return static_cast<unsigned>(iso_week::year_weeknum_weekday(date::sys_days(day)).weeknum());
}

std::string month_title(date::year_month month) { return date::format(std::locale::classic(), "%B %Y", month); }

std::string day_title(Date day) { return date::format(std::locale::classic(), "%A, %d.%m.%Y", date::sys_days(day)); }

base::Result<std::vector<Day>> load_month(date::year_month month) {
  return db::attempt([&] {
    const Date first = month / 1, last = month / date::last;
    const auto planned = base::take(db::with_store(&db::deployment_db::DeploymentDb::count_per_day, first, last));
    const auto confirmed = base::take(db::with_store(&db::visit_db::VisitDb::count_per_day, first, last));
    const auto count = [](const std::vector<DayCount>& counts, Date day) {
      const auto found = std::ranges::find(counts, base::dates::format(day), &DayCount::day);
      return found == counts.end() ? 0 : found->count;
    };
    std::vector<Day> days;
    for (date::sys_days day = first; day <= date::sys_days(last); day += date::days(1)) {
      const int week = (static_cast<int>(days.size()) + weekday_index(first)) / 7;
      days.push_back({day, week, count(planned, day), count(confirmed, day)});
    }
    return days;
  });
}

}  // namespace business::calendar
