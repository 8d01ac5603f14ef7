#include <gtest/gtest.h>

#include "base/text.h"
#include "business/care/medication_reminder.h"
#include "business/care/medication_sheet.h"
#include "db/all_stores.h"
#include "db/medication_db.h"
#include "db/with_store.h"
#include "support/data_folder.h"
#include "support/patients.h"

using namespace business::medication_reminder;
using namespace business::medication_sheet;
using namespace date::literals;
using base::take;
using models::medication::Medication;

namespace {

constexpr auto today = 2024_y / 2 / 1;

base::dates::DateTime at(const std::string& time) { return *base::dates::parse_datetime("2024-02-01 " + time + ":59"); }
base::dates::DateTime in_days(int days) { return date::local_days(today) + date::days(days); }

class MedicationPlan : public testing::Test {
 protected:
  MedicationPlan() {
    take(db::open_all_stores());
    for (const char* name : {"Zeder", "Ahorn"})
      take(db::with_store(&db::patient_db::PatientDb::insert, support::patient(name)));
  }

  Medication add(Medication medication) {
    medication.id = take(db::with_store(&db::medication_db::MedicationDb::insert, medication));
    return medication;
  }

  // "x" for a dose given and "-" for an open one, a blank after each medicine.
  static std::string marks(base::dates::DateTime now) {
    std::string text;
    for (const SheetRow& row : take(sheet_of(1, now))) {
      for (const auto& given : row.given) text += given ? 'x' : '-';
      text += ' ';
    }
    return text;
  }

  // The ids of new notices, and behind a "-" those of withdrawn ones.
  std::string announced(base::dates::DateTime now) {
    const auto due = take(find_due(now, engine.announced()));
    std::string ids;
    for (const std::string& id : engine.withdraw(due)) ids += "-" + id + " ";
    for (const OpenDose& open : due)
      if (const auto notice = engine.announce(open)) ids += notice->id + " ";
    return ids;
  }

  support::DataFolder folder;
  SQLite::Database database = folder.database();
  ReminderEngine engine;
};

}  // namespace

