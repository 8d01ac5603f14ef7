#include "models/rueckmelde.h"

namespace models::rueckmelde {
namespace {

using enum Kanalzustand;
using enum Aktion;
constexpr Ergebnis erfolgreich = Ergebnis::erfolgreich;
constexpr Ergebnis fehl_geschlagen = Ergebnis::fehl_geschlagen;

struct Uebergang {
  Kanalzustand von;
  Aktion aktion;
  Ergebnis ergebnis;
  Kanalzustand nach;
};

constexpr Uebergang uebergaenge[] = {
    {angelegt, verpackt, erfolgreich, versandbereit},
    {versandbereit, gesendet, erfolgreich, in_uebertragung},
    {in_uebertragung, gesendet, fehl_geschlagen, transport_fehlgeschlagen},
    {in_uebertragung, server_angenommen, erfolgreich, zugestellt},
    {in_uebertragung, server_angenommen, fehl_geschlagen, transport_fehlgeschlagen},
    {transport_fehlgeschlagen, erneut_gesendet, erfolgreich, in_uebertragung},
    {transport_fehlgeschlagen, status_abgefragt, erfolgreich, status_anfrage_offen},
    {zugestellt, quittung_empfangen, erfolgreich, angenommen},
    {zugestellt, quittung_empfangen, fehl_geschlagen, inhalt_abgelehnt},
    {zugestellt, nutzdaten_bestaetigt, erfolgreich, verarbeitet},
    {zugestellt, status_abgefragt, erfolgreich, status_anfrage_offen},
    {angenommen, nutzdaten_bestaetigt, erfolgreich, verarbeitet},
    {inhalt_abgelehnt, archiviert, erfolgreich, abgeschlossen},
    {verarbeitet, archiviert, erfolgreich, abgeschlossen},
};

Kanalzustand weiter(Kanalzustand zustand, RueckmeldeEintrag eintrag) {
  if (eintrag.aktion == zertifikat_fehler && eintrag.ergebnis == fehl_geschlagen) return sende_blockiert;
  for (const Uebergang& uebergang : uebergaenge)
    if (uebergang.von == zustand && uebergang.aktion == eintrag.aktion && uebergang.ergebnis == eintrag.ergebnis)
      return uebergang.nach;
  return zustand;
}

}  // namespace

Kanalzustand ableiten(std::span<const RueckmeldeEintrag> historie) {
  Kanalzustand zustand = angelegt;
  for (const RueckmeldeEintrag eintrag : historie) zustand = weiter(zustand, eintrag);
  return zustand;
}

Kanalzustand uebersichtszustand(std::span<const RueckmeldeEintrag> historie, std::int64_t versuche) {
  const Kanalzustand zustand = ableiten(historie);
  return zustand == transport_fehlgeschlagen && versuche >= 5 ? fehlgeschlagen_endgueltig : zustand;
}

}  // namespace models::rueckmelde
