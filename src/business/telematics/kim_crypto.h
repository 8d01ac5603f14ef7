#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

#include "base/crypto.h"
#include "base/dates.h"
#include "base/result.h"
#include "business/telematics/kim.h"

namespace business::kim_crypto {

using base::Result;
using base::crypto::pem_decode;

// The variables that name the two files.
inline constexpr char certificate_variable[] = "KX_KIM_CERT_PEM";
inline constexpr char key_variable[] = "KX_KIM_KEY_PEM";

// The certificate and the RSA key with which the care service signs. They are known to belong together.
class KimSigningIdentity {
 public:
  static Result<KimSigningIdentity> from_pem(std::string_view certificate, std::string_view key);
  static Result<KimSigningIdentity> from_pem_files(const std::filesystem::path& certificate,
                                                   const std::filesystem::path& key);
  // From the files that the two variables name; nothing unless both are set.
  static std::optional<Result<KimSigningIdentity>> configured();

  std::optional<std::string> subject_cn() const;
  std::optional<date::sys_seconds> not_after() const;

  // An error once the certificate has ended, and until it begins: nobody would accept what it signs.
  Result<> check_end(base::dates::Instant now = base::dates::now_utc()) const;

  // CMS SignedData with the content inside. The same content always gets the same signature.
  Result<kim::KimSignature> sign(std::string_view content) const;
  Result<> sign_message(kim::KimMessage& message) const;

 private:
  KimSigningIdentity(std::string certificate, base::crypto::RsaPrivateKey key)
      : certificate_der_(std::move(certificate)), private_key_(std::move(key)) {}

  std::string certificate_der_;
  base::crypto::RsaPrivateKey private_key_;
};

}  // namespace business::kim_crypto
