#include "ui/pages/report_admin.h"

#include <memory>
#include <tuple>
#include <unordered_map>

#include "base/numbers.h"
#include "base/text.h"
#include "business/care/reporting.h"
#include "db/patient_db.h"
#include "db/remove_as_seen.h"
#include "db/report_db.h"
#include "models/person.h"
#include "ui/kit/enter.h"
#include "ui/kit/kit.h"
#include "ui/kit/latest.h"
#include "ui/kit/new_day.h"
#include "ui/shared/patient_drop_down.h"

using namespace ui::kit;
using namespace models::report;
using app_state::AppState;
using business::reporting::ReportEngine;
using db::patient_db::PatientDb;
using db::report_db::ReportDb;
using ui::patient_drop_down::PatientDropDown;

namespace ui::report_admin {
namespace {

class GeneratorTab : public View {
 public:
  explicit GeneratorTab(const AppState& state) : state_(state) {
    add({as_form(column({row({captioned("Typ:", type_.on_change(on(&GeneratorTab::show_patient))),
                              captioned("Format:", format_)},
                             Gap::wide),
                         row({captioned("Von:", from_), captioned("Bis:", to_),
                              captioned("Patient:", patient_.on_change(on(&GeneratorTab::choose_patient)))},
                             Gap::wide)}),
                 generate_),
         row({generate_.suggested(), export_,
              refresh_button(on(&GeneratorTab::show_history), "Verlauf aktualisieren")}),
         status_, preview_, heading("Bisher generierte Berichte:"), history_});
    for (DateField* day : {&from_, &to_}) day->signal_changed().connect(on(&GeneratorTab::lock_outdated));
    export_.set_sensitive(false);
    preview_.view().set_wrap_mode(Gtk::WrapMode::NONE);
    preview_.set_policy(Gtk::PolicyType::AUTOMATIC, Gtk::PolicyType::AUTOMATIC);
    history_.fit_rows(120);
  }

  void refill() override {
    current_.follow();
    if (const auto listed = patient_.refill(); !listed) status_.failed(listed.error().text);
    if (const auto global = state_.get_current_patient_id()) wanted_patient_ = global;
    show_patient();
    show_history();
  }

 private:
  using Report = std::shared_ptr<const ReportData>;  // a worker reads it, too
  // What a report is about: the patient, the kind and the period.
  using Subject = std::tuple<std::optional<std::int64_t>, std::optional<ReportType>, std::string, std::string>;
  struct Exported {
    GeneratedReport file;
    Result<std::int64_t> in_history;
  };

  static Item history_card(const GeneratedReport& file) {
    return text(fmt::format("{} · {} · {} ({} Bytes)", base::dates::shown(file.created_at), file.report_type,
                            file.format, file.file_size));
  }

  void fill_period(date::year_month month) {
    from_.set(month / 1);
    to_.set(month / date::last);
  }

  void show_history() {
    history_.fill(with_store(&ReportDb::get_generated_reports, 20), "Noch keine Berichte generiert.",
                  "Datenbankfehler: ");
  }

  // "Alle Patienten" leaves the global patient alone.
  void choose_patient() {
    wanted_patient_ = patient_.patient();
    lock_outdated();
    if (wanted_patient_) state_.set_current_patient_id(*wanted_patient_);
  }

  void show_patient() {
    const bool everybody = covers_everybody(type_.chosen().value_or(ReportType()));
    patient_.set_sensitive(!everybody);
    patient_.select(everybody ? std::nullopt : wanted_patient_);
    lock_outdated();
  }

  Subject subject() const { return {patient_.patient(), type_.chosen(), from_.typed(), to_.typed()}; }
  // The file would hold something else than the page says. Nobody's report may stand under another name.
  void lock_outdated() {
    if (subject() == reported_) return;
    export_.set_sensitive(false);
    if (std::get<0>(reported_) != patient_.patient()) preview_.set("");
  }

  Result<ReportParams> params() const {
    return attempt([&] {
      take(from_.optional_value());  // without a first day, the period has no beginning
      take(to_.value());
      return ReportParams{patient_.patient(), from_.trimmed(), to_.trimmed(), take(format_.value()),
                          take(type_.value())};
    });
  }

