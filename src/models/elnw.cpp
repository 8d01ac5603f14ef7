#include "models/elnw.h"

#include <fmt/format.h>

#include "base/crypto.h"
#include "base/stamp.h"

namespace models::elnw {

Elnw Elnw::create(std::int64_t patient_id, std::string period_from, std::string period_to,
                  std::string service_summary) {
  Elnw proof{.id = new_id(),
             .patient_id = patient_id,
             .period_from = std::move(period_from),
             .period_to = std::move(period_to),
             .service_summary = std::move(service_summary)};
  proof.document_hash = hash_document(canonical_text(proof));
  return proof;
}

std::string Elnw::new_id() { return "eLNW-" + base::stamp::unique(); }

std::string canonical_text(const Elnw& proof) {
  return fmt::format(
      "eLNW|patient={}|zeitraum={}..{}|patienten_bestaetigung={}|bestaetigt_am={}|verfahren={}|einwilligung={}"
      "|leistungen={}",
      proof.patient_id, proof.period_from, proof.period_to, proof.patient_confirmed ? "ja" : "nein",
      proof.patient_confirmed_at, proof.patient_confirmation_method, proof.patient_consent_text, proof.service_summary);
}

std::string hash_document(std::string_view text) { return base::crypto::sha256_hex(text); }

}  // namespace models::elnw
