#include "service_addresses.h"

#include <cstdlib>

namespace service_addresses {
namespace {

std::string named_by(const char* variable, const char* otherwise) {
  const char* value = std::getenv(variable);
  return value && *value ? value : otherwise;
}

}  // namespace

std::string vzd() {
  const char* named = std::getenv("KX_TI_VZD_URL");
  return named ? named : default_vzd;
}

std::string twofa() { return named_by("KX_TWOFA_URL", "https://twofa.kestrowandelin.invalid"); }

}  // namespace service_addresses
