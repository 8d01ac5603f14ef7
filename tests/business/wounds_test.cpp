#include "business/care/wounds.h"

#include <gtest/gtest.h>

#include "base/files.h"
#include "db/with_store.h"
#include "db/wound_db.h"
#include "support/invoices.h"

using db::wound_db::WoundDb;
using models::wound::WoundRecord;
namespace fs = std::filesystem;

namespace {

struct Wounds : testing::Test {
  // Saves an edit of the newest entry.
  base::Result<> edit(const std::function<void(WoundRecord&)>& change, const fs::path& chosen = {}) {
    const WoundRecord read = newest();
    WoundRecord entry = read;
    change(entry);
    return business::wounds::save(entry, read, chosen);
  }
  WoundRecord newest() { return base::take(db::with_store(&WoundDb::get_all)).at(0); }
  std::string photo() { return base::files::read(business::wounds::photo_of(newest())).value_or("none"); }
  std::ptrdiff_t copies() {
    return std::distance(fs::directory_iterator(folder / "wound_photos"), fs::directory_iterator());
  }

  support::Practice practice;
  const std::int64_t patient = practice.add(support::patient("Müller"));
  const fs::path folder = data_dir::folder(), camera = folder / "IMG_0001.JPG";
};

TEST_F(Wounds, KeepTheirPhotoWhenTheCameraNumbersAnew) {
  for (const char* picture : {"Müller", "Schäfer"}) {
    ASSERT_TRUE(base::files::write(camera, picture));
    ASSERT_TRUE(business::wounds::save({.patient_id = patient, .photo_path = camera}, {}));
    EXPECT_EQ(photo(), picture);
    EXPECT_TRUE(newest().photo_path.starts_with("wound_photos/") && newest().photo_path.ends_with(".JPG"));
  }
  EXPECT_EQ(copies(), 2);
  const std::string kept = newest().photo_path;
  ASSERT_TRUE(edit([](WoundRecord& entry) { entry.treatment = "Schaumverband"; }));
  EXPECT_EQ(newest().photo_path, kept);

  // The same name, but chosen again: another picture by now, and one that the name's letters cannot say.
  const fs::path latin = folder / "M\xfcller.jpg";
  ASSERT_TRUE(base::files::write(latin, "neu"));
  ASSERT_TRUE(edit([](WoundRecord&) {}, latin));
  EXPECT_EQ(photo(), "neu");
  ASSERT_TRUE(base::files::write(camera, ""));
  EXPECT_FALSE(edit([](WoundRecord&) {}, camera));
  EXPECT_EQ(copies(), 3);
}

TEST_F(Wounds, ShowNoPhotoOfAnotherInstallationsPatient) {
  ASSERT_TRUE(base::files::write(camera, "Müller"));
  ASSERT_TRUE(business::wounds::save({.patient_id = patient, .photo_path = camera}, {}));
  const WoundRecord elsewhere = newest();
  fs::remove_all(folder / "wound_photos");  // as where the entry arrives
  ASSERT_TRUE(business::wounds::save({.patient_id = patient, .photo_path = camera}, {}));
  EXPECT_FALSE(fs::exists(business::wounds::photo_of(elsewhere)));
}

TEST_F(Wounds, StoreNothingWhereThePhotoCannotBeKept) {
  ASSERT_TRUE(business::wounds::save({.patient_id = patient, .photo_path = "/media/sd/weg.jpg"}, {}));
  EXPECT_EQ(newest().photo_path, "/media/sd/weg.jpg") << "as typed";
  const auto refused = edit([](WoundRecord& entry) { entry.treatment = "neu"; }, folder / "weg.jpg");
  ASSERT_FALSE(refused);
  EXPECT_TRUE(refused.error().text.starts_with("Nicht gespeichert: Das Foto ließ sich nicht kopieren. "));
  EXPECT_EQ(newest().treatment, "");

  ASSERT_TRUE(base::files::write(camera, "Bild"));
  practice.run("CREATE TRIGGER full BEFORE UPDATE ON wound_records BEGIN SELECT RAISE(ABORT, 'voll'); END");
  EXPECT_FALSE(edit([&](WoundRecord& entry) { entry.photo_path = camera; }));
  EXPECT_EQ(copies(), 0) << "a copy that no entry names";
}

TEST_F(Wounds, KeepTheirDateAndPhotoWhenMeasuredAnew) {
  const WoundRecord first{.patient_id = patient, .width_cm = 2.1f, .photo_path = "alt.jpg", .photo_description = "rot"};
  ASSERT_TRUE(business::wounds::save(first, {}));
  practice.run("UPDATE wound_records SET recorded_at = '2024-05-01 08:30:00', updated_at = recorded_at");
  const WoundRecord old = newest();
  const auto day = base::dates::day_of(old.recorded_at);
  ASSERT_TRUE(edit([](WoundRecord& entry) { entry.depth_cm = 1; }));
  EXPECT_EQ(newest().recorded_at, old.recorded_at);
  EXPECT_GE(newest().updated_at, old.updated_at);

  WoundRecord entry = newest();
  EXPECT_FALSE(business::wounds::may_be_new(entry, newest(), base::dates::days_after(day, 1)));
  entry.photo_path = "neu.jpg";
  EXPECT_TRUE(business::wounds::may_be_new(entry, newest(), base::dates::days_after(day, 1)));
  entry.photo_path = "";
  EXPECT_FALSE(business::wounds::may_be_new(newest(), entry, base::dates::days_after(day, 1)))
      << "a photo that came late";
  WoundRecord found = newest();
  found.wound_exudate = "wenig, serös";
  entry = found;
  entry.wound_exudate = "viel, eitrig";
  EXPECT_TRUE(business::wounds::may_be_new(entry, found, base::dates::days_after(day, 1)));
  EXPECT_FALSE(business::wounds::may_be_new(entry, newest(), base::dates::days_after(day, 1))) << "filled in late";
  entry = newest();
  entry.width_cm = 3;
  EXPECT_FALSE(business::wounds::may_be_new(entry, newest(), day));
  found = entry;
  found.wound_location = "Ferse links";
  EXPECT_FALSE(business::wounds::may_be_new(found, entry, day)) << "filled in late";
  entry.wound_location = "Ferse rechts";
  EXPECT_FALSE(business::wounds::may_be_new(entry, found, day)) << "the wrong side";
  entry.width_cm = 4;
  EXPECT_TRUE(business::wounds::may_be_new(entry, found, day)) << "a second wound of the same visit";
  entry = newest();
  entry.width_cm = 3;
  EXPECT_TRUE(business::wounds::may_be_new(entry, newest(), base::dates::days_after(day, 1)));
  for (const bool chosen : {false, true}) {
    ASSERT_TRUE(business::wounds::save(business::wounds::measured_anew(entry, old, chosen), old));
    EXPECT_GT(newest().recorded_at, old.recorded_at);
    EXPECT_EQ(newest().photo_path + newest().photo_description, chosen ? "alt.jpg" : "");
  }
  EXPECT_EQ(base::take(db::with_store(&WoundDb::get_by_id, old.id))->photo_description, "rot");
}

}  // namespace
