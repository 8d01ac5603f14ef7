// The tab of the individual care plan, with its windows.

#include <ranges>

#include "business/care/patient_record.h"
#include "db/care_plan_db.h"
#include "db/remove_as_seen.h"
#include "ui/kit/kit.h"
#include "ui/pages/patient_detail/tabs.h"

using namespace ui::kit;
using namespace models::care_plan;
using app_state::AppState;
using base::dates::today;
using business::patient_record::read_care_plan;
using db::care_plan_db::CarePlanDb;

namespace ui::patient_detail {
namespace {

class PlanForm : public FormWindow {
 public:
  PlanForm(Gtk::Widget* owner, const CarePlan& plan)
      : FormWindow(owner, "Pflegeplan bearbeiten", "Speichern", {520}, "Schließen"), plan_(plan) {
    add({captioned_above("Pflegesituation / Diagnose (frei):", tall(situation_)), involved_,
         hint(plan.last_review ? "Letzte Überprüfung: " + base::dates::format(*plan.last_review)
                               : "Noch keine Überprüfung")});
    situation_.set(plan.situation);
    involved_.set(plan.patient_involved);
  }

 private:
  Result<> store() override {
    return with_store(&CarePlanDb::describe_plan, plan_, situation_.trimmed(), involved_.value());
  }

  const CarePlan plan_;  // as stored
  NoteField situation_{5};
  Check involved_{"Versicherte/r (oder Vertreter/in) wurde in die Planung einbezogen"};
};

class EntryForm : public FormWindow {
 public:
  EntryForm(Gtk::Widget* owner, const CarePlanEntry& entry)
      : FormWindow(owner, entry.id == 0 ? "Neues Ziel/Maßnahme" : "Ziel/Maßnahme bearbeiten", "Speichern", {520}),
        entry_(read_again(entry, &CarePlanDb::get_entry)) {
    add_fields({{"Bereiche (SIS-Dimension):", area_},
                {"Ziel (mit Patient formuliert):", goal_},
                {"Geplante Maßnahmen:", tall(measures_)},
                {"Verantwortlich (Mitarbeiter, optional):", staff_}});
    add_row({{"Zieldatum (optional, JJJJ-MM-TT):", target_}, {"Status:", state_}});
    area_.select(entry_.dimension);
    goal_.set(entry_.goal);
    measures_.set(entry_.measures);
    staff_.set(entry_.responsible_staff.value_or(""));
    target_.set(entry_.target_date);
    state_.select(entry_.status);
  }

 private:
  Result<> store() override {
    if (goal_.trimmed().empty()) return fail("Bitte geben Sie ein Ziel ein.");
    CarePlanEntry entry = entry_;
    entry.dimension = take(area_.value());
    entry.goal = goal_.trimmed();
    entry.measures = measures_.trimmed();
    entry.responsible_staff = staff_.if_filled();
    entry.target_date = take(target_.optional_value());
    entry.status = take(state_.value());
    if (entry.id == 0) return stored(with_store(&CarePlanDb::insert_entry, entry));
    return with_store(&CarePlanDb::update_entry, entry, entry_);
  }

  const CarePlanEntry entry_;  // as stored
  Choice<SisDimensionKey> area_{choices_of<SisDimensionKey>()};
  TextField goal_{"z. B. Sturzfreiheit im Bad"}, staff_;
  NoteField measures_;
  DateField target_{"", DateForm::iso};
  Choice<CarePlanEntryStatus> state_{choices_of<CarePlanEntryStatus>()};
};

class ReviewForm : public FormWindow {
 public:
  ReviewForm(Gtk::Widget* owner, std::int64_t patient_id, const std::string& reviewer)
      : FormWindow(owner, "Pflegeplan-Überprüfung dokumentieren", "Speichern", {480}), patient_id_(patient_id) {
    add_fields({{"Datum:", date_}, {"Überprüft von:", reviewer_}, {"Ergebnis / Bemerkungen:", tall(notes_)}});
    date_.set(today());
    reviewer_.set(reviewer);
  }

 private:
  Result<> store() override {
    const CarePlanReview review{.patient_id = patient_id_,
                                .review_date = take(date_.optional_value()).value_or(today()),
                                .reviewed_by = reviewer_.trimmed(),
                                .notes = notes_.trimmed()};
    return stored(with_store(&CarePlanDb::add_review, review));
  }

  std::int64_t patient_id_;
  DateField date_{"", DateForm::iso};
  TextField reviewer_{"Name / Funktion"};
  NoteField notes_;
};

// It may stay open beside the main window, but not beyond it.
class ReportWindow : public Dialog {
 public:
  ReportWindow(Gtk::Widget* owner, const std::string& report) : Dialog(owner, "Pflegebericht", {720}) {
    set_modal(false);
    windows::close_on_escape(*this);
    owner->signal_unrealize().connect(sigc::mem_fun(*this, &Dialog::close));
    output_.set(report);
    add({output_});
    add_buttons({button("In Zwischenablage kopieren", on(&ReportWindow::copy, report)), close_button()});
  }

 private:
  void copy(const std::string& report) {
    get_clipboard()->set_text(report);
    close();
  }

