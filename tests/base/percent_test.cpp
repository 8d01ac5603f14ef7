#include "base/percent.h"

#include <gtest/gtest.h>

TEST(Percent, EachRuleKeepsItsOwnCharacters) {
  const std::string text = "Straße 1,\n-._~*+&–²\xFF";
  EXPECT_EQ(base::percent::encode(text), "Stra%C3%9Fe%201%2C%0A-._~%2A%2B%26%E2%80%93%C2%B2%FF");
  EXPECT_EQ(base::percent::encode_with_plus(text), "Stra%C3%9Fe+1%2C%0A-._~%2A%2B%26%E2%80%93%C2%B2%FF");
  EXPECT_EQ(base::percent::encode_keeping_letters(text), "Straße%201%2C%0A-._~%2A%2B%26%E2%80%93²%FF");
}
