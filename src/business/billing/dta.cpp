#include "business/billing/dta.h"

#include <algorithm>
#include <map>
#include <unordered_map>

#include <fmt/format.h>

#include "base/crypto.h"
#include "base/files.h"
#include "base/text.h"
#include "models/billing_category.h"
#include "models/person.h"

namespace business::dta {
namespace {

using namespace models::payer;
using base::fail;
using base::Result;
using namespace base::crypto;
using models::billing_category::BillingCategory;
using models::billing_category::from_str;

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

// Finds each patient's payer. Few insurers have many patients, and each of their services asks again.
class Payers {
 public:
  explicit Payers(const std::vector<Payer>& payers) : payers_(payers) {}

  const Payer* of(const Patient& patient) { return insurer_of(patient).payer; }
  bool contradict_each_other(const Patient& patient) { return insurer_of(patient).contradicted; }
  // Such a payer may have no IK.
  bool pay_back(const Patient& patient) {
    const Payer* payer = of(patient);
    return payer && pays_the_patient(*payer);
  }

 private:
  struct Insurer {
    const Payer* payer = nullptr;
    bool contradicted = false;
  };

  const Insurer& insurer_of(const Patient& patient) {
    const auto& [ik, name] = std::tie(patient.insurance_company_id, patient.insurance_name);
    const auto [known, is_new] = known_.try_emplace({ik, name});
    if (!is_new) return known->second;
    const std::string own = pays_alone(name) ? "" : ik;  // and not what a former insurer left in the record
    return known->second = {payer_of(payers_, own, name), contradiction(payers_, own, name).has_value()};
  }

  const std::vector<Payer>& payers_;
  std::map<std::pair<std::string, std::string>, Insurer> known_;
};

// Private services never go to an insurer, nor do those without a category.
bool is_private(const CareService& service) { return from_str(service.billing_category) == BillingCategory::Privat; }

using ByPatient = std::unordered_map<std::int64_t, std::vector<const CareService*>>;

ByPatient by_patient(const std::vector<CareService>& services) {
  ByPatient grouped;
  for (const CareService& service : services)
    if (!is_private(service)) grouped[service.patient_id].push_back(&service);
  return grouped;
}

}  // namespace

std::vector<DTAValidationError> validate_payers(const std::vector<Patient>& patients,
                                                const std::vector<CareService>& services,
                                                const std::vector<Payer>& payers) {
  const ByPatient billable = by_patient(services);
  Payers found(payers);
  std::vector<DTAValidationError> findings;
  const auto error = [&](std::string message) { findings.push_back({std::move(message), true}); };
  const auto warning = [&](std::string message) { findings.push_back({std::move(message), false}); };
  for (const Patient& patient : patients) {
    if (!billable.contains(patient.id)) continue;
    const std::string name = models::person::full_name(patient);
    const Payer* payer = found.of(patient);
    if (payer && pays_the_patient(*payer)) {
      warning(fmt::format("Patient '{}' ist privat versichert ({}), bekommt die Rechnung selbst und fehlt im Export.",
                          name, payer->name));
    } else if (!payer || payer->ik_number.empty()) {
      const std::string& insurer = patient.insurance_name;
      error(fmt::format("Patient '{}' (Krankenkasse: {}) gehört zu keinem Kostenträger mit IK und fehlt im Export.",
                        name, insurer.empty() ? "keine eingetragen" : insurer));
    } else {
      if (found.contradict_each_other(patient))
        warning(
            fmt::format("Patient '{}': IK und Krankenkasse gehören zu verschiedenen Kostenträgern. "
                        "Abgerechnet wird mit {} (IK: {}).",
                        name, payer->name, payer->ik_number));
      if (!payer->active)
        warning(
            fmt::format("Patient '{}': Es gibt nur einen inaktiven Kostenträger, {} (IK: {}). Abgerechnet wird "
                        "mit ihm.",
                        name, payer->name, payer->ik_number));
    }
  }
  return findings;
}

std::vector<DTAValidationError> validate_for_export(const std::vector<Patient>& patients,
                                                    const std::vector<CareService>& services,
                                                    const std::vector<Payer>& payers) {
  if (services.empty()) return {{"Keine Leistungen im ausgewählten Zeitraum gefunden."}};
  Payers found(payers);
  std::unordered_map<std::int64_t, const Patient*> by_id;
  for (const Patient& patient : patients) by_id.emplace(patient.id, &patient);

  std::vector<DTAValidationError> findings;
  const auto error = [&](std::string message) { findings.push_back({std::move(message), true}); };
  const auto warning = [&](std::string message) { findings.push_back({std::move(message), false}); };
  for (const CareService& service : services) {
    if (const Patient* patient = by_id[service.patient_id]; !patient) {
      error(
          fmt::format("Leistung #{} verweist auf nicht existierenden Patienten #{}.", service.id, service.patient_id));
    } else if (!is_private(service) && !found.pay_back(*patient)) {
      const std::string name = models::person::full_name(*patient);
      if (base::text::trim(patient->insurance_id).empty())
        error(fmt::format("Patient '{}' hat keine Versicherten-ID (KVNR).", name));
      if (!patient->health_billing && !patient->care_billing)
        warning(fmt::format("Patient '{}' hat keine Abrechnungsinformationen.", name));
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
  const ByPatient billable = by_patient(services);
  Payers found(payers);
  std::unordered_map<const Payer*, std::vector<const Patient*>> by_payer;
  for (const Patient& patient : patients)
    if (billable.contains(patient.id) && !found.pay_back(patient)) by_payer[found.of(patient)].push_back(&patient);

  std::vector<DTADocument> batch;
  for (const Payer& payer : payers) {
    const auto members = by_payer.find(&payer);
    if (members == by_payer.end() || payer.ik_number.empty()) continue;
    DTADocument document{payer.name, payer.ik_number, day(today), static_cast<int>(batch.size()) + 1};
    for (const Patient* patient : members->second) {
      document.records.push_back(patient_line(*patient, payer));
      for (const CareService* service : billable.at(patient->id)) {
        document.records.push_back(service_line(*patient, *service));
        document.total_cents += cents(*service);
      }
    }
    batch.push_back(std::move(document));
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
