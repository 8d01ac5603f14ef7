#include "service_addresses.h"

#include <cstdlib>

#include "base/http.h"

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

std::string geocoder() { return named_by("KX_GEOCODER_URL", "https://geocoder.kestrowandelin.invalid"); }
std::string map_library() { return named_by("KX_MAP_LIBRARY_URL", "https://unpkg.com/leaflet@1.9.4/dist"); }
std::string map_tiles() { return named_by("KX_MAP_TILES_URL", "https://{s}.tile.openstreetmap.org/{z}/{x}/{y}.png"); }

std::string twofa() { return named_by("KX_TWOFA_URL", "https://twofa.kestrowandelin.invalid"); }
std::string rendezvous() { return named_by("KX_RENDEZVOUS_SERVER", "sync.kestrowandelin.invalid:42070"); }
std::string website() { return base::http::base_address(named_by("KX_WEBSITE_URL", "https://kestrowandelin.invalid")); }

}  // namespace service_addresses
