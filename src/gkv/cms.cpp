#include "gkv/cms.h"

#include <algorithm>

#include <fmt/format.h>

#include "base/crypto.h"
#include "base/digits.h"
#include "base/text.h"
#include "gkv/asn1.h"

namespace gkv::cms {
namespace {

using base::fail;
using base::Result;
using namespace asn1;
using namespace base::crypto;

constexpr std::string_view enveloped_data = "1.2.840.113549.1.7.3";
// Not the registered identifier of AES-256-CBC, but the one that this envelope has always had.
constexpr std::string_view inhaltsverschluesselung = "2.16.840.1.101.3.4.2.7";

// A PEM text without its marker lines, whatever they say.
std::string rumpf(std::string_view pem) {
  std::string text;
  for (const std::string& zeile : base::text::split(pem, '\n'))
    if (const auto inhalt = base::text::trim(zeile); !inhalt.empty() && !inhalt.starts_with("-----")) text += zeile;
  return text;
}

// Key sheets come by mail and on paper: white space, missing "=" and bits beyond the last byte are forgiven.
Result<std::string> nachsichtig_dekodiert(std::string text) {
  std::erase_if(text, [](char zeichen) { return zeichen == ' ' || zeichen == '\t' || zeichen == '\r'; });
  text = text.substr(0, text.find('='));
  const std::size_t ganze_bytes = text.size() * 6 / 8;
  text.resize((text.size() + 3) / 4 * 4, 'A');
  return base64_decode(text).map([&](const std::string& bytes) { return bytes.substr(0, ganze_bytes); });
}

Result<RsaPublicKey> schluessel_aus(std::string_view kennblatt) {
  const std::string format = "Das Empfängerkennblatt hat ein unerwartetes Format: ";
  const auto der = nachsichtig_dekodiert(rumpf(kennblatt));
  if (!der) return fail(format + "der Schlüssel ist nicht als Base64 kodiert");
  const auto schluessel = RsaPublicKey::from_pkcs1(*der);
  if (!schluessel) return fail(format + "PKCS#1-Lesefehler: " + schluessel.error().text);
  constexpr std::size_t polster = 11;  // what PKCS#1 v1.5 needs of a block for itself
  if (const std::size_t bytes = (schluessel->bits() + 7) / 8; bytes * 8 < 2048)
    return fail(
        fmt::format("Der Schlüsselsatz der Annahmestelle ist zu klein: {} Byte brauchen, {} passen — ein Schlüssel ab "
                    "2048 Bit ist erforderlich.",
                    aes_key_size, bytes - std::min(bytes, polster)));
  return schluessel;
}

auto kein_umschlag(const base::Error& grund) {
  return fail(
      fmt::format("Kein Umschlag möglich: der Schlüssel konnte nicht verwendet werden: {} Bitte das Empfängerkennblatt "
                  "der Annahmestelle einrichten.",
                  grund.text));
}

std::size_t laengste_zeile(std::string_view nutzdaten) {
  std::size_t laengste = 0;
  for (std::string& zeile : base::text::split(nutzdaten, '\n')) {
    std::erase(zeile, '\r');
    laengste = std::max(laengste, zeile.size());
  }
  return laengste;
}

}  // namespace

Result<Umschlag> bauen(std::string_view dateiname, std::string_view serialnummer, std::string_view kennblatt,
                       std::string_view nutzdaten) {
  if (nutzdaten.empty()) return fail("Der Umschlag ließ sich nicht entschlüsseln: keine Nutzdaten zum Übermitteln");
  const auto empfaenger = schluessel_aus(kennblatt);
  if (!empfaenger) return fail(empfaenger.error().text);

  const std::string schluessel = random_bytes(aes_key_size);
  const std::string iv = random_bytes(aes_block_size);
  const auto inhalt = aes_cbc_encrypt(schluessel, iv, nutzdaten);
  if (!inhalt) return kein_umschlag(inhalt.error());
  const auto verschlossen = empfaenger->encrypt(schluessel, RsaPublicKey::Padding::pkcs1);
  if (!verschlossen) return kein_umschlag(verschlossen.error());

  const auto version = [](char nummer) { return der_integer({&nummer, 1}); };
  const std::string recipient_info = der_sequence({version(0), der_sequence({der_null(), der_integer(serialnummer)}),
                                                   algorithm_identifier(oid::rsa_encryption), octet(*verschlossen)});
  const std::string content_info = der_sequence(
      {der_oid(oid::data), algorithm_identifier(inhaltsverschluesselung), der_kontext(0, octet(iv + *inhalt))});
  const std::string daten =
      der_sequence({der_oid(enveloped_data),
                    der_kontext(0, der_sequence({version(3), der_kontext(1, recipient_info), content_info}))});
  return Umschlag{.daten = daten,
                  .dateiname = fmt::format("{}.dta", dateiname),
                  .nutzdaten_groesse = nutzdaten.size(),
                  .umschlag_groesse = daten.size(),
                  .satzlaenge = laengste_zeile(nutzdaten)};
}

std::string serialnummer_aus_dem_pem(std::string_view pem) {
  std::string werte = base::digits::of(rumpf(pem));
  for (char& ziffer : werte) ziffer -= '0';
  return (werte.size() >= 6 ? werte : sha256(pem)).substr(0, 8);
}

}  // namespace gkv::cms
