#include "base/files.h"

#include <gtest/gtest.h>

#include "support/data_folder.h"

namespace {

namespace fs = std::filesystem;
using namespace base::files;

TEST(Files, AFailedWriteLeavesTheOldFileAndNothingElse) {
  const support::DataFolder folder;
  const fs::path file = folder.path() / "liste.csv";
  ASSERT_TRUE(write(file, std::string("alt\0ä", 6)));

  const auto failed = write_with(file, [](const fs::path& draft) -> base::Result<> {
    fs::resize_file(draft, 100);
    return base::fail("voll");
  });

  EXPECT_EQ(failed.error().text, "voll");
  EXPECT_EQ(read(file).value(), std::string("alt\0ä", 6));
  EXPECT_EQ(std::distance(fs::directory_iterator(folder.path()), {}), 1);
  EXPECT_FALSE(write(folder.path() / "fehlt" / "liste.csv", "neu"));
  EXPECT_FALSE(read(folder.path()));
}

TEST(Files, ASecretIsItsOwnersAloneEvenWhereItReplacesAnOrdinaryFile) {
  const support::DataFolder folder;
  const fs::path file = folder.path() / "key.pem";
  ASSERT_TRUE(write(file, "alt"));
  ASSERT_TRUE(write(file, "geheim", Access::secret));
  EXPECT_EQ(fs::status(file).permissions(), fs::perms::owner_read | fs::perms::owner_write);
}

TEST(Files, NamesMadeFromDataStayInTheirFolder) { EXPECT_EQ(name_from("../Şa\\h n\n"), ".._Şa_h_n_"); }

}  // namespace
