#include "business/admin/archiving.h"

#include <utime.h>

#include <fmt/format.h>
#include <gtest/gtest.h>

#include "base/files.h"
#include "db/with_store.h"
#include "support/data_folder.h"
#include "support/patients.h"
#include "support/shell.h"

namespace fs = std::filesystem;
using base::take;
using base::dates::parse_date;
using business::archiving::Archiver;

namespace {

struct Archiving : testing::Test {
  static void add(const char* first_name, const char* last_name) {
    take(db::with_store(&db::patient_db::PatientDb::insert, support::patient(last_name, first_name)));
  }
  // Written at noon on the first of January.
  fs::path file_from(int year, const std::string& name) {
    const fs::path file = folder.path() / name;
    take(base::files::write(file, "%PDF"));
    std::tm noon{.tm_hour = 12, .tm_mday = 1, .tm_year = year - 1900, .tm_isdst = -1};
    const utimbuf times{0, std::mktime(&noon)};
    utime(file.c_str(), &times);
    return file;
  }
  std::string text_of(const std::string& name) {
    return support::shell(fmt::format("pdftotext '{}' -", (folder.path() / name).string())).output;
  }

  support::DataFolder folder;
};

TEST_F(Archiving, WritesAFileOfItsOwnForEveryPatientWhateverTheName) {
  add("Ida Marie", "Müller/../Groß");
  add("Ida Marie", "Müller/../Groß");
  const auto run = take(Archiver::archive_all_patients());
  ASSERT_EQ(run.files.size(), 2u);
  EXPECT_NE(run.files[0], run.files[1]);
  EXPECT_TRUE(run.files[0].starts_with("Archive_Ida_Marie_Müller_.._Groß_2")) << run.files[0];
  const std::string text = text_of(run.files[0]);
  for (const char* part : {"Patient: Ida Marie Müller/../Groß", "Geburtsdatum: 07.03.1950", "30 Jahre (bis "})
    EXPECT_NE(text.find(part), text.npos) << part << " in " << text;
  const auto status = take(Archiver::check_retention_status());
  EXPECT_TRUE(status.at(0).within_retention);
  EXPECT_EQ(status.at(1).patient_name, "Ida Marie Müller/../Groß (#2)");
}

TEST_F(Archiving, StaysOnOnePage) {
  std::string content;
  for (int line = 1; line <= 50; ++line) content += fmt::format("Zeile {}\r\n", line);
  const std::string text = text_of(take(Archiver::export_pdf("Ida", content)));
  EXPECT_NE(text.find("Zeile 44"), text.npos);
  EXPECT_EQ(text.find("Zeile 45"), text.npos);
}

TEST_F(Archiving, ASelectionCountsAndItsFailuresAreNamed) {
  add("Ida", "Sommer");
  EXPECT_EQ(Archiver::archive_selected(take(Archiver::check_retention_status())).files.size(), 1u);
  EXPECT_TRUE(take(Archiver::check_retention_status()).at(0).within_retention);

  add("Ida", std::string(300, 'x').c_str());
  const auto run = take(Archiver::archive_all_patients());
  EXPECT_EQ(run.files.size(), 1u);
  EXPECT_TRUE(run.error_report().starts_with("Fehler (1):\nIda xxx"));

  folder.database().exec("UPDATE patients SET birth_date = 'bald'");
  EXPECT_FALSE(Archiver::archive_all_patients());
}

TEST_F(Archiving, PurgesOnlyAPatientsOwnArchivesOnceTheNewestHasExpired) {
  add("Ida", "Sommer");
  const fs::path others[] = {file_from(1980, "Archive_Ida_Sommer_Berg_19800101_120000.pdf"),
                             file_from(1980, "Archive_Ida_Sommer_Notizen_zu_Hause.pdf")};
  EXPECT_FALSE(take(Archiver::check_retention_status()).at(0).archived_on);

  // These are hers, and older than what is in the test's own record.
  folder.database().exec("UPDATE patients SET created_at = '1980-01-01 12:00:00'");
  file_from(1990, "Archive_Ida_Sommer_19900101_120000.pdf");
  file_from(1980, "Archive_Patient_1_20240101_120000.pdf");  // as from a medium that keeps no times
  const auto last_day = *parse_date("2053-12-24");
  EXPECT_EQ(take(Archiver::check_retention_status(last_day)).at(0).retention_until, last_day);
  EXPECT_EQ(take(Archiver::purge_expired(last_day)), 0u);
  EXPECT_EQ(take(Archiver::purge_expired(*parse_date("2053-12-25"))), 2u);
  for (const fs::path& file : others) EXPECT_TRUE(fs::exists(file));
}

TEST_F(Archiving, AnArchiveFromBeforeHerRecordIsANamesakes) {
  add("Ida", "Sommer");  // at 10:15:00 on 1 May 2024
  for (const auto& [name, hers] : {std::pair("Archive_Ida_Sommer_20240501_101459.pdf", false),
                                   {"Archive_Patient_1_20240501_101459.pdf", false},
                                   {"Archive_Ida_Sommer_20240501_101500.pdf", true}}) {
    const fs::path file = file_from(2024, name);
    EXPECT_EQ(take(Archiver::check_retention_status()).at(0).archived_on.has_value(), hers) << name;
    EXPECT_EQ(take(Archiver::purge_expired(*parse_date("2099-01-01"))), hers) << name;
    fs::remove(file);
  }
}

}  // namespace