TEST(MedicationTiming, SaysHowAPlanIsReadAndSilencesOnlyWhatItUnderstands) {
  struct Case {
    const char *dosage, *timing, *frequency, *announced, *not_heeded = "";
  };
  const Case cases[] = {
      // What says when counts, whatever stands beside it; beside a pattern only with a dose of its own.
      {"500 mg", "Antibiotikum 1-0-1", "2x täglich", "täglich, morgens, abends"},
      {"12 IE-0-8 IE", "", "", "täglich, morgens, abends"},
      {"", "0,0 – ½ – 1--", "", "täglich, mittags, abends"},
      {"92/55/22 µg", "morgens", "", "täglich, morgens"},
      {"", "1-0-1, 20 Tropfen zur Nacht", "", "täglich, morgens, abends, nachts"},
      {"1 Tbl.", "morgens und 18 Uhr", "", "täglich, morgens, abends"},
      {"", "3x täglich 8:00, 12:00, 16:00", "", "täglich, morgens, mittags, abends"},
      {"", "6:00, 10:00, 14:00", "", "täglich, morgens, mittags, abends", "6:00, 10:00, 14:00"},
      {"14 IE", "abends um 22 Uhr", "1x täglich", "täglich, abends"},
      {"14 IE", "abends, 22 Uhr", "", "täglich, abends"},
      {"1 Tbl.", "um 8 u. um 20 Uhr", "", "täglich, morgens, abends"},
      {"14 IE", "abends vor dem Schlafengehen", "", "täglich, abends"},
      {"", "1 mo, 1 ab", "", "täglich, morgens, abends"},
      {"", "10 IE mo, 6 IE mi, 8 IE ab", "", "täglich, morgens, mittags, abends"},
      {"1 Tbl.", "mo. + abds.", "", "täglich, morgens, abends"},
      {"1 Pflaster", "Mo, Do, altes Pflaster ab", "", "montags, donnerstags, morgens"},
      {"1 Tbl.", "fr. + abds.", "", "täglich, morgens, abends"},
      {"1 Tbl.", "x-0-x", "", "täglich, morgens, abends"},
      {"1 Tbl.", "8h/20h", "", "täglich, morgens, abends"},
      {"", "morgens 1, mittags 0, abends 0-1", "", "täglich, morgens, abends"},
      {"", "1 Tbl. morgens, 0 Tbl. mittags, 1 Tbl. abends", "", "täglich, morgens, abends"},
      // Else the usual parts of the day
      {"10 IE", "vor den Mahlzeiten", "", "täglich, morgens, mittags, abends"},
      {"500 mg", "", "alle 8 Std.", "täglich, morgens, mittags, abends"},
      {"1 Tbl.", "nach dem Essen", "", "täglich, morgens", "nach dem Essen"},
      {"100 mg", "5x täglich", "", "täglich, morgens, mittags, abends, nachts", "5x täglich"},
      {"", "10 IE, abends 8 IE", "", "täglich, morgens, abends"},
      {"1 Tablette", "", "", nullptr},
      {"", "0-0-0", "", nullptr},
      // The days, but only where every word is known
      {"Metex 15 mg", "montags", "1x wöchentlich", "montags, morgens"},
      {"", "Mo-Fr 1-0-0", "", "montags, dienstags, mittwochs, donnerstags, freitags, morgens"},
      {"", "1-0-0", "von Mo-Sa", "montags, dienstags, mittwochs, donnerstags, freitags, samstags, morgens"},
      {"1 Pflaster", "1-0-0", "alle 3 Tage wechseln", "alle 3 Tage, morgens"},
      {"40 mg", "", "jeden 2. Donnerstag", "alle 14 Tage donnerstags, morgens"},
      {"150 mg", "jeden 1. Sonntag im Monat", "", "alle 28 Tage sonntags, morgens"},
      {"3 g", "einmalig abends", "", "täglich, abends", "einmalig abends"},
      {"1 Tbl.", "1-0-0", "täglich außer sonntags", "täglich, morgens", "täglich außer sonntags"},
      {"14 IE", "zur Nacht", "Pen alle 4 Wochen wechseln", "täglich, nachts", "Pen alle 4 Wochen wechseln"},
      {"", "1-0-0 nach Dialyse, Blister kommt freitags", "", "täglich, morgens",
       "nach Dialyse«, »Blister kommt freitags"},
      {"1 Zäpfchen", "zur Nacht", "2x wöchentlich", "täglich, nachts", "2x wöchentlich"},
      {"1 Tbl.", "Mo+Mi", "", "täglich, morgens, mittags", "Mo+Mi"},
      {"5 mg", "1-0-0, montags RR", "", "täglich, morgens", "montags RR"},
      {"1 Tr.", "0-0-1, Flasche alle 4 Wochen wechseln", "", "täglich, abends", "Flasche alle 4 Wochen wechseln"},
      {"5 mg", "5 Tage pro Woche", "", "täglich, morgens", "5 Tage pro Woche"},
      {"5 mg", "Sonntag (Tag nach MTX)", "", "sonntags, morgens"},
      {"15 mg", "montags n. d. Essen", "RR tgl.", "montags, morgens"},
      {"1 Kaps.", "1-1-1", "10 Tg., Wundkontr. Mo + Do", "täglich, morgens, mittags, abends", "Wundkontr. Mo + Do"},
      {"20 mg", "1-0-0", "Mo-Mi, dann 10 mg", "montags, dienstags, mittwochs, morgens", "dann"},
      {"1 Tbl.", "1-0-0 s.o.", "NICHT geben", "täglich, morgens", "NICHT geben"},
      {"1 Tbl.", "alle 2 Wochen Sa/So", "", "samstags, sonntags, morgens", "alle 2 Wochen Sa/So"},
      {"1 Tbl.", "1-0-0", "an dialysefreien Tagen", "täglich, morgens", "an dialysefreien Tagen"},
      {"5 mg", "jeden 1. u. 3. Montag", "", "montags, morgens", "jeden 1. u. 3. Montag"},
      {"", "1-0-1 für 21 Tage, danach 1-0-0", "", "täglich, morgens, abends", "für 21 Tage«, »danach"},
      {"", "1-0-1 ab 08.01. 1-0-0", "", "täglich, morgens, abends", "ab 08.01"},
      {"", "1. Woche 1-0-1, 2. Woche 1-0-0", "", "täglich, morgens, abends", "1. Woche«, »2. Woche"},
      {"14 IE 1-0-0 10 IE 0-0-1", "", "", "täglich, morgens, abends"},
      {"", "1-0-1 1-0-0", "", "täglich, morgens, abends", "1-0-1 1-0-0"},
      {"", "1-0-0 -> 0-0-1", "", "täglich, morgens, abends", "1-0-0 -> 0-0-1"},
      {"", "1-0-0 ab Januar 0-0-1", "", "täglich, morgens, abends", "ab Januar"},
      {"", "14 IE 1-0-0 - 10 IE 0-0-1", "", "täglich, morgens, abends, nachts", "14 IE 1-0-0 - 10 IE 0-0-1"},
      {"", "1-0-0, ab 05.01. 2x täglich", "", "täglich, morgens", "ab 05.01. 2x täglich"},
      {"", "1-0-0", "für 7 Tage abends", "täglich, morgens", "für 7 Tage abends"},
      {"", "1-0-0 für 7 Tage abends", "", "täglich, morgens", "für 7 Tage abends"},
      {"", "1-0-1", "2x täglich für 7 Tage", "täglich, morgens, abends"},
      {"", "0-0-1 (1-0-0)", "", "täglich, morgens, abends", "0-0-1 (1-0-0)"},
      {"", "14 IE (1-0-0) 10 IE (0-0-1)", "", "täglich, morgens, abends"},
      {"14 IE 1-0-0 10 IE 0-0-1", "1-0-0", "", "täglich, morgens, abends", "14 IE 1-0-0 10 IE 0-0-1"},
      {"", "12-0-0 IE zum Frühstück, 0-0-8 IE zum Abendessen", "", "täglich, morgens, abends"},
      {"", "1-0-0 in Wasser gelöst, 0-0-1 in Wasser gelöst", "", "täglich, morgens, abends"},
      // Slips of the keyboard, but "nichts" is none.
      {"1 Tbl.", "Montag, Mitwoch, Freitga", "frueh", "montags, mittwochs, freitags, morgens"},
      {"1 Tbl.", "mittgas nichts", "", "täglich, mittags"},
      {"15 mg", "1x wöchntich", "", "täglich, morgens", "1x wöchntich"},
      {"", "1 Woche täglich, dann 1x wöchentlich", "", "täglich, morgens", "dann 1x wöchentlich"},
      {"", "Mo 1-0-0, Di-So 0-0-0", "", "montags, morgens"},
      {"1 Pflaster", "Mo morgens, Do abends", "", "montags, donnerstags, morgens, abends", "Mo morgens«, »Do abends"},
      // Those of one dose do not hold for another.
      {"", "1 Tbl., sonntags ½", "", "täglich, morgens"},
      {"1 Tbl.", "Mo-Fr 1, Sa/So ½", "", "täglich, morgens", "Sa/So"},
      {"100 µg", "1-0-0", "Sa/So ½", "täglich, morgens", "Sa/So"},
      {"10 mg", "1-0-0", "Mo zusätzlich 1 mittags", "täglich, morgens, mittags", "Mo zusätzlich 1 mittags"},
      {"", "0,25 mg montags, nach 4 Wochen 0,5 mg", "", "täglich, morgens", "montags"},
      {"4 Tbl.", "1-0-0 montags", "", "montags, morgens"},
      {"20.000", "Sonntags 1", "", "sonntags, morgens"},
      {"15 mg", "1x/7 Tage", "", "alle 7 Tage, morgens"},
      {"25 µg/h", "1 Pflaster/72 h", "", "alle 3 Tage, morgens"},
      {"1 Tbl.", "abends", "Mo, Mi, Fr ½", "täglich, abends", "Mo, Mi, Fr"},
      {"1 Tbl.", "abends", "Mo, Mi, Fr, sonst ½ Tbl.", "täglich, abends", "Mo, Mi, Fr"},
      {"1 Tbl.", "Mo, Mi, Fr abends", "sonst ½ Tbl.", "montags, mittwochs, freitags, abends", "sonst ½ Tbl."},
      {"1 Tbl.", "an den anderen Tagen abends", "Sa/So", "samstags, sonntags, abends", "an den anderen Tagen abends"},
      {"1 Tbl.", "Sa/So", "sonst 0", "samstags, sonntags, morgens"},
      {"12-0-8 IE", "", "1 Pen montags", "täglich, morgens, abends", "Pen montags"},
      {"10 mg", "morgens, Mo Mi Fr auch mittags", "", "täglich, morgens, mittags", "Mo Mi Fr auch mittags"},
      {"", "jeden 2. Tag 1 Tbl., jeden 2. Tag ½ Tbl.", "", "täglich, morgens"},
      // On demand is its own dose, or else the one before it, or else all.
      {"", "1-0-1 bei Bedarf 1 mehr", "", "täglich, morgens, abends"},
      {"", "1-0-1 und bei Bedarf", "", "täglich, morgens, abends"},
      {"1 Tbl.", "morgens, abends bei Bedarf", "", "täglich, morgens"},
      {"1 mg", "zur Nacht", "b. B.", ""},
      {"", "25 mg zur Nacht, b.B. bis 50 mg", "", "täglich, nachts"},
      {"", "bei Bedarf, 1 Tablette", "", ""},
      {"20 Tr.", "bei starken Schmerzen", "max. 4x tgl.", ""},
      {"25 µg/h", "alle 3 Tage", "bei Schmerzen", "alle 3 Tage, morgens", "bei Schmerzen"},
      {"", "1-0-1, bei Fieber Arzt rufen", "", "täglich, morgens, abends", "bei Fieber Arzt rufen"},
      {"1 Tbl.", "max. 3x täglich", "", "täglich, morgens", "max. 3x täglich"},
      {"", "nicht zerkleinern 1-(1)-1", "", "täglich, morgens, abends"},
      // As prescriptions print it
      {"", "Vom 05.01.2026 um 08:00 Uhr bis zum 05.07.2029 um 20:00 Uhr: 1-0-1-0 Stück", "",
       "täglich, morgens, abends"},
      {"", "für 10 Tage alle 2 Tage: 08:00 Uhr — je 1 Stück, 22:00 Uhr — je 3 Stück", "",
       "alle 2 Tage, morgens, nachts"},
      {"", "montags 12:00 Uhr — je 1 Stück; donnerstags 12:30 Uhr — je 2 Stück", "", "montags, donnerstags, mittags"},
      {"", "Für 2 Wochen bei Angst oder Panik: täglich 09:00 Uhr — je 1 ml — nicht mehr als 3 ml pro Tag", "", ""},
      {"", "1-0-0-0 ml. Hinweis: Vor dem Schlafengehen, montags Blutdruck messen", "", "täglich, morgens",
       "montags Blutdruck messen"}};
  for (const auto& [dosage, timing, frequency, announced, not_heeded] : cases) {
    const auto said = business::medication_timing::understood(
        {.name = "Metex 10", .dosage = dosage, .timing = timing, .frequency = frequency});
    EXPECT_EQ(said.announced, !announced   ? "Nicht gemeldet: kein Zeitpunkt."
                              : *announced ? fmt::format("Gemeldet wird: {}.", announced)
                                           : "Nicht gemeldet: nur bei Bedarf.")
        << dosage << " / " << timing << " / " << frequency;
    EXPECT_EQ(said.not_heeded, *not_heeded ? fmt::format("Nicht beachtet: »{}«.", not_heeded) : "")
        << dosage << " / " << timing << " / " << frequency;
  }
}

