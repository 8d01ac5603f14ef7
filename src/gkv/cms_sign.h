#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/dates.h"
#include "base/result.h"

// Reading DER, which comes from outside, and what a CMS signature says about its signer.
namespace gkv::cms_sign {

// An element that lies wholly within the bytes it was read from. It looks into them and must not outlive them.
struct DerElement {
  std::uint8_t tag = 0;
  std::size_t start = 0;    // where its tag stands in those bytes
  std::string_view spanne;  // tag, length and content
  std::string_view inhalt;  // the content alone; of an INTEGER, its bytes as they stand

  std::size_t ende() const { return start + spanne.size(); }
  std::size_t inhalt_start() const { return ende() - inhalt.size(); }
};

// The element at `start`, which must end by `grenze`. Every error begins with `kontext`, the name of what is read.
base::Result<DerElement> obj(std::string_view der, std::size_t start, std::size_t grenze, std::string_view kontext);
// The elements inside one that was read from `der`.
base::Result<std::vector<DerElement>> elemente(std::string_view der, const DerElement& outer, std::string_view kontext);

base::Result<std::string_view> bit_string_inhalt(const DerElement& element);
// A UTCTime or a GeneralizedTime, to the second, as it stands there: in UTC.
std::optional<base::dates::DateTime> zeit_aus_der(const DerElement& element);

struct SignerIdentity {
  std::string issuer;  // the whole element
  std::string serial;  // the INTEGER's content
  std::string certificate;
};

// The elements of an X.509 certificate's tbsCertificate, from the serial number on: the version is left out.
base::Result<std::vector<DerElement>> tbs_elemente(std::string_view certificate);
base::Result<SignerIdentity> identity_from_certificate(std::string_view certificate);

// The SET that is signed (RFC 5652): the attributes content-type, with id-data, and message-digest.
std::string signed_attrs_set(std::string_view digest);

}  // namespace gkv::cms_sign
