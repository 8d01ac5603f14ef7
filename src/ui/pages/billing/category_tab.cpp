#include "ui/pages/billing/category_tab.h"

#include "base/text.h"
#include "db/patient_db.h"
#include "platform_utils.h"
#include "ui/kit/standing.h"

namespace ui::billing {
namespace {

namespace documents = business::invoice_documents;
using namespace kit;
using business::invoicing::Invoicing;
using business::invoicing::StatusChange;
using db::invoice_db::InvoiceDb;
using db::patient_db::PatientDb;
using namespace models::invoice;

Result<std::vector<InvoiceSummary>> read_month(const std::string& category, date::year_month month) {
  auto invoices = with_store(&InvoiceDb::get_for_month, category, month);
  if (!invoices || invoices->empty()) return invoices;
  const auto namesakes = with_store(&PatientDb::namesakes).value_or(models::person::Namesakes());
  for (InvoiceSummary& invoice : *invoices)
    invoice.patient_name = namesakes.told_apart(base::text::first(invoice.patient_name, 25), invoice.patient_id);
  return invoices;
}

Item line_of(const InvoiceSummary& invoice) {
  constexpr const char* colors[] = {"#f0ad4e", "#5bc0de", "#337ab7", "#5cb85c", "#d9534f"};
  return mono(rich("<b>{}</b> | {:<25} | {:8.2f} € | {}", invoice.invoice_number, invoice.patient_name,
                   invoice.total_amount, colored(colors[static_cast<int>(invoice.status)], as_str(invoice.status))))
      .one_line(100);
}

}  // namespace

CategoryTab::CategoryTab(std::string category, std::function<ChosenMonth()> chosen)
    : category_(std::move(category)), chosen_(std::move(chosen)), invoices_(line_of) {
  const auto for_selected = [this](const char* label, auto write) -> Item {
    Button& made = button(label, {});
    made.signal_clicked().connect(on(&CategoryTab::write_selected, write, &made));
    return made;
  };
  invoices_.make_selectable();
  const std::vector<Items> buttons = {
      {bill_.suggested(), for_selected("Ausgewählte als PDF", documents::save_letter), export_pdfs_,
       button("Als gesendet markieren", on(&CategoryTab::mark_sent))},
      {button("Als bezahlt markieren", on(&CategoryTab::ask_to_mark_paid)),
       for_selected("Rechnungsbrief (PDF)", documents::open_letter),
       for_selected("Zahlungserinnerung (PDF)", documents::open_reminder),
       for_selected("Für E-Mail exportieren", documents::mail_letter)},
      {export_datev_, for_selected("E-Rechnung ZUGFeRD (PDF)", documents::open_e_invoice), spacer(), spacer()}};
  add({summary_, invoices_, status_});
  const auto width = Gtk::SizeGroup::create(Gtk::SizeGroup::Mode::HORIZONTAL);
  for (const Items& line : buttons) {
    for (const Item& each : line) width->add_widget(wide(each));
    add({row(line)});
  }
}

void CategoryTab::refill() {
  if (const auto month = chosen_().month) return show_invoices(read_month(category_, *month));
  summary_.set_visible(false);
  invoices_.show_notice({});
}

void CategoryTab::show_invoices(Result<Invoices> invoices) {
  invoices_.fill(std::move(invoices), "Keine Rechnungen in dieser Kategorie für den ausgewählten Zeitraum.",
                 "Fehler beim Laden der Rechnungen: ");
  double total = 0;
  for (const InvoiceSummary& invoice : invoices_.records())
    if (models::invoice::stands(invoice)) total += invoice.total_amount;
  summary_.set(rich("<b>{} Rechnungen, Gesamt: {:.2f} € (ohne stornierte)</b>", invoices_.records().size(), total));
  summary_.set_visible(!invoices_.records().empty());
}

std::optional<Invoice> CategoryTab::load_selected_invoice() {
  const InvoiceSummary* selected = invoices_.selected();
  if (!selected) {
    show_message(this, "Hinweis", "Bitte zuerst eine Rechnung aus der Liste anklicken.");
    return std::nullopt;
  }
  const auto invoice = with_store(&InvoiceDb::get_with_items, selected->id);
  if (!invoice)
    show_message(this, "Datenbankfehler", invoice.error().text);
  else if (!*invoice)
    show_message(this, "Fehler", "Rechnung nicht gefunden.");
  return invoice.value_or(std::nullopt);
}

void CategoryTab::bill_chosen() {
  // A guess will do for a list. Invoices cannot be taken back.
  const auto [month, guessed] = chosen_();
  if (!month || guessed) return show_message(this, "Fehler", "Ungültiges Datum.");
  bill(*month, {});
}

void CategoryTab::bill(date::year_month month, const business::billing_run::Texts& agreed) {
  if (!standing::allows(standing::Step::store)) return;
  background::run(
      *this, {{bill_}, &status_, "Rechnungen werden erstellt …"},
      [category = category_, month, agreed](const base::Progress& progress) -> Result<Billed> {
        auto outcome = take(business::billing_run::bill_month(category, month, progress, agreed));
        return Billed{std::move(outcome), read_month(category, month)};
      },
      on(&CategoryTab::show_billed));
}

void CategoryTab::show_billed(const Result<Billed>& billed) {
  // Another month may have been chosen meanwhile.
  if (billed && chosen_().month == billed->outcome.month)
    show_invoices(billed->invoices);
  else
    refill();
  if (!billed) return show_message(this, "Datenbankfehler", billed.error().text);
  const auto& outcome = billed->outcome;
  if (outcome.doubts.empty()) return show_message(this, outcome.title(), outcome.text());
  auto lines = outcome.doubts;
  lines.insert(lines.begin() + outcome.goes_on, "Rechnungen lassen sich nicht zurücknehmen.\n");
  ask(this,
      {.text = "So abrechnen?",
       .detail = std::string(base::text::trim(base::text::join(lines, "\n"))),
       .yes = "Abrechnen",
       .no = "Abbrechen"},
      on(&CategoryTab::bill, outcome.month, outcome.doubts));
}

void CategoryTab::mark_sent() {
  const auto invoice = load_selected_invoice();
  if (invoice && standing::allows(standing::Step::store))
    show_marked("gesendet", with_store(&Invoicing::mark_sent, invoice->id));
}

void CategoryTab::ask_to_mark_paid() {
  const auto invoice = load_selected_invoice();
  if (!invoice) return;
  // What will be refused needs no question.
  if (!can_transition_to(invoice->status, InvoiceStatus::Bezahlt)) return mark_paid(invoice->id);
  ask(this,
      {.text = fmt::format("Rechnung {} als bezahlt markieren?", invoice->shown_number()),
       .detail =
           fmt::format("{}, {:.2f} €\n\nDas lässt sich nicht zurücknehmen.",
                       db::patient_db::told_apart(invoice->patient_name, invoice->patient_id), invoice->total_amount),
       .yes = "Markieren",
       .no = "Abbrechen"},
      on(&CategoryTab::mark_paid, invoice->id));
}

void CategoryTab::mark_paid(std::int64_t id) {
  if (!standing::allows(standing::Step::store)) return;
  show_marked("bezahlt", with_store(&Invoicing::update_invoice_status, id, InvoiceStatus::Bezahlt));
}

void CategoryTab::show_marked(const char* status, const Result<StatusChange>& change) {
  refill();
  if (!change) return show_message(this, "Fehler", change.error().text);
  std::string told = fmt::format("Rechnung als '{}' markiert.", status);
  if (change->budget_error) told += "\n\nDas Budget wurde nicht belastet: " + *change->budget_error;
  show_message(this, "Erfolg", told);
}

void CategoryTab::write_selected(Document (*write)(const Invoice&), Button* pressed) {
  if (const auto invoice = load_selected_invoice())
    background::run(
        *this, {{pressed}}, [write, invoice]() -> Result<Document> { return write(*invoice); },
        on(&CategoryTab::show_document));
}

void CategoryTab::export_pdfs() {
  background::run(
      *this, {{export_pdfs_}, &status_, "Rechnungen werden exportiert …"},
      [category = category_](const base::Progress& progress) -> Result<Document> {
        return documents::export_pdfs(category, progress);
      },
      on(&CategoryTab::show_document));
}

void CategoryTab::export_datev() {
  background::run(
      *this, {{export_datev_}, &status_, "DATEV-Export wird erstellt …"},
      [category = category_]() -> Result<Document> { return documents::export_datev(category); },
      on(&CategoryTab::show_document));
}

void CategoryTab::show_document(const Result<Document>& document) {
  if (!document) return show_message(this, "Fehler", document.error().text);
  if (!document->for_clipboard.empty()) get_clipboard()->set_text(base::text::valid(document->for_clipboard));
  // Whether the desktop has a program for it or not, the message says where the file is.
  if (!document->to_open.empty()) static_cast<void>(platform_utils::open_in_system_app(document->to_open));
  if (!document->mail_link.empty()) static_cast<void>(platform_utils::open_link(document->mail_link));
  show_message(this, document->title, document->text);
}

}  // namespace ui::billing
