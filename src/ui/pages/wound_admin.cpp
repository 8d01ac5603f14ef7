#include "ui/pages/wound_admin.h"

#include <cmath>

#include "base/numbers.h"
#include "base/text.h"
#include "business/care/wounds.h"
#include "db/remove_as_seen.h"
#include "db/wound_db.h"
#include "ui/kit/anew_question.h"
#include "ui/kit/kit.h"
#include "ui/kit/photo.h"
#include "ui/shared/patient_chooser.h"
#include "ui/shared/patient_drop_down.h"

using namespace ui::kit;
using app_state::AppState;
using base::dates::DateTime;
using db::wound_db::WoundDb;
using models::wound::photo_types;
using models::wound::WoundRecord;

namespace ui::wound_admin {
namespace {

// A size in centimetres; one that was not measured is 0.
class SizeField : public TypedField<float> {
 public:
  void set(float size) { set_text(fmt::to_string(size)); }
  Result<float> value() const override {
    const auto size = trimmed().empty() ? 0.0 : base::numbers::parse_amount(typed());
    if (!size || *size < 0 || *size > std::numeric_limits<float>::max())
      return refusal("Bitte geben Sie ein Maß ein, zum Beispiel 2,5.");
    return std::abs(static_cast<float>(*size));  // "-0" is 0
  }
};

// A day and a time, to the minute.
class MomentField : public TypedField<DateTime, TextField> {
 public:
  using TypedField::TypedField;
  void set(std::optional<DateTime> moment) { set_text(moment ? base::dates::format(*moment).substr(0, 16) : ""); }
  Result<DateTime> value() const override {
    if (const auto moment = base::dates::parse_datetime(trimmed() + ":00")) return *moment;
    return refusal("Bitte geben Sie Datum und Uhrzeit wie 2026-06-29 14:30 ein.");
  }
};

class WoundForm : public FormWindow {
 public:
  WoundForm(Gtk::Widget* owner, const WoundRecord& wound, const std::string& patient)
      : FormWindow(owner, wound.id == 0 ? "Neue Wundmessung" : "Wunddokumentation bearbeiten", "Speichern", {750, 700}),
        wound_(read_again(wound, &WoundDb::get_by_id)) {
    add({text(rich("<b>Patient:</b> {}", patient)),
         row({at_top(photo_),
              wide(column(
                  {row({wide(photo_path_), button("Foto auswählen...", on(&WoundForm::choose_photo))}),
                   heading("Foto-Metadaten"),
                   captioned_grid({{"Aufnahmedatum (YYYY-MM-DD HH:MM):", captured_}, {"Aufnahmeart:", photo_type_}}),
                   captioned_above("Beschreibung des Fotos:", photo_description_)}))},
             Gap::wide),
         heading("Wundmetriken")});
    add_row({{"Wundart", type_}, {"Lokalisation", location_}});
    add_row({{"Breite (cm)", width_}, {"Länge (cm)", length_}, {"Tiefe (cm)", depth_}});
    add({anew_});
    add_row({{"Exsudat", exudate_}, {"Gewebetyp", tissue_}});
    add({heading("Messungs-Overlay"), computed_values(),
         captioned_above("Overlay-Daten (JSON, für zukünftige visuelle Overlays):", overlay_),
         heading("Beurteilung & Behandlung")});
    add_fields({{"Beurteilung:", assessment_}, {"Behandlung:", treatment_}, {"Heilungsverlauf:", progress_}});

    for_each_text([](auto& field, const std::string& value) { field.set(value); }, wound_);
    captured_.set(wound_.photo_capture_date);
    photo_path_.signal_changed().connect(on(&WoundForm::show_photo));
    if (!wound_.photo_type.empty()) photo_type_.select_stored(wound_.photo_type, wound_.photo_type);
    set_focus(type_);
    if (wound_.id == 0) return;
    width_.set(wound_.width_cm);
    length_.set(wound_.length_cm);
    depth_.set(wound_.depth_cm);
    for (SizeField* size : {&width_, &length_, &depth_}) size->signal_changed().connect(on(&WoundForm::ask_if_new));
    photo_path_.signal_changed().connect(on(&WoundForm::ask_if_new));
  }

 private:
  // Each field that is stored as it is typed, with its text in the record.
  void for_each_text(const auto& visit, WoundRecord& wound) {
    visit(photo_path_, wound.photo_path);
    visit(photo_description_, wound.photo_description);
    visit(type_, wound.wound_type);
    visit(location_, wound.wound_location);
    visit(exudate_, wound.wound_exudate);
    visit(tissue_, wound.wound_tissue_type);
    visit(overlay_, wound.overlay_data);
    visit(assessment_, wound.assessment);
    visit(treatment_, wound.treatment);
    visit(progress_, wound.healing_progress);
  }

  Item computed_values() const {
    if (wound_.id == 0) return hint("Fläche und Volumen werden nach dem Speichern berechnet.");
    return text(
        colored("#2e7d32", rich("<b>Berechnete Fläche:</b> {:.1f} cm²  |  <b>Geschätztes Volumen:</b> {:.1f} cm³",
                                wound_.area_cm2, wound_.estimated_volume_cm3)));
  }

  void choose_photo() { choose_file(this, {FileRequest::Kind::open, "Foto auswählen"}, on(&WoundForm::take_photo)); }
  void take_photo(const std::filesystem::path& file) {
    chosen_ = file;
    photo_path_.set(base::text::valid(file.string()));
    photo_.show_file(file);
  }
  // One that was taken out of the entry must not go on looking as if it belonged there.
  void show_photo() { photo_.show_file(business::wounds::photo_of({.photo_path = photo_path_.typed()})); }

