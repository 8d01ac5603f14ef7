#include "ui/pages/data_export.h"

#include "base/files.h"
#include "business/admin/data_export.h"
#include "data_dir.h"
#include "platform_utils.h"
#include "ui/kit/kit.h"
#include "ui/kit/standing.h"

using namespace ui::kit;
using namespace business::data_export;

namespace ui::data_export {
namespace {

class ExportPage : public Page {
 public:
  ExportPage() : Page("Datenexport", "Exportieren Sie ausgewählte Daten als JSON oder CSV.") {
    std::vector<Items> rows;
    for (const Kind& kind : kinds) {
      if (checks_.size() % 4 == 0) rows.emplace_back();
      rows.back().push_back(checks_.emplace_back(kind.type, &make<Check>(kind.label)).second);
    }
    tick_all(true);
    add({captioned("Exportformat:", narrow(format_)), heading("Zu exportierende Daten:"), grid(rows),
         row({button("Alle auswählen", on(&ExportPage::tick_all, true)),
              button("Alle abwählen", on(&ExportPage::tick_all, false)), spacer(), open_, start_.suggested()}),
         status_, heading("Ergebnis:"), result_,
         hint(bold("Hinweis:") + "\nJSON: Alle ausgewählten Daten in einer Datei.\n"
                                 "CSV: Pro Entität eine eigene CSV-Datei.\n"
                                 "Für eine Voll-Sicherung bitte die \"Datensicherung\"-Seite verwenden.")});
  }

 private:
  void tick_all(bool ticked) {
    for (const auto& [type, check] : checks_) check->set(ticked);
  }

  void start() {
    std::vector<EntityType> chosen;
    for (const auto& [type, check] : checks_)
      if (check->value()) chosen.push_back(type);
    if (chosen.empty()) return result_.set("Bitte wählen Sie mindestens eine Entität aus.");
    if (!standing::allows(standing::Step::open_page)) return;
    result_.set("");
    const auto work = [chosen, format = *format_.chosen()](const base::Progress& progress) {
      const auto begun = [&](const std::string&, std::size_t step, std::size_t steps) {
        progress.report(step - 1, steps);
      };
      return DataExporter::export_selected(chosen, format, DataExporter::usual_path(format), begun, progress.stop);
    };
    background::run(*this, {{start_, open_}, &status_, "Export läuft…"}, work, on(&ExportPage::show_outcome));
  }

  void show_outcome(const Result<ExportResult>& outcome) {
    outcome ? status_.done("Fertig") : status_.failed("Fehler");
    result_.set(outcome ? outcome->report() : "Export fehlgeschlagen: " + outcome.error().text);
  }

  void open_folder() {
    const auto folder = data_dir::folder() / export_folder;
    status_.report(
        base::files::make_folder(folder).and_then([&] { return platform_utils::open_in_system_app(folder); }));
  }

  Choice<ExportFormat> format_{
      {{ExportFormat::Json, "JSON (eine Datei)"}, {ExportFormat::Csv, "CSV (eine Datei pro Entität)"}}};
  std::vector<std::pair<EntityType, Check*>> checks_;
  Button start_{"Export starten", on(&ExportPage::start)};
  Button open_{"Export-Ordner öffnen", on(&ExportPage::open_folder)};
  StatusLine status_;
  Output result_;
};

}  // namespace

Page* create_data_export_page(const app_state::AppState&) { return &make<ExportPage>(); }

}  // namespace ui::data_export
