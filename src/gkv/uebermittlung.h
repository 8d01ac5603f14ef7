#pragma once

#include <cstdint>
#include <filesystem>
#include <string>
#include <vector>

#include "db/billing_channel_db.h"
#include "db/dta_keys_db.h"
#include "gkv/absender.h"
#include "gkv/cms.h"
#include "models/rueckmelde.h"

// From an invoice to the two files in the drop folder. Nothing here touches a network.
namespace gkv::uebermittlung {

using base::Result;

// The drop folder, within the data folder, unless another is named.
inline constexpr char standard_ablage[] = "uebermittlung";

// A line of an invoice as the insurer gets it.
struct UebermitteltePosition {
  std::string rechnungsnummer;  // shortened to its field, where that can be done
  std::string datum;            // "20260131"
  std::string versichertennummer;
  std::string text;
  std::int64_t betrag_cent = 0;
};

Result<std::vector<UebermitteltePosition>> rechnungspositionen(const db::billing_channel_db::KassenanbindungDb& kanaele,
                                                               std::int64_t rechnung_id);

struct Uebermittlungspaket {
  std::string dateiname;  // "EPFL0001"
  std::string nutzdaten;
  std::string auftragssatz;
  cms::Umschlag umschlag;
  std::string auftrag_pfad;
  std::string umschlag_pfad;
  std::size_t anzahl_saetze = 0;
  std::int64_t summe_cent = 0;
};

struct Kettenbericht {
  Uebermittlungspaket paket;
  std::string archiv_pfad;
  models::rueckmelde::Kanalzustand endzustand{};
};

// Belongs beside a finished chain, whose steps are named as those of a real exchange.
inline constexpr char selbst_senden[] =
    "Das Programm sendet und empfängt nichts: Annahme und Bestätigung der Annahmestelle sind nur vorgemerkt. Senden "
    "Sie Auftragssatz und Umschlag selbst.";

// "Kanal #7 an Nord: 31.01.2026 08:05"
std::string beschreibung(const models::kassenanbindung::Versand& versand);

// Every envelope claims the whole invoice. Where another channel has taken it already, only a person who knows of that
// may send it once more.
enum class Zweitversand { verweigert, bestaetigt };

// What kept a sender from starting. The page, the command line and the approval queue each say it in their own words.
struct Startfehler {
  enum class Stufe { kanaele, schluessel, einstellungen, absenderprofil };
  Stufe stufe;
  std::string text;
};

// The stores of one database and the sender profile in it, for as long as one job takes. A step that fails leaves the
// files and the history of the steps before it.
class Uebermittler {
 public:
  static tl::expected<Uebermittler, Startfehler> open(const std::filesystem::path& file = data_dir::db_path());

  const gkv::absender::Absender& absender() const { return absender_; }

  // Writes the channel's order record and envelope into the folder, which need not exist yet.
  Result<Uebermittlungspaket> bauen_und_verpacken(const std::filesystem::path& ablage, std::int64_t kanal_id);

  // The same, and then all that follows. The folder stands in for the office, so handing over, acceptance and receipt
  // are recorded at once; a copy of the envelope goes into "archiv" below it.
  Result<Kettenbericht> kette_durchlaufen(const std::filesystem::path& ablage, std::int64_t kanal_id,
                                          Zweitversand zweitversand = Zweitversand::verweigert);

 private:
  Uebermittler(db::billing_channel_db::KassenanbindungDb kanaele, db::dta_keys_db::DTAKeysDb schluessel,
               gkv::absender::Absender profil)
      : kanaele_(std::move(kanaele)), schluessel_(std::move(schluessel)), absender_(std::move(profil)) {}

  Result<Uebermittlungspaket> packen(const std::filesystem::path& ablage, std::int64_t kanal_id,
                                     Zweitversand zweitversand);

  db::billing_channel_db::KassenanbindungDb kanaele_;
  db::dta_keys_db::DTAKeysDb schluessel_;
  gkv::absender::Absender absender_;
};

}  // namespace gkv::uebermittlung
