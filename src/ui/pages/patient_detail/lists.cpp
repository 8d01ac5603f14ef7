// The tabs that only list what other pages record.

#include "base/text.h"
#include "business/care/medication_timing.h"
#include "business/care/patient_record.h"
#include "db/medication_db.h"
#include "db/sis_db.h"
#include "db/visit_db.h"
#include "db/wound_db.h"
#include "models/person.h"
#include "ui/kit/columns.h"
#include "ui/kit/kit.h"
#include "ui/kit/raster.h"
#include "ui/pages/patient_detail/tabs.h"

using namespace ui::kit;
using app_state::AppState;
using models::medication::Medication;
using models::sis::SISRecord;
using models::visit::VisitConfirmation;
using models::wound::WoundRecord;

namespace ui::patient_detail {
namespace {

template <class Store, class Record>
class ListTab : public RecordTab {
 public:
  using Read = Result<std::vector<Record>> (Store::*)(std::int64_t) const;

  ListTab(const AppState& state, Read read, Item (*card)(const Record&), const char* none)
      : RecordTab(state), read_(read), none_(none), list_(card) {
    add({column({head_, list_}, Gap::none)});
  }

  // For a table: a title with a place for the number of its rows, and the titles of its columns.
  ListTab& headed(const char* title, const Columns& columns) {
    title_ = title;
    append_to(head_, {styled(count_, "abschnitt"), columns.titles_of_list()});
    return *this;
  }

 private:
  void show_patient(const models::patient::Patient&) override {
    list_.fill(with_store(read_, patient_id_), none_, "Datenbankfehler: ");
    count_.set(fmt::format(fmt::runtime(title_), list_.records().size()));
    head_.set_visible(!list_.records().empty());
  }
  bool is_outdated(const models::patient::Patient&) override {
    const auto now = with_store(read_, patient_id_);
    return now && *now != list_.records();
  }
  void forget_patient() override { list_.scroll_to_top(); }

  Read read_;
  const char *none_, *title_ = "";
  Label count_;
  Gtk::Box& head_ = column({}, Gap::tight);
  CardList<Record> list_;
};

const Columns topic_columns{{"Dimension", 20, false}, {"Status", 28, false}, {"Beschreibung", 40}};
const Columns medication_columns{{"Medikament", 34}, {"Dosierung", 22}, {"Zeitpunkt", 16}, {"Notizen", 30}};
const Columns visit_columns{{"Datum", 12}, {"Von", 10}, {"Bis", 10}, {"Mitarbeiter", 18}, {"Notizen", 30}};

Item assessment_card(const SISRecord& sis) {
  Gtk::Box& table = column({topic_columns.titles()}, Gap::none);
  for (const auto& topic : models::sis::topics) {
    const auto& [level, description] = sis.*topic.member;
    table.append(
        topic_columns.cells({topic.label, base::enums::row_of(level).label, description.empty() ? "-" : description}));
  }
  for (const auto& [title, words] : {std::pair{"Pflegeplanung", sis.care_plan}, {"Notizen", sis.notes}})
    if (!words.empty()) append_to(table, {styled(utils::raster_section(title), "section-label"), mono(words)});
  return column({heading("Einschätzung vom " + base::dates::format(sis.assessment_date)), table}, Gap::tight);
}

Item medication_card(const Medication& medicine) {
  std::vector<std::string> dosage = {medicine.dosage, medicine.route_and_frequency()};
  std::erase(dosage, "");
  const std::string marks = medicine.validity_marks(business::medication_timing::day_of_plan(base::dates::now()));
  return medication_columns.cells({medicine.name_and_strength() + marks, base::text::join(dosage, " · "),
                                   medicine.timing_display(), medicine.notes});
}

Item visit_card(const VisitConfirmation& visit) {
  using models::person::letters;
  // Whoever was planned need not be the one who came.
  const bool herself = visit.confirmed_by.empty() || letters(visit.confirmed_by) == letters(visit.staff_name);
  const std::string member = visit.staff_name + (herself ? "" : " (bestätigt von " + visit.confirmed_by + ")");
  return visit_columns.cells({visit.visit_date, visit.start_time, visit.end_time, member, visit.notes});
}

Item wound_card(const WoundRecord& wound) {
  const auto line = [](const char* key, const std::string& value) {
    return &mono(utils::raster_label(key, value, 18));
  };
  return column({heading(business::patient_record::wound_title(wound)), line("Exsudat", wound.wound_exudate),
                 line("Gewebe", wound.wound_tissue_type), line("Fortschritt", wound.healing_progress),
                 wound.assessment.empty() ? nullptr : line("Beurteilung", wound.assessment),
                 wound.treatment.empty() ? nullptr : line("Behandlung", wound.treatment)},
                Gap::none);
}

}  // namespace

RecordTab& create_sis_tab(const AppState& state) {
  using db::sis_db::SISDb;
  return make<ListTab<SISDb, SISRecord>>(state, &SISDb::get_by_patient, assessment_card,
                                         "Keine SIS-Daten für diesen Patienten.");
}

RecordTab& create_medication_tab(const AppState& state) {
  using db::medication_db::MedicationDb;
  return make<ListTab<MedicationDb, Medication>>(state, &MedicationDb::get_by_patient, medication_card,
                                                 "Keine Medikamente hinterlegt.")
      .headed("Medikamente ({})", medication_columns);
}

RecordTab& create_wounds_tab(const AppState& state) {
  using db::wound_db::WoundDb;
  return make<ListTab<WoundDb, WoundRecord>>(state, &WoundDb::get_by_patient, wound_card,
                                             "Keine Wunddokumentationen vorhanden.");
}

RecordTab& create_visits_tab(const AppState& state) {
  using db::visit_db::VisitDb;
  return make<ListTab<VisitDb, VisitConfirmation>>(state, &VisitDb::get_visits_for_patient, visit_card,
                                                   "Keine Besuche dokumentiert.")
      .headed("Besuche ({} gesamt)", visit_columns);
}

}  // namespace ui::patient_detail
