#pragma once

#include "models/budget.h"
#include "ui/kit/kit.h"

// What the three buttons of a budget's row open.
namespace ui::budget_monitor {

void show_history_dialog(Gtk::Widget* owner, const models::budget::Budget& budget);
kit::FormWindow& show_limit_dialog(Gtk::Widget* owner, const models::budget::Budget& budget);
void show_projection_dialog(Gtk::Widget* owner, const models::budget::Budget& budget);

// From next year back to so many years ago, with this one chosen.
void offer_years(kit::Choice<int>& choice, int years_back);

}  // namespace ui::budget_monitor
