#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <tuple>
#include <vector>

#include "base/dates.h"
#include "base/record.h"
#include "base/text.h"
#include "models/person.h"

namespace models::staff {

// One care worker of the service.
struct StaffMember {
  std::int64_t id = 0;
  std::string first_name;
  std::string last_name;
  std::string role;
  std::string phone;
  std::string email;
  std::string qualification;   // as the office describes it
  std::string qualifications;  // separated by commas; routes are scored by these
  std::string ik_number;
  std::string address;
  std::string street;
  std::string street_number;
  std::string postal_code;
  std::string city;
  std::string notes;
  bool active = true;
  std::optional<std::string> sync_token;
  // Stored as they are and exported with "Z": nothing is shifted, although the program writes local time.
  base::dates::Instant created_at;
  base::dates::Instant updated_at;

  std::vector<std::string> qual_list() const { return base::text::listed(qualifications); }

  bool operator==(const StaffMember&) const = default;

  static constexpr const char* record_name = "StaffMember";
  static constexpr auto fields() {
    using base::field;
    return std::tuple{field("id", &StaffMember::id),
                      field("first_name", &StaffMember::first_name),
                      field("last_name", &StaffMember::last_name),
                      field("role", &StaffMember::role),
                      field("phone", &StaffMember::phone),
                      field("email", &StaffMember::email),
                      field("qualification", &StaffMember::qualification),
                      field("qualifications", &StaffMember::qualifications),
                      field("ik_number", &StaffMember::ik_number),
                      field("address", &StaffMember::address),
                      field("street", &StaffMember::street),
                      field("street_number", &StaffMember::street_number),
                      field("postal_code", &StaffMember::postal_code),
                      field("city", &StaffMember::city),
                      field("notes", &StaffMember::notes),
                      field("active", &StaffMember::active),
                      field("sync_token", &StaffMember::sync_token),
                      field("created_at", &StaffMember::created_at),
                      field("updated_at", &StaffMember::updated_at)};
  }
};

// What lists and drop-downs show of a member. It has nothing that could be damaged, so everybody is listed.
struct StaffRow {
  std::int64_t id = 0;
  std::string first_name;
  std::string last_name;
  std::string role;
  std::string phone;
  bool active = true;
  std::optional<std::string> sync_token;

  std::string name() const { return person::full_name(*this); }
  bool operator==(const StaffRow&) const = default;

  static constexpr const char* record_name = "StaffRow";
  static constexpr auto fields() {
    using base::field;
    return std::tuple{field("id", &StaffRow::id),
                      field("first_name", &StaffRow::first_name),
                      field("last_name", &StaffRow::last_name),
                      field("role", &StaffRow::role),
                      field("phone", &StaffRow::phone),
                      field("active", &StaffRow::active),
                      field("sync_token", &StaffRow::sync_token)};
  }
};

}  // namespace models::staff
