#include "ui/pages/deployment/page.h"

#include "base/numbers.h"
#include "business/planning/deployment_list.h"
#include "db/staff_db.h"
#include "ui/kit/columns.h"
#include "ui/kit/counted_cards.h"
#include "ui/kit/keep_up.h"
#include "ui/kit/kit.h"
#include "ui/kit/latest.h"
#include "ui/kit/new_day.h"
#include "ui/kit/presses.h"
#include "ui/kit/speech.h"
#include "ui/pages/deployment/dialogs.h"

namespace ui::deployment {
namespace {

using namespace kit;
using namespace business::deployment_list;
using db::deployment_db::DeploymentDb;
using models::deployment::cancelled, models::deployment::done, models::deployment::planned;

const char* color_of(const std::string& status) {
  return status == planned ? "#00D8FF" : status == done ? "#66bb6a" : status == cancelled ? "#FF4444" : "#888888";
}

const Columns visit_columns{{"ZEIT", 5}, {"STAT", 5}, {"PATIENT", 22}, {"LEISTUNGEN", 28}, {"GLYPH", 8}};

Gtk::Box& cells_of(const Line& line) {
  const DeploymentRow& visit = line.visit;
  return visit_columns.cells({visit.start_time, colored(color_of(visit.status), status_tag(visit)), line.patient,
                              line.member + " - " + visit.end_time,
                              Text(glyph(visit)) + (line.conflict ? tag("#FF4444", " [!!]") : Text())});
}

// A dragged visit travels as its id in digits. `dragged` becomes the last one.
Gtk::Widget& draggable(Gtk::Widget& row, const DeploymentRow& visit, DeploymentRow& dragged) {
  const auto source = Gtk::DragSource::create();
  source->set_actions(Gdk::DragAction::MOVE);
  source->set_propagation_phase(Gtk::PropagationPhase::CAPTURE);
  // Whoever slips off a button or a drop-down means no drag.
  source->signal_prepare().connect(
      [&row, &dragged, visit](double x, double y) -> Glib::RefPtr<Gdk::ContentProvider> {
        if (presses::is_on_button(row, x, y)) return {};
        dragged = visit;
        return Glib::wrap(gdk_content_provider_new_typed(G_TYPE_STRING, std::to_string(visit.id).c_str()));
      },
      false);
  const auto lift = [&row, &dragging = *source](const Glib::RefPtr<Gdk::Drag>&) {
    dragging.set_icon(Glib::wrap(gtk_widget_paintable_new(row.gobj())), 0, 0);
    row.set_opacity(0.7);
  };
  source->signal_drag_begin().connect(sigc::track_object(lift, row));
  source->signal_drag_end().connect(sigc::track_object([&row](const auto&, bool) { row.set_opacity(1); }, row));
  row.add_controller(source);
  return row;
}

Gtk::Widget& taking_drops(Gtk::Widget& row, std::function<bool(std::int64_t)> dropped) {
  const auto target = Gtk::DropTarget::create(G_TYPE_STRING, Gdk::DragAction::MOVE);
  target->signal_drop().connect(
      [dropped = std::move(dropped)](const Glib::ValueBase& value, double, double) {
        const char* digits = g_value_get_string(value.gobj());
        const auto id = base::numbers::parse<std::int64_t>(digits ? digits : "");
        return id && dropped(*id);
      },
      false);
  row.add_controller(target);
  return row;
}

// Pages are made when they are first opened, so this waits for the refill that comes with opening.
bool today_wanted = false;

class DeploymentPage : public Page {
 public:
  explicit DeploymentPage(const app_state::AppState& state)
      : Page("Einsatzplanung", "Planen Sie Einsätze und erfassen Sie Arbeits-, Wege- und Pausenzeiten."),
        state_(state) {
    lines_.add_css_class("plain-lines");
    absences_.add_css_class("plain-lines");
    absences_.fit_rows(76);  // a large service always has dozens of patients in hospital
    add({row({new_button("Neuer Einsatz", on(&DeploymentPage::edit, std::optional<DeploymentRow>())),
              refresh_button(on(&DeploymentPage::refill)),
              captioned("Ansicht:", only_today_.on_change(on(&DeploymentPage::filter))),
              captioned("Filter:", member_.on_change(on(&DeploymentPage::filter)))}),
         summary_, absences_, column({titles_, lines_}, Gap::none),
         status_});  // above the list, it would move the rows under somebody's pointer
    refill_each_day(*this);
  }

  void refill() override {
    Choices<std::int64_t> names = {{0, "Mitarbeiter filtern..."}, {-1, "Alle"}};
    if (const auto members = with_store(&db::staff_db::StaffDb::get_rows)) {
      const models::person::Namesakes namesakes(*members);
      for (const auto& member : *members) names.emplace_back(member.id, namesakes.told_apart(member.name(), member.id));
    }
    member_.offer(names);
    show_absences(absence_notice(base::dates::today()));
    status_.clear();
    const base::dates::Date today = base::dates::today();
    const bool same_day = std::exchange(filled_on_, today) == today;
    const bool stays = !std::exchange(today_wanted, false) && same_day && listing_.size() > 0;
    stays ? read_list({}, on(&DeploymentPage::show_listing)) : filter();
  }

