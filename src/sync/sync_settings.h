#pragma once

#include <optional>
#include <string>
#include <vector>

#include "base/result.h"
#include "models/user.h"

// Who may synchronise with whom, as the configuration keeps it.
namespace syncing::sync_settings {

inline constexpr char account_email_key[] = "sync_account_email";
inline constexpr char group_tokens_key[] = "sync_group_token";  // one a line

// The typed group tokens, with a new one as the last line.
std::string with_new_group_token(const std::string& typed);

// The tokens of the users on other devices.
std::vector<std::string> authorized_tokens();
// Adds the typed lines that are not there yet.
base::Result<> authorize(const std::string& typed);
base::Result<> revoke(const std::string& token);

// Why the user may not synchronise; empty for one who may.
std::string why_not_permitted(const models::user::User& user);

// Checks what a start needs and stores the group tokens tidily; the line that tells that the service runs.
base::Result<std::string> prepare_start(const std::optional<models::user::User>& user, const std::string& typed_groups);

// Asks the service. Where that cannot tell, the start goes on without a second factor.
bool needs_second_factor(const models::user::User& user);

}  // namespace syncing::sync_settings
