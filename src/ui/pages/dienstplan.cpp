#include "ui/pages/dienstplan.h"

#include "base/text.h"
#include "business/planning/calendar.h"
#include "business/planning/roster.h"
#include "data_dir.h"
#include "platform_utils.h"
#include "ui/kit/enter.h"
#include "ui/kit/images.h"
#include "ui/kit/keep_up.h"
#include "ui/kit/kit.h"
#include "ui/kit/new_day.h"
#include "ui/kit/presses.h"

namespace ui::dienstplan {
namespace {

using namespace kit;
using namespace business::roster;
using business::calendar::weekdays;

Gtk::Widget* nurse(int size) { return utils::load_image("picture/Kestrowandelin-nurse-white-background.png", size); }

// A column for each day, and a row for each shift.
Gtk::Grid& week_grid(const Week& week) {
  std::vector<Items> rows = {{nullptr}};
  for (int day = 0; day < 7; ++day) {
    const Text title =
        rich("{}\n{}", business::calendar::short_weekday(day), static_cast<unsigned>(week.day(day).day()));
    rows.back().push_back(centered(styled(text(title), "ispf-col-header")));
  }
  for (const Shift& shift : shifts) {
    rows.push_back({styled(text(shift.letter), "ispf-col-header")});
    for (int day = 0; day < 7; ++day) {
      Label& names = mono(cell_text(week, day, shift));
      names.set_wrap(false);
      names.set_width_chars(6);  // all days are equally wide
      rows.back().push_back(
          with_tooltip(wide(styled(column({centered(names)}), "roster-cell")), names_on(week, day, shift, "\n")));
    }
  }
  Gtk::Grid& table = grid(rows, Gap::tight);
  table.set_column_spacing(static_cast<guint>(Gap::tight));
  return table;
}

class DienstplanPage : public Page {
 public:
  DienstplanPage() : Page("Dienstplan", "Schichtplanung für Pflegekräfte – Früh / Spät / Nacht") {
    Choices<int> days;
    for (const char* name : weekdays) days.emplace_back(days.size(), name);
    day_.offer(days);
    Choices<std::string> codes = {{"", "– Schicht –"}};
    for (const Shift& shift : shifts)
      codes.emplace_back(shift.code, fmt::format("{} ({}–{} Uhr)", shift.name, shift.from_hour, shift.to_hour));
    shift_.offer(codes);
    heading_.set_width_chars(26);  // the buttons beside it stay under the pointer

    auto& head = make<Gtk::Overlay>();
    head.set_child(
        column({centered(row({presses::counting(button("Vorwoche", on(&DienstplanPage::turn, -1))), centered(heading_),
                              presses::counting(button("Nächste Woche ▶", on(&DienstplanPage::turn, 1)))})),
                centered(row({button("PDF erstellen", on(&DienstplanPage::export_pdf)),
                              button("Drucken", on(&DienstplanPage::preview)),
                              button("Per E-Mail senden", on(&DienstplanPage::mail))}))}));
    picture_.set_halign(Gtk::Align::END);
    head.add_overlay(at_top(picture_));
    empty_.set_vexpand();
    empty_.set_valign(Gtk::Align::CENTER);
    Button& assign = button("Zuweisen", on(&DienstplanPage::assign)).suggested();
    add({head, sheet_, status_,
         as_form(row({captioned("Mitarbeiter:", member_), captioned("Tag:", day_), captioned("Schicht:", shift_),
                      wide(note_), assign}),
                 assign)});
    // In the note, the next colleague's name would be stored as one about this one.
    assign.signal_clicked().connect([this] {
      if (note_.typed().empty()) member_.grab_focus();
    });
    refill_each_day(*this);
  }

  void refill() override {
    const auto this_week = monday_of(base::dates::today());
    const bool turns = monday_ == std::exchange(this_week_, this_week) && monday_ != this_week;
    if (turns) {
      monday_ = this_week;
      shift_.select("");  // it was chosen for the week before
    }
    // Shifts are assigned in this week, also where it could not be read.
    heading_.set(rich("<span weight='bold' size='large'>{}</span>", business::roster::heading({.monday = monday_})));
    const auto week = load();
    sheet_.set_visible(week.has_value());
    if (!week) return picture_.set_visible(false);
    if (turns) status_.warn("Eine neue Woche hat begonnen: " + business::roster::heading(*week));
    show(*week);
  }

