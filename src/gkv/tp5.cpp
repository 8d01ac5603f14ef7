#include "gkv/tp5.h"

#include <fmt/format.h>

#include "base/text.h"
#include "gkv/latin1.h"

namespace gkv::tp5 {

Result<std::string> fuellen_an(std::string_view wert, std::size_t breite, std::string_view feld) {
  const std::size_t laenge = base::text::length(wert);
  if (laenge > breite)
    return base::fail(fmt::format(
        "Der Wert für das Feld {} ist zu lang: {:?} überschreitet die Breite {} und darf nicht gekürzt werden.", feld,
        wert, breite));
  return std::string(wert).append(breite - laenge, ' ');
}

Result<std::string> fuellen_n(std::int64_t wert, std::size_t breite, std::string_view feld) {
  const std::string ziffern = fmt::format("{:0{}}", wert, breite);
  if (wert < 0 || ziffern.size() > breite)
    return base::fail(fmt::format("Das Feld {} darf nur Ziffern enthalten, gefunden: \"{}\".", feld, wert));
  return ziffern;
}

Result<std::string> satz(std::initializer_list<Result<std::string>> felder) {
  std::string text;
  for (const auto& feld : felder) {
    if (!feld) return feld;
    text += *feld;
  }
  return latin1::encode(text);
}

Result<std::string> Vosz::kodieren() const {
  return satz({"VOSZ", fuellen_an(vfmm, 5, "VFMM"), fuellen_an(absn, 15, "ABSN"), fuellen_an(epnr, 15, "EPNR"),
               fuellen_an(ed, 8, "ED"), fuellen_n(dtnr, 6, "DTNR"), fuellen_an(naab, 50, "NAAB"), abschluss});
}

Result<std::string> Ncsz::kodieren() const {
  return satz({"NCSZ", fuellen_an(vorlauf.vfmm, 5, "VFMM"), fuellen_an(vorlauf.absn, 15, "ABSN"),
               fuellen_an(vorlauf.epnr, 15, "EPNR"), fuellen_an(vorlauf.ed, 8, "ED"),
               fuellen_n(vorlauf.dtnr, 6, "DTNR"), fuellen_n(zlsz, 8, "ZLSZ"), vorlauf.abschluss});
}

Result<std::string> Dbfe::kodieren() const {
  return satz({"DBFE", fuellen_an(nummer, 7, "FE(Nummer)"), " ", fuellen_an(text, 64, "FE(Text)")});
}

}  // namespace gkv::tp5
