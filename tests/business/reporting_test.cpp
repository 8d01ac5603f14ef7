#include "business/care/reporting.h"

#include <gtest/gtest.h>

#include "base/files.h"
#include "base/text.h"
#include "db/budget_db.h"
#include "support/invoices.h"
#include "support/pdf.h"

using namespace business::reporting;
using namespace date::literals;
using enum models::report::ReportType;
using base::take;

namespace {

struct Reports : testing::Test {
  support::Practice practice;
  const std::int64_t zander = practice.add(support::patient("Zander")), abel = practice.add(support::patient("Abel"));

  // Subtitle, rows and summary, without the time of their making.
  static std::string text_of(models::report::ReportType type, std::optional<std::int64_t> patient = {}) {
    const auto report = ReportEngine::generate({patient, "2025-03-01", "2025-03-31", ReportFormat::Csv, type});
    if (!report) return report.error().text;
    std::string text = report->subtitle;
    for (const auto& row : report->rows) text += "\n" + base::text::join(row, "|");
    return report->summary.size() > 1 ? text + "\n" + report->summary.front() : text;
  }

  void add_budget(base::dates::Date end, const std::string& category, double used) {
    ASSERT_TRUE(db::with_store(&db::budget_db::BudgetDb::set_limit, abel, category, 2025_y / 3 / 1, end, 100, "",
                               std::nullopt));
    practice.run(fmt::format("UPDATE budgets SET used_amount = {0}, balance = 100 - {0} WHERE billing_category = '{1}'",
                             used, category));
  }
};

ReportData table_with(int rows) {
  ReportData report{"Budgetübersicht", "Saldo: 1.00 €", "März", {"Nr;", "Name"}, {}, {"Summe", "Ende"}};
  for (int row = 1; row <= rows; ++row) report.rows.push_back({fmt::format("Zeile{}", row), "\"Ute\""});
  return report;
}

}  // namespace

TEST_F(Reports, SumUpTheInvoicesThatLieWithinThePeriodAndAreNotCancelled) {
  practice.add_invoice(zander, "2025-03", "Privat", {10.5});
  EXPECT_EQ(text_of(BillingSummary, abel), "Patient: #2\nSumme: 0.00 € (0 Rechnungen)");
  for (const char* month : {"2025-02", "2025-03", "2025-03", "2025-04"})
    practice.add_invoice(abel, month, "SGB V", {1234});
  practice.run("UPDATE invoices SET status = 'storniert' WHERE id = 4");
  EXPECT_EQ(text_of(BillingSummary),
            "Alle Patienten\nINV-2025-03-0003|Eva Abel|SGB V|geplant|01.03.2025 – 31.03.2025|1234.00\n"
            "INV-2025-03-0001|Eva Zander|Privat|geplant|01.03.2025 – 31.03.2025|10.50\n"
            "Summe: 1244.50 € (2 Rechnungen)");
  // Up to today, say.
  const auto begun = take(ReportEngine::generate({{}, "2025-03-01", "2025-03-10", ReportFormat::Csv, BillingSummary}));
  EXPECT_EQ(begun.rows.size(), 2u);
  EXPECT_EQ(begun.info, "Zeitraum: 2025-03-01 bis 2025-03-31");

  add_budget(2025_y / 12 / 31, "SGB XI", 350);
  EXPECT_EQ(text_of(PatientCareOverview, abel),
            "Patient: Eva Abel\nPatient|Eva Abel|\nRechnungen|3 Rechnungen|3702.00 €\n"
            "Budget (SGB XI 2025)|Limit: 100.00 €|Verbraucht: 350.00 € (200.0%)");
  EXPECT_EQ(text_of(PatientCareOverview, 9),
            "Patient: Patient #9\nPatient|Patient #9|\nRechnungen|0 Rechnungen|0.00 €");
  EXPECT_EQ(text_of(PatientCareOverview), "Bitte einen Patienten auswählen.");
}

TEST_F(Reports, ListEverybodysBudgetsAndServicesOfThePeriod) {
  add_budget(2025_y / 12 / 31, "SGB XI", 75);
  add_budget(2026_y / 1 / 1, "SGB V", 1);
  EXPECT_EQ(text_of(BudgetOverview, zander),
            "Gesamtbudget: 100.00 € | Verbraucht: 75.00 € | Saldo: 25.00 €\n"
            "Eva Abel|SGB XI 2025|100.00|75.00|25.00|75.0%|Achtung");

  for (const char* day : {"2025-04-01", "2025-03-31", "2025-03-01", "2025-02-28"})
    practice.add_service(abel, day, "Waschen", 45, "SGB XI");
  practice.run("UPDATE care_services SET patient_id = 9, description = 'früh' WHERE id = 3");
  EXPECT_EQ(text_of(ServiceCatalog, zander),
            "2 erbrachte Leistungen\n2025-03-01|Unbekannt|Waschen|früh|45|SGB XI\n"
            "2025-03-31|Eva Abel|Waschen||45|SGB XI\nGesamt: 2 Leistungen · 90 Minuten (1.5 Stunden)");
}

