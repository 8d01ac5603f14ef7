#include "api/site_reminders.h"

#include <fmt/format.h>

#include "api/site_client.h"

namespace api::site_reminders {
namespace {

bool is_invoice(const std::string& kind) { return kind == "rechnung"; }
const char* name_of(const std::string& kind) { return is_invoice(kind) ? "Rechnungserinnerung" : "Terminerinnerung"; }

}  // namespace

Mail relay_text(const std::string& kind, const std::string& id) {
  const auto bracket = [&](const char* what) { return id.empty() ? "" : fmt::format(" [{}-ID: {}]", what, id); };
  const std::string request =
      is_invoice(kind) ? fmt::format(
                             "Sehr geehrte Damen und Herren,\n\nhiermit erinnern wir Sie freundlich an die offene "
                             "Rechnung{}. Bitte überweisen Sie den offenen Betrag bis Ende des laufenden Monats.",
                             bracket("Rechnungs"))
                       : fmt::format(
                             "Hallo,\n\nhiermit erinnern wir Sie an den geplanten Termin{}. Im Kalender finden Sie "
                             "Details und Adresse.",
                             bracket("Termin/Einsatz"));
  return {fmt::format("{} – {}", name_of(kind), id.empty() ? "Kestrowandelin" : id),
          request + "\n\nMit freundlichen Grüßen\nIhre Kestrowandelin-Software"};
}

base::Result<std::string> send(const std::string& kind, const std::string& recipient) {
  if (recipient.find('@') == std::string::npos) return base::fail("Gültige Empfänger-E-Mail eingeben.");
  const Mail mail = relay_text(kind);
  const auto relay = is_invoice(kind) ? site_client::send_invoice_reminder : site_client::send_appointment_reminder;
  return relay(recipient, mail.subject, mail.body).map([&] {
    return fmt::format("{} an {} wurde übermittelt (Mail folgt).", name_of(kind), recipient);
  });
}

}  // namespace api::site_reminders
