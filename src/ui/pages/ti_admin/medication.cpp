#include "business/telematics/medication_service.h"
#include "business/telematics/pio.h"
#include "ui/kit/enter.h"
#include "ui/pages/ti_admin/tabs.h"

namespace ui::ti_admin {
namespace {

using namespace ui::kit;
using namespace business::medication_service;
using business::pio::Ueberleitungsbogen;

class MedicationSection : public Tab {
 public:
  explicit MedicationSection(Backend& backend) : Tab(backend) {
    add({heading("eML / eMP — Medikationsliste und -plan"),
         as_form(column({row({patient_.on_other_patient(PatientIdField::Unknown::somebody_insured,
                                                        sigc::hide(on(&MedicationSection::forget))),
                              name_beside(patient_), prescribed_}),
                         hint("Ein Eintrag pro Zeile: PZN | Name | Dosierung | Status | von | bis | Arzt (z. B. "
                              "02567012 | Ibuprofen 400 mg | 1-0-1 | active | 2026-01-01 | 2026-02-01 | Dr. Muster)"),
                         lines_}),
                 upload_list_, AtEnd::lead),
         record_});
    const auto text = lines_.view().get_buffer();
    text->signal_changed().connect(on(&MedicationSection::follow_lines));
    for (auto undone : {text->signal_undo(), text->signal_redo()}) {
      undone.connect([this] { undoing_ = true; }, false);
      undone.connect([this] { undoing_ = false; });
    }
  }

 private:
  using Upload = decltype(&upload_plan);

  Items controls() { return {patient_, prescribed_, lines_, record_}; }

  void forget() {
    forgotten_ |= !lines_.trimmed().empty();
    lines_.set("");
  }

  // Lines are those of whoever the number means when the first is begun. At a slip that is nobody yet, so they stay
  // once the number is right. Ctrl+Z begins none, and leads back to none of the patient before.
  void follow_lines() {
    const bool had_lines = std::exchange(has_lines_, !lines_.trimmed().empty());
    if (has_lines_ && !had_lines && !undoing_ && patient_.begin_anew())
      Glib::signal_idle().connect_once(on(&MedicationSection::forget_what_was_before), Glib::PRIORITY_HIGH);
  }

  void forget_what_was_before() {
    lines_.view().get_buffer()->begin_irreversible_action();
    lines_.view().get_buffer()->end_irreversible_action();
  }

  bool may_work() {
    const bool may = patient_.settle() || !has_lines_;
    if (!may)
      tell(
          "Diese Nummer hat kein Patient, und die Zeilen gehören zum vorigen. Bitte prüfen Sie die Nummer, oder leeren "
          "Sie die Zeilen.");
    return may;
  }

  void take_prescribed() {
    if (!patient_.id()) return tell("Bitte eine numerische Patienten-ID eingeben.");
    if (!may_work()) return;
    backend_.request(
        controls(),
        [patient = *patient_.id()](const KonnektorAdapter& adapter) { return load_prescribed(adapter, patient); },
        on(&MedicationSection::add_prescribed));
  }

  void add_prescribed(const Result<Entries>& entries) {
    if (!entries) return tell(entries.error().text);
    edit(add_entries(lines_.typed(), *entries));
  }

  void upload(Upload send, const char* sent) {
    if (!may_work()) return;
    // Whoever left the number emptied the lines, and an empty plan would replace the new patient's: at the second
    // press, too.
    if (forgotten_ && lines_.trimmed().empty())
      return tell("Die Zeilen gehörten zu einem anderen Patienten und wurden entfernt.");
    const auto entries = parse_entries(lines_.typed());
    if (!entries) return tell(entries.error().text);
    backend_.send(
        [=, patient = patient_.typed()](const KonnektorAdapter& adapter) { return send(adapter, patient, *entries); },
        on(&MedicationSection::uploaded, sent));
  }

  void uploaded(const char* sent, const Result<std::string>& id) {
    if (tell_id(sent, "Upload: ", id)) patient_.prove();
  }

  void load() {
    if (!may_work()) return;
    if (patient_.trimmed().empty()) return tell("Bitte Patienten-ID eingeben.");
    backend_.request(
        controls(),
        [patient = patient_.typed()](const KonnektorAdapter& adapter) { return load_latest(adapter, patient); },
        on(&MedicationSection::loaded));
  }

  void loaded(const Result<Entries>& entries) {
    if (!entries) return tell(entries.error().text);
    edit(write_entries(*entries));
    tell(fmt::format("{} Einträge aus ePA geladen.", entries->size()));
  }

  void edit(const std::string& lines) {
    lines_.set(lines);
    patient_.prove();
    forgotten_ = false;  // whoever empties these means it
  }

