#include "business/care/reporting.h"

#include <algorithm>
#include <unordered_map>

#include <fmt/format.h>
#include <glib.h>

#include "base/files.h"
#include "base/numbers.h"
#include "base/pdf.h"
#include "base/text.h"
#include "db/budget_db.h"
#include "db/care_service_db.h"
#include "db/invoice_db.h"
#include "db/patient_db.h"
#include "db/with_store.h"
#include "models/person.h"

using base::Result;
using base::dates::shown;
using base::text::join;
using db::budget_db::Budget;
using db::budget_db::BudgetDb;
using db::invoice_db::Invoice;
using db::invoice_db::InvoiceDb;
using db::patient_db::PatientDb;
using models::person::Namesakes;
using models::report::ReportType;

namespace business::reporting {
namespace {

// The value of a step, which else ends the report with these words before its error.
template <class Value>
Value need(Result<Value> result, const std::string& words = "Datenbankfehler") {
  return base::take(std::move(result), words + ": ");
}

std::string euros(double amount) { return fmt::format("{:.2f}", amount); }
std::string created() { return "Erstellt am: " + shown(base::dates::now()); }
std::string period(const ReportParams& params) {
  return fmt::format("Zeitraum: {} bis {}", params.date_from, params.date_to);
}

bool lies_within(base::dates::Date first, base::dates::Date last, const ReportParams& params) {
  return base::dates::format(first) >= params.date_from && base::dates::format(last) <= params.date_to;
}

// Budgets are yearly, and invoices bill months: within a part of one lies none.
enum class Whole { months, years };
ReportParams widened(ReportParams params, Whole whole) {
  const bool years = whole == Whole::years;
  if (const auto from = base::dates::parse_date(params.date_from))
    params.date_from = base::dates::format(from->year() / (years ? date::January : from->month()) / 1);
  if (const auto to = base::dates::parse_date(params.date_to))
    params.date_to = base::dates::format(to->year() / (years ? date::December : to->month()) / date::last);
  return params;
}

std::string category_and_year(const Budget& budget) {
  return fmt::format("{} {}", budget.billing_category, static_cast<int>(budget.period_start.year()));
}

// Patient by patient, in the order of their last names.
std::vector<Invoice> invoices_of_everybody(const InvoiceDb& store) {
  std::unordered_map<std::int64_t, std::vector<Invoice>> by_patient;
  for (Invoice& invoice : need(store.get_all())) by_patient[invoice.patient_id].push_back(std::move(invoice));
  std::vector<Invoice> invoices;
  for (const auto& patient : need(db::with_store(&PatientDb::get_all<models::patient::PatientSummary>)))
    std::ranges::move(by_patient[patient.id], std::back_inserter(invoices));
  return invoices;
}

ReportData generate_billing_summary(const ReportParams& params) {
  ReportData report{.title = "Abrechnungsübersicht",
                    .subtitle = params.patient_id ? fmt::format("Patient: #{}", *params.patient_id) : "Alle Patienten",
                    .info = period(params),
                    .headers = {"Rechnungs-Nr.", "Patient", "Kategorie", "Status", "Zeitraum", "Betrag (€)"}};
  const InvoiceDb store = need(InvoiceDb::open());
  const auto namesakes = need(db::with_store(&PatientDb::namesakes));
  double total = 0;
  for (const Invoice& invoice :
       params.patient_id ? need(store.get_by_patient(*params.patient_id)) : invoices_of_everybody(store)) {
    if (!models::invoice::stands(invoice) || !lies_within(invoice.period_start, invoice.last_day(), params)) continue;
    report.rows.push_back({invoice.invoice_number, namesakes.told_apart(invoice.patient_name, invoice.patient_id),
                           invoice.category, as_str(invoice.status),
                           shown(invoice.period_start) + " – " + shown(invoice.last_day()),
                           euros(invoice.total_amount)});
    total += invoice.total_amount;
  }
  report.summary = {fmt::format("Summe: {} € ({} Rechnungen)", euros(total), report.rows.size()), created()};
  return report;
}

ReportData generate_budget_overview(const ReportParams& params) {
  ReportData report{
      .title = "Budgetübersicht",
      .info = period(params),
      .headers = {"Patient", "Kategorie", "Limit (€)", "Verbraucht (€)", "Saldo (€)", "Auslastung", "Status"},
      .summary = {created()}};
  const auto namesakes = need(db::with_store(&PatientDb::namesakes));
  double limits = 0, used = 0;
  for (const Budget& budget : need(need(BudgetDb::open()).get_all_budgets(), "Fehler beim Laden der Budgets")) {
    if (!lies_within(budget.period_start, budget.period_end, params)) continue;
    report.rows.push_back({namesakes.told_apart(budget.patient_name, budget.patient_id), category_and_year(budget),
                           euros(budget.limit_amount), euros(budget.used_amount), euros(budget.balance),
                           fmt::format("{:.1f}%", budget.usage_percent()), verdict_on(budget.status)});
    limits += budget.limit_amount;
    used += budget.used_amount;
  }
  report.subtitle = fmt::format("Gesamtbudget: {} € | Verbraucht: {} € | Saldo: {} €", euros(limits), euros(used),
                                euros(base::numbers::whole_cents(limits - used) + 0.0));
  return report;
}

ReportData generate_patient_overview(const ReportParams& params) {
  if (!params.patient_id) throw base::Failure({"Bitte einen Patienten auswählen."});
  const std::int64_t id = *params.patient_id;
  const auto patient = need(need(PatientDb::open(), "Datenbank").get_by_id(id), "Patienten laden");
  const std::string name =
      patient ? db::patient_db::told_apart(models::person::full_name(*patient), id) : fmt::format("Patient #{}", id);

  std::size_t invoices = 0;
  double total = 0;
  for (const Invoice& invoice : need(need(InvoiceDb::open(), "Datenbank").get_by_patient(id))) {
    if (!models::invoice::stands(invoice)) continue;
    ++invoices;
    total += invoice.total_amount;
  }
  ReportData report{
      .title = "Patienten-Pflegeübersicht",
      .subtitle = "Patient: " + name,
      .info = created(),
      .headers = {"Bereich", "Detail", "Wert"},
      .rows = {{"Patient", name, ""}, {"Rechnungen", fmt::format("{} Rechnungen", invoices), euros(total) + " €"}}};
  for (const Budget& budget : need(db::with_store(&BudgetDb::get_all_budgets_for_patient, id)))
    report.rows.push_back(
        {fmt::format("Budget ({})", category_and_year(budget)), fmt::format("Limit: {} €", euros(budget.limit_amount)),
         fmt::format("Verbraucht: {} € ({:.1f}%)", euros(budget.used_amount), budget.usage_percent())});
  return report;
}

ReportData generate_service_catalog(const ReportParams& params, const base::Progress& progress) {
  using db::care_service_db::CareServiceDb;
  ReportData report{.title = "Leistungskatalog",
                    .info = period(params),
                    .headers = {"Datum", "Patient", "Leistung", "Beschreibung", "Dauer (Min.)", "Kategorie"}};
  const auto namesakes = need(db::with_store(&PatientDb::namesakes));
  std::int64_t minutes = 0;
  const auto add = [&](db::care_service_db::ListedService service) {
    report.rows.push_back({std::move(service.service_date),
                           namesakes.told_apart(service.patient_name, service.patient_id),
                           std::move(service.service_type), std::move(service.description),
                           std::to_string(service.duration_minutes), std::move(service.billing_category)});
    minutes += service.duration_minutes;
  };
  need(db::with_store(&CareServiceDb::for_each_in_period, params.date_from, params.date_to, add, progress));
  report.subtitle = fmt::format("{} erbrachte Leistungen", report.rows.size());
  report.summary = {fmt::format("Gesamt: {} Leistungen · {} Minuten ({:.1f} Stunden)", report.rows.size(), minutes,
                                static_cast<double>(minutes) / 60),
                    created()};
  return report;
}

constexpr double left = 20, right = 190;

void draw_line(base::pdf::Document& page, double y) { page.rule(left, right, y, {.points = 0.5, .grey = 0.5}); }

Result<std::string> pdf_of(const ReportData& report) {
  using base::pdf::bold;
  using base::pdf::sans;
  base::pdf::Document page(report.title);
  const auto draw_row = [&](base::pdf::Font font, double y, const std::vector<std::string>& cells) {
    const double width = (right - left) / static_cast<double>(report.headers.size());
    for (double x = left; const std::string& cell : cells) {
      const std::size_t number = Namesakes::end_of_name(cell);
      page.text_cut(font, x, x + width - 1, y, cell.substr(0, number), 6, cell.substr(number));
      x += width;
    }
  };
  page.text(bold(16), left, 275, report.title);
  page.text(sans(10), left, 267.5, report.subtitle);
  page.text(sans(9), left, 262, report.info);
  draw_line(page, 252.5);
  draw_row(bold(9), 247, report.headers);
  draw_line(page, 243.5);
  double y = 239.5;
  for (const auto& row : report.rows) {
    if (y < 30) {
      page.text(sans(9), left, y, "... (fortgesetzt)");
      break;
    }
    draw_row(sans(8), y, row);
    y -= 5;
  }
  draw_line(page, y -= 4);
  for (const std::string& line : report.summary) page.text(sans(8), left, y -= 5.5, line);
  return page.bytes();
}

}  // namespace

Result<ReportData> ReportEngine::generate(const ReportParams& params, const base::Progress& progress) {
  return db::attempt([&] {
    switch (params.report_type) {
      case ReportType::BudgetOverview:
        return generate_budget_overview(widened(params, Whole::years));
      case ReportType::PatientCareOverview:
        return generate_patient_overview(params);
      case ReportType::ServiceCatalog:
        return generate_service_catalog(params, progress);
      case ReportType::BillingSummary:
        break;
    }
    return generate_billing_summary(widened(params, Whole::months));
  });
}

Result<std::int64_t> ReportEngine::export_to_file(const ReportData& report, ReportFormat format,
                                                  const std::filesystem::path& file) {
  return db::attempt([&] {
    const bool csv = format == ReportFormat::Csv;
    const std::string bytes = csv ? report.csv_string() : need(pdf_of(report), "PDF konnte nicht gespeichert werden");
    need(base::files::write(file, bytes),
         csv ? "CSV konnte nicht geschrieben werden" : "Datei konnte nicht erstellt werden");
    return static_cast<std::int64_t>(bytes.size());
  });
}

Result<GeneratedReport> ReportEngine::export_to_data_folder(const ReportData& report, ReportFormat format,
                                                            base::dates::DateTime now) {
  std::string stem = base::files::name_from(report.title);
  std::ranges::transform(stem, stem.begin(), g_ascii_tolower);
  const std::string name = fmt::format("{}_{}.{}", stem, base::dates::stamp(now), base::enums::row_of(format).code);
  return export_to_file(report, format, data_dir::folder() / name).map([&](std::int64_t size) {
    return GeneratedReport{.report_type = report.title,
                           .format = base::enums::row_of(format).label,
                           .params_json = fmt::format(R"({{"title": "{}"}})", report.title),
                           .file_path = name,
                           .file_size = size,
                           .row_count = std::ssize(report.rows),
                           .created_at = now};
  });
}

std::string preview_text(const ReportData& report, std::size_t most_rows) {
  std::vector<std::string> rows;
  for (std::size_t place = 0; place < std::min(most_rows, report.rows.size()); ++place)
    rows.push_back(join(report.rows[place], " │ "));
  if (report.rows.size() > most_rows)
    rows.push_back(
        fmt::format("... und {} weitere Zeilen (vollständig im CSV-Export)", report.rows.size() - most_rows));
  return fmt::format("{}\n{}\n{}\n\n{}\n\n{}\n\n{}", report.title, report.subtitle, report.info,
                     join(report.headers, " │ "), join(rows, "\n"), join(report.summary, "\n "));
}

}  // namespace business::reporting
