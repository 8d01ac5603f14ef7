#include "ui/pages/archiving_admin.h"

#include <set>

#include "business/admin/archiving.h"
#include "ui/kit/kit.h"

using namespace ui::kit;
using business::archiving::Archiver;
using business::archiving::ArchiveRun;
using business::archiving::RetentionInfo;

namespace ui::archiving_admin {
namespace {

std::string name_and_end(const RetentionInfo& patient) {
  return fmt::format("{}  ({})", patient.patient_name,
                     patient.retention_until ? "bis " + base::dates::shown(*patient.retention_until) : "–");
}

Text status_of(const RetentionInfo& patient) {
  if (patient.within_retention) return colored("#2e7d32", "archiviert");
  return patient.archived_on ? colored("#e01b24", "abgelaufen") : colored("#f57c00", "nicht archiviert");
}

// Rows come and go with scrolling, so the page remembers who is ticked.
class TickCell : public Check {
 public:
  explicit TickCell(std::set<std::int64_t>* ticked) : ticked_(*ticked) {
    on_change([this] {
      if (value())
        ticked_.insert(id_);
      else
        ticked_.erase(id_);
    });
  }

  void show_record(const RetentionInfo& patient) {
    id_ = patient.patient_id;
    set_label(markup::readable(name_and_end(patient)));
    set(ticked_.contains(id_));
  }

 private:
  std::set<std::int64_t>& ticked_;
  std::int64_t id_ = 0;
};

class ArchivingPage : public Page {
 public:
  ArchivingPage()
      : Page("Archivierung", "Gesetzliche Archivierung von Patientendaten (30 Jahre Aufbewahrungspflicht).") {
    patients_.add_column<TickCell>("Name", &ticked_);
    patients_.add_text("Status", status_of);
    selected_.set_sensitive(false);
    errors_.set_visible(false);
    append_to(buttons_, {selected_.suggested(), button("Alle Patienten archivieren", on(&ArchivingPage::archive_all)),
                         button("Abgelaufene löschen", on(&ArchivingPage::purge)).destructive()});
    add({row({buttons_, refresh_button(on(&ArchivingPage::refill), "Status aktualisieren")}), status_, errors_,
         heading("Aufbewahrungsstatus"),
         hint("Wählen Sie Patienten aus und klicken Sie auf „Ausgewählte archivieren”."), patients_, summary_});
  }

  void refill() override {
    background::run(
        *this, [] { return Archiver::check_retention_status(); }, on(&ArchivingPage::show_patients));
  }

 private:
  void show_patients(Result<std::vector<RetentionInfo>> read) {
    patients_.fill(std::move(read), "Keine Patienten gefunden.", "Fehler beim Prüfen: ");
    const auto all = std::ssize(patients_.records());
    const auto archived = std::ranges::count_if(patients_.records(), &RetentionInfo::within_retention);
    summary_.set(all == 0 ? ""
                          : fmt::format("{} Patienten, {} archiviert, {} ausstehend", all, archived, all - archived));
    selected_.set_sensitive(all > 0);
  }

  void archive_selected() {
    std::vector<RetentionInfo> chosen;
    for (const RetentionInfo& patient : patients_.records())
      if (ticked_.contains(patient.patient_id) && !patient.archived_on) chosen.push_back(patient);
    if (chosen.empty()) return status_.warn("Bitte wählen Sie nicht archivierte Patienten aus.");
    background::run(
        *this, {{buttons_}, &status_, "Ausgewählte archivieren…"},
        [chosen](const base::Progress& progress) {
          return Result<ArchiveRun>(Archiver::archive_selected(chosen, progress));
        },
        on(&ArchivingPage::show_run, fmt::format("von {} Patient(en) archiviert.", chosen.size())));
  }

  void archive_all() {
    background::run(
        *this, {{buttons_}, &status_, "Alle Patienten archivieren…"},
        [](const base::Progress& progress) { return Archiver::archive_all_patients(progress); },
        on(&ArchivingPage::show_run, "Datei(en) erfolgreich archiviert."));
  }

  void show_run(const std::string& after_count, const Result<ArchiveRun>& run) {
    const bool errors = run && !run->errors.empty();
    const std::string message = run ? fmt::format("{} {}", run->files.size(), after_count) : "";
    status_.report(run, message);
    if (errors) status_.warn(message);
    errors_.set(errors ? run->error_report() : "");
    errors_.set_visible(errors);
    ticked_.clear();
    refill();
  }

  void purge() {
    background::run(
        *this, {{buttons_}, &status_, "Abgelaufene löschen…"}, [] { return Archiver::purge_expired(); },
        [this](const Result<std::size_t>& deleted) {
          status_.report(deleted, fmt::format("{} abgelaufene Archivdatei(en) gelöscht.", deleted.value_or(0)),
                         "Fehler beim Löschen: ");
          refill();
        });
  }

  std::set<std::int64_t> ticked_;
  Gtk::Box& buttons_ = row({});
  Button selected_{"Ausgewählte archivieren", on(&ArchivingPage::archive_selected)};
  StatusLine status_;
  Output errors_{3};
  RecordList<RetentionInfo> patients_;
  Label summary_;
};

}  // namespace

Page* create_archiving_page(const app_state::AppState&) { return &make<ArchivingPage>(); }

}  // namespace ui::archiving_admin
