#pragma once

#include <filesystem>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>

#include "base/result.h"
#include "models/prescription.h"

// Reads a picture of a paper prescription with the program `tesseract`. That takes seconds: it belongs on a worker.
namespace business::ocr {

struct PrescriptionOCRFields {
  std::optional<std::string> doctor_name;
  std::optional<std::string> icd10;
  std::optional<std::string> prescription_number;

  static PrescriptionOCRFields from_text(std::string_view text);
  static std::optional<std::string> extract_doctor_name(std::string_view text);
  static std::optional<std::string> extract_icd10(std::string_view text);
  static std::optional<std::string> extract_prescription_number(std::string_view text);
};

struct OCRResult {
  std::string raw_text;
  PrescriptionOCRFields fields;
  double confidence = 0;
};

// Whether the program runs well; an error where it cannot even be started.
base::Result<bool> check_tesseract_available();
base::Result<OCRResult> scan_prescription(const std::filesystem::path& picture, std::stop_token stop = {});

// How much the text looks like words, from 0 to 1.
double estimate_confidence(std::string_view text);

// A scan that looks sound may still have made "3-0-5-0" of "½-0-½-0".
inline constexpr char to_compare[] = "Bitte vergleichen Sie Dosierung und Datum mit dem Original.";

// The prescription that a scan stands for, with the text as a person has corrected it. It has no patient yet. None
// where there is no text.
base::Result<models::prescription::Prescription> prescription_from(const PrescriptionOCRFields& fields,
                                                                   std::string_view text, base::dates::Date today);

}  // namespace business::ocr
