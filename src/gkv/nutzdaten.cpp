#include "gkv/nutzdaten.h"

namespace gkv::nutzdaten {
namespace {

using namespace tp5;

Result<std::string> zeile(const Abrechnungsdatensatz& werte, const std::string& vfmm) {
  const auto betrag = fuellen_n(werte.betr, 9, "BETR");
  // A credit cannot be billed this way, whatever else is wrong with its line.
  if (werte.betr < 0) return betrag;
  return satz({"DSKT", fuellen_an(vfmm, 5, "VFMM"), fuellen_an(werte.rgnr, 10, "RGNR"),
               fuellen_an(werte.bnr, 15, "BNR"), fuellen_an(werte.gikz, 15, "GIKZ"), fuellen_an(werte.reda, 8, "REDA"),
               fuellen_an(werte.vdat, 8, "VDAT"), fuellen_an(werte.edat, 8, "EDAT"), fuellen_an(werte.kvnr, 10, "KVNR"),
               fuellen_an(werte.psa, 6, "PSA"), betrag, fuellen_an(werte.lfz, 118, "LFZ")});
}

}  // namespace

Result<std::string> Nutzdatendatei::kodieren() const {
  std::vector<Result<std::string>> zeilen{vorlauf.kodieren()};
  for (const Abrechnungsdatensatz& werte : saetze) zeilen.push_back(zeile(werte, vorlauf.vfmm));
  zeilen.push_back(Ncsz{vorlauf, static_cast<std::uint32_t>(saetze.size())}.kodieren());
  std::string datei;
  for (const auto& kodiert : zeilen) {
    if (!kodiert) return kodiert;
    datei += *kodiert + "\r\n";
  }
  return datei;
}

}  // namespace gkv::nutzdaten