TEST_F(MedicationPlan, FindsTheMedicineThatIsDueTogetherWithANewOne) {
  struct Plan {
    const char *dosage, *timing, *frequency = "", *time = "";
  };
  const struct {
    Plan planned, entered;
    bool together;
  } cases[] = {{{"14 IE", "0-0-0-1", "", "22:00"}, {"18 IE", "0-0-0-1"}, true},
               {{"14 IE", "0-0-1", "", "21:00"}, {"18 IE", "0-0-0-1"}, true},
               {{"14 IE", "0-0-1", "", "21:00"}, {"18 IE", "0-0-1"}, true},
               {{"1 Tbl.", "1-0-1"}, {"1 Tbl.", "morgens und abends"}, true},
               {{"1 Tbl.", "1-0-0"}, {"1 Tbl.", "", "1x täglich"}, true},
               {{"1 Tbl.", "bei Bedarf"}, {"1 Tbl.", "bei Bedarf"}, true},
               {{"1 Tbl.", "bei Bedarf"}, {"1 Tbl.", "1-0-1"}, false},
               {{"14 IE", "1-0-0"}, {"8 IE", "0-0-1"}, false},
               {{"1 Tbl.", "", "Mo, Mi, Fr"}, {"½ Tbl.", "", "Di, Do, Sa, So"}, false},
               {{"1 Tbl.", "", "", "06:00"}, {"1 Tbl.", "", "", "09:00"}, false},
               {{"1 Tbl.", "", "", "06:00"}, {"2 Tbl.", "9 Uhr"}, false},
               {{"1 Tbl.", "", "", "04:00"}, {"2 Tbl.", "", "", "08:00"}, false},
               {{"", "ab 05.01.2024 08:00 Uhr: 1-0-0"}, {"", "ab 05.01.2024 08:00 Uhr: 0-0-1"}, false},
               {{"1 Tbl.", "", "", "08:00"}, {"", "bei Bedarf, ab 8 Uhr"}, false},
               {{"1 Tbl.", "", "", "06:00"}, {"2 Tbl.", "", "", "07:45"}, true},
               {{"1 Tbl.", "", "", "15:15"}, {"2 Tbl.", "", "", "15:45"}, true},
               {{"1 Tbl.", "", "", "23:30"}, {"2 Tbl.", "", "", "00:30"}, true},
               {{"1 Tbl.", "1-0-1", "", "06:00"}, {"1 Tbl.", "1-0-1", "", "09:00"}, true}};
  const auto medicine = [](const Plan& plan, const char* name) {
    return Medication{.patient_id = 1,
                      .name = name,
                      .dosage = plan.dosage,
                      .timing = plan.timing,
                      .scheduled_time = base::dates::parse_time(plan.time),
                      .frequency = plan.frequency};
  };
  for (const auto& [planned, entered, together] : cases) {
    const Medication known = add(medicine(planned, "Madopar"));
    EXPECT_EQ(take(planned_already(medicine(entered, "MADOPAR"), today)).has_value(), together)
        << planned.timing << planned.time << " and " << entered.timing << entered.time;
    take(db::with_store(&db::medication_db::MedicationDb::remove, known.id));
  }
}

