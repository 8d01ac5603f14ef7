#include "business/billing/company.h"

#include <gtest/gtest.h>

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
