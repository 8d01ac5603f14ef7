#include "business/billing/invoice_documents.h"

#include <signal.h>
#include <sys/resource.h>

#include <array>
#include <set>

#include <fmt/format.h>
#include <gtest/gtest.h>

#include "base/files.h"
#include "business/billing/billing_letter.h"
#include "business/billing/datev_export.h"
#include "business/billing/invoice_recipient.h"
#include "business/billing/pdf_invoice.h"
#include "business/billing/zugferd.h"
#include "db/all_stores.h"
#include "db/invoice_db.h"
#include "db/with_store.h"
#include "support/data_folder.h"
#include "support/patients.h"
#include "support/pdf.h"

using namespace business::invoice_documents;
using namespace date::literals;
using base::take;
using base::text::split;
using business::billing_letter::Kind;
using models::invoice::InvoiceStatus;

namespace {

testing::AssertionResult holds(const std::string& text, const std::string& part) {
  return text.find(part) != text.npos ? testing::AssertionSuccess()
                                      : testing::AssertionFailure() << part << " not in " << text;
}

Invoice invoice_of(const std::vector<double>& amounts, double total) {
  Invoice invoice{.id = 42,
                  .patient_id = 1,
                  .patient_name = "Ayşe Yıldız/Berg",
                  .patient_insurance = "AOK \"Nord\"",
                  .invoice_number = "INV-2025-03-0042",
                  .category = "SGB XI",
                  .period_start = 2025_y / 3 / 1,
                  .period_end = 2025_y / 4 / 1,
                  .total_amount = total,
                  .created_at = date::local_days(2025_y / 4 / 2)};
  for (const double amount : amounts)
    invoice.items.push_back({.service_type = fmt::format("Posten{}.", invoice.items.size() + 1),
                             .service_date = 2025_y / 3 / 7,
                             .duration_minutes = 45,
                             .amount = amount});
  return invoice;
}

class InvoiceDocuments : public testing::Test {
 protected:
  InvoiceDocuments() {
    take(db::open_all_stores());
    auto patient = support::patient("Yıldız & Söhne", "Ayşe");
    patient.street = "Weg";
    patient.street_number = "3";
    patient.invoice_recipient_city = "Köln";
    take(db::with_store(&db::patient_db::PatientDb::insert, patient));
    database.exec(R"(INSERT INTO app_settings (key, value) VALUES ('company_name', 'Pflege Nord'),
      ('company_tax_id', '12/345/67890'), ('company_iban', 'DE02 1203 0000 0000 2020 51'))");
  }

  // What a command line writes when it runs in the data folder; it must end well.
  std::string run(const std::string& command) {
    const auto outcome = support::shell("cd " + folder.path().string() + " && " + command);
    EXPECT_EQ(outcome.code, 0) << command;
    return outcome.output;
  }

  std::vector<std::string> pages(const base::Result<std::string>& bytes) {
    take(base::files::write(folder.path() / "a.pdf", take(bytes)));
    auto texts = split(support::pdf_text(folder.path() / "a.pdf"), '\f');
    texts.pop_back();
    return texts;
  }

  // The texts of those elements of a.xml, each followed by a bar.
  std::string values(const std::vector<std::string>& paths) {
    std::string expression;
    for (const std::string& path : paths) {
      for (const std::string& name : split(path, '/')) expression += "//*[local-name()='" + name + "']";
      expression += ",'|',";
    }
    return std::string(base::text::trim(run("xmllint --xpath \"concat(" + expression + "'')\" a.xml")));
  }

  void store(int count) {
    Invoice invoice = invoice_of({}, 10);
    invoice.invoice_number.clear();
    while (count-- > 0) take(db::with_store(&db::invoice_db::InvoiceDb::insert, invoice));
  }

  support::DataFolder folder;
  SQLite::Database database = folder.database();
};

}  // namespace

