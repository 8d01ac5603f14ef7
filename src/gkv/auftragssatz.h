#pragma once

#include <string>
#include <string_view>

#include "base/result.h"

namespace gkv::auftragssatz {

// The order record that goes beside every envelope and describes it. Numbers come as text; a field that stays empty is
// written as blanks, never as zeros. The defaults are what every record of this program says.
struct Auftragssatz {
  std::string sequenz_nr = "000";
  std::string verfahren_kennung;
  std::string transfer_nummer;
  std::string verfahren_kennung_spezifikation;
  std::string absender_eigner;
  std::string absender_physikalisch;
  std::string empfaenger_nutzer;
  std::string empfaenger_physikalisch;
  std::string fehler_nummer;
  std::string fehler_massnahme;
  std::string dateiname;
  std::string datum_erstellung;
  std::string datum_uebertragung_gesendet;
  std::string datum_uebertragung_empfangen_start;
  std::string datum_uebertragung_empfangen_ende;
  std::string dateiversion = "000000";
  std::string korrektur = "0";
  std::string dateigroesse_nutzdaten;
  std::string dateigroesse_uebertragung;
  std::string zeichensatz = "I1";  // ISO-8859-1
  std::string komprimierung = "00";
  std::string verschluesselungsart = "03";
  std::string elektronische_unterschrift = "03";
  std::string satzformat;
  std::string satzlaenge;
  std::string blocklaenge;
  std::string status;
  std::string wiederholung;
  std::string uebertragungsweg;
  std::string verzoegerter_versand;
  std::string info_und_fehlerfelder;
  std::string variables_info_feld;
  std::string dateiname_physikalisch_oder_email;
  std::string datei_bezeichnung;

  // 348 bytes, without a line end.
  base::Result<std::string> kodieren() const;
};

// Whether two encoded records take the same invoice to the same office.
bool gleiche_sendung(std::string_view einer, std::string_view anderer);

}  // namespace gkv::auftragssatz
