#include <gtest/gtest.h>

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

TEST(MedicationTiming, ReadsWhatPeopleWriteAndSilencesOnlyWhatPlainlyIsNotDue) {
  // The timing, behind a "|" the frequency, the slots and the weekdays where they are not all.
  const std::pair<std::string, const char*> cases[] = {
      {"1-0-1", "x-x-"},
      {"2-0-2", "x-x-"},
      {"½-0-0", "x---"},
      {"0 – 1/2 – 0 – 0,5", "-x-x"},
      {"0,0-0-1½", "--x-"},
      {"12 IE-0-8 IE", "x-x-"},
      {"1 Tbl. - 0 - 1 Tbl. - 0 nach dem Essen", "x-x-"},
      {"1-0-1 Retard-Kapsel", "x-x-"},
      {"0-1-0 nicht abends", "-x--"},
      {"1--1", "x-x-"},
      {"-1-0", "-x--"},
      {"0-0-0", "----"},
      {"0-11-0-0", "-x--"},
      {"1 Tablette abends", "--x-"},
      {"10 IE mittags, 6 IE Abends", "-xx-"},
      {"1-2 Tabletten zur Nacht", "---x"},
      {"MORGENS–ABENDS", "x-x-"},
      {"zum Frühstück", "x---"},
      {"Früh", "x---"},
      {"nachmittags, nicht früher", "----"},
      {"1x täglich, nicht nach 16 Uhr", "x---"},
      {"frühmorgens", "x---"},
      {"1 Tablette um 18 Uhr", "----"},
      {"1x täglich um 8 Uhr", "x---"},
      {"1 Tablette 18:00, 1 Tablette 7.30 Uhr", "x---"},
      {"10 Tropfen", "x---"},
      {"10.000 IE", "x---"},
      {"2x täglich", "x-x-"},
      {"18 Uhr", "----"},
      {"12 und 18 Uhr", "----"},
      {"18:00", "----"},
      {"18.00", "----"},
      {"8 Uhr", "x---"},
      {"18.30 bei Bedarf", "----"},
      {"bei Bedarf", "----"},
      {"", "----"},
      {"nur montags", "----"},
      {"nur montags 1-0-0", "x--- Mo"},
      {"1x wöchentlich montags", "x--- Mo"},
      {"1-0-0 | 1x wöchentlich Mo", "x--- Mo"},
      {"1x wöchentlich montags | 1x wöchentlich", "x--- Mo"},
      {"1-0-0 | 1x/Woche mittwochs", "x--- Mi"},
      {"1x pro Woche, montags, NICHT täglich!", "x--- Mo"},
      {"1 Tablette sonntags nüchtern, danach 30 min nicht hinlegen", "x---"},
      {"1x wöchentlich montags, Folsäure dienstags", "x---"},
      {"Mo/Mi/Fr 0-0-1", "--x- Mo Mi Fr"},
      {"Mo, Mi, Fr 1 Tbl. morgens", "x--- Mo Mi Fr"},
      {"1-0-0 Mo-Fr", "x--- Mo Di Mi Do Fr"},
      {"1-0-0 Montag bis Freitag", "x--- Mo Di Mi Do Fr"},
      {"1 Tbl. Mo. - Fr.", "x--- Mo Di Mi Do Fr"},
      {"Mo 1-0-0", "x--- Mo"},
      {"Mo-Mi-Fr 1-0-0", "x--- Mo Mi Fr"},
      {"1-0-0, sonntags 2-0-0", "x---"},
      {"1 Tablette, sonntags ½", "x---"},
      {"1-0-0, mittwochs nur ½ Tbl.", "x---"},
      {"1-0-0, sonntags keine", "x---"},
      {"1-0-0, sonntags Pause", "x---"},
      {"1-0-0 (Sa+So Pause)", "x---"},
      {"1-0-0 außer sonntags", "x---"},
      {"1-0-0, sonntags frei", "x---"},
      {"1-0-0, montags INR-Kontrolle", "x---"},
      {"1-0-1, Blutabnahme dienstags nüchtern", "x-x-"},
      {"1-0-1 (Blister kommt freitags)", "x-x-"},
      {"1-0-1 | täglich, Wochenbox richten: Freitag", "x-x-"},
      {"1-0-0 ab Montag", "x---"},
      {"1-0-0 bis Freitag, dann ½-0-0", "x---"},
      {"1-0-0 bis einschl. Freitag", "x---"},
      {"1-0-0, nächste Gabe Montag", "x---"},
      {"1-0-0, Dosis am Montag neu", "x---"},
      {"1 Tbl. mo, mi, ab", "x---"},
      {"1 Tbl. mo/mi/ab", "x---"},
      {"1 Tablette bei Bedarf", "----"},
      {"1 Tablette, bei Bedarf", "----"},
      {"1-0-1, bei Bedarf 1 mehr", "x-x-"},
      {"1 Tablette morgens und bei Bedarf abends", "x---"},
      {"morgens 1 Tbl. (bei Bedarf 2)", "x---"},
      {"1x täglich, bei Bedarf 2x", "x---"},
      {"abends 10 Tropfen; bei Bedarf 20", "--x-"},
      {"20 Tropfen zur Nacht | bei Bedarf 10 mehr", "---x"},
      {"bei Bedarf 1 Tablette zur Nacht, max. 1 am Tag", "----"},
      {"0-0-0-1 b. B.", "---x"},
      {"1 Tbl. b. B. bis 3x tgl.", "----"},
      {"10 Tropfen b. Bed.", "----"},
      {"3 x tägl. 1 Tbl.", "xxx-"},
      {"3x tgl 20 Tropfen", "xxx-"},
      {"1 Tablette 3x täglich", "xxx-"},
      {"1 Tbl. 2x tgl.", "x-x-"},
      {"3 mal am Tag 1 Tablette", "xxx-"},
      {"3x täglich 6:00, 10:00, 14:00", "----"},
      {"2x täglich 8 und 20 Uhr", "----"},
      {"2x tgl. 1 Btl. bis Freitag", "x-x-"},
      {"1-2x täglich", "x---"},
      {"2-mal täglich", "x-x-"},
      {"3x/d", "xxx-"},
      {"Zweimal täglich", "x-x-"},
      {"eine Tablette täglich", "x---"},
      {"ein Pflaster montags", "x--- Mo"},
      {"tgl. 0-1-1-1", "-xxx"},
      {"2 Tabl. 1-0-1", "x-x-"},
      {"1 Tablette 0-0-1", "--x-"},
      {"1 Tbl. (5 mg) 1-0-1", "x-x-"},
      {"Tbl. 1-0-1", "----"},
      {"PAUSE 1-0-1", "----"},
      {"nur 1-0-0 statt 1-0-1", "x---"},
      {"6-14-22 Uhr", "xx-x"},
      {"06:00 - 14:00 - 22:00", "xx-x"},
      {"6-14-22 h", "xx-x"},
      {"8-12-16-20 Uhr", "xxxx"},
      {"12-8-10-0 IE", "xxx-"},
      {"1-0-1 um 8 und 20 Uhr", "x-x-"},
      {"1 Tbl. alle 8 Stunden", "x---"},
      {"morgens und 18 Uhr", "x---"},
      {"1x abends, nicht morgens", "x-x-"},
      {"1 Tablette bei Bedarf und zur Nacht", "---x"},
      {"bei Bedarf 10 Tr., abends fest 20 Tr.", "--x-"},
      {"bei Bedarf, 1 Tablette", "----"},
      {"1-0-1 bei Bedarf 1 mehr", "x-x-"},
      {"morgens | bei Bedarf", "x---"},
      {"1 Tablette | bei Bedarf", "----"},
      {"1-0-0 | 1x täglich, Mo Quick", "x---"},
      {"montags, mittwochs, freitags 1 Tbl. abends", "--x- Mo Mi Fr"},
      {"10 mg s.c. jeden Mittwoch", "x--- Mi"},
      {"10 mg s.c. jeden Mi", "x--- Mi"},
      {"1x wöchentlich (Freitag) 10 mg s.c.", "x--- Fr"},
      {"1 Spritze 15 mg s.c. montags", "x--- Mo"},
      {"1 Fertigspritze montags 15 mg/0,3 ml", "x--- Mo"},
      {"1 Spritze, 15 mg montags", "x--- Mo"},
      {"1 Spritze (15 mg) | 1x wöchentlich Montag", "x--- Mo"},
      {"1x/Wo. mittwochs MTX 3 Tbl. à 2,5 mg = 7,5 mg", "x--- Mi"},
      {"1x mittwochs 1 Tbl. 10 mg + 1 Tbl. 5 mg", "x--- Mi"},
      {"1 Kps. 20.000 I.E. alle 14 Tage sonntags", "x--- So"},
      {"14-täglich 1 Amp. Di", "x--- Di"},
      {"1 Tbl. mo 2 Wochen", "x---"},
      {"1 Tbl. 5 mg, montags 10 mg", "x---"},
      {"1 Tbl., montags (½)", "x---"},
      {"1 Tbl., 5 mg montags", "x---"},
      {"1-0-0, 5 mg montags", "x---"},
      {"1 Tbl. 5 mg + 2,5 mg montags", "x---"},
      {"1 Spritze 0,4 ml montags 0,6 ml", "x---"},
      {"10 IE, 1 Pen montags", "x---"},
      {"12-0-8 IE 1 Pen montags", "x-x-"},
      {"1-0-1, montags (5 mg)", "x-x-"},
      {"7,5 mg mittwochs, 5 mg donnerstags", "x--- Mi Do"},
      {"1 Pen montags, 10 IE", "x---"},
      {"1 Pflaster alle 3 Tage, Mo neue Packung", "x---"},
      {"1-0-0 Di + Do + Sa (Dialyse)", "x---"},
      {"1-0-0 an Dialysetagen (Mo, Mi, Fr)", "x---"},
      {"1-0-0 nicht an Dialysetagen (Mo, Mi, Fr)", "x---"},
      {"1-0-0, an Dialysetagen (Mo, Mi, Fr) erst nach Dialyse", "x---"},
      {"½-0-0 Mo Mi Fr, sonst ¼-0-0", "x---"},
      {"1/2 Tbl., Mo+Fr 1/4", "x---"},
      {"1-0-0 Fr. Dr. Weber fragen", "x---"},
      {"jeden 2. Montag 1-0-0", "x--- Mo"},
      {"1-0-0, Pflaster-Wechsel Mo, Do", "x---"},
      {"1 Pflaster Mo, Do", "x--- Mo Do"},
      {"1-0-1 durch Dienst Mo-Fr, Sa/So Tochter", "x-x-"},
      {"1-0-1, Sa/So gibt die Tochter", "x-x-"},
      {"1 Tbl. mo", "x---"},
      {"1 Tbl. fr.", "x---"},
      {"1 Tbl. mo+mi", "x---"},
      {"1-0-0 Mo, Mi", "x--- Mo Mi"},
      {"mittwochs 7,5 mg", "x--- Mi"},
      {"3x 2,5 mg | 1x wöchentlich Mittwoch", "x--- Mi"},
      {"jeden Montag 1 Tablette", "x--- Mo"},
      {"Pflaster Mo, Do wechseln", "x--- Mo Do"},
      {"1-0-0, Pen wechseln montags", "x---"},
      {"2 Tabletten", "x---"},
      {"0,5 mg | 1x täglich", "x---"},
      {"20 mg 1 Woche, dann 10 mg", "x---"},
      {"täglich 1 Tablette", "x---"},
      {"alle 8 Stunden 1 Tbl.", "x---"},
      {"3 mg, montags 1,5 mg", "x---"},
      {"1/0/1", "x-x-"},
      {"½ 0 ½ 0 nach dem Essen", "x-x-"},
      {"1 000 000 IE", "x---"},
      {"1 Tr. bds. 0-0-1", "--x-"},
      {"re. Auge 1-0-1", "x-x-"},
      {"1 Tbl. z.N.", "---x"},
      {"1 Tbl. abds.", "--x-"},
      {"15 mg montags abds.", "--x- Mo"},
      {"mgs. 10 IE, abds. 8 IE", "x-x-"},
      {"10 IE, abends 8 IE", "x-x-"},
      {"4 IE + 6 IE abends", "--x-"},
      {"1 Pen, abends 14 IE", "--x-"},
      {"1 - 2 Tbl. abends", "--x-"},
      {"Morg. 2, abds 1", "x-x-"},
      {"frühs und abends", "x-x-"},
      {"morg/abds", "x-x-"},
      {"mgs., mitt., abds. | 3x tgl.", "xxx-"},
      {"3x tgl. 20 Tr., abds. 30 Tr.", "xxx-"},
      {"2x tgl. BZ messen, 10 IE abends", "--x-"},
      {"Mo 1, Di ½, Mi 1, Do ½, Fr 1, Sa ½, So 1", "x---"},
      {"Mo/Mi/Fr 1 Tbl., So ½ Tbl.", "x--- Mo Mi Fr So"},
      {"montags 5 mg, sonst 2,5 mg", "x---"},
      {"mittwochs 7,5 mg, sonst nichts", "x--- Mi"},
      {"3x1", "xxx-"},
      {"2x", "x-x-"},
      {"2xtgl.", "x-x-"},
      {"2x20 Tropfen", "x-x-"},
      {"1 Tablette | 3x täglich", "xxx-"},
      {"1 Tablette | bei Bedarf bis 3x täglich", "x---"},
      {" | 2x täglich", "x-x-"},
      {" | abends", "--x-"},
      {"1 Tablette | abends", "--x-"},
      {"1 Tablette | abends RR messen", "x---"},
      {"2 Tbl. MTX-Schema mittwochs", "----"},
      {"4000 IE s.c. Mo Mi Fr nach Dialyse", "x---"},
      {"2 Tbl. täglich, Blutabnahme dienstags", "x---"},
      {"2 Tbl. Mo", "x---"},
      {"Di, Do, Sa: 1-0-0 vor der Dialyse", "x---"},
      {"Mo-Fr 1-0-0, Sa/So 0-1-0", "xx--"},
      {"Mo-Fr 1 Tbl., 0-0-1", "--x- Mo Di Mi Do Fr"},
      {"1 Tbl. morgens, 0-0-1 sonntags", "x-x-"},
      {"10 mg Mo+Do 5 mg", "x---"},
      {"15 mg montags nach dem Essen", "x--- Mo"},
      {"1 Tbl. nach dem Essen, montags vor dem Essen", "x---"},
      {"nach dem Essen | 1-0-1", "x-x-"},
      {"1 / 0 / 1", "x-x-"},
      {"20 Tropfen bei Schmerzen", "----"},
      {"2 Tabletten PAUSE", "----"},
      {"1x täglich | nur Mo-Fr", "x---"},
      {"MTX-Tag montags: 1-0-0", "----"},
      {"1-0-0, bei Bedarf abends 1 zusätzlich", "x---"},
      {"3x tägl. 20 Tr. bei Bedarf", "----"},
      {"1 Tbl. max. 3x tgl.", "x---"},
      {"1 Btl. 2x tgl. für 5 Tage", "x-x-"},
      {"1x tgl. 1 Tbl. vor dem Schlafen", "x---"},
      {"vor dem Schlafengehen | täglich", "---x"},
      {"3x tgl. und vor dem Schlafengehen", "xxx-"},
      {"1 Tbl. Mo+Mi", "x---"},
      {"1 Tbl. Mi", "x---"},
      {"1 Tbl. Mi abends", "--x- Mi"},
      {"15 mg, Mo, morgens", "x--- Mo"},
      {"1 Tbl. früh, mi", "x---"},
      {"1 Tbl. mo und abends", "--x-"},
      {"10 Tropfen 1-0-1, 20 Tropfen zur Nacht", "x-xx"},
      {"8-6-8 I.E., 14 I.E. s.c. z.N.", "xxxx"},
      {"8-0-8, mittags 6 IE", "xxx-"},
      {"0-0-1 (1 Tbl. zur Nacht)", "--x-"},
      {"8-0-8, 6 IE mittags, bei Bedarf", "x-x-"},
      {"1 Tablette | 1x täglich, bei Bedarf 2", "x---"}};
  for (const auto& [texts, expected] : cases) {
    const std::size_t end = std::min(texts.find(" | "), texts.size());
    const Medication medication{.timing = texts.substr(0, end),
                                .frequency = texts.substr(std::min(end + 3, texts.size()))};
    std::string due, days;
    for (const auto& window : business::medication_timing::planned(medication)) due += window ? 'x' : '-';
    for (int day = 0; day < 7; ++day)
      if (business::medication_timing::is_taken_on(medication, base::dates::days_after(2024_y / 1 / 1, day)))
        days += " " + std::string("MoDiMiDoFrSaSo").substr(static_cast<std::size_t>(2 * day), 2);
    EXPECT_EQ(days.size() == 21 || due == "----" ? due : due + days, expected) << texts;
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
               {"1-0-1", "12:00", "12:00", "0"},
               {"1-0-1", "12:00", "07:00", ""},
               {"1-0-1", "13:30", "13:30", "2"},
               {"0-0-0", "13:00", "13:00", "1"},
               {"abends", "21:00", "21:00", "2"},
               {"mittags", "16:00", "16:00", "2"},
               {"nur montags", "08:00", "08:00", ""},
               {"nur donnerstags", "08:00", "08:00", "0"},
               {"bei Bedarf", "08:00", "08:00", "0"},
               {"6-14-22 Uhr", "", "05:44", ""},
               {"6-14-22 Uhr", "", "05:45", "0"},
               {"6-14-22 Uhr", "", "09:59", "0"},
               {"6-14-22 Uhr", "", "14:15", "1"},
               {"6-14-22 Uhr", "", "14:16", ""},
               {"6-14-22 Uhr", "", "17:00", ""},
               {"6-14-22 Uhr", "", "21:45", "3"},
               {"6-14-22 Uhr", "08:00", "08:30", ""},
               {"8-16-24 Uhr", "", "00:10", "(3)"}};
  for (const auto& [timing, scheduled, now, expected] : cases) {
    std::string due;
    for (const Dose& dose :
         due_doses({.timing = timing, .scheduled_time = base::dates::parse_time(scheduled)}, at(now)))
      due += dose.day == base::dates::Date(today) ? fmt::to_string(dose.slot) : fmt::format("({})", dose.slot);
    EXPECT_EQ(due, expected) << timing << ' ' << scheduled << " at " << now;
  }

  const Dose last_night{.day = base::dates::days_after(base::dates::Date(today), -1), .slot = 3},
      this_morning{.day = base::dates::Date(today)};
  EXPECT_EQ(due_doses({.timing = "6-14-22 Uhr"}, at("05:45"), {last_night}),
            (std::vector<Dose>{last_night, this_morning}));

  const auto is_due = [](const Medication& medication, const char* now) {
    return !due_doses(medication, at(now)).empty();
  };
  EXPECT_FALSE(is_due({.name = "Metex 15 mg", .timing = "1 Metex 15 mg s.c. montags"}, "07:00"));
  EXPECT_TRUE(is_due({.name = "5-FU", .timing = "1 Tbl.* montags"}, "07:00"));
  EXPECT_TRUE(is_due({.dosage = "15 mg", .timing = "donnerstags"}, "07:00"));
  EXPECT_FALSE(is_due({.dosage = "1 Tbl. montags", .timing = "1-0-0"}, "07:00"));
  EXPECT_TRUE(is_due({.dosage = "1 Tbl. montags", .timing = "1-0-0", .frequency = "täglich"}, "07:00"));
  EXPECT_TRUE(is_due({.dosage = "1 Tbl., montags ½", .timing = "1-0-0"}, "07:00"));
  EXPECT_TRUE(is_due({.dosage = "1-0-1"}, "18:00"));
  EXPECT_TRUE(is_due({.dosage = "1-0-1", .frequency = "täglich"}, "18:00"));
  EXPECT_TRUE(is_due({.dosage = "8-6-8 IE", .timing = "vor dem Essen"}, "18:00"));
  EXPECT_TRUE(is_due({.dosage = "½-0-0", .frequency = "2x täglich"}, "18:00"));
  EXPECT_TRUE(is_due({.dosage = "1 Tbl.", .timing = "nach der Mahlzeit", .frequency = "1-0-1"}, "18:00"));
  EXPECT_FALSE(is_due({.dosage = "1 Tbl.", .timing = "bei Schmerzen", .frequency = "1-1-1"}, "18:00"));
  EXPECT_FALSE(is_due({.dosage = "1-1-1", .timing = "bei Bedarf"}, "18:00"));
  EXPECT_FALSE(is_due({.dosage = "92/55/22 µg", .timing = "1x täglich"}, "18:00"));
  EXPECT_TRUE(is_due({.dosage = "1 Tbl. abends", .frequency = "1x täglich"}, "18:00"));
  EXPECT_TRUE(is_due({.dosage = "1 Tbl., abends ½", .frequency = "1x täglich"}, "07:00"));
  EXPECT_TRUE(is_due({.dosage = "2x täglich 1 Tbl."}, "18:00"));
  EXPECT_FALSE(is_due({.dosage = "1 Tbl. abends", .timing = "bei Bedarf"}, "18:00"));
  EXPECT_TRUE(is_due({.timing = "nach der Mahlzeit", .frequency = "abends"}, "18:00"));
  EXPECT_FALSE(is_due({.dosage = "15 mg Mo", .frequency = "1x wöchentlich"}, "07:00"));
  EXPECT_TRUE(is_due({.dosage = "15 mg Do", .frequency = "1x wöchentlich"}, "07:00"));
  EXPECT_TRUE(is_due({.dosage = "15 mg donnerstags abends"}, "18:00"));
  EXPECT_TRUE(is_due({.dosage = "1 Tbl. täglich"}, "07:00"));
  EXPECT_FALSE(is_due({.dosage = "1 Tbl. täglich bei Bedarf"}, "07:00"));
  EXPECT_FALSE(is_due({.dosage = "6 Tbl. wöchentlich"}, "07:00"));
  EXPECT_FALSE(is_due({.dosage = "1 Tablette"}, "07:00"));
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
}