  void generate() {
    const auto wanted = params();
    reported_ = subject();
    if (!wanted) return show_report(tl::unexpected(wanted.error()));
    // Even to forget a million rows takes its time, so the worker does that, too.
    auto work = [wanted = *wanted, before = std::move(report_)](const base::Progress& progress) mutable {
      before.reset();
      return ReportEngine::generate(wanted, progress);
    };
    background::run(*this, {{generate_, export_}, &status_, "Bericht wird erstellt …"}, std::move(work),
                    on(&GeneratorTab::show_report));
  }

  void show_report(Result<ReportData> report) {
    const bool still_wanted = subject() == reported_;
    export_.set_sensitive(report && still_wanted);
    if (!still_wanted)
      return preview_.set("Typ, Zeitraum oder Patient wurden geändert. Bitte generieren Sie den Bericht neu.");
    if (!report) return preview_.set("Fehler:\n" + report.error().text);
    preview_.set(business::reporting::preview_text(*report, 500));
    report_ = std::make_shared<const ReportData>(std::move(*report));
  }

  void export_report() {
    const auto work = [report = report_, format = *format_.chosen()] {
      return ReportEngine::export_to_data_folder(*report, format, base::dates::now())
          .map([](const GeneratedReport& file) {
            return Exported{file, with_store(&ReportDb::save_generated_report, file)};
          });
    };
    background::run(*this, {{generate_, export_}, &status_, "Bericht wird exportiert …"}, work,
                    on(&GeneratorTab::show_export));
  }

  void show_export(const Result<Exported>& exported) {
    lock_outdated();
    if (!exported) return preview_.set("Export-Fehler:\n" + exported.error().text);
    const auto& [file, in_history] = *exported;
    preview_.set(fmt::format("Bericht exportiert:\nDatei: {}\nGröße: {} Bytes\nFormat: {}", file.file_path,
                             file.file_size, file.format));
    status_.report(in_history, {}, "Die Datei fehlt im Verlauf: ");
    show_history();
  }

  AppState state_;
  Report report_;
  Subject reported_;
  std::optional<std::int64_t> wanted_patient_;  // for the kinds that have one
  Choice<ReportType> type_{choices_of<ReportType>()};
  Choice<ReportFormat> format_{choices_of<ReportFormat>()};
  DateField from_{"JJJJ-MM-TT", DateForm::iso}, to_{"JJJJ-MM-TT", DateForm::iso};
  CurrentMonth current_{on(&GeneratorTab::fill_period), [this] { return from_.typed() + "/" + to_.typed(); }};
  PatientDropDown patient_{{"Alle Patienten", patient_drop_down::with_number}};
  Button generate_{"Bericht generieren", on(&GeneratorTab::generate)};
  Button export_{"Exportieren", on(&GeneratorTab::export_report)};
  StatusLine status_;
  Output preview_;
  CardList<GeneratedReport> history_{history_card};
};

class CareReportForm : public FormWindow {
 public:
  CareReportForm(Gtk::Widget* owner, const CareReport& report)
      : FormWindow(owner, report.id == 0 ? "Neuer Pflegebericht" : "Pflegebericht bearbeiten", "Speichern", {500}),
        report_(read_again(report, &ReportDb::get_by_id)) {
    add_fields(
        {{"Patient:", patient_}, {"Datum (JJJJ-MM-TT):", date_}, {"Kategorie:", category_}, {"Bericht:", tall(text_)}});
    if (const auto listed = patient_.refill(); !listed) status_.failed(listed.error().text);
    patient_.select(base::numbers::parse<std::int64_t>(report_.patient_id));
    date_.set_text(report_.report_date);
    date_.set_width_chars(19);  // an alarm's has a time
    category_.select_stored(report_.category, report_.category);
    text_.set(report_.report_text);
  }

