#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "base/result.h"
#include "gkv/uebermittlung.h"
#include "models/kassenanbindung.h"

// What the office staff are told about the channels.
namespace gkv::berichte {

struct Uebersicht {
  std::string zusammenfassung;  // whether sending is possible, and why not
  std::vector<models::kassenanbindung::Kanalzeile> kanaele;
};

// Also sees to it that there are procedures to send under.
base::Result<Uebersicht> uebersicht();

// The state that follows from a channel's steps, and the steps, numbered.
base::Result<std::string> historie(std::int64_t kanal_id);

// What to ask about: a line for each channel that an invoice has, and for each through which a channel's invoice went
// out already, be it the channel itself. Empty where there is none.
base::Result<std::string> kanaele_der_rechnung(std::int64_t rechnung_id);
base::Result<std::string> schon_uebermittelt(std::int64_t kanal_id);

// Takes the channel through the chain into the usual drop folder. The error says what may help.
base::Result<std::string> uebermitteln(std::int64_t kanal_id, uebermittlung::Zweitversand zweitversand);

}  // namespace gkv::berichte
