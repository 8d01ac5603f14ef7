#include "base/entries.h"

#include <gtest/gtest.h>

using namespace base::entries;

namespace {

// The entry that the letters lead to, with a "?" where they fit others, too.
std::string found(const std::vector<std::string>& entries, const char* letters) {
  const auto meant = meant_by(letters, entries);
  return meant ? entries[meant->place] + (meant->alone ? "" : "?") : "";
}

}  // namespace

TEST(Entries, AreFoundByTheLettersThatBeginOneOfTheirWords) {
  const std::vector<std::string> people = {
      "-- Bitte wählen --", "Otto Meyer (ID 6)",   "Otto Murr (ID 130)",    "Ömer Yıldız (ID 7)",
      "Eva Klein (ID 8)",   "Eva Kleinert (ID 9)", "Anna-Lena Groß (ID 1)", "Ina Müller, geb. Koch (ID 12)",
      "Ina Pawłowski (#3)", "Ina Pawłowski (#4)"};
  for (const auto& [letters, entry] : {std::pair("otto", "Otto Meyer (ID 6)?"),
                                       {"Otto Mu", "Otto Murr (ID 130)"},
                                       {"meyer", "Otto Meyer (ID 6)"},
                                       {"eyer", ""},
                                       {"ÖMER", "Ömer Yıldız (ID 7)"},
                                       {"ome", "Ömer Yıldız (ID 7)"},
                                       {"öt", ""},
                                       {"yildiz", "Ömer Yıldız (ID 7)"},
                                       {"mü", "Ina Müller, geb. Koch (ID 12)"},
                                       {"mu", "Otto Murr (ID 130)?"},
                                       {"muller geb", "Ina Müller, geb. Koch (ID 12)"},
                                       {"lena gross", "Anna-Lena Groß (ID 1)"},
                                       {"klein", "Eva Klein (ID 8)?"},
                                       {"eva klein", "Eva Klein (ID 8)"},
                                       {"Eva Kleinert (ID 9)", "Eva Kleinert (ID 9)"},
                                       {"ina pawlowski", "Ina Pawłowski (#3)?"},
                                       {"ina pawlowski (#4)", "Ina Pawłowski (#4)"},
                                       {"id", ""},
                                       {"130", ""},
                                       {"1", ""}})
    EXPECT_EQ(found(people, letters), entry) << letters;
}

TEST(Entries, AreFoundByTheDigitsThatTheyBeginWith) {
  const std::vector<std::string> entries = {"1", "10 – stark", "08:00", "37 °C", "Pflegegrad 3", "3"};
  for (const auto& [letters, entry] : {std::pair("1", "1"),
                                       {"10", "10 – stark"},
                                       {"08:", "08:00"},
                                       {"37", "37 °C"},
                                       {"3", "3"},
                                       {"pflegegrad 3", "Pflegegrad 3"},
                                       {"grad", ""}})
    EXPECT_EQ(found(entries, letters), entry) << letters;
}