 private:
  struct News {
    Listing listing;
    std::string away;
    bool other_visits = false;
  };

  void show_absences(const Result<std::string>& away) {
    away_ = away.value_or("");
    absences_.fill(away.map([](const std::string& notice) { return std::vector{notice}; }), {},
                   "Die Abwesenheiten konnten nicht geladen werden: ");
    absences_.set_visible(!away || !away->empty());
  }

  db::deployment_db::Filter wanted() const {
    db::deployment_db::Filter wanted;
    if (only_today_.chosen() == true) wanted.now = base::dates::now();
    if (const std::int64_t member = member_.chosen().value_or(0); member > 0) wanted.staff_id = member;
    return wanted;
  }

  // After what was done on the page, which may have moved rows.
  void refresh_deployment_list(std::optional<base::dates::Date> day = {}) {
    read_list(day, on(&DeploymentPage::show_change));
  }
  void show_change(const Result<Listing>& loaded) {
    keep_up_.show_change([&] { show_listing(loaded); });
  }

  // Without a day, the list stays where it is. It is counted on a worker: years of visits take a moment.
  void read_list(std::optional<base::dates::Date> day, sigc::slot<void(const Result<Listing>&)> then) {
    // Today's list begins with last night's visits that still last.
    if (day) awaited_day_ = only_today_.chosen() == true ? "" : base::dates::format(*day);
    is_reading_ = true;
    reading_.run(
        *this,
        [wanted = wanted(), first = awaited_day_.value_or(day_in_sight_)] { return Listing::load(wanted, first); },
        std::move(then));
  }

  // Others plan, confirm and cancel, too, and last night's visits come to an end.
  void look_again() {
    if (is_reading_) return;
    reading_.run(
        *this,
        [shown = listing_, wanted = wanted(), first = day_in_sight_] {
          return attempt([&] {
            News news{take(Listing::load(wanted, first)), take(absence_notice(base::dates::today()))};
            news.other_visits = shown.is_outdated_by(news.listing);
            return news;
          });
        },
        on(&DeploymentPage::show_news));
  }
  void show_news(const Result<News>& news) {
    if (!news || (!news->other_visits && news->away == away_)) return;
    keep_up_.show_news([&] {
      if (news->away != away_) show_absences(news->away);
      show_listing(news->listing);
    });
  }

  void show_listing(const Result<Listing>& loaded) {
    is_reading_ = false;
    const auto day = std::exchange(awaited_day_, std::nullopt);
    listing_ = loaded.value_or(Listing());
    const auto& count = listing_.overview();
    summary_.set(
        rich("<b>Übersicht:</b> <span foreground='blue'>{} geplant</span> | "
             "<span foreground='green'>{} erledigt</span> | <span foreground='red'>{} storniert</span> | "
             "{} gesamt",
             count.planned, count.done, count.cancelled, count.total()));
    summary_.set_visible(loaded.has_value());
    titles_.set_visible(count.total() > 0);
    if (!loaded) return lines_.show_failure("Die Einsätze konnten nicht geladen werden: " + loaded.error().text);
    if (count.total() == 0) return lines_.show_notice("Keine Einsätze gefunden.");
    if (day) day_at_top_ = *day;
    const std::size_t top = listing_.place_of(day_at_top_);
    day ? lines_.open(listing_.size(), top) : lines_.fill(listing_.size(), top);
  }

  void filter() {
    status_.clear();
    read_list(base::dates::today(), on(&DeploymentPage::show_listing));
  }

  Item card(std::size_t place) {
    const Line line = listing_.at(place);
    if (line.kind == Line::Kind::remark) return row({spacer(), text(small(bold(line.text)))});
    if (line.kind == Line::Kind::heading)
      return taking_drops(row({styled(heading(line.text), "section-label")}), on(&DeploymentPage::move, line.text));

    const DeploymentRow& visit = line.visit;
    day_in_sight_ = visit.service_date;
    auto& status = make<Choice<std::string>>(choices_of({planned, done, cancelled}));
    status.select(visit.status);
    status.on_change([this, &status, visit] {
      const std::string wanted = *status.chosen();
      wanted == done ? ask_if_early(visit, on(&DeploymentPage::set_status, visit, wanted)) : set_status(visit, wanted);
    });
    Gtk::Box& cells = cells_of(line);
    cells.set_valign(Gtk::Align::CENTER);
    cells.set_can_target(false);  // or dragging would mark its text
    Gtk::Box& whole = row({wide(cells), status, button("Bearbeiten", on(&DeploymentPage::edit, std::optional(visit))),
                           button("Löschen", on(&DeploymentPage::ask_first, visit)),
                           button("Bestätigen", on(&DeploymentPage::confirm, visit))},
                          Gap::tight);
    const auto day = base::dates::parse_date(visit.service_date);
    speech::begins_with(whole, day ? base::dates::shown(*day) : visit.service_date);
    known_as(whole, std::to_string(visit.id));
    return draggable(taking_drops(styled(whole, "visit-row"), on(&DeploymentPage::swap, visit)), visit, dragged_);
  }

