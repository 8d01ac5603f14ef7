#include "models/patient.h"

#include <gtest/gtest.h>

#include "base/csv.h"
#include "base/json.h"
#include "support/patients.h"

// Reading, quoting and errors are the same for every record (tests/base/record_test.cpp); this is what is special here.
using base::json::Json;
using models::patient::Patient;

TEST(Patient, TravelsAsJsonWithoutLoss) {
  Patient patient = support::full_patient("Groß & Klein");
  patient.middle_name = "";
  patient.biography.reset();
  patient.relief_budget = 125;
  const Json json = base::json::write(patient);
  EXPECT_EQ(json.size(), 54u);
  EXPECT_EQ(json["middle_name"], "");
  EXPECT_TRUE(json["biography"].is_null());
  EXPECT_EQ(json["relief_budget"].dump(), "125.0");
  EXPECT_EQ(json["preferred_time_start"], "08:30:00");
  EXPECT_EQ(json["created_at"], "2024-05-01T10:15:00");
  const auto back = base::json::read<Patient>(json);
  ASSERT_TRUE(back) << back.error().text;
  EXPECT_EQ(base::json::write(*back), json);
}

TEST(Patient, NeedsEighteenOfItsFieldsInJson) {
  const Json json = base::json::write(support::patient("Klein"));
  int required = 0;
  for (const auto& [name, value] : json.items()) {
    Json without = json;
    without.erase(name);
    const auto read = base::json::read<Patient>(without);
    if (read) continue;
    ++required;
    EXPECT_EQ(read.error().text, "missing field `" + name + "`");
  }
  EXPECT_EQ(required, 18);
}

TEST(Patient, HasAColumnForEveryFieldInCsv) {
  Patient patient = support::patient("Klein");
  patient.middle_name = "";
  patient.relief_budget = 125;
  const std::string csv = base::csv::write(std::vector{patient});
  EXPECT_TRUE(csv.starts_with("id,first_name,last_name,middle_name,birth_date,")) << csv;
  EXPECT_TRUE(csv.ends_with("\n0,Eva,Klein,,1950-03-07,,,,,,AOK" + std::string(37, ',') +
                            "125.0,,,,,2024-05-01T10:15:00,2024-05-01T10:15:00\n"))
      << csv;
}

TEST(Patient, ListsQualificationsWithoutBlanks) {
  Patient patient;
  patient.required_qualifications = " A , ,B,A,";
  EXPECT_EQ(patient.required_qual_list(), (std::vector<std::string>{"A", "B", "A"}));
}
