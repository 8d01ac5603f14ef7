#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "base/enums.h"

// A channel's state is never set: it follows from the steps that were recorded for the channel.
namespace models::rueckmelde {

template <class Enum>
struct Benennung {
  Enum value;
  const char* code;
  const char* label;
};

// How far an invoice has come on its way to an office.
enum class Kanalzustand : std::uint8_t {
  angelegt,
  versandbereit,
  sende_blockiert,
  in_uebertragung,
  transport_fehlgeschlagen,
  zugestellt,
  angenommen,
  inhalt_abgelehnt,
  verarbeitet,
  status_anfrage_offen,
  abgeschlossen,
  fehlgeschlagen_endgueltig
};

constexpr auto table_of(Kanalzustand) {
  using Row = Benennung<Kanalzustand>;
  using enum Kanalzustand;
  return std::array{
      Row{angelegt, "angelegt", "Angelegt"},
      Row{versandbereit, "versandbereit", "Versandbereit"},
      Row{sende_blockiert, "sende_blockiert",
          "Senden blockiert — Zertifikat/Schlüssel der Kasse ergänzen oder aktualisieren"},
      Row{in_uebertragung, "in_uebertragung", "In Übertragung"},
      Row{transport_fehlgeschlagen, "transport_fehlgeschlagen", "Übertragung fehlgeschlagen — Wiederholung geplant"},
      Row{zugestellt, "zugestellt", "Zugestellt"},
      Row{angenommen, "angenommen", "Angenommen (Quittung)"},
      Row{inhalt_abgelehnt, "inhalt_abgelehnt", "Inhalt zurückgewiesen"},
      Row{verarbeitet, "verarbeitet", "Verarbeitet (Nutzdatenrückmeldung)"},
      Row{status_anfrage_offen, "status_anfrage_offen", "Statusabfrage offen"},
      Row{abgeschlossen, "abgeschlossen", "Abgeschlossen"},
      Row{fehlgeschlagen_endgueltig, "fehlgeschlagen_endgueltig",
          "Endgültig fehlgeschlagen — manuelle Klärung erforderlich"},
  };
}

// A step on that way,
enum class Aktion : std::uint8_t {
  erstellt,
  validiert,
  verpackt,
  gesendet,
  erneut_gesendet,
  archiviert,
  quittung_gesendet,
  quittung_empfangen,
  empfangen,
  entschluesselt,
  status_abgefragt,
  server_angenommen,
  nutzdaten_bestaetigt,
  zertifikat_fehler,
  technischer_fehler
};

constexpr auto table_of(Aktion) {
  using Row = Benennung<Aktion>;
  using enum Aktion;
  return std::array{
      Row{erstellt, "erstellt", "Rechnung und Auftrag angelegt"},
      Row{validiert, "validiert", "Formalprüfung durchgeführt"},
      Row{verpackt, "verpackt", "Datenschützenden Umschlag gebaut"},
      Row{gesendet, "gesendet", "An die Übermittlung übergeben"},
      Row{erneut_gesendet, "erneut_gesendet", "Nach Transportstörung erneut gesendet"},
      Row{archiviert, "archiviert", "Im Archiv abgelegt"},
      Row{quittung_gesendet, "quittung_gesendet", "Empfangsbestätigung zurückgesendet"},
      Row{quittung_empfangen, "quittung_empfangen", "Empfangsbestätigung eingegangen"},
      Row{empfangen, "empfangen", "Datei empfangen"},
      Row{entschluesselt, "entschluesselt", "Umschlag entschlüsselt"},
      Row{status_abgefragt, "status_abgefragt", "Status abgefragt"},
      Row{server_angenommen, "server_angenommen", "Von der Annahmestelle angenommen"},
      Row{nutzdaten_bestaetigt, "nutzdaten_bestaetigt", "Nutzdatenrückmeldung ausgewertet"},
      Row{zertifikat_fehler, "zertifikat_fehler", "Zertifikatsproblem — Senden blockiert"},
      Row{technischer_fehler, "technischer_fehler", "Technischer Fehler — Zustand unverändert"},
  };
}

// and how it went.
enum class Ergebnis : std::uint8_t { erfolgreich, fehl_geschlagen, ignoriert, technischer_fehler };

constexpr auto table_of(Ergebnis) {
  using Row = Benennung<Ergebnis>;
  using enum Ergebnis;
  return std::array{
      Row{erfolgreich, "erfolgreich", "erfolgreich"},
      Row{fehl_geschlagen, "fehl_geschlagen", "fehlgeschlagen"},
      Row{ignoriert, "ignoriert", "ignoriert"},
      Row{technischer_fehler, "technischer_fehler", "technischer Fehler"},
  };
}

template <base::enums::Tabled Enum>
constexpr const char* bezeichnung(Enum wert) {
  return base::enums::row_of(wert).label;
}

struct RueckmeldeEintrag {
  Ergebnis ergebnis;
  Aktion aktion;

  bool operator==(const RueckmeldeEintrag&) const = default;
};

// Where a history leads. A step that does not fit the state it meets changes nothing.
Kanalzustand ableiten(std::span<const RueckmeldeEintrag> historie);

// The same, but a transport that has failed five times has failed for good.
Kanalzustand uebersichtszustand(std::span<const RueckmeldeEintrag> historie, std::int64_t versuche);

}  // namespace models::rueckmelde
