#include "business/billing/invoice_documents.h"

#include <algorithm>
#include <functional>

#include <fmt/format.h>

#include "base/files.h"
#include "base/percent.h"
#include "business/billing/billing_letter.h"
#include "business/billing/datev_export.h"
#include "business/billing/pdf_invoice.h"
#include "business/billing/zugferd_pdf.h"
#include "db/invoice_db.h"
#include "db/patient_db.h"
#include "db/with_store.h"

namespace business::invoice_documents {
namespace {

using base::Result;
using base::files::name_from;
using billing_letter::Kind;
using db::invoice_db::InvoiceDb;

// People are told a file's place within the data folder.
std::filesystem::path whole(const std::string& place) { return data_dir::folder() / place; }

Result<> make_room(const std::string& place) { return base::files::make_folder(whole(place).parent_path()); }

Result<> write(const std::string& place, const Result<std::string>& bytes) {
  if (!bytes) return base::fail(bytes.error().text);
  return make_room(place).and_then([&] { return base::files::write(whole(place), *bytes); });
}

Outcome database_error(const base::Error& error) { return {"Datenbankfehler", error.text}; }

// What nobody should get: a demand for a cancelled invoice, or a reminder of one that never left or is paid.
std::optional<Outcome> refusal(const Invoice& invoice, std::optional<Kind> letter = {}) {
  using enum models::invoice::InvoiceStatus;
  const auto refused = [&](const char* why) {
    return Outcome{"Hinweis", fmt::format("Rechnung {} {}", invoice.shown_number(), why)};
  };
  if (invoice.status == Storniert) return refused("ist storniert.");
  if (letter != Kind::reminder || invoice.status == Gesendet) return std::nullopt;
  return refused(invoice.status == Bezahlt
                     ? "ist bezahlt."
                     : "ist nicht als gesendet markiert. Erst danach gibt es eine Zahlungserinnerung.");
}

Outcome with_letter(const Invoice& invoice, Kind kind, const std::function<Outcome(const std::string& place)>& ending) {
  if (auto refused = refusal(invoice, kind)) return *refused;
  const std::string place = "BillingLetters/" + billing_letter::billing_letter_filename(invoice, kind);
  const auto sender = company::read();
  const auto written = sender.and_then([&](const company::Company& company) {
    return write(place, billing_letter::generate_billing_letter_pdf(invoice, kind, company, base::dates::today()));
  });
  if (!written) return {"Fehler", "PDF-Fehler: " + written.error().text};
  Outcome outcome = ending(place);
  if (sender->iban.empty())
    outcome.text +=
        "\n\nIn den Einstellungen ist keine IBAN gespeichert. Der Brief bittet um eine Überweisung, nennt aber kein "
        "Konto.";
  return outcome;
}

Outcome opened_letter(const Invoice& invoice, Kind kind, const char* name) {
  return with_letter(invoice, kind, [&](const std::string& place) {
    return Outcome{"PDF geöffnet", fmt::format("{} wird mit dem Standard-Viewer geöffnet:\n{}", name, place),
                   whole(place)};
  });
}

std::string mail_link(const Invoice& invoice, const std::string& place) {
  const std::string subject = fmt::format("Rechnung {} - {}", invoice.shown_number(), invoice.patient_name);
  const std::string signature =
      company::read().value_or(company::Company{company::program}).signature("Ihre Kestrowandelin Abrechnung");
  const std::string body = fmt::format(
      "Sehr geehrte/r Damen und Herren,\n\nanbei erhalten Sie die Rechnung {} vom {} über {:.2f} €.\n\nDie PDF-Datei "
      "liegt unter:\n{}\n\nMit freundlichen Grüßen\n{}",
      invoice.shown_number(), base::dates::shown(invoice.created_on()), invoice.total_amount, place, signature);
  return fmt::format("mailto:?subject={}&body={}", base::percent::encode(subject), base::percent::encode(body));
}

}  // namespace

Outcome save_letter(const Invoice& invoice) {
  return with_letter(invoice, Kind::invoice, [](const std::string& place) {
    return Outcome{"PDF erstellt", "Rechnungsbrief gespeichert als:\n" + place};
  });
}

Outcome open_letter(const Invoice& invoice) { return opened_letter(invoice, Kind::invoice, "Rechnungsbrief"); }

Outcome open_reminder(const Invoice& invoice) { return opened_letter(invoice, Kind::reminder, "Zahlungserinnerung"); }

Outcome mail_letter(const Invoice& invoice) {
  return with_letter(invoice, Kind::invoice, [&](const std::string& place) {
    return Outcome{.title = "E-Mail exportiert",
                   .text = fmt::format("PDF gespeichert unter:\n{}\n\nDer Dateipfad wurde in die Zwischenablage "
                                       "kopiert.\nIhr E-Mail-Programm wurde geöffnet.",
                                       place),
                   .mail_link = mail_link(invoice, place),
                   .for_clipboard = whole(place)};  // the mail program knows nothing of our data folder
  });
}

Outcome open_e_invoice(const Invoice& invoice) {
  if (auto refused = refusal(invoice)) return *refused;
  std::string place = fmt::format("E_Rechnung/ZUGFeRD_{}.pdf", name_from(invoice.shown_number()));
  const auto seller = company::read();
  if (!seller) return database_error(seller.error());
  const auto write_to = [&](const std::filesystem::path& file) {
    return zugferd_pdf::generate_zugferd_invoice_pdf(invoice, *seller, file);
  };
  const auto written = make_room(place).and_then([&]() -> Result<> {
    using enum models::invoice::InvoiceStatus;
    if (invoice.status != Gesendet && invoice.status != Bezahlt) return write_to(whole(place));
    // One that went out is evidence, and is never replaced by what the invoice would say today.
    const std::string before = place.substr(0, place.size() - 4) + "_";
    return base::files::write_stamped(whole(before), ".pdf", write_to).map([&](const std::filesystem::path& file) {
      place = "E_Rechnung/" + file.filename().string();
    });
  });
  if (!written) return {"Fehler", "ZUGFeRD-Export fehlgeschlagen: " + written.error().text};
  std::string text = fmt::format(
      "E-Rechnung (PDF/A-3 mit eingebettetem factur-x.xml) gespeichert unter:\n{}\n\nDie Datei wird mit dem "
      "Standard-Viewer geöffnet.",
      place);
  if (seller->tax_id.empty())
    text += "\n\nEmpfänger werden diese E-Rechnung ablehnen, solange in den Einstellungen keine Steuernummer steht.";
  return {"ZUGFeRD-Rechnung erstellt", text, whole(place)};
}

Outcome export_pdfs(const std::string& category, const base::Progress& progress) {
  const auto store = InvoiceDb::open();
  if (!store) return database_error(store.error());
  auto invoices = store->get_all(category);
  if (!invoices) return database_error(invoices.error());
  std::erase_if(*invoices, std::not_fn(models::invoice::stands));
  if (invoices->empty()) return {"Hinweis", "Keine Rechnungen zum Exportieren."};

  const auto sender = company::read();
  if (!sender) return database_error(sender.error());
  std::size_t done = 0, exported = 0;
  std::string trouble;
  for (const Invoice& listed : *invoices) {
    if (progress.stopped()) break;
    progress.report(done++, invoices->size());
    const auto invoice = store->get_with_items(listed.id);
    if (!invoice || !*invoice) continue;
    const std::string name = name_from(fmt::format("{}_{}.pdf", listed.shown_number(), listed.patient_name));
    if (const auto written = write(name, pdf_invoice::generate_invoice_pdf(**invoice, *sender))) {
      ++exported;
    } else {
      fmt::print(stderr, "PDF export error for {}: {}\n", listed.invoice_number, written.error().text);
      trouble = "\n\nPDF-Fehler: " + written.error().text;
    }
  }
  return {"PDF-Export abgeschlossen",
          fmt::format("{} von {} Rechnungen exportiert.{}", exported, invoices->size(), trouble)};
}

Outcome export_datev(const std::string& category) {
  using db::patient_db::PatientDb;
  auto invoices = db::with_store(&InvoiceDb::get_all, category);
  if (!invoices) return database_error(invoices.error());
  if (std::ranges::none_of(*invoices, models::invoice::stands))
    return {"Hinweis", "Keine Rechnungen für den DATEV-Export vorhanden."};
  const auto patients = db::with_store<PatientDb>([](const PatientDb& store) { return store.get_all(); });
  if (!patients) return database_error(patients.error());

  const auto now = base::dates::now();
  const std::string moment = base::text::replace_all(base::dates::format(now, '_'), ":", "");
  const std::string place = fmt::format("DATEV_Export/DATEV_Export_{}.zip", moment);
  const auto written = write(
      place, datev_export::export_datev_zip(std::move(*invoices), *patients, datev_export::DatevSettings::read(), now));
  if (!written)
    return {"Fehler", "DATEV-Export fehlgeschlagen: DATEV-Export schreiben fehlgeschlagen: " + written.error().text};
  return {"DATEV-Export erstellt",
          fmt::format("Buchungsstapel für den Steuerberater gespeichert unter:\n{}\n\nDer Ordner wird mit dem "
                      "Standard-Dateimanager geöffnet.",
                      place),
          whole(place)};
}

}  // namespace business::invoice_documents
