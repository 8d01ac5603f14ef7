#pragma once

#include <array>
#include <string>
#include <vector>

#include "base/pdf.h"
#include "business/billing/company.h"
#include "models/invoice.h"

// What an invoice and its letters have in common.
namespace business::invoice_paper {

// Sheets with the company's footer, filled from the top down.
class Paper {
 public:
  struct Table {
    base::pdf::Font head_font;
    std::array<const char*, 4> heads;
    std::array<double, 4> columns;
    double lowest_row;
  };

  // `accounts` is the footer's last line.
  Paper(const std::string& title, const models::invoice::Invoice& invoice, const company::Company& company,
        std::string accounts);

  // In smaller type where it would leave the margin.
  void text(base::pdf::Font font, double y, const std::string& line, double x = left);
  void rule(double y);
  // The invoice's lines below heads at that height, over as many sheets as it takes; the height of a further row.
  double items(const Table& table, double y);
  // Where something of that height can begin: at `y`, or on a new sheet if it would reach the footer.
  double room_for(double height, double y);

  std::string period() const;  // "01.03.2025 bis 31.03.2025"
  // What the lines add up to, and below it why the invoice asks for another sum, if it does.
  std::vector<std::string> subtotal() const;

  base::Result<std::string> bytes() { return document_.bytes(); }

 private:
  static constexpr double left = 20, right = 190;

  void footer();
  double heads(const Table& table, double y);
  double turn_over(double y);

  base::pdf::Document document_;
  const models::invoice::Invoice& invoice_;
  const company::Company& company_;
  std::string accounts_;
  int sheet_ = 1;
};

}  // namespace business::invoice_paper
