#pragma once

#include <string>

#include <nlohmann/json_fwd.hpp>

#include "business/telematics/ti_abstraction.h"

// The sheet that goes with a patient from one place of care to the next.
namespace business::pio {

struct Ueberleitungsbogen {
  std::string id;
  std::string patienten_id;
  std::string patientenname;
  std::string datum;
  std::string einrichtung_von;
  std::string einrichtung_nach;
  std::string anlass;
  std::string pflegegrad;
  std::string diagnose;
  std::string medikation;
  std::string pflegestatus;
  std::string massnahmen;
  std::string risiken;
  std::string kompetenz;
  std::string unterschrift;

  // It says who goes, when and where to.
  base::Result<> validate() const;
};

// A typed sheet with what nobody types: its id, today's date unless it has one, and the name as its signature.
Ueberleitungsbogen completed(Ueberleitungsbogen typed, base::dates::DateTime now = base::dates::now());

base::Result<std::string> to_xml(const Ueberleitungsbogen& sheet);
base::Result<nlohmann::ordered_json> to_fhir_bundle(const Ueberleitungsbogen& sheet);
base::Result<std::string> to_fhir_text(const Ueberleitungsbogen& sheet);

// Gives the id of the new document.
base::Result<std::string> upload_to_epa(const ti_abstraction::KonnektorAdapter& adapter, const std::string& patient_id,
                                        const Ueberleitungsbogen& sheet);

}  // namespace business::pio