  PatientIdField patient_{"Patienten-ID / Versichertennummer", 32};
  Button prescribed_{"eRezepte übernehmen", on(&MedicationSection::take_prescribed)};
  NoteField lines_{3};
  bool has_lines_ = false, undoing_ = false, forgotten_ = false;
  Button upload_list_{"eML in ePA hochladen", on(&MedicationSection::upload, &upload_list, "eML hochgeladen. ID: ")};
  Gtk::Box& record_ =
      row({upload_list_,
           button("eMP in ePA hochladen", on(&MedicationSection::upload, &upload_plan, "eMP hochgeladen. ID: ")),
           button("eMP aus ePA laden", on(&MedicationSection::load))});
};

class TransferSection : public Tab {
 public:
  explicit TransferSection(Backend& backend) : Tab(backend) {
    using Sheet = Ueberleitungsbogen;
    Button& show = button("XML anzeigen", on(&TransferSection::print, &business::pio::to_xml));
    add({heading("PIO — Überleitungsbogen"),
         as_form(grid({{wide(row({field(&Sheet::patienten_id, patient_, "Patienten-ID"), name_beside(patient_)})),
                        field(&Sheet::patientenname, "Name der pflegebedürftigen Person"),
                        field(&Sheet::datum, fmt::format("Datum ({})", base::dates::format(base::dates::today())))},
                       {field(&Sheet::einrichtung_von, "Einrichtung von"),
                        field(&Sheet::einrichtung_nach, "Einrichtung nach (Pflegeheim / Dienst)"),
                        field(&Sheet::anlass, "Anlass (Entlassung / Verlegung / Übergabe)")},
                       {field(&Sheet::pflegegrad, "Pflegegrad"), field(&Sheet::diagnose, "Diagnose"),
                        field(&Sheet::medikation, "Medikation")},
                       {field(&Sheet::pflegestatus, "Pflegestatus"), field(&Sheet::massnahmen, "Maßnahmen"),
                        field(&Sheet::risiken, "Risiken")},
                       {field(&Sheet::kompetenz, "Kompetenz / Ansprechpartner"),
                        row({show, button("FHIR anzeigen", on(&TransferSection::print, &business::pio::to_fhir_text)),
                             upload_})}},
                      Gap::tight),
                 show, AtEnd::lead),
         output_});
    patient_.on_other_patient(PatientIdField::Unknown::slip, on(&TransferSection::forget));
  }

 private:
  using Member = std::string Ueberleitungsbogen::*;

  Item field(Member member, const std::string& placeholder) {
    return field(member, make<TextField>(placeholder), placeholder);
  }
  Item field(Member member, TextField& entry, const std::string& placeholder) {
    fields_.emplace_back(member, &entry);
    return wide(with_tooltip(entry, placeholder));
  }

  // What was typed after the number had been emptied may be the next patient's already.
  void forget(bool emptied) {
    output_.set("");
    if (emptied) return;
    for (const auto& [member, entry] : fields_)
      if (entry != &patient_) entry->set("");
  }

  Ueberleitungsbogen collect_pio() {
    patient_.settle();
    Ueberleitungsbogen sheet;
    for (const auto& [member, entry] : fields_) sheet.*member = entry->typed();
    return business::pio::completed(sheet);
  }

  void print(Result<std::string> (*write)(const Ueberleitungsbogen&)) {
    const auto written = write(collect_pio());
    written ? output_.set(*written) : tell(written.error().text);
  }

  void upload() {
    backend_.send([sheet = collect_pio()](
                      const KonnektorAdapter& adapter) { return upload_to_epa(adapter, sheet.patienten_id, sheet); },
                  on(&TransferSection::tell_id, "PIO hochgeladen. ID: ", "Upload: "));
  }

  PatientIdField patient_{"Patienten-ID"};
  std::vector<std::pair<Member, TextField*>> fields_;
  Button upload_{"In ePA hochladen", on(&TransferSection::upload)};
  Output output_{14};
};

struct MedicationPioTab : Tab {
  explicit MedicationPioTab(Backend& backend) : Tab(backend) {
    add({scrolled(
        column({heading("Medikation (eML/eMP) & PIO-Überleitungsbogen"),
                hint("FHIR-R4-Medikationsliste/-plan und strukturierter Überleitungsbogen in der ePA. Der "
                     "ePA-Medikationsdienst ist für Pflegeeinrichtungen ab 30.09.2027 verpflichtend; der Zugriff "
                     "folgt dem 90-Tage-Behandlungskontext (oder unbefristeter patientengestellter Freigabe)."),
                make<MedicationSection>(backend), make<TransferSection>(backend)},
               Gap::wide))});
  }
};

}  // namespace

Tab& create_medication_pio_tab(Backend& backend) { return make<MedicationPioTab>(backend); }

}  // namespace ui::ti_admin
