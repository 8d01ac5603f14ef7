#include "business/care/prescriptions.h"

#include <gtest/gtest.h>

#include "base/files.h"
#include "business/care/ocr.h"
#include "db/all_stores.h"
#include "db/with_store.h"
#include "support/data_folder.h"
#include "support/patients.h"
#include "support/pdf.h"

using namespace business::ocr;
using namespace date::literals;
using base::take;

TEST(Ocr, PicksTheFieldsOutOfAText) {
  const std::string too_long = "Dr. " + std::string(96, 'x') + "\n";
  const struct {
    std::string text;
    const char *doctor, *icd10, *number;
  } cases[] = {
      {"Praxis Dr. med. Beispiel, Hausarzt \r\nDiagnose: I10.0 Druck", "Dr. med. Beispiel, Hausarzt", "I10.0", "-"},
      {too_long + " HAUSÄRZTIN Sonne\nM54.16abc", "HAUSÄRZTIN Sonne", "M54.16a", "-"},
      {"äE11.9,\nVerordnungsnummer: 1234 5678", "-", "E11.9", "12345678"},
      {" Rezept-Nr.: 123 \nI10", "-", "-", "Rezept-Nr.: 123"},
      {"VN 0042\nI10\n", "-", "I10", "0042"},
      {"Versicherten-Nr. A123456782\nI10.90", "-", "I10.90", "-"},
      {"", "-", "-", "-"}};
  for (const auto& [text, doctor, icd10, number] : cases) {
    const auto fields = PrescriptionOCRFields::from_text(text);
    EXPECT_EQ(fields.doctor_name.value_or("-"), doctor) << text;
    EXPECT_EQ(fields.icd10.value_or("-"), icd10) << text;
    EXPECT_EQ(fields.prescription_number.value_or("-"), number) << text;
  }
  for (const auto& [text, percent] :
       {std::pair{"Rp Ibuprofen Tabletten", 85}, {"a b c", 40}, {"Ä b c", 60}, {"ää\u00a0öö", 65}, {" \n", 0}})
    EXPECT_EQ(static_cast<int>(estimate_confidence(text) * 100), percent) << text;
}

TEST(Ocr, SaysWhyAPictureWasNotRead) {
  const support::DataFolder folder;
  std::filesystem::current_path(folder.path());
  EXPECT_EQ(scan_prescription("fort.png").error().text, "Datei nicht gefunden: fort.png");

  // A stand-in that fills both pipes, and then fails with the name it was given.
  take(base::files::write("--help", ""));
  take(base::files::write("tesseract",
                          "#!/bin/sh\n[ $1 = --version ] && exit\nprintf '%200000s' '' >&2\nprintf '%200000s' ''\n"
                          "printf %s \"$*\" >&2; exit 1\n"));
  setenv("PATH", folder.path().c_str(), 1);
  EXPECT_FALSE(check_tesseract_available());
  std::filesystem::permissions("tesseract", std::filesystem::perms::owner_all);
  const std::string said = scan_prescription("--help").error().text;
  EXPECT_TRUE(said.starts_with("Tesseract-Fehler: "));
  EXPECT_TRUE(said.ends_with("/--help stdout -l deu+fra --psm 4"));
}

TEST(ScannedPrescription, IsRefusedForAnotherThanItsInsured) {
  const support::DataFolder folder;
  take(db::open_all_stores());
  for (const auto& [name, number] :
       {std::pair("Groß", "A123456782"), {"Klein", "b 987654321"}, {"Klein", "B987654321"}}) {
    auto patient = support::patient(name);
    patient.insurance_id = number;
    take(db::with_store(&db::patient_db::PatientDb::insert, patient));
  }
  const char text[] = "AOK 109519005\nKlein, Eva\t8987 654321.\nC111111111";
  EXPECT_EQ(business::prescriptions::check_insured(text, 1).error().text,
            "Auf dem Rezept steht die Versichertennummer von Eva Klein (B987654321).");
  for (const auto id : {2, 3}) EXPECT_TRUE(business::prescriptions::check_insured(text, id)) << id;
}

TEST(PrescriptionSummary, StaysInTheDataFolderAndPrintsAllItsNotes) {
  const support::DataFolder folder;
  take(db::open_all_stores());
  take(db::with_store(&db::patient_db::PatientDb::insert, support::patient("Yıldız", "Ayşe")));
  folder.database().exec("INSERT INTO app_settings (key, value) VALUES ('company_name', 'Pflege Nord')");
  models::prescription::Prescription prescription{.id = 4,
                                                  .patient_id = 1,
                                                  .prescription_number = "../12/25",
                                                  .issued_date = 2025_y / 3 / 5,
                                                  .valid_until = 2025_y / 6 / 30,
                                                  .quantity_approved = 10,
                                                  .quantity_used = 3};
  for (int line = 1; line <= 40; ++line) prescription.notes += "Zeile " + std::to_string(line) + "\n";
  for (int word = 1; word <= 90; ++word) prescription.diagnosis_text += "Diagnose" + std::to_string(word) + " ";

  const std::string name = take(business::prescriptions::export_muster16(prescription));
  EXPECT_EQ(name, "Muster16_.._12_25_Ayşe_Yıldız_4.pdf");
  const std::string text = support::pdf_text(folder.path() / name);
  for (const char* printed :
       {"Ayşe Yıldız", "Gültig bis: 30.06.2025", "Menge genehmigt: 10 | Bereits verbraucht: 3", "Status: Aktiv",
        "Zeile 1\n", "Zeile 40\n", "Pflege Nord", "Diagnose90\n", "\fVerordnung ../12/25 - Ayşe Yıldız - Seite 2\n"})
    EXPECT_NE(text.find(printed), text.npos) << printed << " in " << text;
  EXPECT_GE(std::count(text.begin() + text.find("Diagnose1 "), text.begin() + text.find("Diagnose90"), '\n'), 7)
      << "in letters that can be read";

  // Two without a number, of one patient who has a namesake.
  take(db::with_store(&db::patient_db::PatientDb::insert, support::patient("Yıldız", "Ayşe")));
  prescription.prescription_number = "";
  for (const auto id : {5, 6}) {
    prescription.id = id;
    const std::string file = take(business::prescriptions::export_muster16(prescription));
    EXPECT_EQ(file, fmt::format("Muster16_Ayşe_Yıldız_(#1)_{}.pdf", id));
    EXPECT_NE(support::pdf_text(folder.path() / file).find("Ayşe Yıldız (#1) - Seite 2"), text.npos);
  }
}
