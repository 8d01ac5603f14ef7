#pragma once

#include <string>

// The outside services and where they are. A default ends in ".invalid", which exists nowhere: until somebody names a
// server, its requests fail at once and reach nobody.
namespace service_addresses {

// The second factor at login; `KX_TWOFA_URL` replaces it.
std::string twofa();

}  // namespace service_addresses
