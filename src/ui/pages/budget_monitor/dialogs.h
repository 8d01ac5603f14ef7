#pragma once

#include "models/budget.h"
#include "ui/kit/kit.h"

// What the three buttons of a budget's row open.
namespace ui::budget_monitor {

void show_history_dialog(Gtk::Widget* owner, const models::budget::Budget& budget);
// Hands on what was stored, since its year need not be the row's.
void show_limit_dialog(Gtk::Widget* owner, const models::budget::Budget& budget,
                       sigc::slot<void(const std::string&)> stored);
void show_projection_dialog(Gtk::Widget* owner, const models::budget::Budget& budget);

// From next year back to so many years ago, with this one chosen.
void offer_years(kit::Choice<int>& choice, int years_back);

}  // namespace ui::budget_monitor
