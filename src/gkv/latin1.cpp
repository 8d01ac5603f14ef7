#include "gkv/latin1.h"

#include <fmt/format.h>

#include "base/text.h"

namespace gkv::latin1 {

base::Result<std::string> encode(std::string_view text) {
  std::string bytes;
  bytes.reserve(text.size());
  for (std::size_t at = 0; at < text.size(); ++at) {
    const auto lead = static_cast<unsigned char>(text[at]);
    if (lead < 0x80) {
      bytes += text[at];
    } else if ((lead == 0xC2 || lead == 0xC3) && at + 1 < text.size() && (text[at + 1] & 0xC0) == 0x80) {
      bytes += static_cast<char>(lead << 6 | (text[++at] & 0x3F));
    } else {
      return base::fail(fmt::format("Das Zeichen '{}' an Position {} ist im Zeichensatz ISO-8859-1 nicht darstellbar.",
                                    base::text::first(base::text::valid(text.substr(at)), 1), bytes.size()));
    }
  }
  return bytes;
}

std::string decode(std::string_view bytes) {
  std::string text;
  text.reserve(bytes.size());
  for (const unsigned char byte : bytes) {
    if (byte >= 0x80) text += static_cast<char>(0xC0 | byte >> 6);
    text += static_cast<char>(byte & (byte >= 0x80 ? 0xBF : 0x7F));
  }
  return text;
}

}  // namespace gkv::latin1
