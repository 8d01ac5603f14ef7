#include "ui/pages/dta.h"

#include "base/numbers.h"
#include "base/text.h"
#include "business/billing/dta_export.h"
#include "business/billing/payer_keys.h"
#include "platform_utils.h"
#include "ui/kit/enter.h"
#include "ui/kit/images.h"
#include "ui/kit/kit.h"
#include "ui/kit/new_day.h"

using namespace ui::kit;
using namespace business;

namespace ui::dta {
namespace {

Gtk::Image* picture() { return utils::load_image("picture/Kestrowandelin-twin-red-cross.png", 72); }

class ExportTab : public View {
 public:
  ExportTab() {
    Gtk::Box& fields = column({row({captioned("Monat (1-12):", month_), captioned("Jahr:", year_)}, Gap::wide),
                               captioned("Kostenträger (IK):", ik_)});
    add({row({wide(as_form(fields, check_, AtEnd::lead)), picture()}),
         hint("Der Export zählt alle Leistungen des Monats außer den privaten, jede mit 50 Cent je Minute. Preise, "
              "Punktwerte und Höchstbeträge berücksichtigt er nicht: Seine Summe ist nicht die der Rechnungen."),
         buttons_, status_, log_});
  }

  void refill() override { current_.follow(); }

 private:
  // Starts the log anew, and the work where the month exists.
  void run(std::function<dta_export::Outcome(date::year_month, const base::Progress&)> work) {
    const auto month = dta_export::month_from(month_.typed(), year_.typed(), current_.filled() / 1);
    log_.set(month ? "" : "Ungültiges Datum.");
    if (!month) return;
    background::run(
        *this, {{buttons_}, &status_, "Bitte warten …"},
        [work, month](const base::Progress& progress) { return Result<dta_export::Outcome>(work(*month, progress)); },
        on(&ExportTab::show_outcome));
  }

  void check() {
    run([](date::year_month month, const base::Progress&) { return dta_export::Outcome{dta_export::check(month)}; });
  }

  void export_month() {
    run([ik = ik_.trimmed()](date::year_month month, const base::Progress& progress) {
      return dta_export::export_month(month, ik, progress);
    });
  }

  void show_outcome(const Result<dta_export::Outcome>& outcome) {
    if (!status_.report(outcome)) return;
    log_.set(outcome->log);
    if (outcome->exported == 0) return;
    auto* window = new Dialog(this, "DTA-Export abgeschlossen");
    window->add({row({picture(), text(rich("<b>DTA-Export abgeschlossen</b>\n\n{} Datei(en) erfolgreich exportiert.\n"
                                           "{} Fehler.\n"
                                           "<span size='small'>Verschlüsselt mit RSA-2048 + AES-256-GCM.</span>",
                                           outcome->exported, outcome->errors))},
                     Gap::wide)});
    window->add_buttons({window->close_button("OK")});
    window->set_resizable(false);
    windows::present(window);
  }

  DigitsField month_{"1-12", 4}, year_{"2026", 6};
  CurrentMonth current_{month_, year_};
  TextField ik_{"Alle (leer lassen)", 20};
  Button check_{"Prüfen", on(&ExportTab::check)};
  Gtk::Box& buttons_ = row({check_, button("DTA exportieren", on(&ExportTab::export_month)).suggested()});
  StatusLine status_;
  Output log_;
};

class KeysTab : public View {
 public:
  KeysTab() {
    payer_.on_enter(on(&KeysTab::load));
    payer_.signal_changed().connect(on(&KeysTab::forget));
    add({row({captioned("Kostenträger:", payer_), button("Kostenträger laden", on(&KeysTab::load))}),
         scrolled(at_top(status_)), hint("─── Aktionen ───"), actions_, log_});
  }

  void refill() override {
    if (!loaded_) return;
    const auto found = payer_keys::describe(payer_id_);
    status_.set(found ? rich("<b>{}</b>\n{}", found->title, found->text)
                      : Text("Datenbankfehler: " + found.error().text));
  }

 private:
  void load() {
    payer_id_ = base::numbers::parse<std::int64_t>(payer_.typed());
    loaded_ = true;
    refill();
  }

  // Or a key would go to the payer whose number has just been replaced.
  void forget() {
    payer_id_.reset();
    loaded_ = false;
    status_.set("");
  }

  bool has_payer(const std::string& advice = "") {
    if (!payer_id_) log_.add_line("Bitte zuerst einen Kostenträger auswählen" + advice + ".");
    return payer_id_.has_value();
  }

