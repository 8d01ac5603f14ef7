#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <tuple>

#include "base/record.h"

namespace models::elnw {

// An electronic proof of service: the statement to the insurer that these services were delivered in this period.
struct Elnw {
  std::string id;
  std::int64_t patient_id = 0;
  std::string period_from;  // as typed
  std::string period_to;
  std::string service_summary;
  std::string document_hash;  // of the canonical text
  std::string patient_name;   // who confirmed
  bool patient_confirmed = false;
  std::string patient_confirmed_at;
  std::string patient_confirmation_method;
  std::string patient_consent_text;
  std::string signature_method;
  std::string signature_value;
  std::optional<std::string> signer_certificate;  // the certificate's common name
  std::string signed_at;
  std::string kim_message_id;

  // Unconfirmed and unsigned, with an id of its own and its hash.
  static Elnw create(std::int64_t patient_id, std::string period_from, std::string period_to,
                     std::string service_summary);

  static std::string new_id();

  bool is_signed() const { return !signature_value.empty() && !signed_at.empty(); }
  bool operator==(const Elnw&) const = default;

  static constexpr const char* record_name = "Elnw";
  static constexpr auto fields() {
    using base::field;
    return std::tuple{field("id", &Elnw::id),
                      field("patient_id", &Elnw::patient_id),
                      field("period_from", &Elnw::period_from),
                      field("period_to", &Elnw::period_to),
                      field("service_summary", &Elnw::service_summary),
                      field("document_hash", &Elnw::document_hash),
                      field("patient_name", &Elnw::patient_name),
                      field("patient_confirmed", &Elnw::patient_confirmed),
                      field("patient_confirmed_at", &Elnw::patient_confirmed_at),
                      field("patient_confirmation_method", &Elnw::patient_confirmation_method),
                      field("patient_consent_text", &Elnw::patient_consent_text),
                      field("signature_method", &Elnw::signature_method),
                      field("signature_value", &Elnw::signature_value),
                      field("signer_certificate", &Elnw::signer_certificate),
                      field("signed_at", &Elnw::signed_at),
                      field("kim_message_id", &Elnw::kim_message_id)};
  }
};

// What the hash covers: the patient, the period, the confirmation and the services.
std::string canonical_text(const Elnw& proof);
std::string hash_document(std::string_view text);

}  // namespace models::elnw
