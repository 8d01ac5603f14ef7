#include "gkv/auftragssatz.h"

#include "gkv/tp5.h"

namespace gkv::auftragssatz {

base::Result<std::string> Auftragssatz::kodieren() const {
  using tp5::fuellen_an;
  return tp5::satz({
      "500000",    // what kind of record this is,
      "01",        // its version
      "00000348",  // and its length
      fuellen_an(sequenz_nr, 3, "SEQUENZ_NR"),
      fuellen_an(verfahren_kennung, 5, "VERFAHREN_KENNUNG"),
      fuellen_an(transfer_nummer, 3, "TRANSFER_NUMMER"),
      fuellen_an(verfahren_kennung_spezifikation, 5, "VERFAHREN_KENNUNG_SPEZIFIKATION"),
      fuellen_an(absender_eigner, 15, "ABSENDER_EIGNER"),
      fuellen_an(absender_physikalisch, 15, "ABSENDER_PHYSIKALISCH"),
      fuellen_an(empfaenger_nutzer, 15, "EMPFAENGER_NUTZER"),
      fuellen_an(empfaenger_physikalisch, 15, "EMPFAENGER_PHYSIKALISCH"),
      fuellen_an(fehler_nummer, 6, "FEHLER_NUMMER"),
      fuellen_an(fehler_massnahme, 6, "FEHLER_MASSNAHME"),
      fuellen_an(dateiname, 11, "DATEINAME"),
      fuellen_an(datum_erstellung, 14, "DATUM_ERSTELLUNG"),
      fuellen_an(datum_uebertragung_gesendet, 14, "DATUM_UEBERTRAGUNG_GESENDET"),
      fuellen_an(datum_uebertragung_empfangen_start, 14, "DATUM_UEBERTRAGUNG_EMPFANGEN_START"),
      fuellen_an(datum_uebertragung_empfangen_ende, 14, "DATUM_UEBERTRAGUNG_EMPFANGEN_ENDE"),
      fuellen_an(dateiversion, 6, "DATEIVERSION"),
      fuellen_an(korrektur, 1, "KORREKTUR"),
      fuellen_an(dateigroesse_nutzdaten, 12, "DATEIGROESSE_NUTZDATEN"),
      fuellen_an(dateigroesse_uebertragung, 12, "DATEIGROESSE_UEBERTRAGUNG"),
      fuellen_an(zeichensatz, 2, "ZEICHENSATZ"),
      fuellen_an(komprimierung, 2, "KOMPRIMIERUNG"),
      fuellen_an(verschluesselungsart, 2, "VERSCHLUESSELUNGSART"),
      fuellen_an(elektronische_unterschrift, 2, "ELEKTRONISCHE_UNTERSCHRIFT"),
      fuellen_an(satzformat, 3, "SATZFORMAT"),
      fuellen_an(satzlaenge, 5, "SATZLAENGE"),
      fuellen_an(blocklaenge, 8, "BLOCKLAENGE"),
      fuellen_an(status, 1, "STATUS"),
      fuellen_an(wiederholung, 2, "WIEDERHOLUNG"),
      fuellen_an(uebertragungsweg, 1, "UEBERTRAGUNGSWEG"),
      fuellen_an(verzoegerter_versand, 10, "VERZOEGERTER_VERSAND"),
      fuellen_an(info_und_fehlerfelder, 6, "INFO_UND_FEHLERFELDER"),
      fuellen_an(variables_info_feld, 28, "VARIABLES_INFO_FELD"),
      fuellen_an(dateiname_physikalisch_oder_email, 44, "DATEINAME_PHYSIKALISCH_ODER_EMAIL"),
      fuellen_an(datei_bezeichnung, 30, "DATEI_BEZEICHNUNG"),
  });
}

bool gleiche_sendung(std::string_view einer, std::string_view anderer) {
  constexpr std::size_t laenge = 348, empfaenger_nutzer = 62, datei_bezeichnung = 318;  // where the fields begin
  const auto gleich = [&](std::size_t ort, std::size_t breite) {
    return einer.substr(ort, breite) == anderer.substr(ort, breite);
  };
  return einer.size() == laenge && anderer.size() == laenge && gleich(empfaenger_nutzer, 15) &&
         gleich(datei_bezeichnung, 30);
}

}  // namespace gkv::auftragssatz
