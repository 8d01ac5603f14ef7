#pragma once

#include <charconv>
#include <optional>
#include <string>
#include <string_view>

// Reading and writing numbers without the process locale, which GTK sets to the user's own.
namespace base::numbers {

// The whole text as a decimal number that fits T; one leading "+" is allowed.
template <class T>
std::optional<T> parse(std::string_view text) {
  if (text.starts_with('+') && !text.starts_with("+-")) text.remove_prefix(1);
  T value{};
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
  if (error != std::errc{} || end != text.data() + text.size()) return std::nullopt;
  return value;
}

// A typed amount: blanks around it, a comma or a point before the decimals, and finite.
std::optional<double> parse_amount(std::string_view text);
// The same for a sum of money, which has two decimals at most: whoever types "1.500" does not mean 1.50 €.
std::optional<double> parse_euros(std::string_view text);

// Euros in whole cents, as one rounds on paper: halves away from zero, and 26.325 is a half although the nearest double
// lies beside it.
double whole_cents(double euros);

// The shortest form that reads back to the same number, whole numbers with ".0".
std::string shortest(double value);

// The double that reads like the float: 4.2f is 4.2, where a cast gives 4.199999809265137.
double widened(float value);

}  // namespace base::numbers
