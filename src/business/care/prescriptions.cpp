#include "business/care/prescriptions.h"

#include <algorithm>

#include <fmt/format.h>
#include <sqlite3.h>

#include "base/digits.h"
#include "base/files.h"
#include "base/pdf.h"
#include "base/text.h"
#include "business/billing/company.h"
#include "db/patient_db.h"
#include "db/prescription_db.h"
#include "db/with_store.h"
#include "models/card_number.h"
#include "models/person.h"

namespace business::prescriptions {

using base::take;
using base::dates::shown;
using base::pdf::bold;
using base::pdf::mono;
using base::pdf::sans;
using db::prescription_db::PrescriptionDb;
using models::patient::PatientSummary;
using models::prescription::Prescription;

namespace {

// In one line as long as that can be read, and else in several. How much lower the rest of the page must go for them.
double diagnosis(base::pdf::Document& document, double left, double right, double y, const std::string& words) {
  constexpr double readable = 6;
  if (document.wrap(mono(readable), right - left, words).size() == 1) {
    document.text_within(mono(9), left, right, y, words);
    return 0;
  }
  constexpr double room = 6.5, room_on_the_page = 100, height_of_a_point = 0.42;
  for (double points = 9;; points -= 0.5) {
    const auto lines = document.wrap(mono(points), right - left, words);
    const double height = points * height_of_a_point;
    const double lower = height * static_cast<double>(lines.size() - 1) - room;
    if (lower > (points > readable ? 0 : room_on_the_page) && points > 1) continue;
    for (const std::string& line : lines) {
      document.text(mono(points), left, y, line);
      y -= height;
    }
    return std::max(lower, 0.0);
  }
}

}  // namespace

base::Result<Register> read_register(const std::string& search, base::dates::Date today) {
  return db::attempt([&] {
    const auto store = take(PrescriptionDb::open());
    const auto namesakes = take(db::with_store(&db::patient_db::PatientDb::namesakes));
    auto lines = take(store.search(search));
    for (auto& line : lines) line.patient_name = namesakes.told_apart(line.patient_name, line.patient_id);
    return Register{std::move(lines), take(store.get_overdue(today)).size(),
                    take(store.get_expiring_soon(today, 14)).size()};
  });
}

base::Result<std::int64_t> save(const Prescription& prescription, const Prescription& read) {
  if (prescription.valid_until < prescription.issued_date)
    return base::fail("„Gültig bis“ liegt vor dem Tag der Ausstellung.");
  const auto id = db::attempt([&] {
    if (prescription.id == 0) return take(db::with_store(&PrescriptionDb::insert, prescription));
    take(db::with_store(&PrescriptionDb::update, prescription, read));
    return prescription.id;
  });
  if (id) return id;
  const bool nobody = id.error().code == SQLITE_CONSTRAINT_FOREIGNKEY;
  return base::fail("Fehler beim Speichern: " + (nobody ? "Es gibt keinen Patienten mit dieser ID." : id.error().text));
}

base::Result<> check_insured(std::string_view text, std::int64_t patient_id) {
  return db::attempt([&] {
    const std::string scanned = base::digits::without_blanks(text);
    std::optional<PatientSummary> other;
    for (const auto& patient : take(db::with_store(&db::patient_db::PatientDb::get_all<PatientSummary>))) {
      if (!models::card_number::has_form(patient.insurance_id)) continue;
      // The letter before them is often misread, as "5" for "S".
      if (scanned.find(base::digits::of(patient.insurance_id)) == scanned.npos) continue;
      if (patient.id == patient_id) return;
      other = patient;
    }
    if (other)
      throw base::Failure({fmt::format("Auf dem Rezept steht die Versichertennummer von {} ({}).",
                                       models::person::full_name(*other), other->insurance_id)});
  });
}

base::Result<> generate_muster16_pdf(const Prescription& prescription, const std::string& patient_name,
                                     const std::filesystem::path& file) {
  constexpr double left = 25, right = 185;
  const auto sender = company::read();
  if (!sender) return base::fail(sender.error().text);
  base::pdf::Document document("Muster-16 - " + prescription.prescription_number);
  double lower = 0;
  const auto text = [&](base::pdf::Font font, double y, const std::string& line) {
    document.text_within(font, left, right, y - lower, line);
  };
  const auto rule = [&](double y) { document.rule(left, right, y - lower); };
  const auto footer = [&] {
    rule(20);
    text(sans(7), 16, sender->sender_line());
    text(sans(7), 13, "Muster 16 - Ärztliche Verordnung gemäß § 7 BMV-Ä / § 2 EKV");
  };

  text(bold(14), 275, "Muster 16 - Ärztliche Verordnung");
  rule(267);
  text(bold(10), 260, "Verordnungsnummer: " + prescription.prescription_number);
  text(sans(9), 255, "Ausstellungsdatum: " + shown(prescription.issued_date));
  text(sans(9), 250, "Gültig bis: " + shown(prescription.valid_until));
  rule(242);
  text(bold(11), 236, "Patient");
  text(sans(10), 231, patient_name);
  lower = diagnosis(document, left, right, 226,
                    fmt::format("ICD-10: {} - {}", prescription.diagnosis_key, prescription.diagnosis_text));
  rule(218);
  text(bold(11), 212, "Verordnung");
  text(sans(10), 207, "Art: " + prescription.prescription_type);
  text(sans(10), 202,
       fmt::format("Menge genehmigt: {}  |  Bereits verbraucht: {}", prescription.quantity_approved,
                   prescription.quantity_used));
  text(sans(10), 197, fmt::format("Status: {}", base::enums::row_of(prescription.status).label));
  rule(189);
  text(bold(11), 183, "Ausstellender Arzt");
  double y = 178;
  text(sans(10), y, prescription.doctor_name);
  if (!prescription.doctor_address.empty()) text(sans(10), y -= 5, prescription.doctor_address);
  text(mono(9), y -= 5, "Arzt-IK: " + prescription.doctor_ik);
  y -= std::exchange(lower, 0);

  if (!prescription.notes.empty()) {
    rule(y - 8);
    text(bold(10), y - 14, "Hinweise:");
    y -= 19;
    int sheet = 1;
    // The notes of a scanned prescription hold its whole text.
    for (const std::string& line : document.wrap(sans(9), right - left, prescription.notes)) {
      if (y < 25) {
        footer();
        document.next_page();
        // A loose sheet says where it belongs.
        const std::string& number = prescription.prescription_number;
        text(sans(8), 278,
             fmt::format("Verordnung {} - {} - Seite {}", number.empty() ? "ohne Nummer" : number, patient_name,
                         ++sheet));
        y = 268.5;
      }
      document.text(sans(9), left, y, line);
      y -= 4.5;
    }
  }
  footer();
  return document.save(file);
}

base::Result<std::string> export_muster16(const Prescription& prescription) {
  return db::attempt([&] {
    const auto patient = take(db::with_store(&db::patient_db::PatientDb::get_by_id, prescription.patient_id));
    const auto namesakes = take(db::with_store(&db::patient_db::PatientDb::namesakes));
    const std::string patient_name = patient ? namesakes.told_apart(models::person::full_name(*patient), patient->id)
                                             : fmt::format("Patient #{}", prescription.patient_id);
    const std::string& number = prescription.prescription_number;
    // Each practice counts its own numbers, so two prescriptions may share one.
    const std::string name = base::files::name_from(fmt::format(
        "Muster16_{}{}_{}.pdf", base::text::trim(number).empty() ? "" : number + "_", patient_name, prescription.id));
    take(generate_muster16_pdf(prescription, patient_name, data_dir::folder() / name));
    return name;
  });
}

}  // namespace business::prescriptions
