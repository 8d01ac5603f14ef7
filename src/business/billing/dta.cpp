#include "business/billing/dta.h"

#include <algorithm>
#include <unordered_map>

#include <fmt/format.h>

#include "base/crypto.h"
#include "base/files.h"
#include "base/text.h"
#include "models/person.h"

namespace business::dta {
namespace {

using base::fail;
using base::Result;
using namespace base::crypto;

constexpr char sender_ik[] = "123456789";
constexpr std::int64_t cents_a_minute = 50;

// Only `cut` shortens. What is too long for another field moves the rest of its line to the right.
std::string blanks_for(std::string_view text, std::size_t width) {
  return std::string(width - std::min(width, base::text::length(text)), ' ');
}
std::string left(const std::string& text, std::size_t width) { return text + blanks_for(text, width); }
std::string right(const std::string& text, std::size_t width) { return blanks_for(text, width) + text; }
std::string cut(const std::string& text, std::size_t width) { return left(base::text::first(text, width), width); }

std::string day(base::dates::Date date) { return base::text::replace_all(base::dates::shown(date), ".", ""); }

std::int64_t cents(const CareService& service) { return service.duration_minutes * cents_a_minute; }

// With which both kinds of line begin.
std::string person(const Patient& patient) {
  return right(patient.insurance_id, 12) + cut(patient.last_name, 25) + cut(patient.first_name, 20) +
         left(day(patient.birth_date), 10);
}

std::string patient_line(const Patient& patient, const Payer& payer) {
  return "DB02" + person(patient) + cut(patient.insurance_name, 30) + right(payer.ik_number, 9) +
         left(patient.care_level, 3) + cut(patient.street + " " + patient.street_number, 30) +
         left(patient.postal_code, 8) + cut(patient.city, 25);
}

std::string service_line(const Patient& patient, const CareService& service) {
  return "DB01" + person(patient) + left(service.service_type, 10) + left(day(service.service_date), 10) +
         fmt::format("{:>10}", cents(service)) + left(service.billing_category, 8) +
         left(fmt::format("{:04}", service.duration_minutes), 8);
}

}  // namespace

std::vector<DTAValidationError> validate_for_export(const std::vector<Patient>& patients,
                                                    const std::vector<CareService>& services) {
  if (services.empty()) return {{"Keine Leistungen im ausgewählten Zeitraum gefunden."}};
  std::unordered_map<std::int64_t, const Patient*> by_id;
  for (const Patient& patient : patients) by_id.emplace(patient.id, &patient);

  std::vector<DTAValidationError> findings;
  const auto error = [&](std::string message) { findings.push_back({std::move(message), true}); };
  const auto warning = [&](std::string message) { findings.push_back({std::move(message), false}); };
  for (const CareService& service : services) {
    if (const Patient* patient = by_id[service.patient_id]) {
      const std::string name = models::person::full_name(*patient);
      if (base::text::trim(patient->insurance_id).empty())
        error(fmt::format("Patient '{}' hat keine Versicherten-ID (KVNR).", name));
      if (!patient->health_billing && !patient->care_billing)
        warning(fmt::format("Patient '{}' hat keine Abrechnungsinformationen.", name));
    } else {
      error(
          fmt::format("Leistung #{} verweist auf nicht existierenden Patienten #{}.", service.id, service.patient_id));
    }
    if (service.billing_category.empty())
      warning(fmt::format("Leistung #{} hat keine Abrechnungskategorie (wird als Privat behandelt).", service.id));
  }
  return findings;
}

std::string DTADocument::text() const {
  std::string lines = fmt::format("VSATKestrowandelin  {}{}{}{:06}{:08}\r\n", sender_ik, right(receiver_ik, 9),
                                  creation_date, file_number, records.size());
  for (const std::string& record : records) lines += record + "\r\n";
  return lines + fmt::format("NSAT  {:08}{:012}\r\n", records.size(), total_cents);
}

std::vector<DTADocument> generate_batch(const std::vector<Patient>& patients, const std::vector<CareService>& services,
                                        const std::vector<Payer>& payers, base::dates::Date today) {
  std::unordered_map<std::int64_t, std::vector<const CareService*>> by_patient;
  for (const CareService& service : services) by_patient[service.patient_id].push_back(&service);

  std::vector<DTADocument> batch;
  for (const Payer& payer : payers) {
    if (payer.ik_number.empty()) continue;
    DTADocument document{payer.name, payer.ik_number, day(today), static_cast<int>(batch.size()) + 1};
    for (const Patient& patient : patients) {
      if (patient.insurance_company_id != payer.ik_number && patient.insurance_name != payer.name) continue;
      const auto theirs = by_patient.find(patient.id);
      if (theirs == by_patient.end()) continue;
      document.records.push_back(patient_line(patient, payer));
      for (const CareService* service : theirs->second) {
        document.records.push_back(service_line(patient, *service));
        document.total_cents += cents(*service);
      }
    }
    if (!document.records.empty()) batch.push_back(std::move(document));
  }
  return batch;
}

Result<> encrypt_and_export(const DTADocument& document, std::string_view public_key_pem,
                            const std::filesystem::path& file) {
  const auto payer_key = pem_decode(public_key_pem, "RSA PUBLIC KEY").and_then(RsaPublicKey::from_pkcs1);
  if (!payer_key) return fail("Ungültiger RSA Public Key: " + payer_key.error().text);
  const std::string key = random_bytes(aes_key_size);
  const std::string nonce = random_bytes(gcm_nonce_size);
  const auto sealed = aes_gcm_encrypt(key, nonce, document.text());
  if (!sealed) return fail("AES-GCM-Verschlüsselung fehlgeschlagen: " + sealed.error().text);
  const auto wrapped = payer_key->encrypt(key, RsaPublicKey::Padding::oaep_sha256);
  if (!wrapped) return fail("RSA-Verschlüsselung fehlgeschlagen: " + wrapped.error().text);

  const std::string length{static_cast<char>(wrapped->size() >> 8), static_cast<char>(wrapped->size())};
  if (const auto written = base::files::write(file, length + *wrapped + nonce + *sealed); !written)
    return fail("Fehler beim Schreiben der Datei: " + written.error().text);
  return {};
}

Result<KeyPair> generate_keypair() {
  const auto key = RsaPrivateKey::generate();
  if (!key) return fail("Fehler bei RSA-Schlüsselgenerierung: " + key.error().text);
  auto public_pem = key->public_key().pkcs1_pem();
  auto private_pem = key->pkcs1_pem();
  if (!public_pem || !private_pem)
    return fail("Fehler bei PEM-Kodierung: " + (public_pem ? private_pem : public_pem).error().text);
  return KeyPair{std::move(*public_pem), std::move(*private_pem)};
}

}  // namespace business::dta
