#include <gtest/gtest.h>

#include "base/files.h"
#include "base/pdf.h"
#include "db/prescription_db.h"
#include "support/patients.h"
#include "support/pdf.h"
#include "support/screen.h"

using base::take;
using models::prescription::Prescription;

namespace {

class PrescriptionsPage : public testing::Test, protected support::Screen {
 protected:
  PrescriptionsPage() {
    for (const char* name : {"Zeder", "Ahorn"})
      take(db::with_store(&db::patient_db::PatientDb::insert, support::patient(name)));
  }

  static void add(Prescription prescription, int days_left) {
    prescription.issued_date = base::dates::today();
    prescription.valid_until = base::dates::Date(date::local_days(base::dates::today()) + date::days(days_left));
    take(db::with_store(&db::prescription_db::PrescriptionDb::insert, prescription));
  }

  // The list is read on a worker.
  static void click(const std::string& text) {
    Screen::click(text);
    finish_work();
  }

  std::string stored(const std::string& values) {
    return support::value(database, "SELECT " + values + " FROM prescriptions");
  }

  SQLite::Database database = folder.database();
};

}  // namespace

TEST_F(PrescriptionsPage, WarnsCountsSearchesPrintsAndDeletes) {
  add({.patient_id = 1, .prescription_number = "7", .quantity_approved = 10, .quantity_used = 9}, -1);
  add({.patient_id = 2, .doctor_name = "Dr. Sommer"}, 14);
  open("prescriptions");
  finish_work();
  for (const char* text : {"1 abgelaufene Verordnung(en)!", "2 Verordnung(en) laufen in 14 Tagen ab", "-1T", "14T"})
    EXPECT_TRUE(shows(text)) << text;
  click("Muster-16 PDF exportieren");
  EXPECT_TRUE(shows("Bitte zuerst eine Verordnung in der Liste anklicken."));
  click("OK");

  click("+");
  EXPECT_TRUE(shows("10/10") && shows("[WRN]"));
  EXPECT_FALSE(shows("abgelaufene"));
  click("10/10");
  click("Muster-16 PDF exportieren");
  EXPECT_TRUE(shows("Muster-16 PDF gespeichert als:\nMuster16_7_Eva_Zeder_1.pdf"));
  click("OK");

  type("Suche (Patient, ICD-10, Arzt)", "sommer");
  click("Suchen");
  EXPECT_FALSE(shows("Eva Zeder"));
  click("Eva Ahorn");
  click("Löschen");
  EXPECT_TRUE(shows("für Eva Ahorn wirklich löschen?"));
  EXPECT_EQ(stored("group_concat(id)"), "1,2");
  click("OK");
  EXPECT_EQ(stored("group_concat(id)"), "1");
  EXPECT_TRUE(shows("Alle Verordnungen sind aktuell."));

  database.exec("ALTER TABLE prescriptions RENAME COLUMN status TO gone");
  click("Alle");
  EXPECT_TRUE(shows("no such column"));
  EXPECT_FALSE(shows("Alle Verordnungen sind aktuell."));
}

TEST_F(PrescriptionsPage, CountingAndReadingAgainKeepTheSearch) {
  add({.patient_id = 1, .quantity_approved = 10}, 1);
  add({.patient_id = 2, .doctor_name = "Dr. Sommer", .quantity_approved = 10}, 2);
  open("prescriptions");
  type("Suche (Patient, ICD-10, Arzt)", "sommer");
  click("Suchen");
  type("Suche (Patient, ICD-10, Arzt)", "zeder");
  click("+");
  click("+");
  EXPECT_EQ(stored("group_concat(patient_id || ':' || quantity_used)"), "1:0,2:2");
  click("↻");
  EXPECT_FALSE(shows("Eva Zeder"));
  click("Alle");
  click("+");
  EXPECT_TRUE(shows("1/10") && shows("2/10"));
  click("−");
  EXPECT_TRUE(shows("0/10") && shows("2/10"));
}