TEST(MedicationReminder, KnowsWhenAMedicineIsDue) {
  // The slots that are due, by their places; one that belongs to the day before stands in brackets.
  const struct {
    const char *timing, *scheduled, *now, *due;
  } cases[] = {{"1-0-1", "", "05:59", ""},
               {"1-0-1", "", "06:00", "0"},
               {"1-0-1", "", "10:00", ""},
               {"1-0-1", "", "12:00", ""},
               {"1-0-1", "", "19:59", "2"},
               {"0-0-0-1", "", "23:59", "3"},
               {"0-0-0-1", "", "00:00", ""},
               {"", "08:00", "07:44", ""},
               {"", "08:00", "07:45", "0"},
               {"", "08:00", "08:15", "0"},
               {"", "08:00", "08:16", ""},
               {"", "23:55", "00:05", ""},
               {"", "00:05", "23:55", ""},
               {"", "00:05", "00:05", "(3)"},
               {"", "04:00", "04:00", "0"},
               {"", "10:30", "10:30", "1"},
               {"", "15:29", "15:29", "1"},
               {"Morgens", "12:00", "08:00", ""},
               {"Morgens", "12:00", "12:00", "1"},
               {"1-0-1", "08:00", "18:00", "2"},
               {"1-0-1", "09:30", "09:30", "0"},
               {"1-0-1", "12:00", "12:00", "1"},
               {"1-0-1", "12:00", "07:00", ""},
               {"0-0-0", "13:00", "13:00", "1"},
               {"abends", "21:00", "21:00", "2"},
               {"mittags", "16:00", "16:00", "2"},
               {"nur montags", "08:00", "08:00", ""},
               {"nur donnerstags", "08:00", "08:00", "0"},
               {"bei Bedarf", "08:00", "08:00", "0"}};
  for (const auto& [timing, scheduled, now, expected] : cases) {
    std::string due;
    for (const Dose& dose :
         due_doses({.timing = timing, .scheduled_time = base::dates::parse_time(scheduled)}, at(now)))
      due += dose.day == base::dates::Date(today) ? fmt::to_string(dose.slot) : fmt::format("({})", dose.slot);
    EXPECT_EQ(due, expected) << timing << ' ' << scheduled << " at " << now;
  }

  const Dose last_night{.day = base::dates::days_after(base::dates::Date(today), -1), .slot = 3},
      this_morning{.day = base::dates::Date(today)};
  EXPECT_EQ(
      due_doses({.timing = "1-0-0-1", .scheduled_time = base::dates::parse_time("05:45")}, at("05:45"), {last_night}),
      (std::vector<Dose>{last_night, this_morning}));

  const auto is_due = [](const Medication& medication, const char* now) {
    return !due_doses(medication, at(now)).empty();
  };
  EXPECT_TRUE(is_due({.timing = "donnerstags"}, "07:00"));
  EXPECT_FALSE(is_due({.timing = "montags"}, "07:00"));
  EXPECT_TRUE(is_due({.dosage = "1 Tbl. montags", .timing = "1-0-0", .frequency = "täglich"}, "07:00"));
  EXPECT_TRUE(is_due({.timing = "1", .start_date = at("23:00"), .end_date = in_days(0)}, "07:00"));
  EXPECT_FALSE(is_due({.timing = "1", .end_date = in_days(-1)}, "07:00"));
  EXPECT_FALSE(is_due({.timing = "1", .start_date = in_days(1)}, "07:00"));
  const auto after_midnight = base::dates::parse_time("00:30");
  EXPECT_TRUE(is_due({.scheduled_time = after_midnight, .end_date = in_days(-1)}, "00:30"));
  EXPECT_FALSE(is_due({.scheduled_time = after_midnight, .start_date = in_days(0)}, "00:30"));
}

TEST_F(MedicationPlan, EachDoseIsAnnouncedOnceEvenBesideADamagedMedicine) {
  add({.patient_id = 1, .name = "ASS", .dosage = "100 mg", .timing = "1-0-1"});
  const Medication also_at_noon = add({.patient_id = 1, .name = "ASS", .dosage = "50 mg", .timing = "1-1-1"});
  add({.patient_id = 2, .name = "beschädigt", .timing = "1"});
  add({.patient_id = 2, .name = "Insulin", .timing = "1-0-0"});
  database.exec("UPDATE medications SET notes = x'00' WHERE id = 3");
  EXPECT_EQ(announced(at("07:00")), "med-2-4 med-1-1 med-1-2 ");
  EXPECT_EQ(announced(at("07:01")), "");
  take(give(also_at_noon, 0, "Anna", at("07:02")));
  EXPECT_EQ(announced(at("12:00")), "-med-1-2 med-1-2 ");
  EXPECT_EQ(announced(at("12:00") + std::chrono::days(1)), "-med-1-1 -med-1-2 -med-2-4 med-1-2 ");
}

