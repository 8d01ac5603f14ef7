#include "ui/kit/new_day.h"

#include <memory>
#include <utility>

#include "ui/kit/keep_up.h"

namespace ui::kit {

void refill_each_day(View& view, base::dates::Date (*today)()) {
  const auto look = [&view, today, known = std::make_shared<base::dates::Date>(today())] {
    if (is_busy(view)) return true;  // a dragged visit would be dropped on one of another day
    const base::dates::Date now = today();
    // Behind another page, it is refilled when it comes to the front.
    if (std::exchange(*known, now) != now && view.get_mapped()) view.refill();
    return true;
  };
  Glib::signal_timeout().connect_seconds(sigc::track_object(look, view), 10);
}

CurrentMonth::CurrentMonth(std::function<void(date::year_month)> fill, std::function<std::string()> typed)
    : fill_(std::move(fill)), typed_(std::move(typed)), shown_(typed_()) {
  follow();
}

CurrentMonth::CurrentMonth(TextField& month, TextField& year)
    : CurrentMonth(
          [&month, &year](date::year_month now) {
            month.set(std::to_string(static_cast<unsigned>(now.month())));
            year.set(std::to_string(static_cast<int>(now.year())));
          },
          [&month, &year] { return month.typed() + "/" + year.typed(); }) {}

void CurrentMonth::follow(base::dates::Date today) {
  const date::year_month month = today.year() / today.month();
  if (month == filled_ || typed_() != shown_) return;
  fill_(month);
  filled_ = month;
  shown_ = typed_();
}

}  // namespace ui::kit
