#pragma once

#include <optional>
#include <string>
#include <tuple>
#include <utility>
#include <vector>

#include "base/record.h"
#include "base/result.h"

// The operator's service for the second factor. Every call is a request and waits for its answer.
namespace syncing::twofa {

// What the service knows about a user.
struct TwoFaStatus {
  bool success = false;
  std::string username;
  bool twofa_enabled = false;
  std::string primary_channel;
  std::vector<std::string> enabled_channels;
  std::vector<std::string> channels_configured;

  static constexpr const char* record_name = "TwoFaStatus";
  static constexpr auto fields() {
    using base::field;
    return std::tuple{field("success", &TwoFaStatus::success),
                      field("username", &TwoFaStatus::username),
                      field("twofa_enabled", &TwoFaStatus::twofa_enabled),
                      field("primary_channel", &TwoFaStatus::primary_channel),
                      field("enabled_channels", &TwoFaStatus::enabled_channels),
                      field("channels_configured", &TwoFaStatus::channels_configured)};
  }
};

// What the service wants to hear a code for.
struct ChallengeResponse {
  bool success = false;
  std::string message;
  std::optional<std::string> challenge_token;
  std::optional<std::string> channel;
  bool totp_required = false;  // the code comes from an authenticator app, none was sent

  static constexpr const char* record_name = "ChallengeResponse";
  static constexpr auto fields() {
    using base::field;
    return std::tuple{field("success", &ChallengeResponse::success), field("message", &ChallengeResponse::message),
                      field("challenge_token", &ChallengeResponse::challenge_token),
                      field("channel", &ChallengeResponse::channel),
                      field("totp_required", &ChallengeResponse::totp_required)};
  }
};

// The status as far as it can be read, for showing it.
struct Overview {
  bool enabled = false;
  std::string text;
};

class TwoFaClient {
 public:
  // An empty address stands for the operator's own.
  TwoFaClient(std::string base_url, std::string username);

  base::Result<TwoFaStatus> get_status() const;
  base::Result<bool> check_health() const;
  // Whether the user must pass a second factor, and the state in words.
  base::Result<std::pair<bool, std::string>> is_2fa_required_and_ready() const;

  // Has a code sent to the user or asked from the app; nothing for a user without a second factor.
  base::Result<std::optional<ChallengeResponse>> request_challenge() const;
  // Succeeds only when the service accepts the code.
  base::Result<> verify(const ChallengeResponse& challenge, const std::string& code) const;

  // What users do about their own second factor.
  base::Result<Overview> overview() const;
  // Registers the user for an authenticator app; the "otpauth:" address for that app, where the service names one.
  base::Result<std::optional<std::string>> set_up_totp() const;
  base::Result<> activate() const;
  base::Result<> deactivate() const;

 private:
  std::string user_url() const;

  std::string base_url_;
  std::string username_;
};

}  // namespace syncing::twofa
