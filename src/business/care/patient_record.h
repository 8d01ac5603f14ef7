#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/result.h"
#include "models/budget.h"
#include "models/care_plan.h"
#include "models/contact.h"
#include "models/medication.h"
#include "models/patient.h"
#include "models/sis.h"
#include "models/wound.h"

// What a patient's record says, line by line, and what it accepts.
namespace business::patient_record {

using Facts = std::vector<std::pair<std::string, std::string>>;

Facts master_data(const models::patient::Patient& patient);
// Diagnoses, allergies, intolerances and codes, as far as there are any.
Facts medical_facts(const models::patient::Patient& patient);

// The short forms of the overview: every topic, five medicines, those first that are valid on the day, and every wound,
// as its newest entry has it. A wound is its type and place together.
std::vector<std::string> topic_lines(const models::sis::SISRecord& assessment);
std::vector<std::string> medication_lines(std::vector<models::medication::Medication> plan, base::dates::Date day);
std::vector<std::string> wound_lines(const std::vector<models::wound::WoundRecord>& newest_first);
// "2026-06-29 · Dekubitus an Ferse links (3.0x2.0x0.5 cm)"
std::string wound_title(const models::wound::WoundRecord& entry);

// Whom to call first, from the patient's master data; the role says so. Nobody where nothing is entered there.
std::optional<models::contact::PatientContact> emergency_contact(const models::patient::Patient& patient);

// With another payer's IK, the money would be claimed from that one, so it refuses an insurer's name beside it. Whoever
// has changed something else since the record was read is not held up.
base::Result<> check_insurer(const models::patient::Patient& read, const models::patient::Patient& entered);

// The patient's budgets that begin on that year's first day and have a limit or were used, in a fixed order.
base::Result<std::vector<models::budget::Budget>> budgets_of_year(std::int64_t patient_id, base::dates::Date day);
// "150.00€ / 100.00€ (150%) Erschöpft"
std::string budget_usage(const models::budget::Budget& budget);

// What speaks against a service on that day. In January the old year is soon typed, and the service then stands where
// nobody looks for it.
std::optional<std::string> doubt_about(base::dates::Date service_day, base::dates::Date today);

// Stores an absence between two typed days, or says what is wrong with them.
base::Result<> record_absence(std::int64_t patient_id, std::string_view from, std::string_view to,
                              const std::string& reason, const std::string& note);

// The whole care plan; with the patient's name and care level where the patient still exists.
base::Result<models::care_plan::PflegeberichtInput> read_care_plan(std::int64_t patient_id);
// Since when it holds, whether its review is due, and whether the patient had a say.
std::string plan_state(const models::care_plan::CarePlan& plan, base::dates::Date today);

}  // namespace business::patient_record
