#include "base/numbers.h"

#include <algorithm>
#include <cmath>

#include <fmt/format.h>

#include "base/text.h"

namespace base::numbers {

std::optional<double> parse_amount(std::string_view text) {
  std::string typed(text::trim(text));
  std::replace(typed.begin(), typed.end(), ',', '.');
  // `parse` would also take "1e5", "inf" and "nan", which nobody types as an amount.
  if (typed.find_first_not_of("0123456789.+-") != std::string::npos) return std::nullopt;
  return parse<double>(typed);
}

std::optional<double> parse_euros(std::string_view text) {
  const std::string_view typed = text::trim(text);
  const std::size_t mark = typed.find_first_of(".,");
  if (mark != typed.npos && typed.substr(mark + 1).size() > 2) return std::nullopt;
  return parse_amount(typed);
}

double whole_cents(double euros) {
  // Millionths of a cent are whole numbers again, free of what binary fractions add to an amount.
  return std::round(std::round(euros * 1e8) / 1e6) / 100;
}

std::string shortest(double value) {
  if (std::isnan(value)) return "NaN";
  std::string text = fmt::format("{}", value);
  if (std::isfinite(value) && text.find_first_of(".e") == std::string::npos) text += ".0";
  return text;
}

double widened(float value) { return parse<double>(fmt::format("{}", value)).value_or(value); }

}  // namespace base::numbers