TEST(InvoiceRecipient, HasTheOwnHouseNumberInTheOwnStreetOnly) {
  models::patient::Patient patient{.street = "Weg", .street_number = "3"};
  for (const auto& [street, number, expected] : {std::array{"", "", "Weg 3"},
                                                 {"", "5", "Weg 5"},
                                                 {"Markt", "7", "Markt 7"},
                                                 {"Postfach 12", "", "Postfach 12"}}) {
    patient.invoice_recipient_street = street;
    patient.invoice_recipient_street_number = number;
    EXPECT_EQ(business::invoice_recipient::recipient_of(patient).street, expected);
  }
}

TEST_F(InvoiceDocuments, LinesAndEndingGoOnOverAsManyPagesAsTheyNeed) {
  const struct {
    std::optional<Kind> letter;
    std::size_t lines, pages;
  } cases[] = {{{}, 0, 1},
               {{}, 35, 1},
               {{}, 36, 2},
               {{}, 120, 3},
               {Kind::invoice, 15, 1},
               {Kind::invoice, 16, 2},
               {Kind::invoice, 120, 4},
               {Kind::reminder, 11, 1},
               {Kind::reminder, 12, 2}};
  const auto company = *business::company::read();
  for (const auto& expected : cases) {
    SCOPED_TRACE(expected.lines);
    const Invoice invoice = invoice_of(std::vector(expected.lines, 10.0), 99.5);
    const auto texts =
        pages(expected.letter ? generate_billing_letter_pdf(invoice, *expected.letter, company, 2025_y / 3 / 15)
                              : business::pdf_invoice::generate_invoice_pdf(invoice, company));
    ASSERT_EQ(texts.size(), expected.pages);
    for (const std::string& page : texts) {
      EXPECT_TRUE(holds(page, "Steuer-Nr: 12/345/67890"));
      EXPECT_EQ(bool(holds(page, "Fortsetzung auf nächster Seite")), &page != &texts.back());
      EXPECT_TRUE(!holds(page, "Posten") || holds(page, "Betrag (€)"));
    }
    const std::string all = base::text::join(texts, "");
    for (const auto& item : invoice.items) EXPECT_TRUE(holds(all, item.service_type));
    EXPECT_TRUE(holds(texts.back(), fmt::format(" {}.00 €", expected.lines * 10)));
    EXPECT_TRUE(holds(texts.back(), " 99.50 €"));
    EXPECT_TRUE(!expected.letter || holds(texts.back(), "bis zum 29.03.2025 auf"));
  }
}

TEST_F(InvoiceDocuments, TurnThePageBeforeANameThatItWouldTear) {
  const auto company = *business::company::read();
  const auto texts = [&](std::size_t lines_before, const std::string& name) {
    Invoice invoice = invoice_of(std::vector(lines_before + 1, 10.0), 10);
    invoice.items.back().service_type = name;
    return pages(business::pdf_invoice::generate_invoice_pdf(invoice, company));
  };
  for (const std::size_t before : {33, 34, 35}) {  // the first sheet has 36 lines
    const auto sheets = texts(before, "Anfang\nMitte\nEnde");
    ASSERT_EQ(sheets.size(), 2u);
    const std::string& whole = sheets[before == 33 ? 0 : 1];
    EXPECT_TRUE(holds(whole, "Anfang") && holds(whole, "Ende") && holds(whole, "Satz")) << before;
  }
  std::string endless;
  for (int line = 1; line <= 80; ++line) endless += fmt::format("Zeile{}\n", line);
  const auto sheets = texts(1, endless + "Ende");
  ASSERT_EQ(sheets.size(), 2u);  // which no sheet would hold, so it begins at once
  EXPECT_TRUE(holds(sheets[0], "Zeile35") && holds(sheets[1], "Zeile36") && holds(sheets[1], "Ende"));
}