TEST_F(MedicationPlan, ANoticeSaysAllThatDecidesAboutTheDose) {
  add({.patient_id = 1,
       .name = "MTX",
       .dosage = "1/2 Tablette",
       .timing = "nur donnerstags",
       .scheduled_time = base::dates::parse_time("08:20"),
       .strength = "15 mg",
       .route = "oral",
       .frequency = "wöchentlich",
       .notes = "PAUSE laut Klinik"});
  add({.patient_id = 1, .name = "Tee", .timing = "Morgens"});
  const auto due = take(find_due(at("08:30")));
  ASSERT_EQ(due.size(), 2U);
  EXPECT_EQ(due[0].notice.title, "Medikament fällig: MTX · 15 mg");
  EXPECT_EQ(due[0].notice.body,
            "Patient: Eva Zeder\nDosierung: 1/2 Tablette\nZeit: 08:20 · nur donnerstags\nNotizen: PAUSE laut Klinik\n"
            "oral · wöchentlich");
  EXPECT_EQ(due[1].notice.body, "Patient: Eva Zeder\nDosierung: \nZeit: Morgens");
  take(give(add({.patient_id = 1, .name = "Pflaster", .timing = "1-0-0"}), 0, "Anna", at("08:00") - date::days(3)));
  EXPECT_EQ(take(find_due(at("08:30")))[1].notice.body,
            "Patient: Eva Zeder\nDosierung: \nZeit: Morgens · 1-0-0\nzuletzt 29.01. 08:00");
  take(db::with_store(&db::patient_db::PatientDb::insert, support::patient("Zeder")));
  EXPECT_TRUE(take(find_due(at("08:30")))[1].notice.body.starts_with("Patient: Eva Zeder (#1)\n"));
}

TEST_F(MedicationPlan, ANoticeGoesWithItsDoseAndComesAnewWithAChangedMedicine) {
  const Medication medicine = add({.patient_id = 1, .name = "ASS", .timing = "1-1-0"});
  take(give(add({.patient_id = 1, .name = "gegeben", .timing = "1-0-0"}), 0, "Anna", at("06:10")));
  EXPECT_EQ(announced(at("07:00")), "med-1-1 ");
  take(give(medicine, 1, "Anna", at("07:05")));
  EXPECT_EQ(announced(at("07:06")), "") << "the noon dose is not that of the notice";
  take(give(medicine, 0, "Anna", at("07:10")));
  EXPECT_EQ(announced(at("07:11")), "-med-1-1 ");
  EXPECT_EQ(announced(at("07:12")), "");

  const auto change = [&](const char* values) {
    database.exec(fmt::format("UPDATE medications SET {} WHERE id = 3", values));
  };
  add({.patient_id = 1, .name = "Marcumar", .timing = "1-0-0"});
  EXPECT_EQ(announced(at("09:00")), "med-1-3 ");
  EXPECT_EQ(announced(at("10:30")), "") << "it stays when its time is over";
  engine = ReminderEngine(engine.announced());
  EXPECT_EQ(announced(at("10:30")), "med-1-3 ") << "also for the next shift";
  change("dosage = '1/4'");
  EXPECT_EQ(announced(at("10:31")), "-med-1-3 med-1-3 ");
  change("updated_at = 'gestern'");
  EXPECT_EQ(announced(at("10:32")), "-med-1-3 med-1-3 ");
  EXPECT_EQ(announced(at("10:32")), "") << "whatever the form of its text";
  change("timing = '0-0-1'");
  EXPECT_EQ(announced(at("10:33")), "-med-1-3 ");
  EXPECT_EQ(announced(at("17:00")), "med-1-3 ");
  database.exec("ALTER TABLE medication_administrations RENAME COLUMN status TO other");
  EXPECT_FALSE(find_due(at("17:01"), engine.announced()));
}

TEST_F(MedicationPlan, ADoseWhoseNoticeALaterOneReplacedIsNotAnnouncedToTheNextShift) {
  const Medication insulin = add({.patient_id = 1, .name = "Insulin", .timing = "1-1-0"});
  EXPECT_EQ(announced(at("07:00")), "med-1-1 ");
  engine = ReminderEngine(engine.announced());
  EXPECT_EQ(announced(at("10:30")), "med-1-1 ");
  EXPECT_EQ(announced(at("12:00")), "med-1-1 ");
  take(give(insulin, 1, "Anna", at("12:10")));
  EXPECT_EQ(announced(at("12:11")), "-med-1-1 ");
  engine = ReminderEngine(engine.announced());
  EXPECT_EQ(announced(at("14:00")), "");
}

TEST_F(MedicationPlan, ADoseMarksItsOwnSlotOnItsOwnDay) {
  take(give(add({.patient_id = 1, .name = "A"}), 2, "Anna", at("18:00")));
  add({.patient_id = 1, .name = "B"});
  add({.patient_id = 1, .name = "C"});
  add({.patient_id = 1, .name = "D"});
  database.exec(R"(
    INSERT INTO medication_administrations (medication_id, patient_id, administered_at, administered_by, status, notes)
    VALUES (2, 1, '2024-02-01 08:00:00', '', 'Refused', 'Morgens'), (3, 1, '2024-02-01 08:00:00', '', 'Given', NULL),
      (4, 1, '2024-02-01 08:00:00', '', 'Given', 'Morgens'))");
  EXPECT_EQ(marks(at("19:00")), "--x- ---- xxxx x--- ");
  EXPECT_EQ(marks(in_days(1)), "--x- ---- -xxx ---- ");
  EXPECT_EQ(marks(in_days(1) + std::chrono::hours(6)), "---- ---- ---- ---- ");

  database.exec("UPDATE medication_administrations SET administered_by = x'00'");
  EXPECT_FALSE(sheet_of(1, at("19:00")));
}

