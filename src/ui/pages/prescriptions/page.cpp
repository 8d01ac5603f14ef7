#include "ui/pages/prescriptions/page.h"

#include "business/care/prescriptions.h"
#include "db/prescription_db.h"
#include "db/remove_as_seen.h"
#include "ui/kit/kit.h"
#include "ui/kit/latest.h"
#include "ui/kit/new_day.h"
#include "ui/kit/photo.h"
#include "ui/pages/prescriptions/dialogs.h"

using namespace ui::kit;
using db::prescription_db::PrescriptionDb;
using models::prescription::Prescription;
using models::prescription::PrescriptionStatus;
using Line = models::prescription::PrescriptionSummary;

namespace ui::prescriptions {
namespace {

constexpr char one_more[] = "Nutzung um 1 erhöhen", one_less[] = "Nutzung um 1 verringern";

enum class Kind { information, warning, error };

void show_dialog(Gtk::Widget* owner, const std::string& title, const std::string& message, Kind kind = Kind::error) {
  const char* mark = kind == Kind::error ? "-CAUTION- " : kind == Kind::warning ? "-Warning- " : "";
  show_message(owner, fmt::format("==MSG> {}{}", mark, title), message);
}

Text status_tag(const Line& line) {
  switch (line.status) {
    case PrescriptionStatus::UsedUp:
      return tag("#FFB000", "[WRN]");
    case PrescriptionStatus::Expired:
      return tag("#FF4444", "[CRT]");
    case PrescriptionStatus::Cancelled:
      return tag("#888888", "[--]");
    default:
      return tag("#66bb6a", "Aktiv");
  }
}

Text period(const Line& line) {
  return base::dates::shown(line.issued_date) + " - " + base::dates::shown(line.valid_until).erase(6, 2);
}

Text days_left(const Line& line) {
  return fmt::format("{}T", base::dates::days_between(base::dates::today(), line.valid_until));
}

Text usage(const Line& line) { return fmt::format("{}/{}", line.quantity_used, line.quantity_approved); }

class PrescriptionsPage : public Page {
 public:
  PrescriptionsPage() : Page("Verordnungen") {
    const auto more = on(&PrescriptionsPage::count, +1), less = on(&PrescriptionsPage::count, -1);
    list_.make_selectable();
    list_.add_menu("PATIENT", &Line::patient_name,
                   {{"Bearbeiten", on(&PrescriptionsPage::edit)},
                    {"Löschen", on(&PrescriptionsPage::ask_to_remove)},
                    {"+1 Verbrauch", more, {}, one_more},
                    {"−1 Verbrauch", less, {}, one_less}});
    list_.add_text("STATUS", status_tag);
    list_.add_text("TYP", &Line::prescription_type);
    list_.add_text("ZEITRAUM", period);
    list_.add_number("REST", days_left);
    list_.add_number("VERBRAUCH", usage);
    list_.add_buttons("AKTION", {{"+", more, {}, one_more}, {"−", less, {}, one_less}});
    add({row({new_button("Neu", on(&PrescriptionsPage::create)), refresh_button(on(&PrescriptionsPage::refill)), scan_,
              wide(search_), button("Suchen", on(&PrescriptionsPage::search)),
              button("Alle", on(&PrescriptionsPage::show_all, 0))}),
         // If the rows moved when a warning or a failure comes or goes, a second "+" would count for somebody else.
         row({overdue_, expiring_}, Gap::wide), list_, status_,
         button("Muster-16 PDF exportieren", on(&PrescriptionsPage::export_pdf))});
    refill_each_day(*this);
  }

  void refill() override { refresh_prescription_list(searched_); }

 private:
  // The register of a few years takes too long for the main thread.
  void refresh_prescription_list(const std::string& search, std::int64_t changed = 0) {
    searched_ = search;
    reading_.run(
        *this, [search] { return business::prescriptions::read_register(search, base::dates::today()); },
        on(&PrescriptionsPage::show_register, changed));
  }

  void show_register(std::int64_t changed, Result<business::prescriptions::Register> found) {
    overdue_.clear();
    expiring_.clear();
    if (!found) return list_.show_failure("Fehler: " + found.error().text);
    list_.fill(std::move(found->lines), "Keine Verordnungen gefunden.");
    if (changed) list_.turn_to(changed);
    if (found->overdue > 0) overdue_.alert(bold(fmt::format("{} abgelaufene Verordnung(en)!", found->overdue)));
    if (found->expiring > 0)
      expiring_.warn(bold(fmt::format("{} Verordnung(en) laufen in 14 Tagen ab", found->expiring)));
    else
      expiring_.done("Alle Verordnungen sind aktuell.");
  }

