#include "ui/kit/excerpt.h"
#include "ui/pages/ti_admin/tabs.h"

namespace ui::ti_admin {
namespace {

using namespace ui::kit;
using business::ti_abstraction::EpaDocument;

Item line_of(const EpaDocument& document) {
  return text(rich("[{}] <b>{}</b> · {} ({} KB)", excerpt(document.uploaded_at), excerpt(document.document_type),
                   excerpt(document.id), document.content.size() / 1024));
}

class EpaTab : public Tab {
 public:
  explicit EpaTab(Backend& backend) : Tab(backend) {
    add({heading("ePA — Elektronische Patientenakte"), simulated_,
         framed(
             "Pflegedokumentation (FHIR R4) hochladen",
             {hint("Erstellt automatisch einen FHIR-R4-Bundle mit Patient-, Composition- und Procedure-Ressourcen aus "
                   "der Datenbank und lädt ihn in die ePA."),
              row({uploaded_patient_, name_beside(uploaded_patient_), upload_.suggested()})}),
         heading("Dokumente abfragen"),
         row({listed_patient_.on_other_patient(PatientIdField::Unknown::somebody, sigc::hide(on(&EpaTab::forget))),
              name_beside(listed_patient_), query_}),
         documents_, count_});
  }

  void begin() override { simulated_.set_visible(backend_.adapter().simulated()); }

 private:
  void upload() {
    if (uploaded_patient_.typed().empty()) return tell("Bitte Patienten-ID eingeben.");
    if (!uploaded_patient_.id()) return tell("Ungültige Patienten-ID.");
    backend_.send([patient = *uploaded_patient_.id()](
                      const KonnektorAdapter& adapter) { return adapter.upload_epa_care_bundle(patient); },
                  on(&EpaTab::uploaded));
  }

  void uploaded(const Result<std::string>& id) {
    if (!tell_id("FHIR-Bundle hochgeladen. ID: ", "Fehler: ", id)) return;
    listed_patient_.set(uploaded_patient_.typed());
    refresh_epa_list();
  }

  void forget() {
    count_.clear();
    documents_.show_notice("");
  }

  void refresh_epa_list() {
    const std::string patient = listed_patient_.typed();
    listed_patient_.settle();
    forget();
    if (patient.empty()) documents_.show_notice("Bitte Patienten-ID eingeben und Abfragen klicken.");
    if (patient.empty()) return;
    backend_.request(
        {listed_patient_, query_},
        [patient](const KonnektorAdapter& adapter) { return adapter.query_epa_documents(patient); }, on(&EpaTab::list));
  }

  void list(Result<std::vector<EpaDocument>> documents) {
    documents_.fill(std::move(documents), "Keine Dokumente für diesen Patienten.");
    const std::size_t count = documents_.records().size();
    count_.done(count ? fmt::format("{} Dokumente", count) : "");
  }

  Label& simulated_ = hint("Dateibasierter Mock-Modus. Dokumente werden in epa_documents/ gespeichert.");
  PatientIdField uploaded_patient_{"Patienten-ID (z.B. 1, 2, 3…)", 26};
  PatientIdField listed_patient_{"Patienten-ID", 26};
  Button upload_{"FHIR-Bundle erstellen & hochladen", on(&EpaTab::upload)},
      query_{"Abfragen", on(&EpaTab::refresh_epa_list)};
  CardList<EpaDocument> documents_{line_of};
  StatusLine count_;
};

}  // namespace

Tab& create_epa_tab(Backend& backend) { return make<EpaTab>(backend); }

}  // namespace ui::ti_admin