  void edit(const std::optional<DeploymentRow>& visit) {
    if (visit && !status_.report(with_store(&DeploymentDb::expect_status, *visit), {}, {}))
      return refresh_deployment_list();
    show_deployment_dialog(this, visit, on(&DeploymentPage::stored_on, visit ? visit->service_date : ""));
  }

  // A visit that was planned for a wrong day may stand nowhere in sight.
  void stored_on(const std::string& before, base::dates::Date day, const std::string& visit) {
    status_.done("Gespeichert: " + visit + ".");
    base::dates::format(day) == before ? refresh_deployment_list() : refresh_deployment_list(day);
  }

  void confirm(const DeploymentRow& visit) {
    // It may have another day by now.
    if (!status_.report(db::deployment_db::may_be_done(visit.service_date), {}, {})) return refresh_deployment_list();
    ask_if_early(visit, on(&DeploymentPage::confirm_visit, visit));
  }
  void confirm_visit(const DeploymentRow& visit) {
    const auto user = state_.get_current_user();
    show_visit_confirm_dialog(this, visit, listing_.patient_of(visit), user ? user->display_name : "",
                              on(&DeploymentPage::changed, Result<>(), std::string()));
  }

  // Last night's visit leaves the screen once it is done, and the next patient's row takes its place.
  void set_status(const DeploymentRow& visit, const std::string& status) {
    changed(with_store(&DeploymentDb::set_status, visit, status), fmt::format("{}: {}.", told(visit), status));
  }

  // Last night's visit and tonight's are often the same patient's.
  void ask_if_early(const DeploymentRow& visit, const sigc::slot<void()>& work) {
    const auto question = question_before_start(visit);
    if (!question) return work();
    refresh_deployment_list();  // the drop-down shows what is stored
    ask(this, {*question, told(visit), "Ja", "Nein"}, work);
  }

  std::string told(const DeploymentRow& visit) const {
    return fmt::format("{}, {}, {} – {}", listing_.patient_of(visit), visit.service_date, visit.start_time,
                       visit.end_time);
  }

  void ask_first(const DeploymentRow& visit) {
    // No page can take back a confirmation whose visit is gone.
    const char* proof = visit.status == done
                            ? "\nEine Bestätigung bleibt unter „Besuche“ stehen. Fand der Besuch nicht "
                              "statt, setzen Sie ihn vorher auf „storniert“."
                            : "";
    ask(this, {"Einsatz wirklich löschen?", told(visit) + proof}, on(&DeploymentPage::remove, visit));
  }
  void remove(const DeploymentRow& visit) { changed(with_store(&DeploymentDb::remove, visit)); }

  bool move(const std::string& day, std::int64_t dropped) {
    if (dropped != dragged_.id) return false;
    const auto question = day == dragged_.service_date ? std::nullopt : question_about_past(day);
    const sigc::slot<void()> work = on(&DeploymentPage::move_to, dragged_, day);
    question ? ask(this, {*question, told(dragged_), "Ja", "Nein"}, work) : work();
    return true;
  }
  void move_to(const DeploymentRow& visit, const std::string& day) {
    changed(with_store(&DeploymentDb::move_to_date, visit, day),
            fmt::format("Verschoben: {} auf den {}.", listing_.patient_of(visit), day));
  }

  bool swap(const DeploymentRow& target, std::int64_t dropped) {
    if (dropped == target.id || dropped != dragged_.id) return false;
    changed(with_store(&DeploymentDb::swap_times, dragged_, target),
            fmt::format("Zeiten getauscht: {} am {} um {}, {} am {} um {}.", listing_.patient_of(dragged_),
                        dragged_.service_date, target.start_time, listing_.patient_of(target), target.service_date,
                        dragged_.start_time));
    return true;
  }

  void changed(const Result<>& outcome, const std::string& what = "") {
    status_.report(outcome, what, "Die Änderung konnte nicht gespeichert werden: ");
    refresh_deployment_list();
  }

  app_state::AppState state_;
  Choice<bool> only_today_{Choices<bool>{{false, "Alle"}, {true, "Heute"}}};
  Choice<std::int64_t> member_;
  Label summary_;
  CardList<std::string> absences_{[](const std::string& notice) -> Item { return text(tag("#FFB000", notice)); }};
  StatusLine status_;
  Gtk::Widget& titles_ = visit_columns.titles_of_list();
  Listing listing_;
  background::Latest reading_;
  bool is_reading_ = false;
  std::optional<std::string> awaited_day_;
  std::string day_in_sight_, day_at_top_, away_;
  std::optional<base::dates::Date> filled_on_;
  DeploymentRow dragged_;
  CountedCards lines_{on(&DeploymentPage::card)};
  KeepUp keep_up_{lines_, on(&DeploymentPage::look_again)};
};

}  // namespace

Page* create_deployment_page(const app_state::AppState& state) { return &make<DeploymentPage>(state); }

void open_today(const app_state::AppState& state) {
  today_wanted = true;
  state.navigate("deployment");
}

}  // namespace ui::deployment