  void search() { refresh_prescription_list(search_.typed()); }

  // Also after a change: a search could hide what was changed.
  void show_all(std::int64_t changed) {
    search_.set("");
    refresh_prescription_list("", changed);
  }

  // As it is stored now; nothing, after a message, where it cannot be had.
  std::optional<Prescription> load(const Line& line) {
    const auto found = with_store(&PrescriptionDb::get_by_id, line.id);
    if (!found) show_dialog(this, "Datenbankfehler", found.error().text);
    if (found && !*found) {
      show_dialog(this, "Fehler", "Verordnung nicht gefunden.");
      refill();
    }
    return found.value_or(std::nullopt);
  }

  void create() {
    const auto today = base::dates::today();
    show_prescription_dialog(*this, {.issued_date = today, .valid_until = today, .quantity_approved = 1},
                             on(&PrescriptionsPage::show_all));
  }

  void edit(const Line& line) {
    if (const auto prescription = load(line))
      show_prescription_dialog(*this, *prescription, on(&PrescriptionsPage::show_all));
  }

  void ask_to_remove(const Line& line) {
    const auto prescription = load(line);
    if (!prescription) return;
    ask_to_delete(this,
                  fmt::format("Verordnung „{}“ vom {} für {} wirklich löschen?", prescription->prescription_type,
                              base::dates::shown(prescription->issued_date), line.patient_name),
                  on(&PrescriptionsPage::remove, *prescription));
  }
  void remove(const Prescription& prescription) {
    status_.report(db::remove_as_seen(prescription, &PrescriptionDb::get_by_id, &PrescriptionDb::remove), {},
                   "Nicht gelöscht: ");
    list_.keep_order();
    refill();
  }

  void count(int delta, const Line& line) {
    status_.report(with_store(&PrescriptionDb::increment_usage, line.id, delta), {}, "Nicht gezählt: ");
    // The same rows stay, or a second click would count for somebody else.
    list_.keep_order();
    refresh_prescription_list(searched_, line.id);
  }

  void export_pdf() {
    if (!list_.selected())
      return show_dialog(this, "Hinweis", "Bitte zuerst eine Verordnung in der Liste anklicken.", Kind::warning);
    const auto prescription = load(*list_.selected());
    if (!prescription) return;
    const auto name = business::prescriptions::export_muster16(*prescription);
    if (!name) return show_dialog(this, "PDF-Fehler", "Fehler beim Erstellen des PDF: " + name.error().text);
    show_dialog(this, "PDF exportiert", "Muster-16 PDF gespeichert als:\n" + *name, Kind::information);
  }

  void begin_scan() {
    background::run(*this, {{scan_}}, business::ocr::check_tesseract_available, on(&PrescriptionsPage::choose_picture));
  }

  void choose_picture(const Result<bool>& available) {
    if (!available.value_or(false))
      return show_message(this, "OCR nicht verfügbar",
                          "Installieren Sie Tesseract: sudo apt install tesseract-ocr tesseract-ocr-deu");
    choose_file(this,
                {.kind = FileRequest::Kind::open,
                 .title = "Rezeptbild zum Scannen auswählen",
                 .filters = {{"Bilddateien (*.png, *.jpg, *.tiff)", {"*.png", "*.jpg", "*.jpeg", "*.tiff", "*.tif"}}},
                 .accept = "Scannen"},
                on(&PrescriptionsPage::scan));
  }

  void scan(const std::filesystem::path& picture) {
    background::run(
        *this, {{scan_}, &status_, "Das Rezept wird gelesen …"},
        [picture](const base::Progress& progress) {
          const auto copy = take(upright_copy(picture));
          const auto result = business::ocr::scan_prescription(copy.value_or(picture), progress.stop);
          std::error_code gone;
          if (copy) std::filesystem::remove(*copy, gone);
          return result;
        },
        on(&PrescriptionsPage::show_scan));
  }

  void show_scan(const Result<business::ocr::OCRResult>& result) {
    if (!result) return show_dialog(this, "OCR-Fehler", result.error().text);
    show_ocr_result_dialog(*this, *result, on(&PrescriptionsPage::show_all));
  }

  TextField search_{"Suche (Patient, ICD-10, Arzt)", 25};
  Button scan_{"Rezept scannen", on(&PrescriptionsPage::begin_scan)};
  StatusLine overdue_, expiring_, status_;
  RecordList<Line> list_;
  std::string searched_;  // what the list was found by, whatever has been typed since
  background::Latest reading_;
};

}  // namespace

Page* create_prescriptions_page(const app_state::AppState&) { return &make<PrescriptionsPage>(); }

}  // namespace ui::prescriptions
