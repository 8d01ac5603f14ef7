#include "ui/kit/new_day.h"

#include <memory>
#include <utility>

#include "base/dates.h"

namespace ui::kit {

void refill_each_day(View& view) {
  const auto look = [&view, known = std::make_shared<base::dates::Date>(base::dates::today())] {
    const base::dates::Date today = base::dates::today();
    // Behind another page, it is refilled when it comes to the front.
    if (std::exchange(*known, today) != today && view.get_mapped()) view.refill();
    return true;
  };
  Glib::signal_timeout().connect_seconds(sigc::track_object(look, view), 10);
}

}  // namespace ui::kit
