#pragma once

#include <cstdint>
#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

#include "base/dates.h"
#include "base/result.h"
#include "models/care_service.h"
#include "models/patient.h"
#include "models/payer.h"

// The older billing export: one encrypted text a payer, made from the services themselves at 50 cents a minute. It
// knows nothing of prices and invoices.
namespace business::dta {

using models::care_service::CareService;
using models::patient::Patient;
using models::payer::Payer;

struct DTAValidationError {
  std::string message;
  bool is_error = true;  // or a warning
};

// Names the patients with services for an insurer who are insured privately or belong to no payer with an IK, those
// whose IK and insurer's name lead to different payers, and those for whom there is only an inactive one.
std::vector<DTAValidationError> validate_payers(const std::vector<Patient>& patients,
                                                const std::vector<CareService>& services,
                                                const std::vector<Payer>& payers);

// What is missing for the services of a period. What a patient lacks is said for each of their services that an insurer
// pays.
std::vector<DTAValidationError> validate_for_export(const std::vector<Patient>& patients,
                                                    const std::vector<CareService>& services,
                                                    const std::vector<Payer>& payers);

struct DTADocument {
  std::string payer_name;
  std::string receiver_ik;
  std::string creation_date;  // "31012026"
  int file_number = 0;
  std::vector<std::string> records;  // a line for each patient, and after it one for each of their services
  std::int64_t total_cents = 0;

  // With header and trailer, and CR LF behind every line.
  std::string text() const;
};

// A document for each payer who has an IK and a share of the period's services, without private ones and those of
// patients who are insured privately.
std::vector<DTADocument> generate_batch(const std::vector<Patient>& patients, const std::vector<CareService>& services,
                                        const std::vector<Payer>& payers, base::dates::Date today);

// The file holds the length of the wrapped key in two bytes, the AES key wrapped with RSA-OAEP for the payer's PKCS#1
// key, the nonce, and the text sealed with AES-256-GCM.
base::Result<> encrypt_and_export(const DTADocument& document, std::string_view public_key_pem,
                                  const std::filesystem::path& file);

// RSA-2048, both as PKCS#1.
struct KeyPair {
  std::string public_pem;
  std::string private_pem;
};
base::Result<KeyPair> generate_keypair();

}  // namespace business::dta
