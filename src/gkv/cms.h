#pragma once

#include <cstddef>
#include <string>
#include <string_view>

#include "base/result.h"

// The envelope in which a payload file travels. It is modelled on CMS EnvelopedData but keeps a layout of its own,
// which the offices expect: `openssl asn1parse` reads it, `openssl cms` does not.
namespace gkv::cms {

struct Umschlag {
  std::string daten;
  std::string dateiname;  // the transfer's name with ".dta"
  std::size_t nutzdaten_groesse = 0;
  std::size_t umschlag_groesse = 0;
  std::size_t satzlaenge = 0;  // of the payload's longest line
};

// Encrypts the payload under a key and an IV that are drawn for this envelope alone, and that key for the recipient,
// whose `kennblatt` is the PEM text of a PKCS#1 public key of 2048 bits or more.
base::Result<Umschlag> bauen(std::string_view dateiname, std::string_view serialnummer, std::string_view kennblatt,
                             std::string_view nutzdaten);

// The bytes by which an envelope names its recipient: the first digits of the key's text, or else a part of its hash.
std::string serialnummer_aus_dem_pem(std::string_view pem);

}  // namespace gkv::cms
