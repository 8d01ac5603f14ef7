#include "business/telematics/kim_crypto.h"

#include <cstdlib>

#include <fmt/format.h>

#include "base/files.h"
#include "base/text.h"
#include "db/database.h"
#include "gkv/asn1.h"
#include "gkv/cms_sign.h"

namespace business::kim_crypto {
namespace {

using namespace gkv::asn1;
using base::take;
using base::crypto::RsaPrivateKey;
using base::crypto::RsaPublicKey;
using gkv::cms_sign::DerElement;

constexpr char signed_data_oid[] = "1.2.840.113549.1.7.2";
constexpr char sha256_oid[] = "2.16.840.1.101.3.4.2.1";
constexpr char common_name_oid[] = "2.5.4.3";

// The places in a certificate, counted from its serial number.
enum Place : std::size_t { validity = 3, subject = 4, public_key_info = 5 };

// The elements of a SEQUENCE or SET; none where it is something else or cannot be read.
std::vector<DerElement> inside(std::string_view der, const DerElement& outer) {
  if (outer.tag != tag::sequence && outer.tag != tag::set) return {};
  return gkv::cms_sign::elemente(der, outer, "Zertifikat").value_or(std::vector<DerElement>());
}

std::vector<DerElement> inside(std::string_view certificate, Place place) {
  const auto fields = gkv::cms_sign::tbs_elemente(certificate);
  return fields && place < fields->size() ? inside(certificate, (*fields)[place]) : std::vector<DerElement>();
}

bool begins_with_oid(const std::vector<DerElement>& elements, std::string_view dotted) {
  return !elements.empty() && elements[0].spanne == der_oid(dotted);
}

// The first or the second of the two times between which it is valid.
std::optional<date::sys_seconds> limit(std::string_view certificate, std::size_t place) {
  const auto times = inside(certificate, validity);
  const auto time = place < times.size() ? gkv::cms_sign::zeit_aus_der(times[place]) : std::nullopt;
  if (!time) return std::nullopt;
  return date::sys_seconds(time->time_since_epoch());
}

bool certifies(std::string_view certificate, const RsaPublicKey& key) {
  const auto info = inside(certificate, public_key_info);
  if (info.size() != 2 || !begins_with_oid(inside(certificate, info[0]), oid::rsa_encryption) ||
      info[1].tag != tag::bit_string)
    return false;
  const auto certified = gkv::cms_sign::bit_string_inhalt(info[1]).and_then(RsaPublicKey::from_pkcs1);
  return certified && certified->bits() <= 4096 && *certified == key;
}

}  // namespace

Result<KimSigningIdentity> KimSigningIdentity::from_pem(std::string_view certificate, std::string_view key) {
  return db::attempt([&] {
    std::string certificate_der = take(pem_decode(certificate, "CERTIFICATE"));
    const auto pkcs8 = pem_decode(key, "PRIVATE KEY");
    const std::string key_der = take(pkcs8 ? pkcs8 : pem_decode(key, "RSA PRIVATE KEY"));
    take(gkv::cms_sign::identity_from_certificate(certificate_der), "Zertifikat nicht lesbar: ");
    RsaPrivateKey private_key =
        take(RsaPrivateKey::from_der(key_der), "Privater Schlüssel nicht lesbar (PKCS#8/PKCS#1): ");
    if (!certifies(certificate_der, private_key.public_key()))
      throw base::Failure({"Zertifikat und privater Schlüssel gehören nicht zusammen."});
    return KimSigningIdentity(std::move(certificate_der), std::move(private_key));
  });
}

Result<KimSigningIdentity> KimSigningIdentity::from_pem_files(const std::filesystem::path& certificate,
                                                              const std::filesystem::path& key) {
  const auto certificate_pem = base::files::read(certificate);
  if (!certificate_pem)
    return base::fail(fmt::format("Zertifikat {}: {}", certificate.string(), certificate_pem.error().text));
  const auto key_pem = base::files::read(key);
  if (!key_pem) return base::fail(fmt::format("Schlüssel {}: {}", key.string(), key_pem.error().text));
  return from_pem(*certificate_pem, *key_pem);
}

std::optional<Result<KimSigningIdentity>> KimSigningIdentity::configured() {
  const char* certificate = std::getenv(certificate_variable);
  const char* key = std::getenv(key_variable);
  if (!certificate || !key) return std::nullopt;
  return from_pem_files(certificate, key);
}

std::optional<std::string> KimSigningIdentity::subject_cn() const {
  for (const DerElement& name : inside(certificate_der_, subject))
    for (const DerElement& entry : inside(certificate_der_, name))
      if (const auto pair = inside(certificate_der_, entry); pair.size() == 2 && begins_with_oid(pair, common_name_oid))
        return base::text::valid(pair[1].inhalt);
  return std::nullopt;
}

std::optional<date::sys_seconds> KimSigningIdentity::not_after() const { return limit(certificate_der_, 1); }

Result<> KimSigningIdentity::check_end(base::dates::Instant now) const {
  using base::dates::day_of, base::dates::shown;
  const auto begin = limit(certificate_der_, 0), end = not_after();
  const auto second = std::chrono::floor<std::chrono::seconds>(now);
  // Many begin at midnight, which is still the day before in UTC.
  if (begin && second < *begin)
    return base::fail(fmt::format("KIM-QES: QES gilt erst ab {} (CN: {})",
                                  shown(day_of(base::dates::local(begin->time_since_epoch().count()))),
                                  subject_cn().value_or("?")));
  if (end && second > *end)
    return base::fail(fmt::format("KIM-QES: QES ABGELAUFEN am {} (CN: {}) — neues Zertifikat nötig",
                                  shown(day_of(*end)), subject_cn().value_or("?")));
  return {};
}

Result<kim::KimSignature> KimSigningIdentity::sign(std::string_view content) const {
  return db::attempt([&] {
    take(check_end());
    const auto signer = take(gkv::cms_sign::identity_from_certificate(certificate_der_));
    // The attributes are signed as the SET that they are, and stored under the tag of their place.
    std::string attributes = gkv::cms_sign::signed_attrs_set(base::crypto::sha256(content));
    const std::string signature = take(private_key_.sign_sha256(attributes), "RSA-Signatur fehlgeschlagen: ");
    attributes[0] = static_cast<char>(tag::kontext);

    const std::string version = der_integer("\x01");
    const std::string sha256 = algorithm_identifier(sha256_oid);
    const std::string signer_info =
        der_sequence({version, der_sequence({signer.issuer, der_tagged(tag::integer, signer.serial)}), sha256,
                      attributes, algorithm_identifier(oid::rsa_encryption), octet(signature)});
    const std::string signed_data =
        der_sequence({version, der_set({sha256}), der_sequence({der_oid(oid::data), der_kontext(0, octet(content))}),
                      der_kontext(0, certificate_der_), der_set({signer_info})});
    return kim::KimSignature{
        base::crypto::base64_encode(der_sequence({der_oid(signed_data_oid), der_kontext(0, signed_data)})),
        base::crypto::sha256_hex(content), subject_cn()};
  });
}

Result<> KimSigningIdentity::sign_message(kim::KimMessage& message) const {
  return sign(message.body).map([&](kim::KimSignature signature) { message.signature = std::move(signature); });
}

}  // namespace business::kim_crypto
