#pragma once

#include <string>

#include "base/crypto.h"

// The stable identity of a record across installations.
namespace models::sync_token {

inline std::string for_user() { return "usr-" + base::crypto::random_hex(16); }
inline std::string for_patient() { return "pat-" + base::crypto::random_hex(16); }

}  // namespace models::sync_token