TEST_F(MedicationPlan, ATickWhereNothingIsPlannedMayBeAnotherDose) {
  // "x" for a circle that the plan names. Behind a "?" the doses that a tick there, or a later one, may stand for.
  const struct {
    const char *timing, *scheduled, *given, *now;
    std::size_t pressed;
    const char* expected;
  } cases[] = {{"1-0-0", "", "", "12:30", 1, "x---?0"},
               {"1-0-0", "", "0", "12:30", 1, "x---?"},
               {"1-0-1", "", "", "12:30", 1, "x-x-?02"},
               {"1-0-1", "", "0", "12:30", 0, "x-x-?"},
               {"0-0-0", "", "", "12:30", 1, "----?"},
               {"morgens", "", "", "12:30", 1, "x---?0"},
               {"", "21:00", "", "21:00", 2, "---x?3"},
               {"abends", "21:00", "", "21:00", 2, "--x-?"},
               {"mittags", "16:00", "", "16:00", 1, "--x-?2"},
               {"morgens und abends", "08:00", "", "18:00", 2, "x-x-?"},
               {"morgens um 8 Uhr", "", "", "12:30", 1, "x---?0"},
               {"2x täglich", "", "", "12:30", 1, "xxxx?"},
               {"2x täglich", "08:00", "", "12:30", 1, "xxxx?"},
               {"2x täglich", "", "", "07:10", 2, "xxxx?02"},
               {"2x täglich", "", "0", "07:10", 2, "xxxx?"},
               {"2x täglich", "", "1", "07:10", 2, "xxxx?"},
               {"2x täglich", "", "", "07:10", 3, "xxxx?"},
               {"morgens und 18 Uhr", "", "", "18:00", 2, "xxxx?"},
               {"morgens, dann alle 8 Stunden", "", "", "14:00", 1, "xxxx?"},
               {"1-0-0 Mo", "", "", "12:30", 1, "----?"},
               {"1-0-0 Do", "", "", "12:30", 1, "x---?0"},
               {"0-0-1", "", "", "00:30", 0, "--x-?2"},
               {"0-0-1", "", "2", "00:30", 0, "--x-?"},
               {"1-0-0", "", "", "00:30", 3, "x---?0"},
               {"", "05:00", "", "05:00", 2, "x---?0"},
               {"1-1-1", "", "", "07:10", 1, "xxx-?01"},
               {"1-1-1", "", "0", "07:10", 1, "xxx-?"},
               {"1-1-1", "", "", "09:00", 1, "xxx-?"},
               {"1-0-1", "", "", "00:30", 0, "x-x-?"}};
  for (const auto& [timing, scheduled, given, now, pressed, expected] : cases) {
    database.exec("DELETE FROM medication_administrations; DELETE FROM medications");
    const Medication medicine =
        add({.patient_id = 1, .name = "A", .timing = timing, .scheduled_time = base::dates::parse_time(scheduled)});
    for (const char* slot = given; *slot; ++slot)
      take(give(medicine, static_cast<std::size_t>(*slot - '0'), "Anna", at(now)));
    std::string found;
    const auto circles = take(sheet_of(1, at(now))).at(0).planned;
    for (const bool planned : circles) found += planned ? 'x' : '-';
    found += '?';
    for (const std::size_t slot : take(other_open_doses(medicine, pressed, at(now)))) found += fmt::to_string(slot);
    EXPECT_EQ(found, expected) << timing << ' ' << scheduled << " pressed " << pressed << " at " << now;
  }
}

