#include "ui/pages/sis_admin.h"

#include <algorithm>
#include <array>

#include "base/text.h"
#include "db/patient_db.h"
#include "db/remove_as_seen.h"
#include "db/sis_db.h"
#include "ui/kit/anew_question.h"
#include "ui/kit/kit.h"
#include "ui/shared/patient_chooser.h"
#include "ui/shared/person_field.h"

using namespace ui::kit;
using app_state::AppState;
using db::sis_db::SISDb;
using models::sis::SISCareLevel;
using models::sis::SISRecord;
using models::sis::Topic;
using models::sis::topics;

namespace ui::sis_admin {
namespace {

constexpr auto in_form = [] {
  auto ordered = topics;
  std::ranges::sort(ordered, {}, &Topic::form_place);
  return ordered;
}();

class AssessmentForm : public FormWindow {
 public:
  AssessmentForm(Gtk::Widget* owner, const SISRecord& listed)
      : FormWindow(owner, listed.id == 0 ? "Neue SIS-Dokumentation" : "SIS-Dokumentation bearbeiten", "Speichern",
                   {640, 700}),
        stored_(read_again(listed, &SISDb::get_by_id)) {
    const SISRecord& record = stored_;
    add({heading("Allgemeine Informationen")});
    add({patient_});
    add_fields({{"Datum", date_}});
    add({anew_});
    for (const Topic& topic : in_form) add_topic(topic, record.*topic.member);
    add({heading("Zusammenfassung & Notizen"), care_needs_level_});
    add_fields({{"Pflegeplanung:", care_plan_}, {"Allgemeine Notizen:", notes_}});

    patient_.set(record.patient_id);
    if (record.id != 0) date_.set(record.assessment_date);
    care_needs_level_.set(record.care_needs_level);
    care_plan_.set(record.care_plan);
    notes_.set(record.notes);
    set_focus(date_);
  }

  std::int64_t patient() const { return patient_.value().value_or(0); }

 private:
  struct TopicFields {
    Choice<std::optional<SISCareLevel>> level;
    NoteField description{2};
  };

  void add_topic(const Topic& topic, const models::sis::SISDimension& assessed) {
    auto& [level, description] = topics_[topic.form_place];
    Choices<std::optional<SISCareLevel>> levels;
    if (stored_.id == 0) levels.emplace_back(std::nullopt, "(bitte wählen)");
    for (const auto& offered : base::enums::all<SISCareLevel>) levels.emplace_back(offered.value, offered.choice);
    level.offer(std::move(levels));
    if (stored_.id != 0) level.select(assessed.level);
    description.set(assessed.description);
    add({topic.form_heading ? &heading(topic.form_heading) : nullptr,
         column({row({wide(styled(caption(topic.form_label, level), "heading")), level}), description}, Gap::tight)});
  }

  Result<> store() override {
    const base::dates::DateTime now(date::floor<std::chrono::seconds>(base::dates::now_utc()).time_since_epoch());
    SISRecord record{.id = stored_.id,
                     .patient_id = take(patient_.value()),
                     .assessment_date = take(date_.optional_value()).value_or(base::dates::today()),
                     .care_needs_level = care_needs_level_.typed(),
                     .care_plan = care_plan_.typed(),
                     .notes = notes_.typed(),
                     .recorded_at = now,
                     .created_at = now,
                     .updated_at = now};
    // It would stand above every later one, whose needs nobody would see.
    if (record.assessment_date > base::dates::today()) return fail("Das Datum der Einschätzung liegt in der Zukunft.");
    // Who assesses again, or the spouse too, edits the last assessment rather than describe eleven topics anew. That
    // one must stay.
    const bool may_be_new = record.assessment_date > stored_.assessment_date || record.patient_id != stored_.patient_id;
    if (take(anew_.answer(stored_.id != 0 && may_be_new, "unter dem Datum"))) record.id = 0;
    std::vector<std::string> without_level;
    for (const Topic& topic : in_form) {
      const auto& [level, description] = topics_[topic.form_place];
      const auto chosen = take(level.value());
      if (!chosen) without_level.push_back(topic.form_label);
      record.*topic.member = {chosen.value_or(SISCareLevel::NotApplicable), description.typed()};
    }
    if (!without_level.empty())
      return fail("Bitte wählen Sie noch eine Einschätzung für: " + base::text::join(without_level, ", "));
    if (!take(with_store(&db::patient_db::PatientDb::get_by_id, record.patient_id)))
      return fail(fmt::format("Patient mit ID {} nicht gefunden", record.patient_id));
    return with_store(&SISDb::save, record, stored_);
  }

  const SISRecord stored_;
  person_field::PersonField patient_{"Patient ID", person_field::patients()};
  DateField date_{"Datum (YYYY-MM-DD)", DateForm::iso};
  AnewQuestion anew_{"Neu eingeschätzt oder nur berichtigt?", "Neu eingeschätzt: ein eigener Eintrag"};
  std::array<TopicFields, topics.size()> topics_;  // in the order of the form
  TextField care_needs_level_{"Pflegegrad / Bedarf"};
  NoteField care_plan_, notes_;
};

class SisPage : public Page {
 public:
  explicit SisPage(const AppState& state)
      : Page("SIS-Dokumentation",
             "SIS - Strukturiertes Informationssystem — Dokumentation der Pflegebedürfnisse und Ressourcen des "
             "Patienten."),
        state_(state) {
    add({row({patient_chooser::global_patient_button(state), new_button("Neuer Eintrag", on(&SisPage::create)),
              refresh_button(on(&SisPage::refill))}),
         assessments_});
  }

  void refill() override {
    const auto patient = state_.get_current_patient_id();
    if (!patient)
      return assessments_.show_notice(
          "Kein Patient ausgewählt. Bitte wähle zuerst einen Patienten (Patienten oder Dashboard).");
    assessments_.fill(with_store(&SISDb::get_by_patient, *patient),
                      "Keine SIS-Daten für diesen Patienten. Bitte erstelle eine new Dokumentation.");
  }

 private:
  Item card(const SISRecord& record) {
    const std::string day = base::dates::format(record.assessment_date);
    return row({wide(text(fmt::format("Patient ID: {} - Datum: {}", record.patient_id, day))),
                button("Bearbeiten", on(&SisPage::edit, record)),
                button("Löschen", on(&SisPage::ask_to_remove, record, day))});
  }

  void create() { edit({.patient_id = state_.get_current_patient_id().value_or(0)}); }
  void edit(const SISRecord& record) {
    auto& form = windows::open<AssessmentForm>(this, record);
    form.signal_stored().connect(on(&SisPage::show_patient_of, &form));
  }
  // Turns to the one who was just assessed, so that nobody does it twice. Becoming the global patient refills the page.
  void show_patient_of(const AssessmentForm* form) {
    const std::int64_t patient = form->patient();
    patient == state_.get_current_patient_id() ? refill() : state_.set_current_patient_id(patient);
  }

  void ask_to_remove(const SISRecord& record, const std::string& day) {
    ask_to_delete(this, fmt::format("SIS-Eintrag vom {} wirklich löschen?", day), on(&SisPage::remove, record));
  }
  void remove(const SISRecord& record) {
    const auto gone = db::remove_as_seen(record, &SISDb::get_by_id, &SISDb::remove);
    if (!gone) show_not_deleted(this, gone.error());
    refill();
  }

  AppState state_;
  CardList<SISRecord> assessments_{on(&SisPage::card)};
};

}  // namespace

Page* create_sis_admin_page(const AppState& state) { return &make<SisPage>(state); }

}  // namespace ui::sis_admin
