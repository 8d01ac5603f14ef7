// The two tabs with a form of one line: whom to call about a patient, and when the patient is away.

#include "business/care/patient_record.h"
#include "db/absence_db.h"
#include "db/contact_db.h"
#include "ui/kit/columns.h"
#include "ui/kit/enter.h"
#include "ui/kit/kit.h"
#include "ui/look/drawings.h"
#include "ui/pages/patient_detail/tabs.h"

using namespace ui::kit;
using app_state::AppState;
using db::absence_db::AbsenceDb;
using db::absence_db::PatientAbsence;
using db::contact_db::ContactDb;
using db::contact_db::PatientContact;
using models::contact::roles;

namespace ui::patient_detail {
namespace {

// A line of fields that adds a record to the table under it.
template <class Record>
class EntryTab : public RecordTab {
 protected:
  EntryTab(const AppState& state, Columns columns) : RecordTab(state), columns_(std::move(columns)) {}

  virtual Result<std::vector<Record>> read(const models::patient::Patient& patient) = 0;
  virtual Item cells(const Record& record) = 0;
  virtual Result<> insert() = 0;
  virtual Result<> remove(std::int64_t id) = 0;

  void add_form(Item before, std::vector<TextField*> fields, const std::string& adding, const std::string& removing) {
    fields_ = std::move(fields);
    removing_ = removing;
    Items line{before};
    for (TextField* field : fields_) {
      field->set_width_chars(8);
      line.push_back(wide(field));
    }
    Button& add_it = new_button(adding, on(&EntryTab::add_record));
    line.push_back(add_it);
    add({as_form(row(line), add_it), column({titles_, records_}, Gap::none)});
  }

  void fill(Result<std::vector<Record>> records, const Text& none) {
    records_.fill(std::move(records), none, "Datenbankfehler: ");
    titles_.set_visible(!records_.records().empty());
  }

  const Columns columns_;
  // Stands where there is a line anyhow. If the rows moved when it goes, the next click would delete a neighbour.
  StatusLine status_;

 private:
  bool is_outdated(const models::patient::Patient& patient) override {
    const auto now = read(patient);
    return now && !records_.shows(*now);
  }
  void forget_patient() override { clear_form(); }
  void clear_form() {
    for (TextField* field : fields_) field->set("");
    status_.clear();
  }

  Item card(const Record& record) {
    // The one from the patient's form is changed only there.
    Gtk::Widget& removal = record.id == 0
                               ? static_cast<Gtk::Widget&>(row({}))
                               : icon_button(drawings::waste_bin, removing_, on(&EntryTab::remove_record, record.id));
    removal_width_->add_widget(removal);
    return row({wide(cells(record)), at_top(removal)});
  }

  void add_record() {
    if (!status_.report(insert(), {}, {})) return;
    clear_form();
    refill();
  }
  void remove_record(std::int64_t id) {
    status_.report(remove(id), {}, "Fehler beim Löschen: ");
    records_.keep_order();
    refill();
  }

  std::vector<TextField*> fields_;
  std::string removing_;
  Glib::RefPtr<Gtk::SizeGroup> removal_width_ = Gtk::SizeGroup::create(Gtk::SizeGroup::Mode::HORIZONTAL);
  Gtk::Widget& titles_ = columns_.titles_of_list();
  CardList<Record> records_{on(&EntryTab::card)};
};

class ContactsTab : public EntryTab<PatientContact> {
 public:
  explicit ContactsTab(const AppState& state)
      : EntryTab(state, {{"Rolle", 12}, {"Name", 34}, {"Telefon", 20, false}, {"E-Mail", 26}}) {
    add({row({heading("Bezugspersonen & Kontakte"), wide(status_)})});
    add_form(role_, {&name_, &phone_, &email_, &note_}, "Kontakt hinzufügen", "Kontakt löschen");
  }

 private:
  void show_patient(const models::patient::Patient& patient) override {
    fill(read(patient), "Noch keine Kontakte hinterlegt.");
  }

  Result<std::vector<PatientContact>> read(const models::patient::Patient& patient) override {
    auto contacts = with_store(&ContactDb::get_by_patient, patient_id_);
    const auto first = business::patient_record::emergency_contact(patient);
    if (contacts && first) contacts->insert(contacts->begin(), *first);
    return contacts;
  }

  Item cells(const PatientContact& contact) override {
    return column({columns_.cells({contact.contact_role, contact.name, contact.phone, contact.email}),
                   contact.note.empty() ? nullptr : &mono("      • " + contact.note)},
                  Gap::none);
  }

  Result<> insert() override {
    if (name_.trimmed().empty()) return fail("Bitte geben Sie einen Namen ein.");
    const PatientContact contact{.patient_id = patient_id_,
                                 .contact_role = *role_.chosen(),
                                 .name = name_.trimmed(),
                                 .phone = phone_.typed(),
                                 .email = email_.typed(),
                                 .note = note_.typed(),
                                 .created_at = base::dates::now()};
    return prefixed("Nicht gespeichert: ", stored(with_store(&ContactDb::insert, contact)));
  }
  Result<> remove(std::int64_t id) override { return with_store(&ContactDb::remove, id); }

  Choice<std::string> role_{choices_of({roles.begin(), roles.end()})};
  TextField name_{"Name *"}, phone_{"Telefon"}, email_{"E-Mail"}, note_{"Notiz"};
};

class AbsencesTab : public EntryTab<PatientAbsence> {
 public:
  explicit AbsencesTab(const AppState& state)
      : EntryTab(state, {{"Von", 12}, {"Bis", 12}, {"Grund", 20}, {"Notiz", 30}}) {
    // The empty text keeps the line as high while nobody is away. Beside the long title, messages would need two.
    add({heading("Abwesenheiten (Urlaub, Klinikaufenthalt, Reha)"), row({away_, wide(status_), text({})})});
    add_form(nullptr, {&from_, &to_, &reason_, &note_}, "Abwesenheit eintragen", "Abwesenheit löschen");
  }

 private:
  void show_patient(const models::patient::Patient& patient) override {
    const auto today = with_store(&AbsenceDb::active_on, patient_id_, base::dates::today());
    const bool away = today && !today->empty();
    away_.warn(away ? bold("PATIENT IST HEUTE ABWESEND — Einsätze und Medikamentengabe prüfen!") : Text());
    fill(today ? read(patient) : today, "Keine Abwesenheiten erfasst.");
  }

  Result<std::vector<PatientAbsence>> read(const models::patient::Patient&) override {
    return with_store(&AbsenceDb::get_by_patient, patient_id_);
  }

  Item cells(const PatientAbsence& absence) override {
    return columns_.cells(
        {base::dates::format(absence.from_date), base::dates::format(absence.to_date), absence.reason, absence.note});
  }

  Result<> insert() override {
    return business::patient_record::record_absence(patient_id_, from_.typed(), to_.typed(), reason_.typed(),
                                                    note_.typed());
  }
  Result<> remove(std::int64_t id) override { return with_store(&AbsenceDb::remove, id); }

  StatusLine away_;
  TextField from_{"Von (JJJJ-MM-TT)"}, to_{"Bis (JJJJ-MM-TT)"}, reason_{"Grund"}, note_{"Notiz"};
};

}  // namespace

RecordTab& create_contacts_tab(const AppState& state) { return make<ContactsTab>(state); }
RecordTab& create_absences_tab(const AppState& state) { return make<AbsencesTab>(state); }

}  // namespace ui::patient_detail
