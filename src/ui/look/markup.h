#pragma once

#include <concepts>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>

#include <fmt/format.h>

// Texts for the screen. Whatever comes from data is escaped on its way in, so no page thinks about it.
namespace ui::markup {

// A word that nobody could read is cut short: to break one of 100 kB into lines takes Pango most of a minute.
std::string readable(std::string_view text);

// The same as a part of Pango markup, for the few windows that write their own.
std::string escaped(std::string_view text);

// What a label shows. Made from a string, it shows exactly that string.
class Text {
 public:
  Text() = default;
  Text(std::string_view plain);
  Text(const std::string& plain) : Text(std::string_view(plain)) {}
  Text(const char* plain) : Text(std::string_view(plain)) {}
  // For Pango markup that holds no data.
  static Text from_markup(std::string markup);

  const std::string& markup() const { return markup_; }
  bool empty() const { return markup_.empty(); }
  Text& operator+=(const Text& more);
  friend Text operator+(Text text, const Text& more) { return text += more; }

 private:
  std::string markup_;
};

namespace detail {

struct Plain {
  std::string_view text;
};

template <class Value>
auto shown(const Value& value) {
  if constexpr (std::same_as<Value, Text>)
    return std::string_view(value.markup());
  else if constexpr (std::convertible_to<const Value&, std::string_view>)
    return Plain{value};
  else
    return value;
}

template <class Value>
using Shown = decltype(shown(std::declval<const Value&>()));

}  // namespace detail

// Like fmt::format, where the pattern is Pango markup: strings are escaped (after padding), a Text stays what it is.
//   rich("<b>{}</b> | {:.2f} € | <span color='red'>{}</span>", number, amount, status)
// Any colour will do: a label makes it as much lighter or darker as the look in use needs.
template <class... Values>
Text rich(fmt::format_string<detail::Shown<Values>...> pattern, const Values&... values) {
  return Text::from_markup(fmt::format(pattern, detail::shown(values)...));
}

Text bold(const Text& text);
Text small(const Text& text);
Text colored(std::string_view color, const Text& text);
// A status or a category, which the eye should find first.
Text tag(std::string_view color, const Text& text);

}  // namespace ui::markup

template <>
struct fmt::formatter<ui::markup::detail::Plain> {
  constexpr auto parse(format_parse_context& context) {
    auto end = context.begin();
    while (end != context.end() && *end != '}') ++end;
    padding = std::string_view(context.begin(), end);
    return end;
  }
  format_context::iterator format(const ui::markup::detail::Plain& plain, format_context& context) const;

  std::string_view padding;
};