TEST_F(PrescriptionsPage, TheFormKeepsItsInputUntilItIsStoredAndAnUnknownTypeAfterwards) {
  open("prescriptions");
  click("Neu");
  click("Speichern");
  EXPECT_TRUE(shows("Patienten-ID: Bitte treffen Sie eine Auswahl."));
  type("Patienten-ID:", "2");
  EXPECT_TRUE(shows("Ahorn, Eva")) << "one wrong digit would be somebody else";
  type("Gültig bis:", "01/02/2025");
  click("Speichern");
  EXPECT_TRUE(shows("Ungültiges Datum. Bitte TT.MM.JJJJ."));
  type("Gültig bis:", "2025-02-01");
  type("Ausgestellt:", "2025-02-02");
  click("Speichern");
  EXPECT_TRUE(shows("„Gültig bis“ liegt vor dem Tag der Ausstellung."));
  type("Ausgestellt:", "2025-02-01");
  click("Speichern");
  EXPECT_EQ(stored("patient_id || valid_until || prescription_type || quantity_approved"),
            "22025-02-01Häusliche Krankenpflege1");

  database.exec("UPDATE prescriptions SET prescription_type = 'Logopädie'");
  click("Eva Ahorn");
  click("Bearbeiten");
  choose("Status:", "Storniert");
  click("Speichern");
  EXPECT_EQ(stored("count(*) || prescription_type || status"), "1Logopädiecancelled");
}

TEST_F(PrescriptionsPage, APictureBecomesAPrescription) {
  base::pdf::Document paper("");
  paper.text(base::pdf::sans(16), 20, 280, "Dr. med. Sommer & Partner");
  paper.text(base::pdf::sans(16), 20, 265, "Diagnose: M54.5 Kreuzschmerz");
  paper.text(base::pdf::sans(16), 20, 250, "Verordnungsnummer: 4711 0815");
  take(paper.save(folder.path() / "paper.pdf"));
  ASSERT_EQ(support::shell("cd " + folder.path().string() + " && pdftoppm -png -H 400 -singlefile paper.pdf scan").code,
            0);
  // As a phone that is held upright stores it: lying, and with a note about how it is to be turned.
  const std::string picture = folder.path() / "-SCAN.JPG";
  Gdk::Pixbuf::create_from_file(folder.path() / "scan.png")
      ->rotate_simple(Gdk::Pixbuf::Rotation::COUNTERCLOCKWISE)
      ->save(picture, "jpeg");
  std::string bytes = take(base::files::read(picture));
  constexpr char turned[] =
      "\xff\xe1\0\x22"
      "Exif\0\0MM\0*\0\0\0\x08\0\x01\x01\x12\0\x03\0\0\0\x01\0\x06\0\0\0\0\0";
  take(base::files::write(picture, bytes.insert(2, turned, sizeof turned)));

  open("prescriptions");
  click("Rezept scannen");
  choose_file(picture);
  ASSERT_TRUE(until([] { return shows("Erkannte Felder"); }, std::chrono::seconds(90)));
  EXPECT_TRUE(shows("Arzt: Dr. med. Sommer & Partner"));
  type("Erkannter Text (zur Korrektur):", "");
  click("Verordnung anlegen");
  EXPECT_TRUE(shows("Ohne erkannten Text wird keine Verordnung angelegt."));
  type("Erkannter Text (zur Korrektur):", "berichtigt");
  click("Verordnung anlegen");
  EXPECT_TRUE(shows("Bitte wählen Sie zuerst einen Patienten aus."));
  choose("Patient:", "Eva Zeder");
  click("Verordnung anlegen");
  EXPECT_EQ(stored("patient_id || ' ' || diagnosis_key || ' ' || prescription_number || ' ' || notes"),
            "1 M54.5 47110815 Bitte vergleichen Sie Dosierung und Datum mit dem Original.\nOCR-Scan: berichtigt");
  EXPECT_TRUE(shows("28T"));

  setenv("PATH", folder.path().c_str(), 1);
  click("Rezept scannen");
  EXPECT_TRUE(until([] { return shows("OCR nicht verfügbar"); }));
}