  void ask_to_generate() {
    if (!has_payer(" (ID eingeben und 'Kostenträger laden')")) return;
    const auto imported = payer_keys::has_imported_key(*payer_id_);
    if (!imported) return log_.add_line("Datenbankfehler: " + imported.error().text);
    if (!*imported) return generate(*payer_id_);
    ask(this,
        {"Importierten Schlüssel ersetzen?",
         fmt::format("Für den Kostenträger #{} ist ein importierter Schlüssel aktiv. Ein neues Schlüsselpaar schaltet "
                     "ihn ab, und der Kostenträger kann die nächsten Dateien nicht öffnen.",
                     *payer_id_),
         "Ersetzen", "Abbrechen"},
        on(&KeysTab::generate, *payer_id_));
  }

  void generate(std::int64_t id) {
    log_.add_line("Generiere RSA-2048 Schlüsselpaar ...");
    background::run(
        *this, {{actions_}}, [id] { return Result<payer_keys::Outcome>(payer_keys::generate(id)); },
        on(&KeysTab::tell));
  }

  void choose_import() {
    if (!has_payer()) return;
    choose_file(this,
                {.kind = FileRequest::Kind::open,
                 .title = "Öffentlichen RSA-Schlüssel importieren",
                 .filters = {{"PEM-Dateien (*.pem)", {"*.pem", "*.key", "*.pub"}, {"application/x-pem-file"}}},
                 .accept = "Importieren",
                 .cancelled = on(&KeysTab::tell, payer_keys::Outcome{"Import abgebrochen."})},
                on(&KeysTab::import_key, *payer_id_));
  }

  void import_key(std::int64_t id, const std::filesystem::path& file) { tell(payer_keys::import_public_key(id, file)); }

  void export_key() {
    if (has_payer()) tell(payer_keys::export_public_key(*payer_id_));
  }

  void ask_to_remove() {
    if (!has_payer()) return;
    ask(this,
        {"Schlüssel löschen?",
         fmt::format("Sind Sie sicher? Alle Schlüssel des Kostenträgers #{} werden gelöscht.", *payer_id_), "Yes",
         "No"},
        on(&KeysTab::remove, *payer_id_));
  }

  void remove(std::int64_t id) { tell(payer_keys::delete_all(id)); }

  void tell(const Result<payer_keys::Outcome>& outcome) {
    log_.add_line(outcome ? std::string(base::text::trim(outcome->log)) : outcome.error().text);
    refill();
    if (outcome && outcome->success) show_message(this, outcome->success->title, outcome->success->text);
  }

  bool loaded_ = false;
  std::optional<std::int64_t> payer_id_;
  DigitsField payer_{"Kostenträger-ID", 8};
  Label status_;
  Gtk::Box& actions_ = row({button("RSA-Schlüsselpaar generieren", on(&KeysTab::ask_to_generate)),
                            button("Public Key importieren", on(&KeysTab::choose_import)),
                            button("Public Key exportieren", on(&KeysTab::export_key)),
                            button("Schlüssel löschen", on(&KeysTab::ask_to_remove)).destructive()});
  Output log_;
};

class FilesTab : public View {
 public:
  FilesTab() {
    add({hint("Hier werden exportierte DTA-Dateien (.enc) im Arbeitsverzeichnis angezeigt.\n"
              "Diese Dateien enthalten die verschlüsselten Abrechnungsdaten."),
         row({refresh_button(on(&FilesTab::refill)), button("Verzeichnis öffnen", on(&FilesTab::open_folder))}),
         status_, files_});
  }

  void refill() override { files_.fill(dta_export::exported_files(), "Keine exportierten DTA-Dateien gefunden."); }

 private:
  static Item card(const dta_export::ExportedFile& file) {
    return text(rich("<b>{}</b>  <span size='small'>({})</span>", file.name,
                     file.size ? fmt::format("{} Bytes", *file.size) : ""));
  }

  void open_folder() { status_.report(platform_utils::open_in_system_app(".")); }

  CardList<dta_export::ExportedFile> files_{card};
  StatusLine status_;
};

class DtaPage : public Page {
 public:
  DtaPage()
      : Page("DTA-Schnittstelle",
             "DTA-Schnittstelle (§ 302 SGB V / § 105 SGB XI) — Elektronische Datenübertragung für die Abrechnung mit "
             "Kranken- und Pflegekassen.\nVerschlüsselt mit RSA-2048 + AES-256-GCM nach GKV-Spitzenverband-Standard.") {
    add({tabs_.with({{"DTA-Export", make<ExportTab>()},
                     {"Schlüsselverwaltung", make<KeysTab>()},
                     {"Exportierte Dateien", make<FilesTab>()}})});
  }

  void refill() override { tabs_.refill(); }

 private:
  Tabs tabs_;
};

}  // namespace

Page* create_dta_page(const app_state::AppState&) { return &make<DtaPage>(); }

}  // namespace ui::dta
