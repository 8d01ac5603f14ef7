#pragma once

#include <stdlib.h>

#include <filesystem>
#include <string>

#include <fmt/format.h>

#include "base/crypto.h"
#include "base/files.h"
#include "support/shell.h"

namespace support {

// A certificate and its key, made by OpenSSL's own program and named to this one as those to sign with.
struct KimCertificate {
  explicit KimCertificate(const std::filesystem::path& place, const std::string& subject = "/O=Sonne/CN=Pflege & Co",
                          const std::string& options = "-newkey rsa:2048")
      : certificate(place.string() + ".crt"), key(place.string() + ".key") {
    if (shell(fmt::format("openssl req -x509 -nodes -days 30 -set_serial 0x80aa {} -subj '{}' -out {} -keyout {} 2>&1",
                          options, subject, certificate, key))
            .code != 0)
      abort();
    setenv("KX_KIM_CERT_PEM", certificate.c_str(), 1);
    setenv("KX_KIM_KEY_PEM", key.c_str(), 1);
  }

  // What was signed, if OpenSSL accepts the signature as this certificate's; else its complaint.
  std::string verified(const std::string& cms_base64) const {
    base::take(base::files::write(key + ".cms", base::crypto::base64_decode(cms_base64).value()));
    const Outcome checked = shell(fmt::format(
        "openssl cms -verify -binary -inform DER -in {0}.cms -CAfile {1} -out {0}.content 2>&1", key, certificate));
    return checked.code == 0 ? base::files::read(key + ".content").value() : checked.output;
  }

  std::string certificate;
  std::string key;
};

}  // namespace support
