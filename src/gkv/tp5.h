#pragma once

#include <cstdint>
#include <initializer_list>
#include <string>
#include <string_view>

#include "base/result.h"

// Records of fixed-width fields in ISO-8859-1. What does not fit its field is an error, and is never cut.
namespace gkv::tp5 {

using base::Result;

// A text with blanks behind it, and a number with zeros before it. `feld` is the field's name in errors.
Result<std::string> fuellen_an(std::string_view wert, std::size_t breite, std::string_view feld);
Result<std::string> fuellen_n(std::int64_t wert, std::size_t breite, std::string_view feld);

// The bytes of a record, or the error of the first field that has one.
Result<std::string> satz(std::initializer_list<Result<std::string>> felder);

// Vorlaufsatz: the first line of a payload file.
struct Vosz {
  std::string vfmm;  // the procedure: "EPFL0"
  std::string absn;  // the sender's number
  std::string epnr;  // the recipient's number
  std::string ed;    // the day it was made: "20260101"
  std::uint32_t dtnr = 0;
  std::string naab;  // the sender's name
  std::string abschluss = "01";

  Result<std::string> kodieren() const;
};

// Nachlaufsatz: the last line, which repeats the first but for the name.
struct Ncsz {
  Vosz vorlauf;
  std::uint32_t zlsz = 0;  // the lines between the two

  Result<std::string> kodieren() const;
};

// The block in which an error is reported.
struct Dbfe {
  std::string nummer;
  std::string text;

  Result<std::string> kodieren() const;
};

}  // namespace gkv::tp5
