#include "business/billing/dta_export.h"

#include <algorithm>
#include <functional>
#include <iterator>
#include <unordered_set>

#include <fmt/format.h>

#include "base/digits.h"
#include "base/numbers.h"
#include "base/text.h"
#include "business/billing/dta.h"
#include "db/care_service_db.h"
#include "db/dta_keys_db.h"
#include "db/patient_db.h"
#include "db/payer_db.h"
#include "db/with_store.h"

namespace business::dta_export {
namespace {

using base::Result;
using base::take;
using db::dta_keys_db::DTAKeyEntry;
using db::dta_keys_db::DTAKeysDb;
using namespace dta;

struct MonthData {
  std::vector<Patient> patients;
  std::vector<CareService> services;
};

Result<MonthData> read_month(date::year_month month) {
  return db::attempt([&] {
    return MonthData{take(db::with_store(&db::patient_db::PatientDb::get_all<Patient>)),
                     take(db::with_store(&db::care_service_db::CareServiceDb::get_between, month / 1,
                                         (month + date::months(1)) / 1))};
  });
}

std::string shown(date::year_month month) {
  return fmt::format("{}.{}", static_cast<unsigned>(month.month()), static_cast<int>(month.year()));
}

using Findings = std::vector<DTAValidationError>;

// What a patient lacks is found again with each of their services.
Findings each_once(Findings findings) {
  std::unordered_set<std::string> known;
  std::erase_if(findings, [&](const auto& finding) { return !known.insert(finding.message).second; });
  return findings;
}

// The errors first: there may be hundreds of warnings.
std::string lines_of(const Findings& findings) {
  std::string lines;
  for (const bool errors : {true, false})
    for (const auto& [message, is_error] : findings)
      if (is_error == errors) lines += fmt::format("{} {}\n", is_error ? "✗" : "!", message);
  return lines;
}

std::string database_error(const base::Error& error) { return "Datenbankfehler: " + error.text; }

// Payers who share an IK are one recipient, and any of them may hold the key.
Result<std::optional<DTAKeyEntry>> key_for(const std::string& ik, const std::vector<Payer>& payers) {
  return db::attempt([&]() -> std::optional<DTAKeyEntry> {
    const auto keys = take(DTAKeysDb::open());
    for (const bool active : {true, false})
      for (const Payer& payer : payers)
        if (payer.active == active && has_ik(payer, ik))
          if (auto key = take(keys.get_active_key_for_payer(payer.id))) return key;
    return std::nullopt;
  });
}

// The name of the file, or the log's words for why there is none.
Result<std::string> export_document(const DTADocument& document, date::year_month month,
                                    const std::vector<Payer>& payers) {
  const auto key = key_for(document.receiver_ik, payers);
  if (!key) return base::fail(database_error(key.error()));
  if (!*key) return base::fail(fmt::format("Kein aktiver Schlüssel für IK {}. Überspringe.", document.receiver_ik));
  const std::string name =
      fmt::format("DTA_{}_{}_{}_{}-{:02}.enc", document.receiver_ik, without_slashes(document.payer_name),
                  document.creation_date, static_cast<int>(month.year()), static_cast<unsigned>(month.month()));
  const auto written =
      check_file_name(name).and_then([&] { return encrypt_and_export(document, (*key)->public_key_pem, name); });
  if (!written) return base::fail("Fehler: " + written.error().text);
  return name;
}

}  // namespace

std::optional<date::year_month> month_from(std::string_view month, std::string_view year, base::dates::Date today) {
  const auto read = [](std::string_view typed, int usual) -> std::optional<int> {
    typed = base::text::trim(typed);
    return typed.empty() ? usual : base::numbers::parse<std::int32_t>(typed);
  };
  const auto month_number = read(month, static_cast<int>(static_cast<unsigned>(today.month())));
  const auto year_number = read(year, static_cast<int>(today.year()));
  if (!month_number || *month_number < 1 || *month_number > 12) return std::nullopt;
  if (!year_number || *year_number < 0 || *year_number >= 9999) return std::nullopt;
  return date::year(*year_number) / date::month(static_cast<unsigned>(*month_number));
}

std::string check(date::year_month month) {
  const auto payers = db::with_store(&db::payer_db::PayerDb::get_all);
  if (!payers) return database_error(payers.error()) + "\n";
  const auto data = read_month(month);
  if (!data) return database_error(data.error()) + "\n";
  std::string log = fmt::format("Prüfung für {} ...\n", shown(month));
  Findings findings = validate_payers(data->patients, data->services, *payers);
  std::ranges::move(validate_for_export(data->patients, data->services, *payers), std::back_inserter(findings));
  log += findings.empty() ? "Keine Fehler gefunden. Export bereit.\n" : lines_of(each_once(std::move(findings)));
  return log + fmt::format("{} Leistungen im Zeitraum gefunden.\n", data->services.size());
}

Outcome export_month(date::year_month month, std::string_view only_ik, const base::Progress& progress) {
  const auto payers = db::with_store(&db::payer_db::PayerDb::get_all);
  if (!payers) return {database_error(payers.error()) + "\n"};
  if (payers->empty()) return {"Keine Kostenträger angelegt. Bitte zuerst Kostenträger in der Verwaltung anlegen.\n"};
  const auto data = read_month(month);
  if (!data) return {database_error(data.error()) + "\n"};

  std::string log = fmt::format("Generiere DTA-Dokumente für {} ...\n", shown(month));
  Findings findings = validate_payers(data->patients, data->services, *payers);
  for (auto& finding : each_once(validate_for_export(data->patients, data->services, *payers)))
    if (finding.is_error) findings.push_back(std::move(finding));
  log += lines_of(findings);
  auto batch = generate_batch(data->patients, data->services, *payers, base::dates::today());
  std::string left_out;
  if (const std::string ik = base::digits::without_blanks(only_ik); !ik.empty()) {
    const auto others = std::erase_if(batch, [&](const DTADocument& other) { return other.receiver_ik != ik; });
    left_out = fmt::format(" Nur für IK {}, {} weitere(s) ausgelassen.", ik, others);
  }
  if (batch.empty()) return {log + fmt::format("Keine Leistungen für DTA-Export gefunden.{}\n", left_out)};
  log += fmt::format("{} DTA-Dokument(e) erstellt.{}\n", batch.size(), left_out);

  int exported = 0;
  int failed = 0;
  for (const DTADocument& document : batch) {
    if (progress.stopped()) break;
    progress.report(static_cast<std::size_t>(exported + failed), batch.size());
    const auto file = export_document(document, month, *payers);
    log += fmt::format("  - Kostenträger: {} (IK: {})\n    {}\n", document.payer_name, document.receiver_ik,
                       file ? "Exportiert: " + *file : file.error().text);
    ++(file ? exported : failed);
  }
  const int errors = failed + static_cast<int>(std::ranges::count_if(findings, &DTAValidationError::is_error));
  return {log + fmt::format("\nZusammenfassung: {} exportiert, {} Fehler\n", exported, errors), exported, errors};
}

std::vector<ExportedFile> exported_files() {
  std::vector<ExportedFile> files;
  std::error_code unreadable;
  for (std::filesystem::directory_iterator entry(".", unreadable), end; entry != end; entry.increment(unreadable)) {
    if (entry->path().extension() != ".enc") continue;
    ExportedFile& file = files.emplace_back(ExportedFile{base::text::valid(entry->path().filename().string())});
    if (const auto size = entry->file_size(unreadable); !unreadable) file.size = size;
  }
  std::ranges::sort(files, std::greater(), &ExportedFile::name);
  return files;
}

std::string without_slashes(std::string payer_name) { return base::text::replace_all(std::move(payer_name), "/", "_"); }

Result<> check_file_name(std::string_view name) {
  if (name.find('/') == name.npos && name.find('\0') == name.npos) return {};
  return base::fail(fmt::format("Der Dateiname {:?} enthält ein unzulässiges Zeichen.", name));
}

}  // namespace business::dta_export
