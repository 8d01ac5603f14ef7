#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "data_dir.h"
#include "db/database.h"
#include "models/kassenanbindung.h"
#include "models/rueckmelde.h"

namespace db::billing_channel_db {

using namespace models::kassenanbindung;
using namespace models::rueckmelde;

// The data exchange with the statutory insurers: procedures, offices, certificates, and the channels with their
// history. Nothing in it is ever deleted.
class KassenanbindungDb {
 public:
  static Result<KassenanbindungDb> open(const std::filesystem::path& file = data_dir::db_path());

  // Adds PFL and PFU where they are missing. What the database refuses is tried again the next time.
  void seed_verfahren();
  Result<std::vector<VerfahrenEintrag>> verfahren_alle() const;  // by code

  Result<std::vector<AnnahmestelleEintrag>> annahmestelle_alle() const;  // by name
  // The new id. The company number must have its eight digits.
  Result<std::int64_t> annahmestelle_einfuegen(const AnnahmestelleEintrag& stelle);
  Result<> annahmestelle_aktiv_setzen(std::int64_t id, bool aktiv);
  Result<> annahmestelle_schluessel_setzen(std::int64_t id, std::optional<std::int64_t> dta_key_id);

  Result<std::vector<ZertifikatEintrag>> zertifikat_alle() const;
  Result<std::int64_t> zertifikat_einfuegen(ZertifikatEintrag zertifikat);
  // Whether a certificate is ready, and has neither expired nor will soon.
  Result<bool> senden_moeglich() const;

  Result<std::optional<Rechnungskanal>> kanal(std::int64_t id) const;
  Result<std::vector<Kanalzeile>> kanale_alle() const;                               // oldest first
  Result<std::vector<Versand>> kanale_der_rechnung(std::int64_t rechnung_id) const;  // oldest first
  // Refuses an invoice that does not go to a statutory insurer, or not any more: a cancelled, paid or private one, or
  // one that names a private insurer.
  Result<> rechnung_pruefen(std::int64_t rechnung_id) const;
  // Only for an invoice that passes.
  Result<std::int64_t> kanal_anlegen(std::int64_t rechnung_id, std::int64_t annahmestelle_id,
                                     const std::string& kanal_code, const std::optional<std::string>& datei_folge_nr,
                                     const std::optional<std::string>& dtnr = {});
  // One more than the highest so far, as "001" to "999"; after 999 the count begins anew.
  Result<std::string> naechste_folgenummer() const;
  Result<std::vector<Rechnungszeile>> rechnungszeilen(std::int64_t rechnung_id) const;

  // Adds a step to the channel's history and derives its state anew. Nothing else changes a state.
  Result<> aktion_aufzeichnen(std::int64_t kanal_id, Aktion aktion, Ergebnis ergebnis,
                              const std::optional<std::string>& detail = {});
  Result<> quittung_vermerken(std::int64_t kanal_id, const Quittung& quittung);
  // Oldest first, without the steps that this program does not know.
  Result<std::vector<RueckmeldeEintrag>> historie_lesen(std::int64_t kanal_id) const;
  // Whether the channel has ever put its envelope into the archive under that path.
  Result<bool> archiviert_unter(std::int64_t kanal_id, const std::string& pfad) const;
  // Does the work while nobody else writes into the database, and lets it write nothing there itself.
  Result<> ungestoert(const std::function<void()>& arbeit);
  // From the history alone, however many transports have failed.
  Result<Kanalzustand> zustand_abgeleitet(std::int64_t kanal_id) const;

 private:
  explicit KassenanbindungDb(Connection connection) : connection_(std::move(connection)) {}

  Connection connection_;
};

}  // namespace db::billing_channel_db
