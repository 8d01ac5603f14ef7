#include "ui/pages/tasks.h"

#include "business/planning/task_rules.h"
#include "db/task_db.h"
#include "models/person.h"
#include "ui/kit/columns.h"
#include "ui/kit/enter.h"
#include "ui/kit/kit.h"
#include "ui/kit/latest.h"
#include "ui/kit/new_day.h"
#include "ui/look/drawings.h"
#include "ui/shared/patient_drop_down.h"

namespace ui::tasks {
namespace {

using namespace kit;
using db::task_db::TaskDb;
using models::task::high, models::task::low, models::task::normal, models::task::Task;

const Columns task_columns{{"Fällig", 10}, {"Priorität", 9}, {"Titel", 44}, {"Patient", 24}};

struct OpenTasks {
  std::vector<Task> tasks;
  std::map<std::int64_t, std::string> names;  // of their patients
};

Result<OpenTasks> read_open_tasks() {
  OpenTasks open{take(with_store(&TaskDb::get_open)), take(with_store(&TaskDb::patient_names))};
  const auto namesakes = take(with_store(&db::patient_db::PatientDb::namesakes));
  for (auto& [id, name] : open.names) name = namesakes.told_apart(name, id);
  business::task_rules::sort_by_urgency(open.tasks, base::dates::today());
  return open;
}

class TasksPage : public Page {
 public:
  TasksPage()
      : Page("Aufgaben",
             "Manuelle Aufgaben und automatische Erinnerungen: Wundkontrolle nach 14 Tagen, ablaufende Verordnungen, "
             "Budget ≥ 90 % verbraucht, endende Abwesenheiten.") {
    priority_.select(normal);
    due_.set_width_chars(18);
    due_.name_after("Fällig");
    Button& create = new_button("Aufgabe anlegen", on(&TasksPage::create));
    add({as_form(row({wide(title_), due_, priority_, patient_, create}), create), separator(),
         row({refresh_button(on(&TasksPage::refresh_task_list)),
              with_tooltip(check_, "Aufgaben aus Regeln neu erzeugen — bestehende bleiben erhalten (keine Duplikate)"),
              wide(status_)}),
         column({head_, list_}, Gap::none)});
    refill_each_day(*this);
  }

  void refill() override {
    static_cast<void>(patient_.refill());  // it says so itself where it cannot
    refresh_task_list();
    run_reminder_rules(false);
  }

 private:
  // On a worker: the rules make thousands of reminders in a large practice.
  void refresh_task_list() { reading_.run(*this, read_open_tasks, on(&TasksPage::show_tasks)); }

  void show_tasks(Result<OpenTasks> open) {
    if (open) names_ = std::move(open->names);
    list_.fill(std::move(open).map([](OpenTasks&& read) { return std::move(read.tasks); }),
               "Keine offenen Aufgaben. „Erinnerungen prüfen“ erzeugt Aufgaben aus Regeln.",
               "Aufgaben-Datenbank nicht erreichbar.\n");
    if (const auto id = std::exchange(just_made_, std::nullopt)) list_.turn_to(*id);
    count_.set(fmt::format("{} offene Aufgabe(n):", list_.records().size()));
    head_.set_visible(!list_.records().empty());
  }

  Item card(const Task& task) {
    const auto name = names_.find(task.patient_id.value_or(0));
    Gtk::Box& cells = task_columns.cells({task.due_date ? base::dates::format(*task.due_date) : "—",
                                          task.priority == high  ? "HOCH"
                                          : task.priority == low ? "niedrig"
                                                                 : "Normal",
                                          task.title, name == names_.end() ? "" : name->second});
    Gtk::Box& lines =
        column({cells, task.description.empty() ? nullptr : &indented(wide(hint(small(task.description))))}, Gap::none);
    lines.set_valign(Gtk::Align::CENTER);
    return row(
        {wide(lines),
         icon_button(drawings::tick, "Als erledigt markieren", on(&TasksPage::change, &TaskDb::complete, task.id)),
         icon_button(drawings::waste_bin, "Aufgabe löschen", on(&TasksPage::change, &TaskDb::remove, task.id))},
        Gap::tight);
  }

  void change(Result<int> (TaskDb::*work)(std::int64_t), std::int64_t id) {
    if (!saved(with_store(work, id))) return;
    list_.keep_order();
    refresh_task_list();
  }

  void create() {
    if (title_.trimmed().empty()) return status_.failed("Bitte geben Sie einen Titel ein.");
    const auto due = due_.optional_value();
    if (!due) return status_.failed(due.error().text);
    const auto now = base::dates::now();
    const auto id = with_store(&TaskDb::insert, Task{.patient_id = patient_.patient(),
                                                     .title = title_.trimmed(),
                                                     .due_date = *due,
                                                     .priority = priority_.chosen().value_or(normal),
                                                     .created_at = now,
                                                     .updated_at = now});
    if (!saved(id)) return;
    title_.set("");
    due_.set(std::nullopt);
    patient_.select(std::nullopt);
    just_made_ = *id;
    refresh_task_list();
  }

  template <class Value>
  bool saved(const Result<Value>& outcome) {
    return status_.report(outcome, {}, "Die Aufgabe konnte nicht gespeichert werden: ");
  }

  void run_reminder_rules(bool asked) {
    background::run(
        *this, {{check_}}, [] { return business::task_rules::generate_reminder_tasks(); },
        on(&TasksPage::show_reminders, asked));
  }

  void show_reminders(bool asked, const Result<db::task_db::Reminders>& reminders) {
    if (!reminders) return status_.failed("Die Erinnerungen konnten nicht geprüft werden: " + reminders.error().text);
    if (reminders->made > 0 || asked) status_.say(fmt::format("{} neue Erinnerung(en) erzeugt.", reminders->made));
    if (reminders->made + reminders->renewed + reminders->closed > 0 || asked) refresh_task_list();
  }

  Button check_{"Erinnerungen prüfen", on(&TasksPage::run_reminder_rules, true)};
  StatusLine status_;
  TextField title_{"Titel *"};
  DateField due_{"Fällig (JJJJ-MM-TT)", DateForm::either};
  Choice<std::string> priority_{Choices<std::string>{{low, "Niedrig"}, {normal, "Normal"}, {high, "Hoch"}}};
  patient_drop_down::PatientDropDown patient_{{"— kein Patient —", models::person::listed_name}};
  Label& count_ = heading({});
  Gtk::Box& head_ = column({count_, task_columns.titles_of_list()}, Gap::tight);
  std::map<std::int64_t, std::string> names_;
  background::Latest reading_;
  std::optional<std::int64_t> just_made_;
  CardList<Task> list_{on(&TasksPage::card)};
};

}  // namespace

Page* create_tasks_page(const app_state::AppState&) { return &make<TasksPage>(); }

}  // namespace ui::tasks
