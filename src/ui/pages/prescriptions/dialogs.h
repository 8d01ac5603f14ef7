#pragma once

#include <cstdint>

#include <gtkmm.h>

#include "business/care/ocr.h"
#include "models/prescription.h"

namespace ui::prescriptions {

// Edits the prescription; one without an id is new. `on_saved` gets the id.
void show_prescription_dialog(Gtk::Widget& owner, const models::prescription::Prescription& prescription,
                              sigc::slot<void(std::int64_t)> on_saved);

// Offers to make a prescription of what was recognised.
void show_ocr_result_dialog(Gtk::Widget& owner, const business::ocr::OCRResult& result,
                            sigc::slot<void(std::int64_t)> on_created);

}  // namespace ui::prescriptions