TEST_F(InvoiceDocuments, LettersAreNamedAfterTheInvoiceAndStayInTheirFolder) {
  Invoice invoice = invoice_of({12.5}, 12.5);
  const Outcome saved = save_letter(invoice);
  EXPECT_EQ(saved.text,
            "Rechnungsbrief gespeichert als:\nBillingLetters/Rechnung_INV-2025-03-0042_Ayşe_Yıldız_Berg.pdf");
  EXPECT_EQ(saved.to_open, "");
  const Outcome mailed = mail_letter(invoice);
  EXPECT_TRUE(mailed.mail_link.starts_with("mailto:?subject=Rechnung%20INV-2025-03-0042%20-%20Ay%C5%9Fe%20"));
  EXPECT_TRUE(mailed.mail_link.ends_with("%0APflege%20Nord"));
  EXPECT_TRUE(holds(support::pdf_text(mailed.for_clipboard), "bis 31.03.2025\nstellen wir Ihnen"));

  invoice.invoice_number.clear();
  invoice.status = InvoiceStatus::Gesendet;
  invoice.updated_at = date::local_days(2025_y / 4 / 9);
  invoice.total_amount = 9.5;  // the insurer pays no more than its cap
  const auto reminder = open_reminder(invoice).to_open;
  EXPECT_EQ(reminder, folder.path() / "BillingLetters/Erinnerung_INV-00042_Ayşe_Yıldız_Berg.pdf");
  EXPECT_TRUE(holds(support::pdf_text(reminder), "am 09.04.2025 die Rechnung INV-00042 über 9.50 €"));

  database.exec("UPDATE app_settings SET value = ' ' WHERE key = 'company_iban'");
  for (const auto write : {open_letter, open_reminder, mail_letter})
    EXPECT_TRUE(holds(write(invoice).text, "ist keine IBAN gespeichert."));
}

TEST_F(InvoiceDocuments, PapersSayWhyTheyAskForLessThanTheirLines) {
  const auto company = *business::company::read();
  for (const auto& [invoice, reason] :
       {std::pair{invoice_of({7000, 800}, 1859), "Kürzung auf den Höchstbetrag: -5941.00 €"},
        {invoice_of({1.006, 1.006}, 2.012), ""},
        {invoice_of({}, 80), ""}}) {
    for (const auto& paper : {business::pdf_invoice::generate_invoice_pdf(invoice, company),
                              generate_billing_letter_pdf(invoice, Kind::invoice, company, 2025_y / 4 / 2)}) {
      const std::string page = pages(paper).at(0);
      EXPECT_TRUE(holds(page, reason));
      EXPECT_EQ(bool(holds(page, "Kürzung")) || bool(holds(page, "Rundung")), *reason != 0);
    }
  }
}

TEST_F(InvoiceDocuments, ALetterKeepsItsDatesHoweverLateItIsPrinted) {
  auto company = *business::company::read();
  company.account_holder = "Inge Nord";
  Invoice invoice = invoice_of({12.5}, 12.5);
  invoice.updated_at = date::local_days(2025_y / 4 / 9);
  using enum InvoiceStatus;
  for (const auto& [status, due] :
       {std::pair{Erstellt, "15.06.2025"}, {Gesendet, "23.04.2025"}, {Bezahlt, "16.04.2025"}}) {
    invoice.status = status;
    const auto letter = pages(generate_billing_letter_pdf(invoice, Kind::invoice, company, 2025_y / 6 / 1)).at(0);
    EXPECT_TRUE(holds(letter, "Datum: 02.04.2025"));
    EXPECT_TRUE(holds(letter, fmt::format("bis zum {} auf", due)));
    EXPECT_TRUE(holds(letter, "Inge Nord"));
  }
  invoice.status = Gesendet;
  const auto reminder = pages(generate_billing_letter_pdf(invoice, Kind::reminder, company, 2025_y / 6 / 1)).at(0);
  EXPECT_TRUE(holds(reminder, "Datum: 01.06.2025"));
  EXPECT_TRUE(holds(reminder, "bis zum 15.06.2025 auf"));
}