 private:
  Result<> store() override {
    CareReport report = report_;
    // The report of somebody who is not listed any more stays theirs.
    if (report.id == 0 || patient_.patient()) report.patient_id = fmt::to_string(take(patient_.value()));
    if (report.patient_id != report_.patient_id && !take(with_store(&PatientDb::get_by_id, *patient_.patient())))
      return fail(db::patient_db::patient_deleted);
    if (date_.typed() != report_.report_date) {
      const auto day = take(date_.value());
      if (day > base::dates::today()) return fail("Das Datum des Berichts liegt in der Zukunft.");
      report.report_date = base::dates::format(day);
    }
    report.category = take(category_.value());
    report.report_text = text_.typed();
    return with_store(&ReportDb::save, report, report_);
  }

  const CareReport report_;  // as stored
  PatientDropDown patient_{{"(bitte wählen)", patient_drop_down::with_number}};
  DateField date_{"JJJJ-MM-TT", DateForm::either};
  Choice<std::string> category_{choices_of({categories.begin(), categories.end()})};
  NoteField text_{7};
};

class CareReportsTab : public View {
 public:
  CareReportsTab() {
    add({row({new_button("Neuer Eintrag", on(&CareReportsTab::create)), refresh_button(on(&CareReportsTab::refill))}),
         reports_});
  }

  // Everybody's reports of all years are too many for the main thread.
  void refill() override { reading_.run(*this, read, on(&CareReportsTab::show_read)); }

 private:
  using Names = std::unordered_map<std::string, std::string>;  // by the patient's number as text
  using Read = std::pair<std::vector<CareReport>, Names>;

  static Result<Read> read() {
    return attempt([] {
      Names names;
      const auto patients = take(with_store(&PatientDb::names, ""));
      const models::person::Namesakes namesakes(patients);
      for (const auto& patient : patients)
        names.emplace(fmt::to_string(patient.id), namesakes.told_apart(models::person::full_name(patient), patient.id));
      return Read(take(with_store(&ReportDb::get_all)), std::move(names));
    });
  }

  void show_read(Result<Read> read) {
    if (read) names_ = std::move(read->second);
    reports_.fill(std::move(read).map([](Read all) { return std::move(all.first); }), "Keine Pflegeberichte vorhanden.",
                  "Datenbankfehler: ");
  }

  Item card(const CareReport& report) {
    const auto name = names_.find(report.patient_id);
    const std::string line = fmt::format("[{}] Patient: {} · {} · {}", report.category,
                                         name == names_.end() ? report.patient_id : name->second, report.report_date,
                                         base::text::replace_all(report.report_text, "\n", " "));
    return row({wide(with_tooltip(text(line).one_line(), report.report_text)),
                button("Bearbeiten", on(&CareReportsTab::edit, report)),
                button("Löschen", on(&CareReportsTab::ask_to_remove, report))});
  }

  void create() { edit({.report_date = base::dates::format(base::dates::today())}); }
  void edit(const CareReport& report) {
    windows::open<CareReportForm>(this, report).signal_stored().connect(on(&CareReportsTab::refill));
  }

  void ask_to_remove(const CareReport& report) {
    ask_to_delete(this, fmt::format("Bericht vom {} wirklich löschen?", report.report_date),
                  on(&CareReportsTab::remove, report));
  }
  void remove(const CareReport& report) {
    const auto gone = db::remove_as_seen(report, &ReportDb::get_by_id, &ReportDb::remove);
    if (!gone) show_not_deleted(this, gone.error());
    refill();
  }

  background::Latest reading_;
  Names names_;
  CardList<CareReport> reports_{on(&CareReportsTab::card)};
};

class ReportPage : public Page {
 public:
  explicit ReportPage(const AppState& state) : Page("Pflegebericht", "Berichte & Dokumentation") {
    add({tabs_.with({{"Berichte generieren", make<GeneratorTab>(state)}, {"Pflegeberichte", make<CareReportsTab>()}})});
  }

  void refill() override { tabs_.refill(); }

 private:
  Tabs tabs_;
};

}  // namespace

Page* create_report_admin_page(const AppState& state) { return &make<ReportPage>(state); }

}  // namespace ui::report_admin