 private:
  Result<Week> load() {
    auto week = load_roster_week(monday_);
    status_.report(week, {}, "Der Dienstplan konnte nicht geladen werden: ");
    return week;
  }

  void show(const Week& week) {
    shown_ = week;
    grid_area_.set_visible(!week.entries.empty());
    picture_.set_visible(!week.entries.empty());
    empty_.set_visible(week.entries.empty());
    replace_in(grid_, {week_grid(week)});
    Choices<std::int64_t> members = {{0, "– Mitarbeiter –"}};
    const models::person::Namesakes namesakes(week.staff);
    for (const auto& member : week.staff)
      if (member.active)
        members.emplace_back(member.id, namesakes.told_apart(member.last_name + " " + member.first_name, member.id));
    member_.offer(members);
  }

  void look_again() {
    const auto week = load_roster_week(monday_);
    if (week && *week != shown_) keep_up_.show_news([&] { show(*week); });
  }

  void turn(int weeks) {
    monday_ += date::weeks(weeks);
    refill();
  }

  void assign() {
    const std::int64_t member = member_.chosen().value_or(0);
    const std::string shift = shift_.chosen().value_or("");
    if (member == 0 || shift.empty()) return status_.failed("Bitte wählen Sie Mitarbeiter und Schicht.");
    const base::dates::Date day = monday_ + date::days(day_.chosen().value_or(0));
    const auto shown = std::ranges::find_if(shown_.entries, [&](const auto& entry) {
      return entry.staff_id == member && entry.date == base::dates::format(day) && entry.shift_type == shift;
    });
    const std::string seen = shown == shown_.entries.end() ? "" : shown->notes;
    const sigc::slot<void()> work = on(&DienstplanPage::store, member, day, shift, note_.typed(), seen);
    if (!note_.trimmed().empty() || base::text::trim(seen).empty()) return work();
    ask(this, {fmt::format("Notiz „{}“ wirklich löschen?", seen), "", "Ja", "Nein", windows::Amid::typing}, work);
  }

  void store(std::int64_t member, base::dates::Date day, const std::string& shift, const std::string& note,
             const std::string& seen) {
    const auto stored = with_store(&db::shift_db::ShiftDb::upsert_shift, member, day, shift, note, seen);
    refill();
    if (!stored) return status_.failed("Die Schicht konnte nicht gespeichert werden: " + stored.error().text);
    note_.set("");  // the next one is not "krank", too
  }

  void export_pdf() {
    const auto name = load().and_then([](const Week& week) { return export_dienstplan_pdf(week, data_dir::folder()); });
    if (name) return show_message(this, "PDF erstellt: " + *name);
    fmt::print(stderr, "[Dienstplan] PDF-Fehler: {}\n", name.error().text);
    show_message(this, "PDF-Fehler: " + name.error().text);
  }

  void preview() {
    if (const auto week = load()) show_message(this, "Druckvorschau", generate_dienstplan_text(*week));
  }

  void mail() {
    if (const auto week = load())
      status_.report(platform_utils::open_link(mail_link(*week)), {}, "Das E-Mail-Programm ließ sich nicht starten: ");
  }

  date::sys_days this_week_ = monday_of(base::dates::today()), monday_ = this_week_;
  Week shown_;
  Label heading_;
  Gtk::Box& picture_ = row({nurse(76)});
  Gtk::Box& grid_ = column({});
  Gtk::ScrolledWindow& grid_area_ = scrolled(grid_);
  Gtk::Box& empty_ =
      column({nurse(160), centered(kit::heading("Kein Schichtplan vorhanden")),
              centered(styled(text("Wechseln Sie die Woche oder weisen Sie unten eine Schicht zu."), "feldlabel"))});
  Gtk::Box& sheet_ = column({grid_area_, empty_});
  KeepUp keep_up_{sheet_, on(&DienstplanPage::look_again)};
  StatusLine status_;
  Choice<std::int64_t> member_;
  Choice<int> day_;
  Choice<std::string> shift_;
  TextField note_{"Notiz (optional)"};
};

}  // namespace

Page* create_dienstplan_page(const app_state::AppState&) { return &make<DienstplanPage>(); }

}  // namespace ui::dienstplan
