#pragma once

#include <string>

// The outside services and where they are. A default ends in ".invalid", which exists nowhere: until somebody names a
// server, its requests fail at once and reach nobody.
namespace service_addresses {

// Where the program itself is at home. It is named to people, and never asked.
inline constexpr char product_domain[] = "kestrowandelin.invalid";

// The telematics directory service, which runs beside the connector; `KX_TI_VZD_URL` replaces it, even with nothing.
inline constexpr char default_vzd[] = "http://127.0.0.1:8080/vzd";
std::string vzd();

// The second factor at login; `KX_TWOFA_URL` replaces it.
std::string twofa();

// The geocoder, which is sent the addresses of patients; `KX_GEOCODER_URL` replaces it.
std::string geocoder();
// The web map's library and the pattern of its tiles. These two default to public servers, which are asked only once
// somebody opens that map; `KX_MAP_LIBRARY_URL` and `KX_MAP_TILES_URL` replace them.
std::string map_library();
std::string map_tiles();

// "host:port" of the server that passes payers between installations; `KX_RENDEZVOUS_SERVER` replaces it.
std::string rendezvous();

// The member website and its notice board, unless the configuration names them; `KX_WEBSITE_URL` replaces it.
std::string website();

}  // namespace service_addresses