  void ask_if_new() {
    WoundRecord measured = as_typed();
    measured.width_cm = width_.value().value_or(wound_.width_cm);
    measured.length_cm = length_.value().value_or(wound_.length_cm);
    measured.depth_cm = depth_.value().value_or(wound_.depth_cm);
    anew_.show_if(business::wounds::may_be_new(measured, wound_, base::dates::today()));
  }

  WoundRecord as_typed() {
    WoundRecord wound = wound_;
    for_each_text([](const auto& field, std::string& value) { value = field.typed(); }, wound);
    return wound;
  }

  Result<> store() override {
    WoundRecord wound = as_typed();
    wound.photo_capture_date = take(captured_.optional_value());
    wound.photo_type = take(photo_type_.value());
    wound.width_cm = take(width_.value());
    wound.length_cm = take(length_.value());
    wound.depth_cm = take(depth_.value());
    wound.compute_area_and_volume();
    if (!std::isfinite(wound.estimated_volume_cm3)) return fail("Breite, Länge und Tiefe sind zu groß.");
    // A camera's picture may lie on a slow card.
    const bool is_chosen = !chosen_.empty() && photo_path_.typed() == base::text::valid(chosen_.string());
    // Midnight alone may have made an older entry of it.
    if (take(anew_.answer(business::wounds::may_be_new(wound, wound_, base::dates::today()), "unter den Maßen")))
      wound = business::wounds::measured_anew(wound, wound_, is_chosen);
    store_beside([wound, read = wound_, photo = is_chosen ? chosen_ : std::filesystem::path()] {
      return business::wounds::save(wound, read, photo);
    });
    return {};
  }

  WoundRecord wound_;
  std::filesystem::path chosen_;
  Photo photo_{200, business::wounds::photo_of(wound_)};
  TextField photo_path_{"Pfad zum Foto"}, type_, location_, exudate_, tissue_, overlay_{R"({"x": 0.5, "y": 0.3, ...})"};
  MomentField captured_{"z.B. 2026-06-29 14:30"};
  Choice<std::string> photo_type_{choices_of({photo_types.begin(), photo_types.end()})};
  SizeField width_, length_, depth_;
  AnewQuestion anew_{"Neu gemessen oder nur berichtigt?", "Neu gemessen: ein eigener Eintrag von heute"};
  NoteField photo_description_{2}, assessment_{3}, treatment_{3}, progress_{3};
};

class WoundPage : public Page {
 public:
  explicit WoundPage(const AppState& state)
      : Page("Wunddokumentation",
             "Verfolgen Sie den Heilungsverlauf von Wunden durch strukturierte Metriken und Bilddokumentation."),
        state_(state) {
    add({row({captioned("Patient:", patient_.steer(state)), new_button("Neuer Eintrag", on(&WoundPage::create)),
              refresh_button(on(&WoundPage::refill)), spacer(), patient_chooser::global_patient_button(state)}),
         wounds_});
  }

  void refill() override {
    if (const auto listed = patient_.refill(state_); !listed) return wounds_.show_failure(listed.error().text);
    const auto patient = patient_.value();
    if (!patient) return wounds_.show_notice(patient.error().text);
    wounds_.fill(with_store(&WoundDb::get_by_patient, *patient),
                 "Keine Wunddokumentationen für diesen Patienten vorhanden.");
  }

 private:
  Item card(const WoundRecord& wound) {
    const std::string recorded = base::dates::format(wound.recorded_at);
    const std::string size =
        wound.is_measured()
            ? fmt::format("{:.1f}x{:.1f}cm | Tiefe: {:.1f}cm | Fläche: {:.1f} cm²  |  Volumen (geschätzt): {:.1f} cm³",
                          wound.width_cm, wound.length_cm, wound.depth_cm, wound.area_cm2, wound.estimated_volume_cm3)
            : "nicht gemessen";
    const std::string described =
        fmt::format("Ort: {} | Größe: {} | {}", wound.wound_location, size, wound.healing_progress);
    return row({make<ListPhoto>(48, business::wounds::photo_of(wound)),
                wide(column({text(bold("Datum: " + recorded)), text(described)}, Gap::tight)),
                button("Details", on(&WoundPage::edit, wound)),
                button("Löschen", on(&WoundPage::ask_to_remove, wound, recorded))});
  }

  void create() {
    const auto patient = patient_.value();
    if (!patient) return show_message(this, patient.error().text);
    edit({.patient_id = *patient});
  }
  void edit(const WoundRecord& wound) {
    windows::open<WoundForm>(this, wound, patient_.shown())
        .signal_stored()
        .connect(on(&WoundPage::show_stored, wound.id));
  }
  // What was just measured leads the list; another entry is corrected where it stands.
  void show_stored(std::int64_t id) {
    const auto newest = [this] { return wounds_.records().empty() ? 0 : wounds_.records().front().id; };
    const std::int64_t before = newest();
    refill();
    if (newest() == id || newest() != before) wounds_.scroll_to_top();
  }

  void ask_to_remove(const WoundRecord& wound, const std::string& recorded) {
    ask_to_delete(this, fmt::format("Eintrag vom {} wirklich löschen?", recorded), on(&WoundPage::remove, wound));
  }
  void remove(const WoundRecord& wound) {
    const auto gone = db::remove_as_seen(wound, &WoundDb::get_by_id, &WoundDb::remove);
    if (!gone) show_not_deleted(this, gone.error());
    refill();
  }

  AppState state_;
  patient_drop_down::PatientDropDown patient_{{.name = patient_drop_down::with_id}};
  CardList<WoundRecord> wounds_{on(&WoundPage::card)};
};

}  // namespace

Page* create_wound_admin_page(const AppState& state) { return &make<WoundPage>(state); }

}  // namespace ui::wound_admin
