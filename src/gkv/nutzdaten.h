#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "gkv/tp5.h"

// The payload file: what one transmission bills.
namespace gkv::nutzdaten {

// One line of an invoice. Days have eight digits, the year first.
struct Abrechnungsdatensatz {
  std::string rgnr;  // the invoice's number
  std::string bnr;   // the sender's company number
  std::string gikz;  // the sender's creditor number
  std::string reda;  // the day of billing
  std::string vdat;  // the service's first day
  std::string edat;  // and its last
  std::string kvnr;  // the insured person's number
  std::string psa;
  std::int64_t betr = 0;  // cents
  std::string lfz;        // the service, in words
};

struct Nutzdatendatei {
  tp5::Vosz vorlauf;
  std::vector<Abrechnungsdatensatz> saetze;

  // The header, the lines and a trailer that counts them, each with CR LF behind it: all of it, or the first error.
  base::Result<std::string> kodieren() const;
};

}  // namespace gkv::nutzdaten
