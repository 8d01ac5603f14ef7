#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "business/telematics/ti_abstraction.h"

// What the telematics page says about answers and about the installation.
namespace business::ti_texts {

std::string report(const models::ti::VsdmData& data);
std::string report(const std::vector<models::ti::EauRecord>& notes);
std::string report(const std::vector<models::ti::ERezeptRecord>& prescriptions);

// What stands above an answer about that patient which names these insurance numbers: nothing, unless one is another's.
std::string warning(std::int64_t patient_id, const std::vector<std::string>& insured);

// Tests the connection, and says how that went.
std::string connection_test(const ti_abstraction::KonnektorAdapter& adapter);

struct Readiness {
  enum class Level { ready, missing, broken } level;
  std::string text;
};
// Whether there is a certificate to sign with, and a gateway to send to.
Readiness signature_readiness(base::dates::Instant now = base::dates::now_utc());
Readiness gateway_readiness(const models::ti::TiConfig& config);

}  // namespace business::ti_texts
