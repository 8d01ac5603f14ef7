#include "business/planning/roster.h"

#include <algorithm>
#include <functional>

#include <fmt/format.h>

#include "base/files.h"
#include "base/pdf.h"
#include "base/percent.h"
#include "base/text.h"
#include "business/planning/calendar.h"
#include "db/staff_db.h"
#include "db/with_store.h"

namespace business::roster {
namespace {

using models::staff::StaffRow;

std::string day_and_month(base::dates::Date day) {
  return fmt::format("{}.{}", static_cast<unsigned>(day.day()), static_cast<unsigned>(day.month()));
}

std::string title(const Week& week) {
  return fmt::format("Dienstplan KW {} ({}.–{})", calendar::week_number(week.monday), day_and_month(week.day(0)),
                     day_and_month(week.day(6)));
}

using db::shift_db::ShiftEntry;

std::vector<std::string> on_duty(const Week& week, int day, const Shift& shift,
                                 const std::function<std::string(const StaffRow&, const ShiftEntry&)>& name) {
  const std::string date = base::dates::format(week.day(day));
  std::vector<std::string> names;
  for (const auto& entry : week.entries) {
    if (entry.date != date || entry.shift_type != shift.code) continue;
    const auto member = std::ranges::find(week.staff, entry.staff_id, &StaffRow::id);
    if (member != week.staff.end() && (member->active || week.day(day) < week.today))
      names.push_back(name(*member, entry));
  }
  return names;
}

}  // namespace

std::string names_on(const Week& week, int day, const Shift& shift, const char* between) {
  const models::person::Namesakes namesakes(week.staff);
  const auto name = [&](const StaffRow& member, const ShiftEntry& entry) {
    const std::string_view note = base::text::trim(entry.notes);
    return namesakes.told_apart(member.last_name + " " + member.first_name, member.id) +
           (note.empty() ? "" : fmt::format(" ({})", note));
  };
  return base::text::join(on_duty(week, day, shift, name), between);
}

date::sys_days monday_of(base::dates::Date day) {
  return date::sys_days(day) - date::days(calendar::weekday_index(day));
}

base::Result<Week> load_roster_week(base::dates::Date day, base::dates::Date today) {
  return db::attempt([&] {
    Week week{.monday = monday_of(day), .today = today};
    week.entries = base::take(db::with_store(&db::shift_db::ShiftDb::get_shifts_in_range, week.day(0), week.day(6)));
    week.staff = base::take(db::with_store(&db::staff_db::StaffDb::get_rows));
    return week;
  });
}

std::string heading(const Week& week) {
  return fmt::format("KW {}  ({} – {})", calendar::week_number(week.monday), day_and_month(week.day(0)),
                     day_and_month(week.day(6)));
}

std::string cell_text(const Week& week, int day, const Shift& shift) {
  const auto initials = on_duty(week, day, shift, [](const StaffRow& member, const ShiftEntry&) {
    return base::text::initial(member.last_name) + ". " + base::text::initial(member.first_name);
  });
  return initials.empty() ? "[ ]" : base::text::join(initials, "\n");
}

std::string generate_dienstplan_text(const Week& week) {
  std::string text = title(week) + "\n\n";
  for (int day = 0; day < 7; ++day) {
    std::string lines;
    for (const Shift& shift : shifts)
      if (const std::string names = names_on(week, day, shift); !names.empty())
        lines += fmt::format("  {} ({}-{}): {}\n", shift.name, shift.from_hour, shift.to_hour, names);
    if (!lines.empty()) text += fmt::format("{}:\n{}\n", calendar::weekdays[day], lines);
  }
  return week.entries.empty() ? text + "Keine Schichten eingeteilt.\n" : text;
}

base::Result<std::string> export_dienstplan_pdf(const Week& week, const std::filesystem::path& folder) {
  using base::pdf::sans;
  base::pdf::Document document(title(week));
  document.text(sans(14), 20, 280, title(week));
  double y = 270;
  const auto write = [&](base::pdf::Font font, double x, const std::string& line, double height) {
    document.text(font, x, y, line);
    y -= height;
  };
  // A large team does not fit on one line, nor its week on one page: every sheet says whose names it begins with.
  const auto next_page = [&](std::initializer_list<std::string> going_on) {
    document.next_page();
    document.text(sans(14), 20, 280, title(week));
    y = 270;
    for (double x = 20; const std::string& line : going_on) {
      write(sans(x == 20 ? 11 : 10), x, line, x == 20 ? 6 : 5);
      x += 5;
    }
  };
  for (int day = 0; day < 7; ++day) {
    const std::string weekday = fmt::format("{}:", calendar::weekdays[day]);
    if (y < 30) next_page({});
    write(sans(11), 20, weekday, 6);
    for (const Shift& shift : shifts) {
      const std::string names = names_on(week, day, shift);
      if (names.empty()) continue;
      bool begun = false;
      for (const std::string& line : document.wrap(sans(10), 163, fmt::format("{}: {}", shift.name, names))) {
        if (y < 20) begun ? next_page({weekday, fmt::format("  {}:", shift.name)}) : next_page({weekday});
        write(sans(10), 25, "  " + line, 5);
        begun = true;
      }
    }
    y -= 3;
  }
  const std::string name = base::files::name_from(title(week)) + ".pdf";
  return document.save(folder / name).map([&] { return name; });
}

std::string mail_link(const Week& week) {
  return fmt::format("mailto:?subject={}&body={}", base::percent::encode_keeping_letters(title(week)),
                     base::percent::encode_keeping_letters(generate_dienstplan_text(week)));
}

}  // namespace business::roster
