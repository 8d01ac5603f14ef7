#include "sync/payer_exchange.h"

#include <set>

#include <fmt/format.h>

#include "base/digits.h"
#include "base/text.h"
#include "db/payer_db.h"
#include "db/restore_lock.h"
#include "sync/global_broadcast.h"

namespace syncing::payer_exchange {
namespace {

using base::Result;
using base::take;
using message::PayerData;
using models::payer::Payer;

// The fields that travel, in either direction.
template <class To, class From>
To shared_part_of(const From& from) {
  To to;
  to.name = from.name;
  to.ik_number = from.ik_number;
  to.art = from.art;
  to.address = from.address;
  to.postal_code = from.postal_code;
  to.city = from.city;
  to.contact_person = from.contact_person;
  to.contact_email = from.contact_email;
  to.contact_phone = from.contact_phone;
  to.contract_number = from.contract_number;
  to.billing_address = from.billing_address;
  to.billing_postal_code = from.billing_postal_code;
  to.billing_city = from.billing_city;
  to.active = from.active;
  return to;
}

// Whatever a spreadsheet would take for a formula, once the payer stands in a CSV file, loses its first signs. Blanks
// before them would not stay there.
void disarm(std::string& text) {
  text = base::text::trim(text);
  const auto is_number = [&] {  // telephone numbers, too
    return text.find_first_of("0123456789") != text.npos && text.find_first_not_of("0123456789 .,()/-", 1) == text.npos;
  };
  while (text.starts_with('=') || text.starts_with('@') ||
         ((text.starts_with('+') || text.starts_with('-')) && !is_number()))
    text = base::text::trim(text.substr(1));
}

// A stranger's payer, as it may be stored here.
Payer received_payer(const PayerData& received) {
  Payer payer = shared_part_of<Payer>(received);
  base::for_each_field<Payer>([&](const auto& field) {
    auto& value = payer.*field.member;
    if constexpr (std::is_same_v<decltype(value), std::string&>)
      disarm(value);
    else if constexpr (std::is_same_v<decltype(value), std::optional<std::string>&>)
      if (value) disarm(*value);
  });
  payer.ik_number = base::digits::without_blanks(payer.ik_number);
  payer.created_at = payer.updated_at = base::dates::now();
  return payer;
}

}  // namespace

Result<> publish(const Payer& payer) {
  PayerData data = shared_part_of<PayerData>(payer);
  data.id = payer.id;
  data.created_at = base::dates::format(payer.created_at);
  data.updated_at = base::dates::format(payer.updated_at);
  return global_broadcast::publish_payer_global({data}).map([](std::size_t) {});
}

Result<std::string> import_global_payers(const base::Progress& progress) {
  return db::attempt([&]() -> std::string {
    auto store = take(db::payer_db::PayerDb::open());
    const auto stored_numbers = [&] {
      std::set<std::string> numbers;
      for (const Payer& payer : take(store.get_all())) numbers.insert(payer.ik_number);
      return numbers;
    };
    stored_numbers();  // nothing is fetched that could not be compared
    const global_broadcast::Fetched fetched = take(global_broadcast::fetch_global_payers());
    const auto held = take(db::restore_lock::keep_restores_out());
    std::set<std::string> known = stored_numbers();  // people went on working while the server took its time
    std::size_t imported = 0;
    for (const PayerData& received : fetched.payers) {
      if (progress.stopped()) throw base::Failure({"Abgebrochen"});
      const Payer payer = received_payer(received);
      if (!known.insert(payer.ik_number).second) continue;
      take(store.insert(payer));
      ++imported;
    }
    // Unmarked messages are only read again, and then bring nothing new.
    static_cast<void>(global_broadcast::mark_global_processed(fetched.message_ids));
    if (!fetched.payers.empty()) return fmt::format("{} Kostenträger aus dem globalen Broadcast importiert.", imported);
    if (known.empty())
      return "Keine Kostenträzer im globalen Broadcast gefunden.\n\nFügen Sie selbst einen Kostenträger hinzu – dieser "
             "wird dann automatisch veröffentlicht.";
    return "Keine neuen Kostenträger im globalen Broadcast gefunden.\n\nAlle verfügbaren Kostenträger sind bereits in "
           "Ihrer lokalen Datenbank.";
  });
}

Explanation explain(const base::Error& failed_import) {
  const auto says = [&](const char* word) { return failed_import.text.find(word) != std::string::npos; };
  Explanation explanation{"Import fehlgeschlagen", "Der globale Kostenträger-Austausch meldete einen Fehler."};
  if (says("Verbindung") || says("TLS"))
    explanation = {
        "Import nicht möglich – Sync-Server nicht erreichbar",
        "Der Sync-Server konnte nicht erreicht werden. Prüfen Sie Ihre\nInternetverbindung und versuchen Sie "
        "es erneut."};
  else if (says("deaktiviert"))
    explanation = {"Import nicht möglich – Funktion deaktiviert",
                   "Der globale Kostenträger-Broadcast ist ausgeschaltet.\nAktivieren Sie den Abschnitt „Kostenträger“ "
                   "in den P2P-Sync-Einstellungen\nund versuchen Sie es erneut."};
  explanation.detail +=
      "\n\nFehlermeldung:\n" + base::text::first(failed_import.text, 500);  // a server may say anything
  return explanation;
}

}  // namespace syncing::payer_exchange
