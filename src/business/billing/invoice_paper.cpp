#include "business/billing/invoice_paper.h"

#include <fmt/format.h>

#include "base/numbers.h"
#include "business/billing/pricing.h"

namespace business::invoice_paper {
namespace {

using base::pdf::sans;

constexpr double top_of_next = 268.5;  // of every sheet but the first
constexpr double footer_rule = 20;
constexpr double heads_height = 9;
constexpr double row_height = 4.5;

// Whether minutes times rate is what the line asks for. It is not where the price is a flat one or goes by points.
bool explains_amount(const models::invoice::InvoiceItem& item) {
  using base::numbers::whole_cents;
  return whole_cents(item.duration_minutes * item.rate_per_minute) == whole_cents(item.amount);
}

}  // namespace

Paper::Paper(const std::string& title, const models::invoice::Invoice& invoice, const company::Company& company,
             std::string accounts)
    : document_(title), invoice_(invoice), company_(company), accounts_(std::move(accounts)) {
  footer();
}

void Paper::text(base::pdf::Font font, double y, const std::string& line, double x) {
  document_.text_within(font, x, right, y, line);
}

void Paper::rule(double y) { document_.rule(left, right, y); }

double Paper::items(const Table& table, double y) {
  const auto& [name, minutes, rate, amount] = table.columns;
  y = heads(table, y);
  for (const auto& item : invoice_.items) {
    const auto lines = document_.wrap(sans(9), minutes - name - 3, item.service_type);
    // A name that has room on one sheet stands on one.
    const double below_first = row_height * static_cast<double>(lines.size() - 1);
    if (y - below_first < table.lowest_row && top_of_next - heads_height - below_first >= table.lowest_row)
      y = heads(table, turn_over(y));
    for (const std::string& line : lines) {
      if (y < table.lowest_row) y = heads(table, turn_over(y));
      document_.text(sans(9), name, y, line);
      if (&line == &lines.front()) {
        document_.text(sans(9), minutes, y, fmt::to_string(item.duration_minutes));
        if (explains_amount(item)) document_.text(sans(9), rate, y, pricing::shown_rate(item.rate_per_minute));
        document_.text(sans(9), amount, y, fmt::format("{:.2f}", item.amount));
      }
      y -= row_height;
    }
  }
  return y;
}

double Paper::room_for(double height, double y) {
  constexpr double descenders = 1.5;
  return y - height - descenders > footer_rule ? y : turn_over(y);
}

std::string Paper::period() const {
  return fmt::format("{} bis {}", base::dates::shown(invoice_.period_start), base::dates::shown(invoice_.last_day()));
}

std::vector<std::string> Paper::subtotal() const {
  using base::numbers::whole_cents;
  const double sum = invoice_.sum_of_items();
  std::vector<std::string> lines = {fmt::format("Zwischensumme: {:>8.2f} €", sum)};
  const double difference = whole_cents(whole_cents(invoice_.total_amount) - whole_cents(sum));
  if (difference != 0 && !invoice_.items.empty())
    lines.push_back(fmt::format("{}: {:>8.2f} €", invoice_.reason_for(difference), difference));
  return lines;
}

void Paper::footer() {
  rule(footer_rule);
  text(sans(8), 16, company_.sender_line());
  text(sans(8), 12.5, fmt::format("Tel: {}  |  Mail: {}", company_.phone, company_.email));
  text(sans(8), 9, company::tax_exemption);
  text(sans(8), 5.5, accounts_);
}

double Paper::heads(const Table& table, double y) {
  for (std::size_t column = 0; column < table.heads.size(); ++column)
    document_.text(table.head_font, table.columns[column], y, table.heads[column]);
  rule(y - 5);
  return y - heads_height;
}

double Paper::turn_over(double y) {
  text(sans(8), y, "... (Fortsetzung auf nächster Seite)");
  document_.next_page();
  footer();
  // A loose sheet says where it belongs.
  text(sans(8), 278, fmt::format("Rechnung {} - Seite {}", invoice_.shown_number(), ++sheet_));
  return top_of_next;
}

}  // namespace business::invoice_paper
