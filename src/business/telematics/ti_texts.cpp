#include "business/telematics/ti_texts.h"

#include <algorithm>

#include <fmt/format.h>

#include "base/digits.h"
#include "base/environment.h"
#include "base/text.h"
#include "business/telematics/kim_crypto.h"
#include "business/telematics/konnektor_http.h"
#include "db/patient_db.h"
#include "db/with_store.h"

namespace business::ti_texts {

using Level = Readiness::Level;

std::string report(const models::ti::VsdmData& data) {
  return fmt::format(R"(VSDM-Ergebnis (Stand: {})

Versicherten-ID:  {}
Krankenkasse:     {} (IK: {})
Patient:          {}
Geburtsdatum:     {}
Status:           {}
Gültig von:       {}
Gültig bis:       {}
Kostenträger:     {}
Pflegegrad:       {}
Zuzahlungsstatus: {}
)",
                     base::dates::shown(data.queried_at), data.insurance_id, data.insurance_name,
                     data.insurance_company_id, data.patient_name, data.birth_date, data.status, data.valid_from,
                     data.valid_until, data.cost_unit, data.care_level, data.deductible);
}

std::string report(const std::vector<models::ti::EauRecord>& notes) {
  std::string text;
  for (int number = 0; const auto& note : notes)
    text += fmt::format(R"(=== eAU #{} ===
Patient:        {} ({})
Arzt:           {} ({})
Diagnose:       {}
Krank von:      {}
Krank bis:      {}
Folgebescheinigung: {}
Kindbescheinigung:  {}
Ausgestellt:    {}
Status:         {}

)",
                        ++number, note.patient_name, note.patient_insurance_id, note.doctor_name, note.doctor_id,
                        note.diagnosis, note.sick_from, note.sick_until, note.is_follow_up ? "Ja" : "Nein",
                        note.is_children ? "Ja" : "Nein", note.issued_at, note.status);
  return notes.empty() ? "Keine eAU-Daten gefunden." : text;
}

std::string report(const std::vector<models::ti::ERezeptRecord>& prescriptions) {
  std::string text;
  for (int number = 0; const auto& one : prescriptions)
    text += fmt::format(R"(=== eRezept #{} ===
Rezept-ID:      {}
Patient:        {} ({})
Arzt:           {} ({})
Medikation:     {}
Dosierung:      {}
Menge:          {}
Ausgestellt:    {}
Gültig bis:     {}
Status:         {}
Apotheke:       {}

)",
                        ++number, one.prescription_id, one.patient_name, one.patient_insurance_id, one.doctor_name,
                        one.doctor_id, one.medication, one.dosage, one.quantity, one.issued_date, one.valid_until,
                        one.status, one.pharmacy);
  return prescriptions.empty() ? "Keine eRezept-Daten gefunden." : text;
}

std::string warning(std::int64_t patient_id, const std::vector<std::string>& insured) {
  const auto own = db::with_store(&db::patient_db::PatientDb::insurance_numbers, patient_id);
  if (!own || own->empty()) return "";
  for (const std::string& number : insured) {
    const std::string named = base::digits::without_blanks(number);
    if (named.empty() ||
        std::ranges::any_of(*own, [&](const auto& one) { return base::text::same_letters(one, named); }))
      continue;
    return fmt::format("ACHTUNG: Die Antwort nennt eine andere Versichertennummer ({}) als die des Patienten ({}).\n\n",
                       named, own->front());
  }
  return "";
}

std::string connection_test(const ti_abstraction::KonnektorAdapter& adapter) {
  if (const auto reached = adapter.test_connection(); !reached)
    return "Verbindung fehlgeschlagen:\n" + reached.error().text;
  return fmt::format("Verbindungstest OK ({}{}).", adapter.backend_name(),
                     adapter.simulated() ? " — Simulationsmodus, kein echter Konnektor getestet" : "");
}

Readiness signature_readiness(base::dates::Instant now) {
  const auto say = [](Level level, const std::string& text) { return Readiness{level, "KIM-QES: " + text}; };
  const auto identity = kim_crypto::KimSigningIdentity::configured();
  if (!identity) return say(Level::missing, "QES-Zertifikat nicht konfiguriert (KX_KIM_CERT_PEM / KX_KIM_KEY_PEM)");
  if (!*identity) return say(Level::broken, "QES-Fehler: " + identity->error().text);
  if (const auto valid = (*identity)->check_end(now); !valid) return {Level::broken, valid.error().text};
  const std::string name = (*identity)->subject_cn().value_or("?");
  const auto end = (*identity)->not_after();
  if (!end) return say(Level::ready, fmt::format("QES konfiguriert & lesbar (CN: {})", name));
  return say(Level::ready, fmt::format("QES konfiguriert & lesbar (CN: {}, gültig bis {})", name,
                                       base::dates::shown(base::dates::day_of(*end))));
}

Readiness gateway_readiness(const models::ti::TiConfig& config) {
  for (const std::string& address : {base::environment::value(konnektor_http::gateway_variable), config.kim_endpoint})
    if (!base::text::trim(address).empty()) return {Level::ready, fmt::format("Gateway: {}.", address)};
  return {Level::missing, "Kein TI-Gateway konfiguriert (KX_TI_GATEWAY_URL / KIM-Endpunkt)."};
}

}  // namespace business::ti_texts
