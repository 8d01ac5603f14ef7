#pragma once

#include "ui/kit/page.h"

namespace ui::kit {

// For a view that tells what is today: on a screen that stayed on overnight, it is refilled once the new day has begun.
void refill_each_day(View& view);

}  // namespace ui::kit
