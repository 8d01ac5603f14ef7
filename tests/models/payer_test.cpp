#include "models/payer.h"

#include <gtest/gtest.h>

using namespace models::payer;

TEST(Payers, AreFoundByTheIkAndWhereNobodyHasItPayThePatientBackFirst) {
  const std::vector<Payer> payers = {{.id = 1, .name = "HUK Coburg", .ik_number = "104 594 317"},
                                     {.id = 2, .name = "HUK Coburg", .art = "privat", .active = false},
                                     {.id = 3, .name = "HUK Coburg", .art = "privat"},
                                     {.id = 4, .name = "AOK", .ik_number = "5"},
                                     {.id = 5, .name = "AOK", .art = "privat", .active = false}};
  struct Case {
    const char *ik, *name;
    std::int64_t payer;
  };
  for (const auto& [ik, name, payer] : {Case{"", "huk coburg", 3},
                                        {"950000000", "HUK Coburg", 3},
                                        {"104594317", "HUK Coburg", 1},
                                        {"5", "HUK Coburg", 4},
                                        {"", "AOK", 4}})
    EXPECT_EQ(payer_of(payers, ik, name)->id, payer) << ik << " " << name;
  EXPECT_FALSE(payer_of(payers, "", "Barmer"));
  EXPECT_EQ(payer_with(payers, "", "HUK Coburg")->id, 1) << "an invoice names no IK, and says nothing of the patient's";
}
