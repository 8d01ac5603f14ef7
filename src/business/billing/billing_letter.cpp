#include "business/billing/billing_letter.h"

#include <fmt/format.h>

#include "base/files.h"
#include "base/text.h"
#include "business/billing/invoice_paper.h"

namespace business::billing_letter {
namespace {

using base::dates::shown;
using base::pdf::bold;
using base::pdf::sans;
using invoice_paper::Paper;
using models::invoice::Invoice;

// An invoice that is marked as sent was last changed on the day it left.
base::dates::Date sent_on(const Invoice& invoice) {
  return invoice.status == models::invoice::InvoiceStatus::Gesendet ? base::dates::day_of(invoice.updated_at)
                                                                    : invoice.created_on();
}

std::string wording(const Invoice& invoice, Kind kind, const std::string& period) {
  const std::string opening =
      "Sehr geehrte/r Damen und Herren,\n\nfür die erbrachten Pflegeleistungen im Zeitraum " + period;
  if (kind == Kind::invoice) return opening + " stellen wir Ihnen folgende Leistungen in Rechnung:";
  return fmt::format(
      "{} haben wir Ihnen am {} die Rechnung {} über {:.2f} € gesendet. Leider ist der Betrag bis heute noch nicht bei "
      "uns eingegangen.\n\nWir bitten Sie höflich, den offenen Betrag innerhalb der nächsten 14 Tage auf das unten "
      "genannte Konto zu überweisen.",
      opening, shown(sent_on(invoice)), invoice.shown_number(), invoice.total_amount);
}

// Two weeks after it left, as far as anybody knows when that was.
base::dates::Date due_day(const Invoice& invoice, Kind kind, base::dates::Date today) {
  using enum models::invoice::InvoiceStatus;
  base::dates::Date left = today;
  if (kind == Kind::invoice && invoice.status == Gesendet) left = sent_on(invoice);
  if (kind == Kind::invoice && invoice.status == Bezahlt) left = invoice.created_on();
  return base::dates::days_after(left, 14);
}

// Lines of at most 80 bytes; a longer word has its own.
std::vector<std::string> wrapped(const std::string& text) {
  std::vector<std::string> lines;
  for (const std::string& paragraph : base::text::split(text, '\n')) {
    lines.emplace_back();
    for (const std::string& word : base::text::split(paragraph, ' ')) {
      if (lines.back().empty())
        lines.back() = word;
      else if (lines.back().size() + 1 + word.size() > 80)
        lines.push_back(word);
      else
        lines.back() += " " + word;
    }
  }
  return lines;
}

// From the totals to the signature, which stay together.
void draw_ending(Paper& paper, double y, const Invoice& invoice, const company::Company& company,
                 base::dates::Date due) {
  const auto subtotal = paper.subtotal();
  y = paper.room_for(73.5 + 5 * static_cast<double>(subtotal.size()), y);
  paper.rule(y -= 2);
  y -= 1;
  for (const std::string& line : subtotal) paper.text(sans(10), y -= 5, line, 110);
  paper.text(bold(12), y -= 5.5, fmt::format("GESAMTBETRAG: {:>10.2f} €", invoice.total_amount), 110);
  paper.rule(y -= 8);
  paper.text(bold(12), y -= 7, "ZAHLUNGSINFORMATIONEN");
  paper.text(sans(9), y -= 7,
             fmt::format("Bitte überweisen Sie den Gesamtbetrag bis zum {} auf folgendes Konto:", shown(due)));
  const auto detail = [&](double step, const char* caption, const std::string& value) {
    paper.text(bold(9), y -= step, caption, 25);
    paper.text(sans(9), y, value, 60);
  };
  detail(6, "Empfänger:", company.payee());
  detail(5, "IBAN:", company.iban);
  detail(5, "BIC:", company.bic);
  detail(5, "Verwendungszweck:", "Rechnung " + invoice.shown_number());
  paper.rule(y -= 9);
  paper.text(sans(10), y -= 7, "Mit freundlichen Grüßen");
  paper.text(bold(10), y - 6, fmt::format("Ihre {} Abrechnung", company.name));
}

}  // namespace

std::string billing_letter_filename(const Invoice& invoice, Kind kind) {
  return base::files::name_from(fmt::format("{}_{}_{}.pdf", kind == Kind::invoice ? "Rechnung" : "Erinnerung",
                                            invoice.shown_number(), invoice.patient_name));
}

base::Result<std::string> generate_billing_letter_pdf(const Invoice& invoice, Kind kind,
                                                      const company::Company& company, base::dates::Date today) {
  const std::string heading = kind == Kind::invoice ? "RECHNUNG" : "ZAHLUNGSERINNERUNG";
  Paper paper(fmt::format("{} {} - {}", heading, invoice.invoice_number, invoice.patient_name), invoice, company,
              fmt::format("Steuer-Nr: {}  |  IBAN: {}  |  BIC: {}", company.tax_id, company.iban, company.bic));
  paper.text(bold(20), 275, company.name);
  paper.text(sans(8), 268,
             fmt::format("{} · {} {} · Tel: {} · {}", company.street_line(), company.postal_code, company.city,
                         company.phone, company.email));
  paper.rule(262);
  paper.text(bold(16), 254, heading);
  paper.text(sans(10), 246,
             fmt::format("Rechnungs-Nr: {}    Datum: {}", invoice.shown_number(),
                         shown(kind == Kind::invoice ? invoice.created_on() : today)));
  paper.rule(239);
  paper.text(bold(11), 232, "Patient: " + invoice.patient_name);
  paper.text(sans(9), 226.5,
             fmt::format("Versicherung: {}  |  Kategorie: {}", invoice.patient_insurance, invoice.category));
  paper.text(sans(9), 221.5, "Abrechnungszeitraum: " + paper.period());
  paper.rule(213.5);

  double y = 206.5;
  for (const std::string& line : wrapped(wording(invoice, kind, paper.period()))) {
    paper.text(sans(9), y, line);
    y -= 4.5;
  }
  y = paper.items({bold(9), {"Leistung", "Min", "Satz (€)", "Betrag (€)"}, {20, 110, 135, 160}, 40}, y - 6);
  draw_ending(paper, y, invoice, company, due_day(invoice, kind, today));
  return paper.bytes();
}

}  // namespace business::billing_letter
