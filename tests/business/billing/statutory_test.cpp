#include <gtest/gtest.h>

#include "business/billing/leistungskomplexe.h"
#include "business/billing/sgb_xi_rates.h"
#include "business/billing/verhinderungspflege.h"

using namespace business;
using namespace business::leistungskomplexe;

TEST(Leistungskomplexe, AreFoundByTheirExactCode) {
  std::string points;
  for (const LkDefinition& lk : LK_DEFINITIONS) points += fmt::format("{}:{} ", lk.code, find_lk(lk.code)->points);
  EXPECT_EQ(points,
            "1:300 2:200 3:600 4:400 5:100 6:250 7a:80 7b:200 8:70 9:600 10:120 11a:90 11b:270 12:480 13:240 14:270 "
            "15:90 16a:700 16b:300 17a:65 17b:130 19:1857 20:100 ");
  EXPECT_EQ(as_str(find_lk("20")->category), std::string("Betreuung"));
  for (const char* unknown : {"", "7", "18", "7A", " 1", "1 "}) EXPECT_EQ(find_lk(unknown), nullptr) << unknown;
}

TEST(Leistungskomplexe, ReadATypedPointValue) {
  const std::vector<std::pair<const char*, std::optional<double>>> cases = {
      {" 0,0975 ", 0.0975}, {"0.0975", 0.0975}, {"0, 0975", 0.0975},
      {"0,9999", 0.9999},   {"0", {}},          {"1", {}},
      {"9,75", {}},         {"-1", {}},         {"", {}},
      {"abc", {}},          {"1.234,56", {}},   {"nan", {}},
      {"inf", {}},          {"0,1€", {}}};
  for (const auto& [typed, value] : cases) EXPECT_EQ(parse_punktwert(typed), value) << typed;
}

TEST(Leistungskomplexe, CostWholeCentsRoundedAsOnPaper) {
  // The same in whole numbers, where no half cent can get lost.
  for (const int ten_thousandths : {975, 985, 1005, 553, 999999})
    for (const LkDefinition& lk : LK_DEFINITIONS) {
      const auto cents = (static_cast<std::int64_t>(lk.points) * ten_thousandths + 50) / 100;
      EXPECT_EQ(price(lk, ten_thousandths / 10000.0), static_cast<double>(cents) / 100)
          << lk.code << " at " << ten_thousandths;
    }
  EXPECT_EQ(price(*find_lk("11b"), 0.0975), 26.33);
}

TEST(Leistungskomplexe, FindWhatDoesNotGoTogether) {
  const std::vector<std::pair<std::vector<const char*>, std::vector<const char*>>> cases = {
      {{}, {}},
      {{"20"}, {}},
      {{"19"}, {}},
      {{"5"}, {"5"}},
      {{"5", "5"}, {}},
      {{"7a", "2"}, {}},
      {{"11a", "11b", "11b"}, {"11a/11b"}},
      {{"7b", "1", "1", "3"}, {"7b", "7b"}},
      {{"17a", "17a"}, {"17a/17b"}},
      {{"17a", "17b"}, {"17a/17b", "17a + 17b"}},
      {{"17b", "19"}, {"17a/17b + 19"}},
      {{"20", "19", "1", "12"}, {"19", "19", "19"}}};
  for (const auto& [codes, expected] : cases) {
    std::vector<std::string> found;
    for (const auto& finding : check_visit({codes.begin(), codes.end()})) found.emplace_back(finding.rule);
    EXPECT_EQ(found, std::vector<std::string>(expected.begin(), expected.end())) << testing::PrintToString(codes);
  }
}

TEST(SgbXiRates, BelongToTheirYear) {
  for (const auto& [year, amounts] :
       {std::pair{2024, std::array{761, 1432, 1778, 2200}}, {2025, {796, 1497, 1859, 2299}}})
    for (std::uint8_t level = 2; level <= 5; ++level)
      EXPECT_EQ(sgb_xi_rates::get_sgb_xi_monthly_amount(level, year), amounts.at(level - 2u)) << year << " " << +level;
  for (const std::uint8_t level : {0, 1, 6, 255}) EXPECT_EQ(sgb_xi_rates::get_sgb_xi_monthly_amount(level), 0);
  EXPECT_EQ(sgb_xi_rates::rates(2026).relief_amount * 12, 1572);
}

TEST(Verhinderungspflege, IsBillableUntilTheEndOfTheNextYear) {
  const auto day = [](const char* text) { return *base::dates::parse_date(text); };
  EXPECT_TRUE(verhinderungspflege::assert_billable(day("2024-03-15"), day("2025-12-31")));
  EXPECT_TRUE(verhinderungspflege::assert_billable(day("2024-12-31"), day("2024-01-01")));
  EXPECT_EQ(verhinderungspflege::assert_billable(day("2024-03-15"), day("2026-01-01")).error().text,
            "Leistung vom 15.03.2024 liegt außerhalb des Abrechnungsfensters (BEEP 2026: laufendes und vorangegangenes "
            "Kalenderjahr). Einreichungsfrist war der 31.12.2025.");
}
