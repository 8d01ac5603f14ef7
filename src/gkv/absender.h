#pragma once

#include <array>
#include <string>
#include <string_view>

#include "base/result.h"

namespace db::settings_db {
class SettingsDb;
}

// The sender profile: who every transmission says it comes from.
namespace gkv::absender {

// The defaults stand for what the settings leave blank.
struct Absender {
  std::string bbnr = "86011111";
  std::string eigner = "500000011";
  std::string name = "Kestrowandelin Ambulant";
  std::string gikz = "987654321098765";
  std::string physikalisch = "dta@kx.invalid";
};

struct Einstellung {
  enum class Regel { genau_so_viele_ziffern, hoechstens_so_viele_zeichen };

  const char* key;
  const char* label;
  std::size_t breite;
  Regel regel;
  std::string Absender::*feld;

  // Of a value that is trimmed and not empty.
  base::Result<> pruefen(std::string_view wert) const;
};

// What a transmission would refuse about a value that is being entered, or nothing. It is stricter than `pruefen` where
// the file's field is narrower than the setting.
base::Result<> eingabe_pruefen(const Einstellung& einstellung, std::string_view wert);

extern const std::array<Einstellung, 5> einstellungen;

// Fails at the first setting that breaks its rule.
base::Result<Absender> absender_aus_einstellungen(const db::settings_db::SettingsDb& settings);

}  // namespace gkv::absender