TEST_F(InvoiceDocuments, ALineNamesItsRateOnlyWhereThatExplainsTheAmount) {
  Invoice invoice = invoice_of({39.38, 39}, 78.38);
  invoice.items[0].rate_per_minute = 0.875;
  invoice.items[1].rate_per_minute = 0.0975;
  const std::string page =
      pages(business::pdf_invoice::generate_invoice_pdf(invoice, *business::company::read())).at(0);
  EXPECT_TRUE(holds(page, "0.875"));
  EXPECT_FALSE(holds(page, "0.0975"));
  EXPECT_TRUE(holds(page, "Steuerfreie Umsätze nach § 4 Nr. 16 UStG"));
}

TEST_F(InvoiceDocuments, NobodyIsRemindedOfAnInvoiceThatIsPaidCancelledOrNeverLeft) {
  Invoice invoice = invoice_of({12.5}, 12.5);
  const std::string number = "Rechnung INV-2025-03-0042 ";
  EXPECT_EQ(open_reminder(invoice).text,
            number + "ist nicht als gesendet markiert. Erst danach gibt es eine Zahlungserinnerung.");
  invoice.status = InvoiceStatus::Bezahlt;
  EXPECT_EQ(open_reminder(invoice).text, number + "ist bezahlt.");
  invoice.status = InvoiceStatus::Storniert;
  for (const auto write : {save_letter, open_letter, open_reminder, mail_letter, open_e_invoice})
    EXPECT_EQ(write(invoice).text, number + "ist storniert.");
}

TEST_F(InvoiceDocuments, AnEInvoiceThatWentOutIsNeverReplaced) {
  Invoice invoice = invoice_of({12.5}, 12.5);
  EXPECT_EQ(open_e_invoice(invoice).to_open, open_e_invoice(invoice).to_open);
  invoice.status = InvoiceStatus::Gesendet;
  const std::set<std::filesystem::path> files = {open_e_invoice(invoice).to_open, open_e_invoice(invoice).to_open};
  EXPECT_EQ(files.size(), 2u);
  for (const auto& file : files) EXPECT_TRUE(holds(file.string(), "E_Rechnung/ZUGFeRD_INV-2025-03-0042_2"));
}

