#include "ui/pages/documentation.h"

#include "base/text.h"
#include "business/billing/pricing.h"
#include "business/care/patient_record.h"
#include "db/care_service_db.h"
#include "db/sis_db.h"
#include "ui/kit/kit.h"
#include "ui/shared/patient_chooser.h"
#include "ui/shared/patient_drop_down.h"

using namespace ui::kit;
using app_state::AppState;
using business::patient_record::doubt_about;
using db::care_service_db::CareService;
using db::care_service_db::CareServiceDb;
using ui::patient_drop_down::PatientDropDown;

namespace ui::documentation {
namespace {

constexpr char privately_billed[] = "Die Leistung wird dem Patienten privat berechnet.";

class CareServiceForm : public FormWindow {
 public:
  // For the patient who is already in view, unless another one is chosen.
  CareServiceForm(Gtk::Widget* owner, std::int64_t patient) : FormWindow(owner, "Leistungseintrag hinzufügen") {
    status_.report(patient_.refill(patient), {}, {});
    add({captioned_above("Patient", patient_), date_.refusing("Ungültiges Datum. Bitte TT.MM.JJJJ."), service_type_,
         minutes_.refusing("Ungültige Dauer. Bitte ganze Minuten eingeben, zum Beispiel 30."), description_});
  }

  std::optional<std::int64_t> patient() const { return patient_.patient(); }

 private:
  Result<> store() override {
    const auto day = take(date_.value());
    const auto patient = take(patient_.value());
    const int minutes = take(minutes_.optional_value()).value_or(0);
    const auto kind = take(with_store(&CareServiceDb::kind_of, service_type_.typed()));
    const CareService service{
        .service_date = day, .service_type = kind.service_type, .billing_category = kind.billing_category};
    if (minutes < 1 && take(with_store(&business::pricing::Pricing::goes_by_minutes, service)))
      return fail("Die Dauer fehlt. Diese Leistung wird nach Minuten berechnet.");
    if (const auto doubt = doubt_about(day, base::dates::today()))
      confirm({*doubt, "", "Trotzdem speichern", "Zurück"});
    if (kind.for_every_payer) confirm({privately_billed, "", "Trotzdem speichern", "Zurück"});
    if (kind.unknown)
      confirm({service_type_.trimmed().empty()
                   ? "Die Art der Leistung fehlt."
                   : fmt::format("'{}' ist keine aktive Leistungsart.", service_type_.typed()),
               privately_billed, "Trotzdem speichern", "Zurück"});
    return stored(with_store(&CareServiceDb::add, patient, day, service_type_.typed(), description_.typed(), minutes));
  }

  PatientDropDown patient_;
  DateField date_{"Datum (TT.MM.JJJJ)"};
  TextField service_type_{"Art der Leistung"}, description_{"Beschreibung"};
  NumberField minutes_{"Dauer (Minuten)"};
};

// The three newest assessments, each in two lines at most: the services need the room.
Items sis_references(std::int64_t patient) {
  const auto newest = with_store(&db::sis_db::SISDb::get_latest_references_for_patient, patient, 3);
  if (newest && newest->empty()) return {};
  Items lines{text(small(bold("SIS-Referenzen (nur zur Orientierung):")))};
  if (!newest) return {lines.front(), styled(text("Datenbankfehler: " + newest.error().text), "status-failed")};
  for (const auto& sis : *newest) {
    const std::string words = fmt::format("{}: {}{}", base::dates::format(sis.assessment_date), sis.care_needs_level,
                                          sis.notes.empty() ? "" : " – " + sis.notes);
    Label& line = text(base::text::replace_all(words, "\n", " "));
    line.set_ellipsize(Pango::EllipsizeMode::END);
    line.set_lines(2);
    lines.push_back(with_tooltip(line, words));
  }
  lines.push_back(separator());
  return lines;
}

class DocumentationPage : public Page {
 public:
  explicit DocumentationPage(const AppState& state) : Page("Pflegedokumentation"), state_(state) {
    add({patient_chooser::global_patient_button(state), tabs_.with({{"Leistungen", services_tab()}})});
  }

  void refill() override {
    const auto listed = patient_.refill(state_);
    replace_in(references_, sis_references(patient_.patient().value_or(0)));
    if (!listed) return services_.show_failure(listed.error().text);
    const auto patient = patient_.value();
    if (!patient) return services_.show_notice(patient.error().text);
    services_.fill(with_store(&CareServiceDb::get_by_patient, *patient), "Noch keine Leistungen dokumentiert.");
    services_.turn_to_last();  // the newest, and what was just recorded
  }

 private:
  Item services_tab() {
    return tab({text("Pflegeleistungen und Maßnahmen dokumentieren."),
                row({captioned("Patient:", patient_.steer(state_)),
                     new_button("Neuer Eintrag", on(&DocumentationPage::record))}),
                references_, services_});
  }

  static Item card(const CareService& service) {
    return column({row({wide(text(base::dates::shown(service.service_date) + " - " + service.service_type)),
                        text(fmt::format("{} min", service.duration_minutes)).one_line()}),
                   service.description.empty() ? nullptr : &hint(service.description)},
                  Gap::tight);
  }

  void record() {
    auto& form = windows::open<CareServiceForm>(this, patient_.patient().value_or(0));
    form.signal_stored().connect(on(&DocumentationPage::show_patient_of, &form));
  }

  // Turns to the one for whom a service was just recorded, so that nobody records it twice. The form may know somebody
  // who came after this page was filled; becoming the global patient refills it.
  void show_patient_of(const CareServiceForm* form) {
    if (form->patient() == patient_.patient()) return refill();
    state_.set_current_patient_id(form->patient().value_or(0));
  }

  AppState state_;
  Tabs tabs_;
  PatientDropDown patient_;
  Gtk::Box& references_ = column({}, Gap::tight);
  CardList<CareService> services_{card};
};

}  // namespace

Page* create_documentation_page(const AppState& state) { return &make<DocumentationPage>(state); }

}  // namespace ui::documentation
