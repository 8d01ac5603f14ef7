#include "gkv/asn1.h"

#include <vector>

#include <fmt/format.h>

#include "base/numbers.h"
#include "base/text.h"

namespace gkv::asn1 {
namespace {

std::string joined(std::initializer_list<std::string_view> elements) {
  std::string content;
  for (const std::string_view element : elements) content += element;
  return content;
}

// Seven bits a byte, the highest first; all but the last byte have their top bit set.
std::string base128(std::uint64_t arc) {
  std::string bytes(1, static_cast<char>(arc & 0x7F));
  while (arc >>= 7) bytes.insert(bytes.begin(), static_cast<char>(0x80 | (arc & 0x7F)));
  return bytes;
}

}  // namespace

std::string der_tagged(std::uint8_t kind, std::string_view content) {
  std::string length;
  if (content.size() < 0x80) {
    length = static_cast<char>(content.size());
  } else {
    for (std::size_t rest = content.size(); rest > 0; rest >>= 8)
      length.insert(length.begin(), static_cast<char>(rest));
    length.insert(length.begin(), static_cast<char>(0x80 | length.size()));
  }
  return (static_cast<char>(kind) + length).append(content);
}

std::string der_integer(std::string_view bytes) {
  while (bytes.starts_with('\0')) bytes.remove_prefix(1);
  const bool zero_in_front = bytes.empty() || (bytes.front() & 0x80);
  return der_tagged(tag::integer, std::string(zero_in_front, '\0').append(bytes));
}

std::string der_null() { return der_tagged(tag::null, ""); }

std::string octet(std::string_view bytes) { return der_tagged(tag::octet_string, bytes); }

std::string der_kontext(std::uint8_t number, std::string_view content) {
  return der_tagged(tag::kontext + number, content);
}

std::string der_sequence(std::initializer_list<std::string_view> elements) {
  return der_tagged(tag::sequence, joined(elements));
}

std::string der_set(std::initializer_list<std::string_view> elements) { return der_tagged(tag::set, joined(elements)); }

std::string der_oid(std::string_view dotted) {
  std::vector<std::uint64_t> arcs;
  for (const std::string& piece : base::text::split(dotted, '.'))
    if (const auto arc = base::numbers::parse<std::uint64_t>(piece)) arcs.push_back(*arc);
  if (arcs.size() < 2 || arcs[0] > 2) return der_tagged(tag::oid, "");
  std::string content = base128(40 * arcs[0] + arcs[1]);
  for (std::size_t place = 2; place < arcs.size(); ++place) content += base128(arcs[place]);
  return der_tagged(tag::oid, content);
}

std::string algorithm_identifier(std::string_view dotted) { return der_sequence({der_oid(dotted), der_null()}); }

}  // namespace gkv::asn1
