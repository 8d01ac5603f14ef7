#include "ui/pages/data_import.h"

#include "business/admin/data_import.h"
#include "ui/kit/kit.h"
#include "ui/kit/standing.h"

using namespace ui::kit;
using namespace business::data_import;

namespace ui::data_import {
namespace {

class ImportPage : public Page {
 public:
  ImportPage() : Page("Datenimport", "Importieren Sie Daten aus einem zuvor exportierten JSON-Datensatz.") {
    start_.set_sensitive(false);
    file_label_.one_line(200).set_ellipsize(Pango::EllipsizeMode::START);
    add({row({choose_, wide(file_label_)}), heading("Vorschau:"), preview_,
         row({captioned("Konfliktstrategie:", strategy_), spacer(), start_.suggested()}), status_, heading("Ergebnis:"),
         result_,
         hint(bold("Hinweise:") + "\nImportiert werden: Patienten, Mitarbeiter, Kostenträger\n"
                                  "• Weitere Entitäten (Rechnungen, Medikamente, …) werden noch nicht importiert\n"
                                  "• Die Konfliktstrategie bestimmt, was bei doppelten IDs passiert\n"
                                  "• Vorhandene Daten sollten vor dem Import gesichert werden")});
  }

 private:
  void choose() {
    choose_file(this,
                {.kind = FileRequest::Kind::open,
                 .title = "JSON-Exportdatei auswählen",
                 .filters = {{"JSON-Dateien (*.json)", {"*.json"}}}},
                on(&ImportPage::look_into));
  }

  void look_into(const std::filesystem::path& file) {
    if (file.empty()) return;
    file_ = file;
    file_label_.set(file.string());
    preview_.set("");
    result_.set("");
    background::run(
        *this, {{choose_, start_}, &status_, "Datei wird gelesen…"},
        [file](const base::Progress& progress) { return DataImporter::preview(file, progress); },
        [this](const Result<ImportPreview>& found) {
          preview_.set(found ? found->report() : "Fehler beim Lesen: " + found.error().text);
          start_.set_sensitive();
        });
  }

  void start() {
    if (!standing::allows(standing::Step::store)) return;
    result_.set("");
    background::run(
        *this, {{choose_, start_}, &status_, "Importiere Daten…"},
        [file = file_, strategy = *strategy_.chosen()](const base::Progress& progress) {
          return DataImporter::import_with_strategy(file, strategy, progress);
        },
        [this](const Result<ImportResult>& outcome) {
          if (!outcome)
            status_.failed("Fehler");
          else if (outcome->failed > 0)
            status_.warn(fmt::format("Nicht gespeicherte Datensätze: {}", outcome->failed));
          else
            status_.done("Fertig.");
          result_.set(outcome ? outcome->report() : "Fehler: " + outcome.error().text);
        });
  }

  std::filesystem::path file_;
  Button choose_{"JSON-Datei auswählen", on(&ImportPage::choose)};
  Label file_label_{colored("gray", "(keine Datei ausgewählt)")};
  Output preview_{4};
  Choice<ConflictStrategy> strategy_{{{ConflictStrategy::Skip, "Überspringen (IGNORE)"},
                                      {ConflictStrategy::Overwrite, "Überschreiben (UPDATE)"},
                                      {ConflictStrategy::AlwaysInsert, "Immer einfügen"}}};
  Button start_{"Import starten", on(&ImportPage::start)};
  StatusLine status_;
  Output result_{4};
};

}  // namespace

Page* create_data_import_page(const app_state::AppState&) { return &make<ImportPage>(); }

}  // namespace ui::data_import
