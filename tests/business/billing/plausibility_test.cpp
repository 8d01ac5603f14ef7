#include "business/billing/plausibility.h"

#include <gtest/gtest.h>

using business::plausibility::PlausibilityEngine;
using models::care_service::CareService;
using Texts = std::vector<std::string>;

namespace {

CareService service(const char* day, const char* type, int minutes, const char* category = "Privat",
                    const char* performed_by = "Anna") {
  return {.patient_id = 7,
          .service_date = *base::dates::parse_date(day),
          .service_type = type,
          .duration_minutes = minutes,
          .performed_by = performed_by,
          .billing_category = category};
}

// Each finding after the number of the service that it is about.
Texts findings(std::vector<CareService> services) {
  for (std::size_t place = 0; place < services.size(); ++place) services[place].id = static_cast<int>(place) + 1;
  Texts texts;
  for (const auto& warning : PlausibilityEngine::check_services(services))
    texts.push_back(std::to_string(warning.care_service_id) + " " + warning.to_message());
  return texts;
}

}  // namespace

TEST(Plausibility, NamesTheFirstFaultOfAPatient) {
  const std::optional<std::string> none;
  const struct {
    std::optional<std::string> health, care;
    const char *level, *finding;
  } cases[] = {{"X", "X", "9",
                "Ungültige Abrechnungskombination: Krankenkasse und Pflegekasse Abrechnungszentren dürfen nicht "
                "identisch sein."},
               {none, "X", "0",
                "Fehlende Genehmigung: Pflegegrad muss angegeben sein, wenn eine Pflegekasse-Abrechnung erfolgt."},
               {none, "X", "6", "Pflegegrad fehlt: Ungültiger Pflegegrad '6'. Erlaubt: 1-5."},
               {none, "X", " 3", "Pflegegrad fehlt: Ungültiger Pflegegrad ' 3'. Erlaubt: 1-5."},
               {none, none, "00", "Pflegegrad fehlt: Ungültiger Pflegegrad '00'. Erlaubt: 1-5."},
               {"Y", "X", "+03", ""},
               {none, none, "", ""}};
  for (const auto& [health, care, level, finding] : cases) {
    const auto error = PlausibilityEngine::check_patient_billing(
        {.care_level = level, .health_billing = health, .care_billing = care});
    EXPECT_EQ(error ? error->to_message() : "", finding);
  }
}

TEST(Plausibility, NamesEveryPairOfDuplicates) {
  const CareService twin = service("2025-03-03", "Injektion", 5);
  CareService somebody_elses = twin;
  somebody_elses.patient_id = 8;
  const std::string again = " [Doppelleistung] 'Injektion' am 2025-03-03 für Patient 7 bereits erfasst (ID ";
  EXPECT_EQ(findings({twin, twin, somebody_elses, twin, service("2025-03-04", "Injektion", 5)}),
            (Texts{"2" + again + "1)", "4" + again + "1)", "4" + again + "2)"}));
}

TEST(Plausibility, GoesRuleByRule) {
  const std::string full = " [Wochenlimit] 'Behandlungspflege' in Woche 2025-W01: 841 Min (Limit: 840 Min)";
  EXPECT_EQ(
      findings({service("2024-12-29", "Behandlungspflege", 90, "SGB V", "Unassigned"),
                service("2024-12-30", "Behandlungspflege", 837), service("2025-01-02", "Behandlungspflege", 4),
                service("2025-01-02", "Grundpflege", 5, "SGB V", ""), service("2025-01-02", "Injektion", 999, "SGB XI"),
                service("2025-01-02", "Körperpflege", 1, "SGB V")}),
      (Texts{"4 [SGB-Konflikt] 'Grundpflege' ist eine Pflegeleistung (SGB XI), wird aber als SGB V abgerechnet",
             "5 [SGB-Konflikt] 'Injektion' ist eine Behandlungspflege (SGB V), wird aber als SGB XI abgerechnet",
             "2" + full, "3" + full, "2 [Dauer] 'Behandlungspflege' Dauer 837 Min über Maximum von 90 Min",
             "3 [Dauer] 'Behandlungspflege' Dauer 4 Min unter Minimum von 5 Min",
             "1 [Qualifikation] 'Behandlungspflege' am 2024-12-29 hat keinen zugewiesenen Mitarbeiter",
             "4 [Qualifikation] 'Grundpflege' am 2025-01-02 hat keinen zugewiesenen Mitarbeiter"}));
}
