#include "ui/pages/news.h"

#include <filesystem>

#include "base/environment.h"
#include "base/text.h"
#include "ui/kit/kit.h"
#include "version.h"

using namespace ui::kit;

namespace ui::news {
namespace {

constexpr char notes[] = R"(# Neuigkeiten für die Belegschaft

## Neu: Pflege-Recht 2026/2027 (in Entwicklung)
- Pflegesachleistung und Entlastungsbetrag werden mit den Beträgen gerechnet, die seit 2025 gelten. Spätere Änderungen des Gesetzes sind noch nicht eingearbeitet.
- Verhinderungs- und Kurzzeitpflege teilen sich einen Jahresbetrag von 3.539 €.

## Aktuelle Version 0.1.5.8
### Im Büro
- Kostenträger: Wer einen speichert, teilt ihn mit anderen Installationen; „Empfangene importieren“ holt deren Kostenträger. Notizen und Vereinbarungen bleiben hier.
- Pinnwand: Angebote und Gesuche in 16 Kategorien schreiben, veröffentlichen und vom Server laden.
- Website: Mit einem Passkey meldet das Programm neue Treffer zu Ihren Einträgen; es fragt alle fünf Minuten nach.
### Noch nicht enthalten
- P2P-Sync: „Sync starten“ speichert seine Einstellungen, tauscht aber keine Daten aus. Es ersetzt kein Backup.

## Tipps für den Alltag
- Die Suche unten in der Sidebar (Strg+F) findet jede Seite auch, wenn sie ausgeblendet ist.
- Der globale Patient bleibt gewählt, wenn Sie die Seite wechseln.
- Ein Formular speichert nur mit „Speichern“; Esc und „Abbrechen“ verwerfen die Eingabe.
- In der Menüverwaltung blenden Sie Seiten aus, die Sie nicht brauchen.

## Datenschutz & Sicherheit
- Ihre Daten liegen in einer Datenbank auf diesem Rechner. Patientendaten verlassen ihn über Dienste, die Sie einrichten (Kassen, Telematik, Adresssuche), und über Ihre Exporte; die Webkarte lädt ihre Ausschnitte aus dem Internet.
- Geteilte Kostenträger kann auch der Betreiber des Servers lesen. Das Teilen lässt sich auf der Seite „P2P-Sync“ ausschalten.

## Ältere Versionen
- Zu älteren Versionen gibt es keine Hinweise.
)";

// Only how a line begins means something.
Item line_of(const std::string& line) {
  if (line.starts_with("### ")) return heading(line.substr(4));
  if (line.starts_with("## ")) return heading(rich("<big>{}</big>", line.substr(3)));
  if (line.starts_with("# ")) return nullptr;
  if (line.starts_with("- ")) return row({at_top(text("•")), wide(text(line.substr(2)))});
  return text(line);
}

struct NewsPage : Page {
  NewsPage() {
    Items lines;
    for (const std::string& line : base::text::listed(notes, '\n')) lines.push_back(line_of(line));
    add_head(nullptr, "Neuigkeiten", text(colored("#1a73e8", fmt::format("Version {}", version::number))).one_line(),
             "Was es Neues gibt — direkt in der App, auch offline lesbar.");
    add({scrolled(column(lines))});
  }
};

}  // namespace

Page* create_news_page(const app_state::AppState&) { return &make<NewsPage>(); }

bool running_in_flatpak() {
  std::error_code unreadable;
  if (std::filesystem::exists("/.flatpak-info", unreadable)) return true;
  return base::environment::value("KX_FAKE_FLATPAK") == "1";
}

}  // namespace ui::news
