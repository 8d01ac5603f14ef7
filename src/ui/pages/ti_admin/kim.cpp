#include "base/text.h"
#include "ui/kit/enter.h"
#include "ui/kit/excerpt.h"
#include "ui/pages/ti_admin/tabs.h"

namespace ui::ti_admin {
namespace {

using namespace ui::kit;
using business::ti_abstraction::KimMessage;

// Answers go to the Telematik-ID that a report names: one's own, once it is stored.
Result<std::string> sender() {
  return business::ti_abstraction::TiEngine::get_config().map([](const models::ti::TiConfig& config) {
    const std::string_view own = base::text::trim(config.telematik_id);
    return std::string(own.empty() ? "KESTROWANDELIN-001" : own);
  });
}

Item line_of(const KimMessage& message) {
  return text(rich("[{}] <b>{}</b> → {} : {} | {} KB", excerpt(message.sent_at), excerpt(message.sender_telematik_id),
                   excerpt(message.recipient_telematik_id), excerpt(message.subject), message.body.size() / 1024));
}

class KimTab : public Tab {
 public:
  explicit KimTab(Backend& backend) : Tab(backend) {
    add({heading("KIM — Kommunikation im Medizinwesen"),
         hint(
             "KIM-Versand über den konfigurierten TI-Adapter. Im Mock-Modus werden Nachrichten als JSON in "
             "kim_messages/ gespeichert; im Real-Modus als signierte KIEP-Envelope an das Konnektor-Gateway gesendet."),
         framed("Strukturierter Pflegebericht senden",
                {hint("Wählt automatisch Patientendaten + erbrachte Leistungen aus der Datenbank und sendet einen "
                      "strukturierten Pflegebericht als KIEP-Nachricht über den aktiven TI-Adapter."),
                 as_form(row({wide(recipient_), patient_, name_beside(patient_), send_.suggested()}), send_,
                         AtEnd::lead)}),
         heading("Empfangene Nachrichten"), messages_, count_});
    patient_.on_other_patient(PatientIdField::Unknown::slip,
                              sigc::hide(sigc::mem_fun(recipient_, &RecipientField::forget)));
  }

  void arrive() override { refresh_kim_list(); }

 private:
  void send() {
    patient_.settle();
    recipient_.use();
    if (recipient_.typed().empty() || patient_.typed().empty())
      return tell("Bitte Empfänger-Telematik-ID und Patienten-ID eingeben.");
    if (!patient_.id()) return tell("Ungültige Patienten-ID. Bitte eine Zahl eingeben (z.B. 1).");
    backend_.send(
        [recipient = recipient_.typed(), patient = *patient_.id()](const KonnektorAdapter& adapter) {
          return sender().and_then(
              [&](const std::string& own) { return adapter.send_kim_nursing_report(own, recipient, patient); });
        },
        on(&KimTab::sent));
  }

  void sent(const Result<std::string>& id) {
    if (tell_id("Pflegebericht gesendet. ID: ", "Fehler: ", id)) refresh_kim_list();
  }

  void refresh_kim_list() {
    // While the gateway is silent, nobody shall wait for the questions of each visit.
    if (std::exchange(asking_, true)) return;
    backend_.request(
        {}, [](const KonnektorAdapter& adapter) { return adapter.receive_kim_messages(); }, on(&KimTab::list));
  }

  void list(Result<std::vector<KimMessage>> messages) {
    asking_ = false;
    messages_.fill(std::move(messages), "Keine Nachrichten.");
    const std::size_t count = messages_.records().size();
    count_.done(count ? fmt::format("{} Nachrichten", count) : "");
  }

  RecipientField recipient_{"Empfänger-Telematik-ID (z.B. Arztpraxis)"};
  PatientIdField patient_{"Patienten-ID (z.B. 1, 2, 3…)", 26};
  Button send_{"Pflegebericht senden", on(&KimTab::send)};
  CardList<KimMessage> messages_{line_of};
  StatusLine count_;
  bool asking_ = false;
};

}  // namespace

Tab& create_kim_tab(Backend& backend) { return make<KimTab>(backend); }

}  // namespace ui::ti_admin
