#include "business/telematics/kim_registry.h"

#include "base/files.h"
#include "base/text.h"
#include "business/telematics/kostentraeger.h"
#include "business/telematics/vzd.h"
#include "db/with_store.h"
#include "service_addresses.h"

namespace business::kim_registry {
namespace {

namespace text = base::text;
using base::take;

KimContact contact_of(const vzd::VzdEntry& entry) {
  const bool cares = text::lower(entry.organization).find("pflege") != std::string::npos;
  const std::string mailbox = text::lower(text::replace_all(entry.display_name, " ", "-"));
  return {.telematik_id = entry.telematik_id,
          .name = entry.display_name,
          .organization = entry.organization,
          .contact_type = cares ? "pflegedienst" : "krankenkasse",
          .kim_address = entry.domain_id.empty() ? entry.telematik_id : mailbox + "@" + entry.domain_id,
          .domain_id = entry.domain_id,
          .verified_at = base::dates::format(base::dates::today())};
}

}  // namespace

base::Result<> add_from_directory(std::string_view telematik_id) {
  const std::string id(text::trim(telematik_id));
  if (id.empty()) return base::fail("Bitte Telematik-ID eingeben.");
  return db::attempt([&] {
    const auto directory = take(vzd::VzdClient::create(service_addresses::vzd()), "VZD: ");
    const auto entry = take(directory.lookup(id), "VZD-Abfrage fehlgeschlagen: ");
    if (!entry) throw base::Failure({"Telematik-ID im VZD nicht gefunden."});
    take(db::with_store(&KimRegistry::upsert, contact_of(*entry)), "Speichern: ");
  });
}

base::Result<std::size_t> import_payers(const std::filesystem::path& file) {
  return db::attempt([&] {
    const std::string bytes = take(base::files::read(file), "Datei nicht lesbar: ");
    const auto payers = take(kostentraeger::parse(bytes, kostentraeger::erkenne_format(bytes)), "Kostenträgerdatei: ");
    const std::string today = base::dates::format(base::dates::today());
    std::vector<KimContact> contacts;
    for (const auto& payer : payers) {
      if (payer.name.empty()) continue;  // it would take a known payer's name away
      contacts.push_back({.telematik_id = "IK:" + payer.ik,
                          .name = payer.name,
                          .organization = payer.name,
                          .contact_type = "krankenkasse",
                          .ik_number = payer.ik,
                          .verified_at = today});
    }
    KimRegistry book = take(KimRegistry::open(), "Datenbank: ");
    take(book.upsert_each(contacts), "Speichern: ");
    return contacts.size();
  });
}

}  // namespace business::kim_registry
