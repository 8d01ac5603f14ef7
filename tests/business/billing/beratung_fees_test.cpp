#include "business/billing/beratung_fees.h"

#include <gtest/gtest.h>

#include "models/beratungsbesuch.h"

using namespace business::beratung_fees;
using namespace date::literals;

TEST(ConsultationFees, AreThoseOfTheStateAndTheYear) {
  const struct {
    const char* state;
    int year;
    bool by_video;
    std::optional<double> fee;
  } cases[] = {{"Bremen", 2026, false, 72.10},   {"bremen", 2026, true, 66.00},  {"HAMBURG", 2026, true, 74.15},
               {"Thüringen", 2026, true, 26.67}, {"Bayern", 2026, false, 90.90}, {"Sachsen-Anhalt", 2026, false, {}},
               {"Bremen", 2027, false, {}}};
  for (const auto& [state, year, by_video, fee] : cases) EXPECT_EQ(fee_for(state, year, by_video), fee) << state;
  EXPECT_EQ(default_fee(2027), 72.91);
}

TEST(ConsultationByVideo, EndsWithMarch2027) {
  using models::beratungsbesuch::validate_video_consultation;
  EXPECT_TRUE(validate_video_consultation(2027_y / 3 / 31));
  EXPECT_FALSE(validate_video_consultation(2027_y / 4 / 1));
}
