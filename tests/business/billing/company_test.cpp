#include "business/billing/company.h"

#include <gtest/gtest.h>

#include "business/billing/iban.h"
#include "support/invoices.h"

TEST(Company, ComesFromTheSettingsThenFromTheConfiguration) {
  support::Practice practice;
  EXPECT_EQ(business::company::read()->name, "Kestrowandelin");
  practice.run(R"(
    INSERT INTO app_settings VALUES ('company_name', 'Neu'), ('company_street', 'Weg'), ('company_iban', '');
    INSERT INTO app_config VALUES ('company_name', 'Alt'), ('company_street_number', '3'), ('company_iban', 'DE02'))");
  const auto company = take(business::company::read());
  EXPECT_EQ(company.name + ", " + company.street_line() + ", " + company.iban, "Neu, Weg 3, DE02");
}

TEST(Iban, IsStoredInGroupsOrNotAtAll) {
  using business::iban::grouped;
  const std::pair<const char*, const char*> cases[] = {
      {"IBAN: DE02120300000000202051", "DE02 1203 0000 0000 2020 51"},
      {" de02\u00A01203 0000000020 2051\n", "DE02 1203 0000 0000 2020 51"},
      {"GB82WEST12345698765432", "GB82 WEST 1234 5698 7654 32"},
      {"AT611904300234573201", "AT61 1904 3002 3457 3201"},
      {" ", ""}};
  for (const auto& [typed, stored] : cases) EXPECT_EQ(grouped(typed), stored) << typed;
  for (const char* wrong : {"DE03120300000000202051", "DE02120300000000202015", "DE0212030000000020205", "DE02", "1",
                            "DE02 1203 0000 0000 2020 51 Sparkasse", "0212030000000020205100"})
    EXPECT_FALSE(grouped(wrong)) << wrong;
}
