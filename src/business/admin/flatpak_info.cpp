#include "business/admin/flatpak_info.h"

#include <map>

#include "base/files.h"
#include "base/text.h"

namespace business::flatpak_info {

FlatpakInfo parse(std::string_view text) {
  using base::text::trim;
  std::map<std::string, std::string> values;
  for (const std::string& whole : base::text::split(text, '\n')) {
    const std::string_view line = trim(whole);
    if (const auto equals = line.find('='); equals != line.npos && !line.starts_with('['))
      values.emplace(trim(line.substr(0, equals)), trim(line.substr(equals + 1)));
  }
  const std::string id = values["name"].empty() ? "org.kestrowandelin.Kestrowandelin" : values["name"];
  return {values["flatpak-version"], values["runtime"], "~/.var/app/" + id};
}

FlatpakInfo read() { return parse(base::files::read("/.flatpak-info").value_or("")); }

}  // namespace business::flatpak_info
