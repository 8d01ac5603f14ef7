#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/result.h"

// The insurers' directory of payers: a file in ISO-8859-1 with one payer a line.
namespace business::kostentraeger {

struct Kostentraeger {
  std::string ik;  // digits alone
  std::string name;
  std::string strasse;
  std::string plz;
  std::string ort;
  std::string typ;
  std::string gueltig_von;

  bool operator==(const Kostentraeger&) const = default;
};

// Fields between tabs or semicolons, or in columns of fixed width. The first line tells.
enum class Format { delimited, fixed_width };
Format erkenne_format(std::string_view bytes);

// All payers, or what is wrong with the first line that is none.
base::Result<std::vector<Kostentraeger>> parse(std::string_view bytes, Format format);

}  // namespace business::kostentraeger
