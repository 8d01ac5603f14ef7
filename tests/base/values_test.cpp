#include <clocale>

#include <gtest/gtest.h>

#include "base/dates.h"
#include "base/numbers.h"
#include "base/text.h"

using namespace base;

TEST(Text, CountsCharactersNotBytes) {
  EXPECT_EQ(text::length("Größe"), 5u);
  EXPECT_EQ(text::first("Müller", 3), "Mül");
  EXPECT_EQ(text::first("Müller", 10), "Müller");
  EXPECT_EQ(text::first("Müller", 0), "");
  EXPECT_EQ(text::trim(" \t\n\u00a0 Jörg Ä \u2003"), "Jörg Ä");
  EXPECT_EQ(text::trim(" \n "), "");
  EXPECT_TRUE(text::same_letters("große KÖRPERPFLEGE", "Große Körperpflege"));
  EXPECT_FALSE(text::same_letters("Pflege", "Pflegen"));
  EXPECT_FALSE(text::same_letters({}, "Pflege"));
  EXPECT_TRUE(text::same_words(" große \u00a0PFLEGE\t", "Große Pflege"));
  EXPECT_FALSE(text::same_words("Großepflege", "Große Pflege"));
}

TEST(Dates, ReadOnlyTheExactForm) {
  using dates::Date;
  EXPECT_EQ(dates::parse_date("2024-02-29"), Date(date::year(2024) / 2 / 29));
  for (const char* wrong :
       {"2023-02-29", "2024-13-01", "2024-3-07", "2024-03-07 10:00:00", "12024-03-07", "+024-03-07", ""})
    EXPECT_FALSE(dates::parse_date(wrong)) << wrong;

  const auto time = dates::parse_datetime("2024-03-07 09:05:00");
  ASSERT_TRUE(time);
  EXPECT_EQ(dates::format(*time), "2024-03-07 09:05:00");
  EXPECT_EQ(dates::format(*time, 'T'), "2024-03-07T09:05:00");
  for (const char* wrong : {"2024-03-07", "2024-03-07T09:05:00", "2024-03-07 24:00:00", "2024-03-07 09:05:00.5"})
    EXPECT_FALSE(dates::parse_datetime(wrong)) << wrong;
  EXPECT_EQ(dates::shown(*dates::parse_date("0950-03-07")), "07.03.0950");
}

TEST(Numbers, IgnoreTheProcessLocale) {
  // A person's desktop is German; the database and the files are not.
  ASSERT_TRUE(std::setlocale(LC_ALL, "de_DE.UTF-8")) << "./test provides it";
  EXPECT_EQ(numbers::shortest(12.5), "12.5");
  EXPECT_EQ(numbers::parse_amount("12,5"), 12.5);
  EXPECT_EQ(numbers::parse_amount(" 0.0985 "), 0.0985);
  std::setlocale(LC_ALL, "C");
}

TEST(Numbers, ASumOfMoneyIsNeverReadAsAThousandthOfWhatWasMeant) {
  for (const auto& [typed, euros] :
       {std::pair{" 1500,50 ", 1500.5}, {"1500.5", 1500.5}, {"1500", 1500}, {"-100", -100}})
    EXPECT_EQ(numbers::parse_euros(typed), euros) << typed;
  for (const char* typed : {"1.500", "1,500", "1.500,00", "", "nan"})
    EXPECT_FALSE(numbers::parse_euros(typed)) << typed;
}

TEST(Numbers, TypedAmountsAreReadWholeOrNotAtAll) {
  EXPECT_EQ(numbers::parse_amount("-3,20"), -3.2);
  EXPECT_EQ(numbers::parse_amount("+3"), 3.0);
  for (const char* wrong : {"", " ", "1.234,56", "12 €", "zwölf", "inf", "nan", "1e5", "--1", "-", "1-2"})
    EXPECT_FALSE(numbers::parse_amount(wrong)) << wrong;
  EXPECT_EQ(numbers::parse<int>("+42"), 42);
  for (const char* wrong : {"+-42", "3000000000", "4 2", "4.0", ""}) EXPECT_FALSE(numbers::parse<int>(wrong)) << wrong;
  EXPECT_EQ(numbers::shortest(125), "125.0");
}
