#include "business/telematics/kostentraeger.h"

#include <array>
#include <numeric>
#include <optional>

#include <fmt/format.h>

#include "base/digits.h"
#include "base/text.h"
#include "gkv/latin1.h"

namespace business::kostentraeger {
namespace {

constexpr std::array<std::size_t, 7> widths{10, 40, 40, 5, 40, 2, 8};
constexpr std::size_t line_width = std::accumulate(widths.begin(), widths.end(), std::size_t{0});

std::string trimmed(std::string_view text) { return std::string(base::text::trim(text)); }

// Before it is decoded, a line has one byte a character.
std::vector<std::string> fields_of(std::string_view line, Format format) {
  std::vector<std::string> fields;
  if (format == Format::delimited) {
    fields = base::text::split(gkv::latin1::decode(line), line.find('\t') != line.npos ? '\t' : ';');
    fields.resize(widths.size());
    return fields;
  }
  for (const std::size_t width : widths) {
    fields.push_back(trimmed(gkv::latin1::decode(line.substr(0, width))));
    line.remove_prefix(width);
  }
  return fields;
}

// Ten digits, whatever stands between them. Nine, as an IK really has, only among blanks and hyphens: anything else may
// be a damaged tenth.
std::optional<std::string> ik_in(std::string_view field) {
  std::string digits = base::digits::of(field);
  const bool plain = base::text::trim(field).find_first_not_of("0123456789 -") == field.npos;
  if (digits.size() == 10 || (digits.size() == 9 && plain)) return digits;
  return std::nullopt;
}

}  // namespace

Format erkenne_format(std::string_view bytes) {
  const std::string_view first_line = bytes.substr(0, std::min<std::size_t>(512, bytes.find('\n')));
  return first_line.find_first_of(";\t") != first_line.npos ? Format::delimited : Format::fixed_width;
}

base::Result<std::vector<Kostentraeger>> parse(std::string_view bytes, Format format) {
  std::vector<Kostentraeger> payers;
  int number = 0;
  for (std::string& line : base::text::split(bytes, '\n')) {
    ++number;
    if (line.ends_with('\r')) line.pop_back();
    if (trimmed(gkv::latin1::decode(line)).empty()) continue;
    if (format == Format::fixed_width && line.size() < line_width)
      return base::fail(fmt::format("Zeile {} zu kurz: {} Zeichen, {} erwartet", number, line.size(), line_width));
    const std::vector<std::string> fields = fields_of(line, format);
    const auto ik = ik_in(fields[0]);
    if (!ik) return base::fail(fmt::format("Zeile {}: IK '{}' ist keine 10-stellige Kennziffer", number, fields[0]));
    payers.push_back({*ik, trimmed(fields[1]), trimmed(fields[2]), trimmed(fields[3]), trimmed(fields[4]),
                      trimmed(fields[5]), trimmed(fields[6])});
  }
  return payers;
}

}  // namespace business::kostentraeger
