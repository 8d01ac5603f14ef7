#pragma once

#include <cstddef>
#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

#include "base/result.h"
#include "models/prescription.h"

namespace business::prescriptions {

struct Register {
  std::vector<models::prescription::PrescriptionSummary> lines;  // what the search found
  // Of all active prescriptions: how many have ended, and how many have ended or will within 14 days.
  std::size_t overdue = 0;
  std::size_t expiring = 0;
};
base::Result<Register> read_register(const std::string& search, base::dates::Date today);

// Stores a new or a changed one; its id, or a sentence that says why it was not stored.
base::Result<std::int64_t> save(const models::prescription::Prescription& prescription,
                                const models::prescription::Prescription& read = {});

// An error where the text of a scanned one has another patient's insurance number.
base::Result<> check_insured(std::string_view text, std::int64_t patient_id);

base::Result<> generate_muster16_pdf(const models::prescription::Prescription& prescription,
                                     const std::string& patient_name, const std::filesystem::path& file);

// Writes that summary into the data folder; the file's name.
base::Result<std::string> export_muster16(const models::prescription::Prescription& prescription);

}  // namespace business::prescriptions