TEST_F(MedicationPlan, ADayEndsWhenTheMorningBeginsButTheMorningsDoseIsTheNewDays) {
  for (const char* name : {"a", "b"}) add({.patient_id = 1, .name = name});
  const auto plan = take(sheet_of(1, at("12:00")));
  for (std::size_t slot = 0; slot < 4; ++slot) {
    take(give(plan[0].medication, slot, "Anna", at("05:30")));
    take(give(plan[1].medication, slot, "Anna", at("23:50") - date::days(1)));
  }
  EXPECT_EQ(marks(at("05:59")), "xxxx -xxx ");
  EXPECT_EQ(marks(at("06:00")), "x--- ---- ");
  EXPECT_EQ(marks(at("23:59")), "x--- ---- ");
}

TEST_F(MedicationPlan, ADoseIsRecordedOnceAndOnlyWhileItsMedicineIsValid) {
  const Medication medicine = add({.patient_id = 1, .name = "A", .start_date = in_days(0), .end_date = in_days(0)});
  const auto refusal = [&](std::size_t slot, base::dates::DateTime now) {
    const auto given = give(medicine, slot, "Berta", now);
    return given ? "" : given.error().text;
  };
  take(give(medicine, 0, "Anna", at("07:33")));
  EXPECT_EQ(refusal(0, at("07:34")), "„Morgens“ wurde schon gegeben: 01.02.2024 07:33 von Anna.");
  EXPECT_EQ(refusal(3, at("00:30")), "Das Medikament beginnt erst am 01.02.2024.");
  EXPECT_EQ(refusal(0, at("00:30") + date::days(1)), "Das Medikament endete am 01.02.2024.");
  EXPECT_EQ(refusal(3, at("00:30") + date::days(1)), "");
  database.exec("UPDATE medications SET dosage = '1/2 Tablette'");  // in another window
  EXPECT_EQ(refusal(1, at("12:00")),
            "Der Medikationsplan wurde inzwischen geändert. Bitte sehen Sie ihn sich noch einmal an.");
  EXPECT_EQ(support::value(database, "SELECT count(*) FROM medication_administrations"), "2");

  const Medication ended = add({.patient_id = 1, .name = "B", .timing = "abends", .end_date = in_days(0)});
  EXPECT_EQ(take(meanings_of(ended, 2, at("07:00") + date::days(1))).at(0).why_not,
            "Die Gabe von gestern gehört in die Pflegedokumentation.");
}

