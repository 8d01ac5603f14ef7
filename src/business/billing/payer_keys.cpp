#include "business/billing/payer_keys.h"

#include <fmt/format.h>

#include "base/crypto.h"
#include "base/files.h"
#include "base/text.h"
#include "business/billing/dta.h"
#include "business/billing/dta_export.h"
#include "db/dta_keys_db.h"
#include "db/payer_db.h"
#include "db/with_store.h"

namespace business::payer_keys {
namespace {

using base::Result;
using base::take;
using db::dta_keys_db::DTAKeyEntry;
using db::dta_keys_db::DTAKeysDb;
using db::payer_db::PayerDb;

constexpr char generated_here[] = "Generiert von Kestrowandelin DTA-UI";

Outcome failed(std::string_view what, const base::Error& error) { return {fmt::format("{}: {}\n", what, error.text)}; }

// Under the payer's name and IK. Returns the name; for a payer who does not exist, the store refuses the key.
Result<std::string> store(DTAKeyEntry key) {
  return db::attempt([&] {
    for (const auto& payer : take(db::with_store(&PayerDb::get_all))) {
      if (payer.id != key.payer_id) continue;
      key.payer_name = payer.name;
      key.ik_number = payer.ik_number;
    }
    take(db::with_store(&DTAKeysDb::insert_key, key));
    return key.payer_name;
  });
}

Notice all_payers(const DTAKeysDb& keys) {
  std::vector<std::string> lines;
  for (const auto& payer : take(db::with_store(&PayerDb::get_all)))
    lines.push_back(fmt::format("{} #{} {} (IK: {})", keys.has_active_key(payer.id) ? "•" : "o", payer.id, payer.name,
                                payer.ik_number));
  return {"Alle Kostenträger:", base::text::join(lines, "\n")};
}

Notice active_key(const DTAKeysDb& keys, std::int64_t payer_id) {
  const auto key = take(keys.get_active_key_for_payer(payer_id));
  if (!key)
    return {fmt::format("Kostenträger #{}", payer_id),
            "Kein aktiver RSA-Schlüssel hinterlegt.\nBitte generieren oder importieren Sie einen Schlüssel."};
  const std::string_view pem = key->public_key_pem;
  constexpr std::size_t shown_bytes = 200;
  // The character in which the byte after them lies is the first that is left out.
  const std::string beginning = pem.size() <= shown_bytes
                                    ? std::string(pem)
                                    : base::text::first(pem, base::text::length(pem.substr(0, shown_bytes + 1)) - 1);
  return {fmt::format("Aktiver Schlüssel für Kostenträger #{} ({}):", payer_id, key->payer_name),
          fmt::format("Typ: {} | Aktiv: Ja\nErstellt: {}\nSchlüssel (PEM, gekürzt):\n{}...", key->key_type,
                      base::dates::shown(key->created_at), beginning)};
}

// A private key is the only means to open what was encrypted for it. The line for the log, if there was one to keep.
Result<std::string> keep_copy_of(const std::filesystem::path& file) {
  return db::attempt([&]() -> std::string {
    if (!std::filesystem::is_regular_file(file)) return "";
    const std::string pem = take(base::files::read(file));
    const auto fill = [&](const std::filesystem::path& draft) { return base::files::append(draft, pem); };
    const auto copy = take(base::files::write_stamped(file.stem() += "_", ".pem", fill, base::files::Access::secret));
    return fmt::format("Bisheriger privater Schlüssel aufbewahrt: {}\n", copy.string());
  });
}

}  // namespace

Result<Notice> describe(std::optional<std::int64_t> payer_id) {
  return db::attempt([&] {
    const DTAKeysDb keys = take(DTAKeysDb::open());
    return payer_id ? active_key(keys, *payer_id) : all_payers(keys);
  });
}

Result<bool> has_imported_key(std::int64_t payer_id) {
  return db::with_store(&DTAKeysDb::get_active_key_for_payer, payer_id).map([](const auto& key) {
    return key && key->notes != generated_here;
  });
}

Outcome generate(std::int64_t payer_id) {
  const auto pair = dta::generate_keypair();
  if (!pair) return failed("Fehler bei Generierung", pair.error());
  const std::string file = fmt::format("DTA_private_key_payer_{}.pem", payer_id);
  const auto kept = keep_copy_of(file);
  if (!kept)
    return failed("Der bisherige private Schlüssel ließ sich nicht aufbewahren und bleibt gültig", kept.error());
  const auto stored = store({.payer_id = payer_id, .public_key_pem = pair->public_pem, .notes = generated_here});
  if (!stored) return failed(*kept + "Fehler beim Speichern", stored.error());

  const std::string log = *kept + "Schlüsselpaar generiert und gespeichert.\n";
  if (const auto written = base::files::write(file, pair->private_pem, base::files::Access::secret); !written)
    return failed(log + "Privaten Schlüssel konnte nicht gespeichert werden", written.error());
  return {fmt::format("{}Privater Schlüssel gespeichert: {}\nBEWAHREN SIE DIESEN SCHLÜSSEL SICHER AUF!\n", log, file),
          Notice{"Schlüsselpaar generiert",
                 fmt::format("Öffentlicher Schlüssel für Kostenträger #{} gespeichert.\nPrivater Schlüssel in '{}'.\n\n"
                             "Der private Schlüssel wird für die Entschlüsselung von Rückmeldungen benötigt.",
                             payer_id, file)}};
}

Outcome import_public_key(std::int64_t payer_id, const std::filesystem::path& file) {
  auto pem = base::files::read(file);
  if (pem && base::text::valid(*pem) != *pem) pem = base::fail("die Datei ist kein Text in UTF-8");
  if (!pem) return failed("Fehler beim Lesen der Datei", pem.error());
  if (pem->find("BEGIN RSA PUBLIC KEY") == pem->npos && pem->find("BEGIN PUBLIC KEY") == pem->npos)
    return {"Ungültiges PEM-Format: Kein RSA Public Key erkannt.\n"};
  // What cannot be used must not take the place of the key that works.
  constexpr std::size_t least_bits = 2048;
  const auto key = base::crypto::RsaPublicKey::from_pem(*pem);
  if (key && key->bits() < least_bits)
    return {fmt::format("Der RSA-Schlüssel ist zu kurz: {} Bit, nötig sind mindestens {}.\n", key->bits(), least_bits)};
  const auto pkcs1 = key.and_then(&base::crypto::RsaPublicKey::pkcs1_pem);
  if (!pkcs1) return failed("Die Datei enthält keinen brauchbaren RSA-Schlüssel", pkcs1.error());
  const std::string origin = base::text::valid(file.string());
  const auto stored = store({.payer_id = payer_id,
                             .public_key_pem = *pkcs1,
                             .key_type = fmt::format("RSA-{}", key->bits()),
                             .notes = "Importiert von " + origin});
  if (!stored) return failed("Fehler beim Speichern", stored.error());
  return {fmt::format("Public Key importiert von {}\n", origin),
          Notice{"Schlüssel importiert",
                 fmt::format("Der öffentliche RSA-Schlüssel von {} wurde erfolgreich importiert.", *stored)}};
}

Outcome export_public_key(std::int64_t payer_id) {
  const auto key = db::with_store(&DTAKeysDb::get_active_key_for_payer, payer_id);
  if (!key) return failed("Datenbankfehler", key.error());
  if (!*key) return {"Kein aktiver Schlüssel für diesen Kostenträger.\n"};
  const std::string file =
      fmt::format("DTA_public_key_payer_{}_{}.pem", payer_id,
                  base::text::replace_all(dta_export::without_slashes((*key)->payer_name), " ", "_"));
  const auto written =
      dta_export::check_file_name(file).and_then([&] { return base::files::write(file, (*key)->public_key_pem); });
  if (!written) return failed("Fehler beim Export", written.error());
  return {fmt::format("Public Key exportiert: {}\n", file),
          Notice{"Schlüssel exportiert", "Öffentlicher Schlüssel gespeichert als: " + file}};
}

Outcome delete_all(std::int64_t payer_id) {
  const auto deleted = db::with_store(&DTAKeysDb::delete_keys_of_payer, payer_id);
  if (!deleted) return failed("Datenbankfehler", deleted.error());
  return {fmt::format("Schlüssel für Kostenträger #{} gelöscht.\n", payer_id)};
}

}  // namespace business::payer_keys