TEST_F(InvoiceDocuments, TheXmlAsksForWhatThePagePrints) {
  const std::pair<Invoice, const char*> cases[] = {
      {invoice_of({12.5, 0.125}, 12.625), "12.62|12.62||||||"},
      {invoice_of({}, 80), "80.00|80.00||||||"},
      {invoice_of({500, 400}, 796), "900.00|796.00|104.00||false|104.00|Kürzung auf den Höchstbetrag|"},
      {invoice_of({1.004, 1.004}, 2.008), "2.00|2.01||0.01|true|0.01|Rundungsdifferenz|"},
      {invoice_of({1.006, 1.006}, 2.012), "2.02|2.01|0.01||false|0.01|Rundungsdifferenz|"}};
  for (const auto& [invoice, expected] : cases) {
    take(base::files::write(folder.path() / "a.xml",
                            business::zugferd::build_cii_xml(invoice, {.name = "a\a<\uFFFFb\xFC"}, {})));
    EXPECT_EQ(values({"SpecifiedTradeSettlementHeaderMonetarySummation/LineTotalAmount", "DuePayableAmount",
                      "AllowanceTotalAmount", "ChargeTotalAmount", "Indicator", "ActualAmount", "Reason"}),
              expected);
  }
  EXPECT_EQ(values({"SellerTradeParty/Name", "BuyerTradeParty/Name", "SpecifiedTradeSettlementPaymentMeans"}),
            "a<b\uFFFD|Rechnungsempfänger||");
  EXPECT_EQ(values({"OccurrenceDateTime"}), "20250331|");
  EXPECT_EQ(run(R"sh(xmllint --xpath "count(//*[normalize-space()=''])" a.xml)sh"), "0\n") << "empty elements";
}

TEST_F(InvoiceDocuments, TheEInvoiceCarriesItsXmlAndWhatAnArchiveAsksFor) {
  const Outcome made = open_e_invoice(invoice_of({12.5}, 12.5));
  const std::string file = "E_Rechnung/ZUGFeRD_INV-2025-03-0042.pdf";
  ASSERT_EQ(made.to_open, folder.path() / file) << made.text;
  EXPECT_TRUE(made.text.ends_with("geöffnet."));
  EXPECT_TRUE(holds(support::pdf_text(made.to_open), "Patient: Ayşe Yıldız/Berg"));
  EXPECT_TRUE(holds(run("qpdf --check " + file), "PDF Version: 1.7"));

  run("qpdf --show-attachment=factur-x.xml " + file + " > a.xml");
  EXPECT_EQ(values({"SellerTradeParty/ID", "IBANID", "BuyerTradeParty/Name", "BuyerTradeParty/LineOne",
                    "BuyerTradeParty/CityName", "IssueDateTime", "SpecifiedTradeProduct/Description"}),
            "12/345/67890|DE02120300000000202051|Yıldız & Söhne Ayşe|Weg 3|Köln|20250402|"
            "Leistungsdatum 07.03.2025, Dauer 45 min|");
  run("pdfinfo -meta " + file + " > a.xml");
  EXPECT_EQ(values({"part", "conformance", "title", "DocumentFileName"}),
            "3|B|Rechnung INV-2025-03-0042|factur-x.xml|");
  const std::string objects = run("qpdf --json " + file);
  for (const char* entry : {R"("/Title": "u:Rechnung INV-2025-03-0042")", R"("/S": "/GTS_PDFA1")",
                            R"("/CIDToGIDMap": "/Identity")", R"("/AFRelationship": "/Alternative")"})
    EXPECT_TRUE(holds(objects, entry));

  database.exec("UPDATE app_settings SET value = ' ' WHERE key = 'company_tax_id'");
  EXPECT_TRUE(holds(open_e_invoice(invoice_of({}, 1)).text, "keine Steuernummer"));
}

TEST_F(InvoiceDocuments, ExportsEveryInvoiceOfTheCategoryThatCanBeWritten) {
  EXPECT_EQ(export_pdfs("SGB XI").text, "Keine Rechnungen zum Exportieren.");
  store(4);
  database.exec("UPDATE invoices SET category = 'Privat' WHERE id = 4");
  std::filesystem::create_directory(folder.path() / "INV-2025-03-0002_Ayşe_Yıldız_Berg.pdf");
  EXPECT_TRUE(export_pdfs("SGB XI").text.starts_with("2 von 3 Rechnungen exportiert.\n\nPDF-Fehler: "));
  EXPECT_TRUE(
      holds(support::pdf_text(folder.path() / "INV-2025-03-0003_Ayşe_Yıldız_Berg.pdf"), "Pflege Nord - Rechnung"));
}

TEST_F(InvoiceDocuments, AFullDiskGivesAMessageAndLeavesNothing) {
  store(1);
  database.exec("SELECT * FROM invoices");  // keeps the journal's index, which could not be made anew
  rlimit before{};
  getrlimit(RLIMIT_FSIZE, &before);
  const rlimit full{2000, before.rlim_max};
  signal(SIGXFSZ, SIG_IGN);
  setrlimit(RLIMIT_FSIZE, &full);
  const Outcome outcomes[] = {open_letter(invoice_of({}, 1)), open_e_invoice(invoice_of({}, 1)),
                              export_datev("SGB XI")};
  setrlimit(RLIMIT_FSIZE, &before);
  for (const Outcome& outcome : outcomes) {
    EXPECT_EQ(outcome.title, "Fehler") << outcome.text;
    EXPECT_EQ(outcome.to_open, "");
  }
  EXPECT_EQ(run("find BillingLetters E_Rechnung DATEV_Export -type f"), "");
}

TEST_F(InvoiceDocuments, TheTaxAdviserGetsABatchAYearWithoutCancelledInvoices) {
  store(5);
  database.exec(R"(
    UPDATE invoices SET created_at = '2025-03-14 10:00:00', total_amount = 1234.5 WHERE id = 1;
    UPDATE invoices SET created_at = '2025-11-02 10:00:00' WHERE id = 2;
    UPDATE invoices SET created_at = '2024-12-31 10:00:00' WHERE id = 3;
    UPDATE invoices SET status = 'storniert' WHERE id > 3;
    UPDATE invoices SET category = 'Privat' WHERE id = 5;
    INSERT INTO app_config (key, value) VALUES ('datev_berater_nr', '1001'), ('datev_mandant_nr', '123456'),
      ('datev_skr', '03'), ('datev_konto_sgb_xi', '8100');)");
  EXPECT_EQ(export_datev("Privat").title, "Hinweis");
  const std::string archive = export_datev("SGB XI").to_open;
  run("unzip -q " + archive);
  EXPECT_EQ(run("unzip -Z1 " + archive),
            "EXTF_Buchungsstapel.csv\nEXTF_Kontenbeschriftungen.csv\nEXTF_Kunden.csv\nEXTF_Buchungsstapel_2024.csv\n");
  // Without the time at which it was made.
  const auto lines = [&](const std::string& name) {
    return split(run("iconv -f CP1252 -t UTF-8 EXTF_" + name + ".csv | sed -E '1s/[0-9]{14}000/T/'"), '\n');
  };

  const auto batch = lines("Buchungsstapel");
  ASSERT_EQ(batch.size(), 5u);
  EXPECT_EQ(batch[0], R"("EXTF";700;21;"Buchungsstapel";9;T;;"EN";"kestrowandelin";;1001;00000;20250101;4;20250314;)"
                      R"(20251102;"Pflegerechnungen";;1;0;0;"EUR";;;;;"03";;;;)"
                      "\r");
  EXPECT_TRUE(batch[2].starts_with(R"(1234,50;"H";"";"";"";"";"8100";"10001";"";"1403";"INV-2025-03-0001";"";"";)"
                                   R"("Rechnung INV-2025-03-0001 Ayse Yildiz/Berg";)"))
      << batch[2];
  EXPECT_TRUE(holds(batch[2], R"("14032025";"Kostenträger";"AOK ""Nord""";)"));
  EXPECT_EQ(split(batch[2], ';').size(), 120u);
  EXPECT_TRUE(holds(lines("Buchungsstapel_2024").at(0), ";20240101;4;20241231;20241231;"));

  const auto labels = lines("Kontenbeschriftungen");
  ASSERT_EQ(labels.size(), 5u);
  EXPECT_TRUE(labels[0].ends_with("0101;4;;;;;;;0;;;;;;\"03\";;;;\r")) << labels[0];
  EXPECT_EQ(labels[3], "\"10001\";\"Yildiz & Söhne Ayse\";\"de-DE\"\r");
  const std::string debtor = lines("Kunden").at(2);
  EXPECT_TRUE(holds(debtor, R"("Ayse";"";"1";"Yildiz & Söhne ";"DE";"";"";"";"";"";"STR";"Weg 3";"";"";"Köln";"DE")"));
  EXPECT_EQ(split(debtor, ';').size(), 254u);
  EXPECT_EQ(business::datev_export::cp1252_encode("€–Ÿ\u0081üğłđЖ→"), "\x80\x96\x9F?\xFCgld??");
}

TEST_F(InvoiceDocuments, TheTaxAdviserFindsEachCategoryOnItsOwnAccount) {
  store(1);
  database.exec(R"(INSERT INTO app_config (key, value)
    VALUES ('datev_konto_sgb_xi', '8101'), ('datev_konto_sgb_v', '8102'), ('datev_konto_privat', '8103');)");
  for (const auto& [category, account] : {std::pair("SGB XI", "8101"), {"SGB V", "8102"}, {"Privat", "8103"}}) {
    database.exec("UPDATE invoices SET category = '" + std::string(category) + "'");
    const std::string batch = run("unzip -p " + export_datev(category).to_open.string() + " EXTF_Buchungsstapel.csv");
    EXPECT_TRUE(holds(batch, "\"" + std::string(account) + R"(";"10001")")) << category;
  }
}
