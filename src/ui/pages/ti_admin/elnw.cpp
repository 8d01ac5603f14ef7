#include "business/telematics/elnw.h"

#include "base/text.h"
#include "ui/kit/enter.h"
#include "ui/kit/excerpt.h"
#include "ui/pages/ti_admin/tabs.h"

namespace ui::ti_admin {
namespace {

using namespace ui::kit;
using namespace business::elnw;

Item line_of(const Elnw& proof) {
  return text(fmt::format("{} | {} – {} | {} | {} | KIM: {}", proof.id, proof.period_from, proof.period_to,
                          is_changed_since_signing(proof) ? "signiert, danach geändert"
                          : proof.is_signed()             ? "signiert"
                                                          : "ENTWURF",
                          proof.signature_method, proof.kim_message_id.empty() ? "–" : excerpt(proof.kim_message_id)));
}

class ElnwTab : public Tab {
 public:
  explicit ElnwTab(Backend& backend) : Tab(backend) {
    consent_.set(PatientConfirmation().consent_text);
    add({heading("eLNW — elektronischer Leistungsnachweis"),
         hint("Signierter Leistungsnachweis an die Pflegekasse. Die SES-Bestätigung der pflegebedürftigen Person wird "
              "mit Name, Zeitpunkt, Verfahren und Einwilligungswortlaut erfasst; der Pflegedienst signiert zusätzlich "
              "mit "
              "KX_KIM_CERT_PEM / KX_KIM_KEY_PEM (QES-CMS)."),
         as_form(
             column({row({patient_.on_other_patient(PatientIdField::Unknown::slip, on(&ElnwTab::forget)),
                          name_beside(patient_), wide(recipient_), from_, to_}),
                     captioned_above("Leistungen:", services_), row({wide(name_), captioned("Verfahren:", method_)}),
                     captioned_above("Wortlaut der Einwilligung:", consent_), confirmed_}),
             send_, AtEnd::lead),
         row({send_.suggested(), button("Nachweise anzeigen", on(&ElnwTab::list)), take_over_}), proofs_});
    const auto keyboard = Gtk::EventControllerFocus::create();
    keyboard->signal_leave().connect(on(&ElnwTab::forget_list));
    patient_.add_controller(keyboard);
  }

  void begin() override {
    if (const auto store = open_store(); !store) proofs_.show_failure(store.error().text);
  }

 private:
  // What was typed after the number had been emptied may be the next patient's already.
  void forget(bool emptied) {
    recipient_.forget();
    confirmed_.set(false);
    proofs_.show_notice("");
    if (emptied) return;
    name_.set("");
    services_.set("");
  }

  // There are proofs of patients who have been deleted since.
  void forget_list() {
    if (listed_ && patient_.id() && patient_.id() != listed_) proofs_.show_notice("");
  }

  void send() {
    patient_.settle();
    recipient_.use();
    if (!patient_.id()) return tell("Ungültige Patienten-ID.");
    const std::vector<std::string> typed{std::to_string(*patient_.id()),
                                         recipient_.typed(),
                                         from_.typed(),
                                         to_.typed(),
                                         services_.typed(),
                                         name_.typed(),
                                         method_.chosen().value_or(""),
                                         consent_.typed(),
                                         confirmed_.value() ? "x" : ""};
    // One that may have arrived is signed, and goes out again as it was.
    if (std::exchange(typed_, typed) != typed || !proof_->is_signed())
      proof_ = std::make_shared<Elnw>(Elnw::create(*patient_.id(), from_.typed(), to_.typed(), services_.typed()));
    // The consent travels in an attribute, where a reader takes a line break for a blank and then finds another hash.
    const std::string consent = base::text::replace_all(consent_.typed(), "\n", " ");
    const PatientConfirmation confirmation{.name = name_.typed(),
                                           .confirmed = confirmed_.value(),
                                           .method = method_.chosen().value_or(confirmation_methods[0]),
                                           .consent_text = consent};
    backend_.send([proof = proof_, confirmation, recipient = recipient_.typed()](
                      const KonnektorAdapter& adapter) { return issue(adapter, *proof, confirmation, recipient); },
                  on(&ElnwTab::sent));
  }

  void sent(const Result<std::string>& outcome) {
    if (!outcome && proof_->is_signed())
      return windows::show_message(
          this, outcome.error().text,
          "Solange Sie im Formular nichts ändern, schickt der Knopf denselben Nachweis noch einmal.");
    if (!outcome) return tell(outcome.error().text);
    typed_.clear();         // the next one is another, even if it says the same
    confirmed_.set(false);  // it was the confirmation of this proof
    if (!outcome->empty())
      windows::show_message(this, *outcome, "Der Nachweis ist gesendet. Bitte senden Sie ihn nicht noch einmal.");
    list();
  }

  void take_over() {
    const std::string file = phone_ses_path();
    background::run(
        *this, {{take_over_}},
        [file] {
          ElnwDb store = take(open_store());
          return sync_phone_ses(store, file);
        },
        on(&ElnwTab::taken_over, file));
  }

  void taken_over(const std::string& file, const Result<TakenOver>& taken) {
    if (!taken) return tell("SES-Übernahme: " + taken.error().text);
    std::string told = taken->changed > 0
                           ? fmt::format("{} SES-Bestätigung(en) aus {} übernommen.", taken->changed, file)
                           : fmt::format("Keine SES zum Übernehmen gefunden ({}).", file);
    if (taken->sent > 0) told += fmt::format("\n{} schon gesendet.", taken->sent);
    if (taken->incomplete > 0)
      told += fmt::format("\n{} ohne Name, Zeitpunkt oder Einwilligung ausgelassen.", taken->incomplete);
    tell(told);
    list();
  }

  void list() {
    patient_.settle();
    if (!patient_.id()) return;
    listed_ = patient_.id();
    proofs_.fill(with_store(&ElnwDb::list_by_patient, *listed_), "Keine Nachweise für diesen Patienten.");
  }

  PatientIdField patient_{"Patienten-ID", 12};
  RecipientField recipient_{"Empfänger-Telematik-ID (Pflegekasse)"};
  TextField from_{"Zeitraum von (YYYY-MM-DD)", 26}, to_{"bis (YYYY-MM-DD)", 17},
      name_{"Name der pflegebedürftigen Person"};
  NoteField services_{3}, consent_{2};
  Choice<std::string> method_{choices_of({confirmation_methods.begin(), confirmation_methods.end()})};
  Check confirmed_{"SES-Bestätigung erfasst (Name, Zeitpunkt, Einwilligung)"};
  Button send_{"eLNW signieren & per KIM senden", on(&ElnwTab::send)},
      take_over_{"Handy-/App-SES übernehmen", on(&ElnwTab::take_over)};
  std::vector<std::string> typed_;  // when the button was pressed last
  std::shared_ptr<Elnw> proof_;     // made of that
  std::optional<std::int64_t> listed_;
  CardList<Elnw> proofs_{line_of};
};

}  // namespace

Tab& create_elnw_tab(Backend& backend) { return make<ElnwTab>(backend); }

}  // namespace ui::ti_admin
