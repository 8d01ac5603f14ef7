#pragma once

#include <cstdint>
#include <string>
#include <tuple>

#include "base/dates.h"
#include "base/enums.h"
#include "base/record.h"

namespace models::prescription {

// Only a person sets Expired: a prescription whose last day has passed stays Active, and is overdue.
enum class PrescriptionStatus { Active, UsedUp, Expired, Cancelled };

constexpr auto table_of(PrescriptionStatus) {
  using enum PrescriptionStatus;
  using Row = base::enums::Row<PrescriptionStatus>;
  return std::array{Row{Active, "active", "Active", "Aktiv"}, Row{UsedUp, "used_up", "UsedUp", "Aufgebraucht"},
                    Row{Expired, "expired", "Expired", "Abgelaufen"},
                    Row{Cancelled, "cancelled", "Cancelled", "Storniert"}};
}
constexpr PrescriptionStatus fallback_of(PrescriptionStatus) { return PrescriptionStatus::Active; }

// A doctor's order for a patient, and how much of it has been used.
struct Prescription {
  std::int64_t id = 0;
  std::int64_t patient_id = 0;
  std::string prescription_type;
  std::string prescription_number;
  base::dates::Date issued_date{};
  base::dates::Date valid_until{};
  std::string diagnosis_key;  // ICD-10
  std::string diagnosis_text;
  std::string doctor_name;
  std::string doctor_ik;
  std::string doctor_address;
  std::int32_t quantity_approved = 0;
  std::int32_t quantity_used = 0;
  PrescriptionStatus status = PrescriptionStatus::Active;
  std::string notes;
  base::dates::DateTime created_at;
  base::dates::DateTime updated_at;

  bool operator==(const Prescription&) const = default;

  static constexpr const char* record_name = "Prescription";
  static constexpr auto fields() {
    using base::field;
    return std::tuple{field("id", &Prescription::id),
                      field("patient_id", &Prescription::patient_id),
                      field("prescription_type", &Prescription::prescription_type),
                      field("prescription_number", &Prescription::prescription_number),
                      field("issued_date", &Prescription::issued_date),
                      field("valid_until", &Prescription::valid_until),
                      field("diagnosis_key", &Prescription::diagnosis_key),
                      field("diagnosis_text", &Prescription::diagnosis_text),
                      field("doctor_name", &Prescription::doctor_name),
                      field("doctor_ik", &Prescription::doctor_ik),
                      field("doctor_address", &Prescription::doctor_address),
                      field("quantity_approved", &Prescription::quantity_approved),
                      field("quantity_used", &Prescription::quantity_used),
                      field("status", &Prescription::status),
                      field("notes", &Prescription::notes),
                      field("created_at", &Prescription::created_at),
                      field("updated_at", &Prescription::updated_at)};
  }
};

// What the register shows of one.
struct PrescriptionSummary {
  std::int64_t id = 0;
  std::int64_t patient_id = 0;
  std::string patient_name;
  std::string prescription_type;
  base::dates::Date issued_date{};
  base::dates::Date valid_until{};
  std::int32_t quantity_approved = 0;
  std::int32_t quantity_used = 0;
  PrescriptionStatus status = PrescriptionStatus::Active;
};

}  // namespace models::prescription
