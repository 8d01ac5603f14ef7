#include "business/billing/pdf_invoice.h"

#include <fmt/format.h>

#include "business/billing/invoice_paper.h"

namespace business::pdf_invoice {

using base::pdf::bold;
using base::pdf::mono;
using base::pdf::sans;

base::Result<std::string> generate_invoice_pdf(const models::invoice::Invoice& invoice,
                                               const company::Company& company) {
  invoice_paper::Paper paper(
      fmt::format("Rechnung {} - {}", invoice.invoice_number, invoice.patient_name), invoice, company,
      fmt::format("Steuer-Nr: {}  |  Bank: {}, IBAN: {}", company.tax_id, company.bank_name, company.iban));
  paper.text(bold(18), 270, company.name + " - Rechnung");
  paper.rule(262);
  paper.text(mono(10), 256, "Rechnungsnummer:  " + invoice.shown_number());
  paper.text(mono(10), 251, "Datum:             " + base::dates::shown(invoice.created_on()));
  paper.text(mono(10), 246, "Kategorie:         " + invoice.category);
  paper.rule(238);
  paper.text(bold(11), 231, "Patient: " + invoice.patient_name);
  paper.text(sans(10), 225.5, "Versicherung: " + invoice.patient_insurance);
  paper.text(sans(10), 220.5, "Abrechnungszeitraum: " + paper.period());
  paper.rule(212.5);

  double y = paper.items({bold(10), {"Leistung", "Min", "Satz", "Betrag (€)"}, {20, 130, 150, 170}, 35}, 205.5);
  const auto subtotal = paper.subtotal();
  y = paper.room_for(7 + 5 * static_cast<double>(subtotal.size()), y);
  paper.rule(y -= 2);
  for (const std::string& line : subtotal) paper.text(sans(10), y -= 5, line, 110);
  paper.text(bold(12), y - 5, fmt::format("Gesamtbetrag: {:>10.2f} €", invoice.total_amount), 100);
  return paper.bytes();
}

}  // namespace business::pdf_invoice
