#include "ui/look/markup.h"

#include <algorithm>

#include "base/text.h"

namespace ui::markup {

std::string readable(std::string_view text) {
  constexpr std::size_t longest_word = 300;  // characters
  std::string kept;
  std::size_t word = 0;
  for (const char byte : base::text::valid(text)) {
    const bool starts_character = (byte & 0xC0) != 0x80;
    if (byte == ' ' || byte == '\n')
      word = 0;
    else if (starts_character && ++word == longest_word + 1)
      kept += "…";
    // Markup has no way to say a control character.
    const bool control = byte >= 0 && byte < ' ' && byte != '\n' && byte != '\t';
    if (word <= longest_word && !control) kept += byte;
  }
  return kept;
}

std::string escaped(std::string_view text) {
  std::string markup = base::text::escape_xml(readable(text));
  // In the size of a list, a quarter of a tablet looks like half of one.
  for (const char* fraction : {"½", "¼", "¾", "⅓", "⅔"})
    markup =
        base::text::replace_all(std::move(markup), fraction, fmt::format("<span size='x-large'>{}</span>", fraction));
  return markup;
}

Text::Text(std::string_view plain) : markup_(escaped(plain)) {}

Text Text::from_markup(std::string markup) {
  Text text;
  text.markup_ = std::move(markup);
  return text;
}

Text& Text::operator+=(const Text& more) {
  markup_ += more.markup_;
  return *this;
}

Text bold(const Text& text) { return rich("<b>{}</b>", text); }
Text small(const Text& text) { return rich("<small>{}</small>", text); }
Text colored(std::string_view color, const Text& text) { return rich("<span color='{}'>{}</span>", color, text); }
Text tag(std::string_view color, const Text& text) { return colored(color, bold(text)); }

}  // namespace ui::markup

fmt::format_context::iterator fmt::formatter<ui::markup::detail::Plain>::format(const ui::markup::detail::Plain& plain,
                                                                                format_context& context) const {
  const ui::markup::Text text = fmt::format(fmt::runtime(fmt::format("{{:{}}}", padding)), plain.text);
  return std::copy(text.markup().begin(), text.markup().end(), context.out());
}
