#include "ui/pages/calendar_view.h"

#include "business/planning/calendar.h"
#include "db/deployment_db.h"
#include "db/visit_db.h"
#include "ui/kit/kit.h"
#include "ui/kit/new_day.h"
#include "ui/kit/presses.h"

namespace ui::calendar_view {
namespace {

using namespace kit;
using namespace business::calendar;
using base::dates::Date;

constexpr char blue[] = "#3584e4", green[] = "#2e7d32", red[] = "#e01b24";

date::year_month this_month() {
  const Date today = base::dates::today();
  return today.year() / today.month();
}

Text summary(const Day& day) {
  Text parts;
  if (day.deployments > 0)
    parts = colored(blue, "●") + rich(" {} {}", day.deployments, day.deployments == 1 ? "Einsatz" : "Einsätze");
  if (day.confirmations > 0)
    parts += Text(parts.empty() ? "" : " ") + colored(green, "✓") + rich(" {} bestätigt", day.confirmations);
  return parts;
}

Result<std::vector<Text>> details_of(Date day) {
  return attempt([&] {
    std::vector<Text> lines = {rich("<span size='large' weight='bold'>{}</span>", day_title(day))};
    const auto planned = take(with_store(&db::deployment_db::DeploymentDb::get_for_date, day));
    lines.push_back(planned.empty() ? Text("  Keine Einsätze an diesem Tag.") : tag(blue, "Einsätze:"));
    for (const auto& visit : planned)
      lines.push_back(rich("  <b>{}</b> – <b>{}</b> | Patient <b>#{}</b> | Mitarbeiter #{} | <i>{}</i>",
                           visit.start_time, visit.end_time, visit.patient_id, visit.staff_id, visit.status));
    const auto confirmed = take(with_store(&db::visit_db::VisitDb::get_visits_for_date, base::dates::format(day)));
    if (!confirmed.empty()) lines.push_back(tag(green, "Bestätigte Besuche:"));
    for (const auto& visit : confirmed)
      lines.push_back(rich("  ✓ <b>{}</b> – <b>{}</b> | {} bei <b>{}</b> (von <i>{}</i>)", visit.start_time,
                           visit.end_time, visit.staff_name, visit.patient_name, visit.confirmed_by));
    return lines;
  });
}

class CalendarPage : public Page {
 public:
  CalendarPage() : Page("Kalender") {
    title_.set_width_chars(18);  // the buttons beside it stay under the pointer
    details_.add_css_class("plain-lines");
    details_.fit_rows(190);
    add({centered(row({presses::counting(button("Vorheriger Monat", on(&CalendarPage::turn, -1))), centered(title_),
                       presses::counting(button("Nächster Monat ▶", on(&CalendarPage::turn, 1))),
                       button("Heute", on(&CalendarPage::turn_to_today))})),
         centered(row({text(colored(blue, "●") + " Einsatz"), text(colored(green, "●") + " Bestätigt"),
                       text(colored(red, "■") + " Heute")},
                      Gap::wide)),
         status_, scrolled(month_grid_), framed("Details", {details_})});
    refill_each_day(*this);
  }

  void refill() override {
    if (month_ == std::exchange(this_month_, this_month())) month_ = this_month_;
    title_.set(rich("<span size='large' weight='bold'>{}</span>", month_title(month_)));
    details_.show_notice({});
    const auto days = load_month(month_);
    const bool loaded = status_.report(days, {}, "Der Monat konnte nicht geladen werden: ");
    replace_in(month_grid_, {loaded ? &tall(grid_of(*days)) : nullptr});
  }

 private:
  Gtk::Grid& grid_of(const std::vector<Day>& days) {
    Gtk::Grid& table = grid({}, Gap::tight);
    table.set_column_spacing(static_cast<guint>(Gap::tight));
    for (int index = 0; index < 7; ++index) table.attach(centered(text(bold(short_weekday(index)))), index + 1, 0);
    for (const Day& day : days) {
      table.attach(cell(day), weekday_index(day.date) + 1, day.week + 1);
      if (table.get_child_at(0, day.week + 1)) continue;
      Label& number = hint(small(rich("KW{}", week_number(day.date))));
      number.set_wrap(false);
      table.attach(number, 0, day.week + 1);
    }
    return table;
  }

  Gtk::Widget& cell(const Day& day) {
    const bool today = day.date == base::dates::today();
    const Text number = rich("{:02}", static_cast<unsigned>(day.date.day()));
    Label& counts = text(summary(day));
    counts.set_width_chars(12);  // all days are equally wide
    counts.set_max_width_chars(12);
    Button& made = button("", on(&CalendarPage::show_day_details, day.date));
    made.set_child(column({text(today ? tag(red, number) : small(bold(number))), narrow(counts)}, Gap::none));
    made.set_css_classes({"calendar-day"});
    if (today) made.add_css_class("calendar-today");
    if (weekday_index(day.date) >= 5) made.set_opacity(0.7);
    return tall(wide(made));
  }

  void show_day_details(Date day) {
    details_.fill(details_of(day), {});
    details_.scroll_to_top();
  }

  void turn(int months) {
    month_ += date::months(months);
    refill();
  }

  void turn_to_today() {
    month_ = this_month();
    refill();
  }

  date::year_month this_month_ = this_month(), month_ = this_month_;
  Label title_;
  StatusLine status_;
  Gtk::Box& month_grid_ = column({});
  CardList<Text> details_{[](const Text& line) -> Item { return text(line); }};
};

}  // namespace

Page* create_calendar_page(const app_state::AppState&) { return &make<CalendarPage>(); }

}  // namespace ui::calendar_view