TEST_F(MedicationPlan, ATickLongBeforeItsSlotMayBeOfTheDayBefore) {
  const struct {
    const char *timing, *scheduled, *now;
    std::size_t slot;
    bool yesterday_given, asks;
  } cases[] = {{"0-0-0-1", "", "07:10", 3, false, true},     {"0-0-0-1", "", "07:10", 3, true, false},
               {"0-0-0-1", "", "18:58", 3, false, true},     {"0-0-0-1", "", "19:00", 3, false, false},
               {"0-0-0-1", "", "00:30", 3, false, false},    {"1-0-0", "", "00:30", 0, true, true},
               {"1-0-0", "", "04:00", 0, false, false},      {"", "03:30", "03:30", 0, false, false},
               {"", "16:00", "14:30", 2, false, false},      {"2x täglich", "", "07:10", 2, false, true},
               {"2x täglich", "", "07:10", 3, false, false}, {"0-0-0-1 Do", "", "07:10", 3, false, false},
               {"0-0-0-1 Mi", "", "07:10", 3, false, true}};
  for (const auto& [timing, scheduled, now, slot, yesterday_given, asks] : cases) {
    database.exec("DELETE FROM medication_administrations; DELETE FROM medications");
    const Medication medicine =
        add({.patient_id = 1, .name = "A", .timing = timing, .scheduled_time = base::dates::parse_time(scheduled)});
    if (yesterday_given) take(give(medicine, slot, "Anna", at("22:00") - date::days(1)));
    EXPECT_EQ(take(may_be_of_day_before(medicine, slot, at(now))), asks) << timing << scheduled << " at " << now;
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
               {"wöchentlich 2 Spritzen", 1, true},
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
               {"1 Spritze alle 14 Tage Do", 7, false},
               {"1 Spritze alle 14 Tage Do", 13, true},
               {"1 Tbl. 1 Woche", 1, true},
               {"1 Tbl. 3x/Woche", 1, true},
               {"1 Amp. 3x im Monat", 1, true},
               {"1 Tbl., 1x wöchentlich 5 mg", 1, true},
               {"10 IE, 1 Pen pro Woche", 1, true},
               {"1-0-0, alle 3 Tage BZ messen", 1, true}};
  for (const auto& [timing, days, due] : cases) {
    database.exec("DELETE FROM medication_administrations; DELETE FROM medications");
    const Medication medicine = add({.patient_id = 1, .name = "A", .timing = timing});
    take(give(medicine, 0, "Anna", at("08:00") - date::days(days)));
    EXPECT_EQ(take(find_due(at("07:00"))).size(), due ? 1U : 0U) << timing << " after " << days;
    EXPECT_EQ(take(sheet_of(1, at("07:00"))).at(0).planned[0], due) << timing << " after " << days;
  }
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
