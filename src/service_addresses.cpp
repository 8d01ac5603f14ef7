#include "service_addresses.h"

#include <cstdlib>

#include "base/environment.h"
#include "base/http.h"

namespace service_addresses {

using base::environment::value;

std::string vzd() {
  const char* named = std::getenv("KX_TI_VZD_URL");
  return named ? named : default_vzd;
}

std::string geocoder() { return value("KX_GEOCODER_URL", "https://geocoder.kestrowandelin.invalid"); }
std::string map_library() { return value("KX_MAP_LIBRARY_URL", "https://unpkg.com/leaflet@1.9.4/dist"); }
std::string map_tiles() { return value("KX_MAP_TILES_URL", "https://{s}.tile.openstreetmap.org/{z}/{x}/{y}.png"); }

std::string twofa() { return value("KX_TWOFA_URL", "https://twofa.kestrowandelin.invalid"); }
std::string rendezvous() { return value("KX_RENDEZVOUS_SERVER", "sync.kestrowandelin.invalid:42070"); }
std::string website() { return base::http::base_address(value("KX_WEBSITE_URL", "https://kestrowandelin.invalid")); }

}  // namespace service_addresses
