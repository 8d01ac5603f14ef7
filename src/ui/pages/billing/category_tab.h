#pragma once

#include <functional>
#include <optional>
#include <string>

#include "business/billing/billing_run.h"
#include "business/billing/invoice_documents.h"
#include "business/billing/invoicing.h"
#include "ui/kit/kit.h"

namespace ui::billing {

// The month that the page's entries name.
struct ChosenMonth {
  std::optional<date::year_month> month;  // absent where there is no such month
  bool guessed = false;                   // an entry could not be read, and today stands in for it
};

// One category's invoices of the chosen month, and what can be done with them.
class CategoryTab : public kit::View {
 public:
  CategoryTab(std::string category, std::function<ChosenMonth()> chosen);

  void refill() override;

 private:
  using Invoices = std::vector<models::invoice::InvoiceSummary>;

  void show_invoices(base::Result<Invoices> invoices);
  // With its lines; or nothing, after saying why.
  std::optional<models::invoice::Invoice> load_selected_invoice();

  void bill_chosen();
  void bill(date::year_month month, const business::billing_run::Texts& agreed);
  // With the month's invoices after it: thousands would hold the window.
  struct Billed {
    business::billing_run::Outcome outcome;
    base::Result<Invoices> invoices;
  };
  void show_billed(const base::Result<Billed>& billed);

  void mark_sent();
  void ask_to_mark_paid();
  void mark_paid(std::int64_t id);
  void show_marked(const char* status, const base::Result<business::invoicing::StatusChange>& change);

  using Document = business::invoice_documents::Outcome;
  // The button rests meanwhile, so that a double click opens one viewer or one mail.
  void write_selected(Document (*write)(const models::invoice::Invoice&), kit::Button* pressed);
  void export_pdfs();
  void export_datev();
  void show_document(const base::Result<Document>& document);

  const std::string category_;
  const std::function<ChosenMonth()> chosen_;
  kit::Label summary_;
  kit::CardList<models::invoice::InvoiceSummary> invoices_;
  kit::StatusLine status_;
  kit::Button bill_{"Neue Rechnung erstellen", on(&CategoryTab::bill_chosen)};
  kit::Button export_pdfs_{"Alle als PDF exportieren", on(&CategoryTab::export_pdfs)};
  kit::Button export_datev_{"DATEV-Export (Steuerberater)", on(&CategoryTab::export_datev)};
};

}  // namespace ui::billing