TEST_F(MedicationPlan, APressOnASlotNamesEveryDoseThatItMayStandFor) {
  // `given` has a dose's day, time and slot. In `expected`, "x" is a circle that the plan names, and behind each
  // meaning stands the slot in which it is stored, if it is.
  const struct {
    const char *plan, *scheduled, *given, *now;
    std::size_t pressed;
    const char* expected;
  } cases[] = {
      {"1-0-1", "", "", "02-01 07:10", 0, "x-x- Heute Morgen 0"},
      {"1-0-1", "", "", "02-01 14:59", 2, "x-x- Gestern Abend, Heute Morgen 0, Für heute Abend 2"},
      {"1-0-1", "", "01-31 17:12 2", "02-01 06:10", 2, "x-x- ✓ Gestern Abend, Heute Morgen 0, Für heute Abend 2"},
      {"1-0-1", "", "01-31 17:12 2", "02-01 14:59", 2, "x-x- Heute Morgen 0, Für heute Abend 2"},
      {"1-0-1", "", "01-31 17:12 2,02-01 06:05 0", "02-01 12:30", 1,
       "x-x- ✓ Heute Morgen, Für heute Abend 2, Zusätzliche Gabe 1"},
      {"1-0-1", "", "01-31 08:00 0,01-31 08:01 2", "02-01 08:00", 2, "x-x- Heute Morgen 0, Für heute Abend 2"},
      {"1-1-1", "", "", "02-01 07:10", 1, "xxx- Gestern Mittag, Heute Morgen 0, Für heute Mittag 1"},
      {"1-0-0", "", "02-01 07:10 0", "02-01 12:30", 1, "x--- ✓ Heute Morgen, Neue Gabe 1"},
      {"1-0-0", "", "", "02-01 12:30", 1, "x--- Heute Morgen 0, Zusätzliche Gabe 1"},
      {"0-0-0-1", "", "", "02-01 07:10", 3, "---x Letzte Nacht, Kommende Nacht 3"},
      {"0-0-0-1", "", "", "02-01 19:00", 3, "---x Kommende Nacht 3"},
      {"0-0-0-1", "", "", "02-01 00:30", 3, "---x Diese Nacht 3"},
      {"0-0-1", "", "", "02-01 00:30", 0, "--x- Gestern Abend 2, Zusätzliche Gabe 0"},
      {"1-0-0", "", "", "02-01 00:30", 3, "x--- Gestern Morgen, Für heute Morgen 0, Zusätzliche Gabe 3"},
      {"", "16:00", "", "02-01 14:30", 2, "--x- Für heute Abend 2"},
      {"mittags", "16:00", "", "02-01 16:00", 1, "--x- Für heute Abend 2, Zusätzliche Gabe 1"},
      {"1-0-1", "", "02-01 06:59 0", "02-01 07:00", 0, "x-x- Heute Morgen 0"},  // which says who was quicker
      {"2x täglich", "", "01-31 18:00 2,01-31 18:05 0", "02-01 07:10", 2, "xxxx ✓ Gestern Abend, Für heute Abend 2"},
      {"täglich", "", "01-31 18:00 2", "02-01 07:10", 2, "xxxx ✓ Gestern Abend, Für heute Abend 2"},
      {"2x täglich", "", "01-31 22:04 3", "02-01 06:10", 2, "xxxx Gestern Abend, ✓ Letzte Nacht, Für heute Abend 2"},
      {"2x täglich", "", "02-01 07:10 0", "02-01 12:30", 1, "xxxx Heute Mittag 1"},
      {"2x täglich", "", "02-01 07:10 0,02-01 12:30 1", "02-01 18:00", 2, "xxxx ✓ Heute Mittag, Neue Gabe 2"},
      {"1x wöchentlich abends", "", "01-24 18:00 2", "02-01 07:00", 2, "--x- Gestern Abend 2"},
      {"1x wöchentlich abends", "", "01-24 18:00 2", "02-01 12:00", 1,
       "--x- Gestern Abend 2, Für heute Abend 2, Zusätzliche Gabe 1"},
      {"1x wöchentlich abends", "", "01-25 18:00 2,02-01 07:00 2", "02-01 12:00", 1, "--x- ✓ Heute Abend, Neue Gabe 1"},
      {"1x wöchentlich", "", "01-24 08:00 0,02-01 08:00 0", "02-01 12:00", 1, "xxxx ✓ Heute Morgen, Neue Gabe 1"},
      {"alle 3 Tage abends", "", "01-30 18:00 2", "02-01 12:00", 2, "---- ✓ Abends, 30.01., Neue Gabe 2"},
      {"alle 3 Tage abends", "", "01-29 18:00 2,01-31 12:00 1", "02-01 18:00", 2, "---- ✓ Gestern Mittag, Neue Gabe 2"},
      {"alle 2 Tage 1-0-1", "", "01-31 08:00 0", "02-01 07:00", 2,
       "---- ✓ Gestern Morgen, Gestern Abend, Zusätzliche Gabe 2"},
      {"dienstags", "", "01-30 08:00 0", "02-01 08:00", 0, "---- ✓ Morgens, 30.01., Neue Gabe 0"},
      {"Mi abends", "", "", "02-01 07:00", 2, "---- Gestern Abend 2"},
      {"Mi abends", "", "", "02-01 07:00", 0, "---- Gestern Abend 2, Zusätzliche Gabe 0"},
      {"Mi, Fr abends", "", "", "02-01 07:00", 0, "---- Gestern Abend 2, Zusätzliche Gabe 0"},
      {"Mi, Fr abends", "", "02-01 07:00 2", "02-01 07:10", 0, "---- ✓ Heute Abend, Neue Gabe 0"},
      {"täglich", "", "02-01 07:05 1", "02-01 18:20", 2, "xxxx ✓ Heute Mittag, Neue Gabe 2"},
      {"nach Schema", "", "02-01 08:00 0", "02-01 12:00", 1, "xxxx Heute Mittag 1"},
      {"nach Schema", "", "01-31 08:00 0", "02-01 06:13", 2, "xxxx Gestern Abend, Heute Morgen 0, Für heute Abend 2"},
      {"nach Schema", "08:00", "02-01 08:00 0", "02-01 12:00", 1, "x--- Neue Gabe 1"},
      {"", "08:00", "02-01 08:00 0", "02-01 12:00", 1, "x--- ✓ Heute Morgen, Neue Gabe 1"},
      {"nüchtern", "08:00", "02-01 08:00 0", "02-01 12:00", 1, "x--- ✓ Heute Morgen, Neue Gabe 1"},
      {"morgens, abends bei Bedarf", "", "02-01 08:00 0", "02-01 18:00", 2, "x--- Neue Gabe 2"},
      {"bei Bedarf", "", "02-01 17:50 2", "02-01 22:00", 3, "xxxx Neue Gabe 3"},
      {"", "", "02-01 17:50 2", "02-01 22:00", 3, "xxxx Neue Gabe 3"},
  };
  for (const auto& [plan, scheduled, given, now, pressed, expected] : cases) {
    database.exec("DELETE FROM medication_administrations; DELETE FROM medications");
    const Medication medicine =
        add({.patient_id = 1, .name = "A", .timing = plan, .scheduled_time = base::dates::parse_time(scheduled)});
    for (const std::string& dose : base::text::split(given, ','))
      if (!dose.empty())
        take(give(medicine, static_cast<std::size_t>(dose.back() - '0'), "Anna",
                  *base::dates::parse_datetime("2024-" + dose.substr(0, 11) + ":00")));
    const auto moment = *base::dates::parse_datetime("2024-" + std::string(now) + ":00");
    std::string found;
    const auto circles = take(sheet_of(1, moment)).at(0).planned;
    for (const bool planned : circles) found += planned ? 'x' : '-';
    for (const Meaning& meaning : take(meanings_of(medicine, pressed, moment)))
      found += (found.size() > 4 ? ", " : " ") + meaning.dose +
               (meaning.why_not.empty() ? fmt::format(" {}", meaning.slot) : "");
    EXPECT_EQ(found, expected) << plan << ' ' << scheduled << " after " << given << ", pressed " << pressed << " at "
                               << now;
  }
}

TEST_F(MedicationPlan, WhatIsTakenEveryFewDaysIsDueAgainWhenTheyAreOver) {
  const struct {
    const char* timing;
    int days_since_last;
    bool due;
  } cases[] = {{"15 mg s.c. 1x wöchentlich", 6, false},
               {"15 mg s.c. 1x wöchentlich", 7, true},
               {"15 mg 1xwöchentlich", 6, false},
               {"15 mg 1x wöchentlich spritzen", 6, false},
               {"2 Spritzen pro Woche", 1, true},
               {"2 täglich", 1, true},
               {"10 täglich", 1, true},
               {"1 Pflaster alle 72 Std.", 2, false},
               {"1 Pflaster alle 72 Std.", 3, true},
               {"Pflaster-Wechsel alle 72 Std.", 2, false},
               {"Pflasterwechsel alle 72 Std.", 3, true},
               {"1 Tbl. jeden 2. Tag im Wechsel mit ½ Tbl.", 1, true},
               {"1 Tbl. jeden 2. Tag", 1, false},
               {"1 Tbl. jeden zweiten Tag", 1, false},
               {"jeden 2. Tag 1 Tbl., jeden 2. Tag ½ Tbl.", 1, true},
               {"1 Amp. monatlich", 27, false},
               {"1 Spritze Do", 1, false},
               {"1 Spritze Do", 4, true},
               {"1 Spritze alle 14 Tage Do", 7, false},
               {"1 Spritze alle 14 Tage Do", 13, true},
               {"1 Tbl. 1 Woche", 1, true},
               {"1 Tbl. 3x/Woche", 1, true},
               {"1 Amp. 3x im Monat", 1, true},
               {"10 IE, 1 Pen pro Woche", 1, true},
               {"1-0-0, alle 3 Tage BZ messen", 1, true}};
  for (const auto& [timing, days, due] : cases) {
    database.exec("DELETE FROM medication_administrations; DELETE FROM medications");
    const Medication medicine = add({.patient_id = 1, .name = "A", .timing = timing});
    take(give(medicine, 0, "Anna", at("08:00") - date::days(days)));
    EXPECT_EQ(take(find_due(at("07:00"))).size(), due ? 1U : 0U) << timing << " after " << days;
    EXPECT_EQ(take(sheet_of(1, at("07:00"))).at(0).planned[0], due) << timing << " after " << days;
  }
  const Medication patch = add({.patient_id = 1, .name = "B", .timing = "alle 3 Tage abends"});
  take(give(patch, 2, "Anna", at("18:00") - date::days(2)));
  take(give(patch, 1, "Anna", at("12:00")));
  EXPECT_TRUE(take(find_due(at("18:00"))).empty()) << "it was changed a day early";
}

