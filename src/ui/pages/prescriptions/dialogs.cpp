#include "ui/pages/prescriptions/dialogs.h"

#include "business/care/prescriptions.h"
#include "db/prescription_db.h"
#include "ui/kit/kit.h"
#include "ui/shared/patient_drop_down.h"
#include "ui/shared/person_field.h"

using namespace ui::kit;
using business::ocr::OCRResult;
using db::prescription_db::PrescriptionDb;
using models::prescription::Prescription;
using models::prescription::PrescriptionStatus;

namespace ui::prescriptions {
namespace {

using Saved = sigc::slot<void(std::int64_t)>;

class PrescriptionForm : public FormWindow {
 public:
  PrescriptionForm(Gtk::Widget* owner, const Prescription& prescription, const Saved& on_saved)
      : FormWindow(owner, prescription.id ? "Verordnung bearbeiten" : "Neue Verordnung", "Speichern", {560}),
        stored_(read_again(prescription, &PrescriptionDb::get_by_id)) {
    constexpr const char* bad_date = "Ungültiges Datum. Bitte TT.MM.JJJJ.";
    add({patient_});
    add_row({{"Art:", type_}, {"Verordnungsnummer:", number_}});
    add_row({{"Ausgestellt:", issued_.refusing(bad_date)}, {"Gültig bis:", valid_until_.refusing(bad_date)}});
    add_row({{"ICD-10:", diagnosis_key_}, {"Diagnose:", diagnosis_}});
    add_row({{"Arzt:", doctor_}, {"IK:", doctor_ik_}});
    add_fields({{"Arzt-Adresse:", doctor_address_}});
    add_row({{"Genehmigt:", approved_}, {"Verbraucht:", used_}, {"Status:", state_}});
    add_fields({{"Notizen:", notes_}});
    fill();
    signal_stored().connect([this, on_saved] { on_saved(stored_.id); });
  }

 private:
  void fill() {
    const Prescription& prescription = stored_;
    patient_.set(prescription.patient_id);
    patient_.set_sensitive(prescription.id == 0);  // a stored prescription stays with its patient
    if (prescription.id) type_.select_stored(prescription.prescription_type, prescription.prescription_type);
    number_.set(prescription.prescription_number);
    issued_.set(prescription.issued_date);
    valid_until_.set(prescription.valid_until);
    diagnosis_key_.set(prescription.diagnosis_key);
    diagnosis_.set(prescription.diagnosis_text);
    doctor_.set(prescription.doctor_name);
    doctor_ik_.set(prescription.doctor_ik);
    doctor_address_.set(prescription.doctor_address);
    approved_.set(prescription.quantity_approved);
    used_.set(prescription.quantity_used);
    state_.select(prescription.status);
    notes_.set(prescription.notes);
  }

  Result<> store() override {
    stored_.id =
        take(business::prescriptions::save({.id = stored_.id,
                                            .patient_id = stored_.id ? stored_.patient_id : take(patient_.value()),
                                            .prescription_type = take(type_.value()),
                                            .prescription_number = number_.typed(),
                                            .issued_date = take(issued_.value()),
                                            .valid_until = take(valid_until_.value()),
                                            .diagnosis_key = diagnosis_key_.typed(),
                                            .diagnosis_text = diagnosis_.typed(),
                                            .doctor_name = doctor_.typed(),
                                            .doctor_ik = doctor_ik_.trimmed(),
                                            .doctor_address = doctor_address_.typed(),
                                            .quantity_approved = static_cast<std::int32_t>(take(approved_.value())),
                                            .quantity_used = static_cast<std::int32_t>(take(used_.value())),
                                            .status = take(state_.value()),
                                            .notes = notes_.typed()},
                                           stored_));
    return {};
  }

  Prescription stored_;
  person_field::PersonField patient_{"Patienten-ID", person_field::patients()};
  TextField number_{"", 20}, diagnosis_key_{"z.B. I10.0", 10}, diagnosis_;
  TextField doctor_, doctor_ik_{"", 12}, doctor_address_;
  Choice<std::string> type_{choices_of({"Häusliche Krankenpflege", "Medikament", "Verbandmittel", "Hilfsmittel",
                                        "Soziotherapie", "Betäubungsmittel (BtM)"})};
  DateField issued_{"TT.MM.JJJJ", DateForm::either}, valid_until_{"TT.MM.JJJJ", DateForm::either};
  SpinField approved_{0, 9999}, used_{0, 9999};
  Choice<PrescriptionStatus> state_{choices_of<PrescriptionStatus>()};
  NoteField notes_{3};
};

class ScanResult : public Dialog {
 public:
  ScanResult(Gtk::Widget* owner, const OCRResult& result, const Saved& on_created)
      : Dialog(owner, "OCR-Ergebnis", {600}), fields_(result.fields), on_created_(on_created) {
    const int percent = static_cast<int>(result.confidence * 100);
    status_.report(patient_.refill(), {}, {});
    text_.set(result.raw_text);
    text_.view().set_monospace();
    add({text(fmt::format("Erkannte Textfelder (Konfidenz: {}%)\n{}", percent, business::ocr::to_compare)),
         text(rich("<b>Erkannte Felder:</b>\nArzt: {}\nICD-10: {}\nRezept-Nr.: {}", fields_.doctor_name.value_or("—"),
                   fields_.icd10.value_or("—"), fields_.prescription_number.value_or("—"))),
         caption("Erkannter Text (zur Korrektur):", text_.view()), tall(text_), captioned("Patient:", patient_)});
    add_buttons({close_button("Verwerfen"), button("Verordnung anlegen", on(&ScanResult::create)).suggested()});
  }

 private:
  void create() {
    auto scanned = business::ocr::prescription_from(fields_, text_.typed(), base::dates::today());
    const auto id = std::move(scanned).and_then([&](Prescription prescription) {
      return patient_.value().and_then([&](std::int64_t patient) {
        prescription.patient_id = patient;
        return business::prescriptions::check_insured(text_.typed(), patient).and_then([&] {
          return business::prescriptions::save(prescription);
        });
      });
    });
    if (!status_.report(id, {}, {})) return;
    close();
    on_created_(*id);
  }

  business::ocr::PrescriptionOCRFields fields_;
  Saved on_created_;
  NoteField text_{12};
  patient_drop_down::PatientDropDown patient_{{"(bitte wählen)"}};
};

}  // namespace

void show_prescription_dialog(Gtk::Widget& owner, const Prescription& prescription, Saved on_saved) {
  windows::open<PrescriptionForm>(&owner, prescription, on_saved);
}

void show_ocr_result_dialog(Gtk::Widget& owner, const OCRResult& result, Saved on_created) {
  windows::open<ScanResult>(&owner, result, on_created);
}

}  // namespace ui::prescriptions
