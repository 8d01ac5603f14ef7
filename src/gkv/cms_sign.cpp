#include "gkv/cms_sign.h"

#include <algorithm>

#include <fmt/format.h>

#include "base/text.h"
#include "gkv/asn1.h"

namespace gkv::cms_sign {
namespace {

using base::fail;
using base::Result;
using namespace asn1;

struct Laenge {
  std::size_t kopf;  // the tag and the length field
  std::size_t inhalt;
};

// Of the element with which the bytes begin.
Result<Laenge> laenge_aus_leitung(std::string_view bytes, std::string_view kontext) {
  if (bytes.size() < 2) return fail(fmt::format("{}: es fehlt das Längenfeld", kontext));
  const auto first = static_cast<unsigned char>(bytes[1]);
  if (first < 0x80) return Laenge{2, first};
  const std::size_t parts = first - 0x80;
  if (parts == 0 || parts > 4)
    return fail(fmt::format("{}: unzulässige Längencodierung, Einleitungsbyte {:#04x} verspricht {} Längenteile",
                            kontext, first, parts));
  if (bytes.size() - 2 < parts) return fail(fmt::format("{}: das Längenfeld ist abgeschnitten", kontext));
  std::size_t length = 0;
  for (const unsigned char part : bytes.substr(2, parts)) length = length << 8 | part;
  return Laenge{2 + parts, length};
}

}  // namespace

Result<DerElement> obj(std::string_view der, std::size_t start, std::size_t grenze, std::string_view kontext) {
  grenze = std::min(grenze, der.size());
  if (start >= grenze) return fail(fmt::format("{} fehlt: bei Byte {} liegt nichts mehr", kontext, start));
  const auto laenge = laenge_aus_leitung(der.substr(start), kontext);
  if (!laenge) return fail(laenge.error().text);
  const std::size_t room = grenze - start;
  const std::size_t present = room - std::min(room, laenge->kopf);
  if (laenge->kopf > room || laenge->inhalt > present)
    return fail(
        fmt::format("{} kürzer als deklariert: {} Bytes angekündigt, {} vorhanden", kontext, laenge->inhalt, present));
  const std::string_view whole = der.substr(start, laenge->kopf + laenge->inhalt);
  return DerElement{static_cast<std::uint8_t>(der[start]), start, whole, whole.substr(laenge->kopf)};
}

Result<std::vector<DerElement>> elemente(std::string_view der, const DerElement& outer, std::string_view kontext) {
  std::vector<DerElement> found;
  for (std::size_t at = outer.inhalt_start(); at < outer.ende(); at = found.back().ende()) {
    const auto element = obj(der, at, outer.ende(), kontext);
    if (!element) return fail(element.error().text);
    found.push_back(*element);
  }
  return found;
}

Result<std::string_view> bit_string_inhalt(const DerElement& element) {
  if (element.inhalt.empty()) return fail("BIT STRING ist leer (fehlendes Füllbits-Byte)");
  if (const int unused = static_cast<unsigned char>(element.inhalt.front()))
    return fail(fmt::format("BIT STRING trägt {} überflüssige Bits — erwartet wurden null", unused));
  return element.inhalt.substr(1);
}

std::optional<base::dates::DateTime> zeit_aus_der(const DerElement& element) {
  std::string text(base::text::trim(base::text::valid(element.inhalt)));
  if (element.tag == tag::utc_time && text.size() == 13 && text.ends_with('Z'))
    text.insert(0, text.front() >= '5' ? "19" : "20");
  else if (element.tag != tag::generalized_time || text.size() < 14)
    return std::nullopt;
  const auto pair = [&](std::size_t at) { return text.substr(at, 2); };
  return base::dates::parse_datetime(
      fmt::format("{}{}-{}-{} {}:{}:{}", pair(0), pair(2), pair(4), pair(6), pair(8), pair(10), pair(12)));
}

Result<std::vector<DerElement>> tbs_elemente(std::string_view certificate) {
  const auto parts = obj(certificate, 0, certificate.size(), "Zertifikat").and_then([&](const DerElement& outer) {
    return elemente(certificate, outer, "Zertifikat");
  });
  if (!parts) return parts;
  if (parts->empty()) return fail("Zertifikat trägt keinen tbsCertificate-Block");
  auto fields = elemente(certificate, parts->front(), "tbsCertificate");
  if (fields && !fields->empty() && fields->front().tag == tag::kontext) fields->erase(fields->begin());
  return fields;
}

Result<SignerIdentity> identity_from_certificate(std::string_view certificate) {
  const auto fields = tbs_elemente(certificate);
  if (!fields) return fail(fields.error().text);
  if (fields->size() < 3 || fields->front().tag != tag::integer)
    return fail("tbsCertificate trägt kein Serial-Zertifikat");
  const DerElement& issuer = (*fields)[2];
  if (issuer.tag != tag::sequence && issuer.tag != tag::set) return fail("Issuer trägt keinen X500-Namen");
  return SignerIdentity{std::string(issuer.spanne), std::string(fields->front().inhalt), std::string(certificate)};
}

std::string signed_attrs_set(std::string_view digest) {
  constexpr std::string_view content_type = "1.2.840.113549.1.9.3";
  constexpr std::string_view message_digest = "1.2.840.113549.1.9.4";
  return der_set({der_sequence({der_oid(content_type), der_set({der_oid(oid::data)})}),
                  der_sequence({der_oid(message_digest), der_set({octet(digest)})})});
}

}  // namespace gkv::cms_sign
