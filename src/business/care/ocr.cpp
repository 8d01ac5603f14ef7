#include "business/care/ocr.h"

#include <algorithm>
#include <initializer_list>
#include <vector>

#include <fmt/format.h>
#include <gio/gio.h>

#include "base/text.h"

namespace business::ocr {
namespace {

using base::text::trim;

struct Run {
  bool succeeded;
  std::string output;
  std::string errors;
};

std::string text_of(GBytes* bytes) {
  gsize size = 0;
  const auto* data = static_cast<const char*>(g_bytes_get_data(bytes, &size));
  return base::text::valid({data, size});
}

base::Result<Run> run_tesseract(std::vector<const char*> arguments, std::stop_token stop = {}) {
  arguments.insert(arguments.begin(), "tesseract");
  arguments.push_back(nullptr);
  g_autoptr(GSubprocessLauncher) launcher = g_subprocess_launcher_new(
      static_cast<GSubprocessFlags>(G_SUBPROCESS_FLAGS_STDOUT_PIPE | G_SUBPROCESS_FLAGS_STDERR_PIPE));
  // Its threads gain little on one page, and wait for each other for minutes on a busy machine.
  g_subprocess_launcher_setenv(launcher, "OMP_THREAD_LIMIT", "1", false);
  g_autoptr(GError) error = nullptr;
  g_autoptr(GSubprocess) process = g_subprocess_launcher_spawnv(launcher, arguments.data(), &error);
  if (!process) return base::fail(error->message);
  const std::stop_callback end_it(stop, [&] { g_subprocess_force_exit(process); });
  g_autoptr(GBytes) output = nullptr;
  g_autoptr(GBytes) errors = nullptr;
  if (!g_subprocess_communicate(process, nullptr, nullptr, &output, &errors, &error)) return base::fail(error->message);
  return Run{g_subprocess_get_successful(process) != 0, text_of(output), text_of(errors)};
}

bool mentions(const std::string& line, std::initializer_list<const char*> words) {
  const std::string lower = base::text::lower(line);
  return std::ranges::any_of(words, [&](const char* word) { return lower.find(word) != lower.npos; });
}

bool is_digit(char byte) { return g_ascii_isdigit(byte); }

}  // namespace

PrescriptionOCRFields PrescriptionOCRFields::from_text(std::string_view text) {
  return {extract_doctor_name(text), extract_icd10(text), extract_prescription_number(text)};
}

std::optional<std::string> PrescriptionOCRFields::extract_doctor_name(std::string_view text) {
  constexpr std::size_t longest = 99;
  if (const std::size_t title = text.find("Dr."); title != text.npos) {
    const std::string_view name = trim(text.substr(title, text.find('\n', title) - title));
    if (name.size() <= longest) return std::string(name);
  }
  for (const std::string& line : base::text::split(text, '\n')) {
    if (mentions(line, {"arzt", "ärzt"}) && trim(line).size() <= longest) return std::string(trim(line));
  }
  return std::nullopt;
}

std::optional<std::string> PrescriptionOCRFields::extract_icd10(std::string_view text) {
  // A code is plain ASCII, so its bytes are its characters. A letter before more digits begins another number, such as
  // the patient's with the insurer.
  for (std::size_t at = 0; at + 3 < text.size(); ++at) {
    if (!g_ascii_isupper(text[at]) || !is_digit(text[at + 1]) || !is_digit(text[at + 2]) || is_digit(text[at + 3]))
      continue;
    const std::string_view code = text.substr(at, 7);
    return std::string(code.begin(),
                       std::ranges::find_if(code, [](char c) { return !g_ascii_isalnum(c) && c != '.'; }));
  }
  return std::nullopt;
}

std::optional<std::string> PrescriptionOCRFields::extract_prescription_number(std::string_view text) {
  for (const std::string& line : base::text::split(text, '\n')) {
    if (!mentions(line, {"verordnungsnummer", "rezept-nr", "rezeptnr", "vn "})) continue;
    std::string digits;
    std::ranges::copy_if(line, std::back_inserter(digits), is_digit);
    return digits.size() >= 4 ? digits : std::string(trim(line));
  }
  return std::nullopt;
}

double estimate_confidence(std::string_view text) {
  const std::string sound = base::text::valid(text);
  double words = 0, capitals = 0, bytes = 0;
  bool in_word = false;
  for (const char* at = sound.c_str(); *at; at = g_utf8_next_char(at)) {
    const gunichar character = g_utf8_get_char(at);
    const bool was_in_word = std::exchange(in_word, !g_unichar_isspace(character));
    if (!in_word) continue;
    bytes += g_unichar_to_utf8(character, nullptr);
    if (was_in_word) continue;
    ++words;
    if (g_unichar_isupper(character)) ++capitals;
  }
  if (words == 0) return 0;
  const double average = bytes / words;
  return (average > 3 && average < 15 ? 0.40 : 0.15) + (capitals / words > 0.2 ? 0.45 : 0.25);
}

base::Result<bool> check_tesseract_available() { return run_tesseract({"--version"}).map(&Run::succeeded); }

base::Result<OCRResult> scan_prescription(const std::filesystem::path& picture, std::stop_token stop) {
  // Absolute, so that no file name is taken for an option.
  std::error_code unreachable;
  const auto file = std::filesystem::absolute(picture, unreachable);
  if (!std::filesystem::exists(file, unreachable))
    return base::fail("Datei nicht gefunden: " + base::text::valid(picture.string()));
  const auto available = check_tesseract_available();
  if (!available) return base::fail("Tesseract-Fehler: " + available.error().text);
  if (!*available)
    return base::fail(
        "Tesseract OCR ist nicht installiert.\nInstallieren Sie es mit:\n"
        "sudo apt install tesseract-ocr tesseract-ocr-deu\noder:\nsudo pacman -S tesseract tesseract-data-deu");

  const auto run = run_tesseract({file.c_str(), "stdout", "-l", "deu+fra", "--psm", "4"}, stop);
  if (!run) return base::fail("Fehler beim Ausführen von Tesseract: " + run.error().text);
  if (!run->succeeded) return base::fail("Tesseract-Fehler: " + run->errors);
  return OCRResult{std::string(trim(run->output)), PrescriptionOCRFields::from_text(run->output),
                   estimate_confidence(run->output)};
}

base::Result<models::prescription::Prescription> prescription_from(const PrescriptionOCRFields& fields,
                                                                   std::string_view text, base::dates::Date today) {
  if (trim(text).empty()) return base::fail("Ohne erkannten Text wird keine Verordnung angelegt.");
  return models::prescription::Prescription{.prescription_type = "Medikament",
                                            .prescription_number = fields.prescription_number.value_or(""),
                                            .issued_date = today,
                                            .valid_until = base::dates::days_after(today, 28),
                                            .diagnosis_key = fields.icd10.value_or(""),
                                            .doctor_name = fields.doctor_name.value_or(""),
                                            .quantity_approved = 1,
                                            .notes = fmt::format("{}\nOCR-Scan: {}", to_compare, trim(text))};
}

}  // namespace business::ocr