TEST_F(Reports, TellNamesakesApart) {
  practice.add_invoice(abel, "2025-03", "Privat", {10});
  practice.add_service(abel, "2025-03-01", "Waschen", 45, "SGB XI");
  add_budget(2025_y / 12 / 31, "SGB XI", 75);
  practice.add(support::patient("Abel"));
  for (const auto type : {BillingSummary, PatientCareOverview, BudgetOverview, ServiceCatalog})
    EXPECT_NE(text_of(type, abel).find("Eva Abel (#2)"), std::string::npos) << text_of(type, abel);
}

TEST_F(Reports, NeverTakeWhatCannotBeReadForNothing) {
  practice.add_invoice(abel, "2025-03", "Privat", {10});
  practice.run("UPDATE invoices SET total_amount = 'viel'; UPDATE care_services SET duration_minutes = 'lang'");
  for (const auto type : {BillingSummary, PatientCareOverview, ServiceCatalog})
    EXPECT_TRUE(text_of(type, abel).starts_with("Datenbankfehler: ")) << text_of(type, abel);
  EXPECT_TRUE(text_of(BillingSummary).starts_with("Datenbankfehler: "));
}

TEST_F(Reports, GoIntoTheDataFolderAsCsv) {
  const auto now = *base::dates::parse_datetime("2025-03-03 14:05:09");
  const std::string csv =
      "Budgetübersicht\nSaldo: 1.00 €\nMärz\n\nNr;;Name\n\"Zeile1\";\"\"\"Ute\"\"\"\n\nSumme\nEnde\n";
  EXPECT_EQ(ReportEngine::export_to_data_folder(table_with(1), ReportFormat::Csv, now),
            (GeneratedReport{0, "Budgetübersicht", "CSV", R"({"title": "Budgetübersicht"})",
                             "budgetübersicht_20250303_140509.csv", std::ssize(csv), 1, now}));
  EXPECT_EQ(base::files::read(practice.path() / "budgetübersicht_20250303_140509.csv"), csv);

  for (const auto& [format, words] : {std::pair{ReportFormat::Csv, "CSV konnte nicht geschrieben werden: "},
                                      {ReportFormat::Pdf, "Datei konnte nicht erstellt werden: "}})
    EXPECT_TRUE(ReportEngine::export_to_file({}, format, practice.path() / "fehlt/b").error().text.starts_with(words));
}

TEST_F(Reports, FillOnePageWith42Rows) {
  for (const int rows : {42, 43}) {
    ASSERT_TRUE(ReportEngine::export_to_file(table_with(rows), ReportFormat::Pdf, practice.path() / "b.pdf"));
    const std::string text = support::pdf_text(practice.path() / "b.pdf");
    for (const char* part : {"Budgetübersicht", "Saldo: 1.00 €", "Zeile42", "Ende"})
      EXPECT_NE(text.find(part), text.npos) << part;
    EXPECT_EQ(text.find("Zeile43"), text.npos);
    EXPECT_EQ(text.find("... (fortgesetzt)") != text.npos, rows == 43);
  }
}

TEST_F(Reports, CutWhatWouldBeTooSmallToRead) {
  ReportData report = table_with(1);
  report.rows = {{std::string(70, 'a'), "Eva " + std::string(90, 'b')}};
  ASSERT_TRUE(ReportEngine::export_to_file(report, ReportFormat::Pdf, practice.path() / "b.pdf"));
  const std::string text = support::pdf_text(practice.path() / "b.pdf");
  EXPECT_NE(text.find(std::string(70, 'a')), text.npos) << text;
  EXPECT_NE(text.find(std::string(60, 'b')), text.npos) << text;
  EXPECT_EQ(text.find(std::string(80, 'b')), text.npos) << text;
  EXPECT_NE(text.find("b…"), text.npos) << text;
  report.rows = {{"1", std::string(120, 'c') + " (#102)"}};
  ASSERT_TRUE(ReportEngine::export_to_file(report, ReportFormat::Pdf, practice.path() / "b.pdf"));
  EXPECT_NE(support::pdf_text(practice.path() / "b.pdf").find("c… (#102)"), text.npos) << "tells two of a name apart";
}

TEST(ReportPreview, SaysHowManyRowsItLeavesOut) {
  EXPECT_EQ(preview_text(table_with(3), 1),
            "Budgetübersicht\nSaldo: 1.00 €\nMärz\n\nNr; │ Name\n\nZeile1 │ \"Ute\"\n"
            "... und 2 weitere Zeilen (vollständig im CSV-Export)\n\nSumme\n Ende");
}
