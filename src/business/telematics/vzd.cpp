#include "business/telematics/vzd.h"

#include "base/http.h"
#include "base/json.h"
#include "base/refusal.h"
#include "base/text.h"

namespace business::vzd {

using base::fail;
using base::json::Json;

base::Result<VzdClient> VzdClient::create(std::string_view base_url) {
  std::string address = base::http::base_address(base_url);
  if (address.empty()) return fail("VZD-URL ist nicht konfiguriert");
  return VzdClient(std::move(address));
}

base::Result<std::optional<VzdEntry>> VzdClient::lookup(const std::string& telematik_id) const {
  const base::http::Query query = {{"telematikID", telematik_id}, {"domainID", ""}, {"entryType", "5"}};
  const auto answer = base::http::send(
      {.url = base::http::with_query(base_url_ + "/entries", query), .timeout = std::chrono::seconds(10)});
  if (!answer)
    return fail((answer.error().code > 0 ? "VZD-Antwort nicht lesbar: " : "VZD nicht erreichbar: ") +
                answer.error().text);
  if (!answer->ok()) return fail("VZD antwortete mit HTTP " + base::http::status_text(answer->status));
  auto entries = base::json::parse(answer->body);
  if (!entries) return fail("VZD-Antwort kein JSON: " + entries.error().text);
  if (entries->is_object()) *entries = Json::array_t(1, *entries);
  if (!entries->is_array()) return fail("unerwartete VZD-Antwort");

  for (const Json& entry : *entries) {
    if (!entry.is_object()) return fail("VZD-Eintrag ist kein Objekt");
    const auto text = [&](const char* name) { return base::json::text_of(entry, name); };
    if (text("telematikID") != telematik_id) continue;
    // It would replace a known contact's name and address.
    if (base::text::trim(text("displayName")).empty()) return fail("VZD-Eintrag ohne Namen");
    return VzdEntry{telematik_id,      text("displayName"),   text("organization"), text("domainID"),
                    text("entryType"), text("streetAddress"), text("postalCode"),   text("localityName")};
  }
  if (const auto reason = base::refusal_in(answer->body)) return fail("VZD meldet Fehler: " + *reason);
  return std::nullopt;
}

}  // namespace business::vzd