TEST_F(MedicationPlan, AnyTickSettlesADoseWhereThePlanLeavesOpenWhen) {
  const Medication twice = add({.patient_id = 1, .name = "A", .timing = "2x täglich"});
  const auto due = [&](const char* time) { return take(find_due(at(time))).size(); };
  take(give(twice, 1, "Anna", at("07:00")));
  EXPECT_EQ(marks(at("07:01")), "-x-- ");
  EXPECT_EQ(due("07:01"), 0U);
  EXPECT_EQ(due("17:30"), 1U);
  take(give(twice, 3, "Anna", at("17:31")));
  EXPECT_EQ(due("17:32"), 0U);

  const Medication morning = add({.patient_id = 1, .name = "B", .timing = "1-0-0"});
  take(give(morning, 1, "Anna", at("07:00")));
  EXPECT_EQ(due("07:01"), 1U) << "an extra dose is not the planned one";
}

TEST_F(MedicationPlan, AnAnswerHoldsOnlyWhileItsQuestionWouldBeTheSame) {
  const Medication medicine = add({.patient_id = 1, .name = "A", .timing = "1-0-1"});
  take(give(medicine, 2, "Anna", at("18:00") - date::days(1)));
  const auto ask = [&](const char* time) { return Chosen{take(meanings_of(medicine, 1, at(time))), 1, at(time)}; };
  const Chosen before = ask("12:00");
  take(give(medicine, 0, "Elif", at("12:01")));
  EXPECT_FALSE(give(medicine, 1, "Anna", at("12:02"), before)) << "it may be the dose that Elif has ticked";
  EXPECT_TRUE(give(medicine, 1, "Anna", at("12:02"), ask("12:02")));
}

TEST_F(MedicationPlan, UntilFourLastNightsMedicinesStandFirst) {
  for (const char* timing : {"0-0-0-1", "1-0-1"}) {
    add({.patient_id = 1, .name = "neu", .timing = timing, .start_date = in_days(0)});
    add({.patient_id = 1, .name = "alt", .timing = timing, .end_date = in_days(-1)});
  }
  add({.patient_id = 1, .name = "immer", .timing = "0-0-0-1"});
  const auto sheet_after_midnight = [](std::chrono::minutes time) {
    std::string names;
    for (const SheetRow& row : take(sheet_of(1, in_days(0) + time)))
      names += row.medication.name + (row.description.ends_with("[nicht aktiv]") ? "- " : " ");
    return names;
  };
  for (const int minutes : {-1, 30, 239})
    EXPECT_EQ(sheet_after_midnight(std::chrono::minutes(minutes)), "alt immer alt neu- neu- ") << minutes;
  EXPECT_EQ(sheet_after_midnight(std::chrono::hours(4)), "immer neu neu alt- alt- ");
}

TEST_F(MedicationPlan, TheSheetSaysWhatWasPlannedAndWhenItWasLastGiven) {
  add({.patient_id = 1, .name = "A", .dosage = "5 mg", .end_date = in_days(-1)});
  add({.patient_id = 1, .name = "B", .dosage = "1/4 Tablette", .strength = "3 mg", .route = "oral", .notes = "PAUSE"});
  Medication medicine = add({.patient_id = 1,
                             .name = "C",
                             .dosage = "20 Tropfen",
                             .timing = "0-20-0",
                             .scheduled_time = base::dates::parse_time("12:00"),
                             .end_date = in_days(0),
                             .notes = "mit Wasser"});
  add({.patient_id = 1, .name = "D", .start_date = in_days(1)});
  take(give(medicine, 1, "Anna", at("12:00") - date::days(3)));
  take(give(medicine, 1, "Anna", at("12:00") - date::days(40)));
  database.exec("UPDATE medications SET dosage = '40 Tropfen', name = 'Z' WHERE id = 3");
  std::vector<std::string> descriptions;
  const auto rows = take(sheet_of(1, at("19:00")));
  for (const SheetRow& row : rows) descriptions.push_back(row.description);
  EXPECT_EQ(descriptions,
            (std::vector<std::string>{"B · 3 mg · Dosierung: 1/4 Tablette · oral\nNotizen: PAUSE",
                                      "Z · Dosierung: 40 Tropfen  [bis 01.02.2024]\nNotizen: mit Wasser\nzuletzt "
                                      "29.01. 12:00: C · Dosierung: 20 Tropfen",
                                      "A · Dosierung: 5 mg  [bis 31.01.2024]  [nicht aktiv]", "D  [nicht aktiv]"}));
  EXPECT_EQ(rows[1].last->notes, "Mittags · C · Dosierung: 20 Tropfen · Geplant: 12:00 · 0-20-0 · Notizen: mit Wasser");
  database.exec("DELETE FROM medication_administrations WHERE id = 1");
  EXPECT_TRUE(
      take(sheet_of(1, at("19:00")))[1].description.ends_with("zuletzt 23.12.2023 12:00: C · Dosierung: 20 Tropfen"));
}
