#include "business/telematics/pio.h"

#include "base/stamp.h"
#include "base/text.h"
#include "base/xml.h"
#include "business/telematics/epa_fhir.h"
#include "business/telematics/fhir.h"

namespace business::pio {
namespace {

using base::Result;
using base::text::escape_xml;
using fhir::Json;
using Sheet = Ueberleitungsbogen;

constexpr char profile[] = "urn:kx:pio:ueberleitungsbogen:1.0";

struct Field {
  std::string Sheet::*text;
  const char* element;
  const char* section = nullptr;  // its title in the bundle
};

constexpr Field fields[] = {{&Sheet::id, "ID"},
                            {&Sheet::patienten_id, "PatientenID"},
                            {&Sheet::patientenname, "Patientenname"},
                            {&Sheet::datum, "Datum"},
                            {&Sheet::einrichtung_von, "EinrichtungVon"},
                            {&Sheet::einrichtung_nach, "EinrichtungNach"},
                            {&Sheet::anlass, "Anlass", "Anlass"},
                            {&Sheet::pflegegrad, "Pflegegrad"},
                            {&Sheet::diagnose, "Diagnose", "Diagnose"},
                            {&Sheet::medikation, "Medikation", "Medikation"},
                            {&Sheet::pflegestatus, "Pflegestatus", "Pflegestatus"},
                            {&Sheet::massnahmen, "Massnahmen", "Maßnahmen"},
                            {&Sheet::risiken, "Risiken", "Risiken"},
                            {&Sheet::kompetenz, "Kompetenz", "Kompetenz"},
                            {&Sheet::unterschrift, "Unterschrift"}};

Json narrative(const std::string& text) {
  return {{"status", "generated"},
          {"div", R"(<div xmlns="http://www.w3.org/1999/xhtml">)" + escape_xml(text) + "</div>"}};
}

}  // namespace

Result<> Sheet::validate() const {
  if (base::text::trim(patienten_id).empty()) return base::fail("Patienten-ID fehlt im Überleitungsbogen");
  if (base::text::trim(datum).empty()) return base::fail("Datum fehlt im Überleitungsbogen");
  if (base::text::trim(einrichtung_nach).empty()) return base::fail("Zieleinrichtung fehlt im Überleitungsbogen");
  return {};
}

Sheet completed(Sheet typed, base::dates::DateTime now) {
  typed.id = "PIO-" + base::text::replace_all(base::dates::stamp(now), "_", "-");
  if (typed.datum.empty()) typed.datum = base::dates::format(base::dates::day_of(now));
  typed.unterschrift = typed.patientenname;
  return typed;
}

Result<std::string> to_xml(const Sheet& sheet) {
  return sheet.validate().and_then([&] {
    std::string xml = "<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n<PIO xmlns=\"urn:kx:pio:1.0\">\n";
    for (const Field& field : fields)
      xml += fmt::format("  <{0}>{1}</{0}>\n", field.element, escape_xml(sheet.*field.text));
    return base::xml::check_characters(xml).map([&] { return xml + "</PIO>"; });
  });
}

Result<Json> to_fhir_bundle(const Sheet& sheet) {
  return sheet.validate().map([&] {
    Json sections = Json::array();
    for (const Field& field : fields)
      if (field.section) sections.push_back({{"title", field.section}, {"text", narrative(sheet.*field.text)}});
    const Json patient = {{"resourceType", "Patient"}, {"id", fhir::patient_resource_id(sheet.patienten_id)}};
    Json composition =
        fhir::composition("Pflegeüberleitungsbogen", sheet.patienten_id, sheet.datum, std::move(sections));
    composition["author"] = fhir::list_of({{"display", sheet.einrichtung_von}});
    composition["custodian"] = {{"display", sheet.einrichtung_nach}};
    return fhir::collection({patient, composition}, base::stamp::now(), profile);
  });
}

Result<std::string> to_fhir_text(const Sheet& sheet) { return to_fhir_bundle(sheet).map(base::json::pretty); }

Result<std::string> upload_to_epa(const ti_abstraction::KonnektorAdapter& adapter, const std::string& patient_id,
                                  const Sheet& sheet) {
  return to_xml(sheet).and_then([&](const std::string& xml) {
    return epa_fhir::validate_size(xml).and_then([&] {
      return adapter.upload_epa_document(patient_id, "PIO-Ueberleitungsbogen", xml,
                                         {{"mimeType", "application/xml"}, {"profile", profile}});
    });
  });
}

}  // namespace business::pio