  Output output_{24};
};

Item review_lines(const std::vector<CarePlanReview>& reviews) {
  if (reviews.empty()) return hint("Keine Überprüfung dokumentiert (mindestens einmal jährlich erforderlich).");
  Gtk::Box& lines = column({}, Gap::tight);
  for (const CarePlanReview& review : reviews | std::views::take(10))
    lines.append(text(fmt::format("  {} — {}{}", base::dates::format(review.review_date), review.reviewed_by,
                                  review.notes.empty() ? "" : " — " + review.notes)));
  return lines;
}

class CarePlanTab : public RecordTab {
 public:
  explicit CarePlanTab(const AppState& state) : RecordTab(state) {
    areas_.fit_rows(std::numeric_limits<short>::max());  // the whole tab scrolls
    append_to(panel_,
              {heading("Pflegeplan — individualisierte Planung (§ 38 SGB XI)"), plan_state_,
               row({button("Plan bearbeiten", on(&CarePlanTab::edit_plan)),
                    button("Überprüfung dokumentieren", on(&CarePlanTab::review)),
                    button("Pflegebericht erstellen", on(&CarePlanTab::show_report))}),
               situation_, separator(),
               row({goals_, new_button("+ Ziel/Maßnahme", on(&CarePlanTab::add_entry))}, Gap::wide), areas_, reviews_});
    add({status_, scrolled(panel_)});
  }

 private:
  void show_patient(const models::patient::Patient&) override {
    const auto whole = read_care_plan(patient_id_);
    panel_.set_visible(status_.report(whole, {}, "DB-Fehler: "));
    if (!whole) return;
    shown_ = *whole;
    const CarePlan& plan = whole->plan;
    plan_state_.set(business::patient_record::plan_state(plan, today()));
    plan_state_.set_css_classes({plan.review_overdue(today()) ? "status-warning" : "status-plain"});
    situation_.set(plan.situation);
    situation_.set_visible(!plan.situation.empty());
    goals_.set(fmt::format("Ziele & Maßnahmen ({} offen / {} gesamt)",
                           std::ranges::count(whole->entries, CarePlanEntryStatus::Offen, &CarePlanEntry::status),
                           whole->entries.size()));
    areas_.fill(by_area(whole->entries),
                "Noch keine Ziele im Pflegeplan. Gesetzlich erforderlich: individueller Pflegeplan mit Zielen und "
                "Maßnahmen.");
    replace_in(reviews_,
               {heading(fmt::format("Überprüfungen ({})", whole->reviews.size())), review_lines(whole->reviews)});
  }

  bool is_outdated(const models::patient::Patient&) override {
    const auto now = read_care_plan(patient_id_);
    return now && *now != shown_;
  }

  Item area_card(const Area& area) {
    Gtk::Box& card = column({text(bold(fmt::format("◆ {}", area.label)))}, Gap::tight);
    for (const CarePlanEntry& entry : area.entries)
      append_to(
          card,
          {indented(known_as(entry_row(entry), std::to_string(entry.id))),
           entry.measures.empty()
               ? nullptr
               : &indented(row({at_top(hint("     Maßnahmen:").one_line()), wide(text(entry.measures))}, Gap::tight))});
    return card;
  }

  Item entry_row(const CarePlanEntry& entry) {
    Label* target = entry.target_date ? &text("Ziel: " + base::dates::format(*entry.target_date)) : nullptr;
    if (target) target->set_wrap(false);
    if (entry.overdue(today())) target->add_css_class("ispf-warn");
    Gtk::Button& menu = areas_.menu_link("⋮", {{"Bearbeiten", on(&CarePlanTab::edit_entry, entry)},
                                               {"Abgeschlossen", on(&CarePlanTab::complete, entry)},
                                               {"Löschen", on(&CarePlanTab::ask_to_remove, entry)}});
    menu.set_css_classes({"text-button"});  // a single sign is too small to be a link
    return row({wide(text(fmt::format("{} {}", base::enums::row_of(entry.status).symbol, entry.goal))), target,
                entry.responsible_staff ? &text("↳ " + *entry.responsible_staff) : nullptr, menu},
               Gap::wide);
  }

  template <class Form>
  void open_form(const auto&... arguments) {
    windows::open<Form>(this, arguments...).signal_stored().connect(on(&RecordTab::refill));
  }

  void edit_plan() {
    const auto plan = with_store(&CarePlanDb::get_plan, patient_id_);
    if (status_.report(plan, {}, "DB-Fehler: ")) open_form<PlanForm>(*plan);
  }
  void add_entry() { edit_entry({.patient_id = patient_id_}); }
  void edit_entry(const CarePlanEntry& entry) { open_form<EntryForm>(entry); }
  void review() {
    const auto user = state_.get_current_user();
    open_form<ReviewForm>(patient_id_, user ? user->display_name : "");
  }

  void show_report() {
    const auto whole = read_care_plan(patient_id_);
    if (!whole) return show_message(this, "Pflegebericht konnte nicht geladen werden:\n" + whole.error().text);
    windows::open<ReportWindow>(this, pflegebericht_text(*whole));
  }

  void complete(const CarePlanEntry& entry) {
    const auto closed = with_store(&CarePlanDb::set_entry_status, entry, CarePlanEntryStatus::Abgeschlossen);
    refill();
    if (!closed) status_.failed("Nicht abgeschlossen: " + closed.error().text);
  }

  void ask_to_remove(const CarePlanEntry& entry) {
    ask(this, {"Ziel/Maßnahme wirklich löschen?", "", "Löschen", "Abbrechen"}, on(&CarePlanTab::remove, entry));
  }
  void remove(const CarePlanEntry& entry) {
    const auto gone = db::remove_as_seen(entry, &CarePlanDb::get_entry, &CarePlanDb::delete_entry);
    if (!gone) show_not_deleted(this, gone.error());
    refill();
  }

  PflegeberichtInput shown_;
  StatusLine status_;
  Label plan_state_, situation_;
  Label& goals_ = heading({});
  CardList<Area> areas_{on(&CarePlanTab::area_card)};
  Gtk::Box &panel_ = column({}), &reviews_ = column({}, Gap::tight);
};

}  // namespace

RecordTab& create_care_plan_tab(const AppState& state) { return make<CarePlanTab>(state); }

}  // namespace ui::patient_detail
