#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "base/result.h"

namespace gkv::dateiname {

// The eight characters under which a file travels: "EPFL1001".
struct Dateiname {
  char kennzeichen = 'E';  // real data, or 'T' for a test
  std::string verfahren;
  std::uint8_t versionsziffer = 0;
  std::uint16_t nummer = 0;

  base::Result<std::string> zusammensetzen() const;
  // The name must begin with one of the prefixes, such as "EPFL".
  static base::Result<Dateiname> zerlegen(std::string_view name, const std::vector<std::string>& praefixe);

  bool operator==(const Dateiname&) const = default;
};

}  // namespace gkv::dateiname
