#include "business/billing/datev_export.h"

#include <algorithm>
#include <array>
#include <functional>
#include <map>
#include <memory>
#include <set>

#include <fmt/format.h>
#include <glib.h>

#include "base/text.h"
#include "base/zip.h"
#include "business/billing/datev_columns.h"
#include "business/billing/invoice_recipient.h"
#include "db/config_db.h"

namespace business::datev_export {
namespace {

using base::dates::Date;
using base::dates::DateTime;
using base::text::replace_all;
using models::invoice::Invoice;
using models::patient::Patient;

constexpr int sachkontenlaenge = 4;
constexpr std::int64_t debitor_start = 10000, debtor_accounts = 60000;

struct Format {
  int category;
  const char* name;
  int version;
  const char* columns;
};
constexpr Format postings_format{21, "Buchungsstapel", 9, datev_columns::postings};
constexpr Format labels_format{20, "Kontenbeschriftungen", 2, datev_columns::account_labels};
constexpr Format debtors_format{16, "Debitoren/Kreditoren", 5, datev_columns::debtors};

struct Cell {
  const char* column;
  std::string value;
  enum { Text, Number } kind = Text;
};
using Row = std::vector<Cell>;

// The letter without its marks, for a name such as "Kılıç"; "?" where there is none.
char plain(char32_t character) {
  if (!g_unichar_isalpha(character)) return '?';
  // These have no marks of their own to lose.
  constexpr std::u32string_view own = U"ıĐđĦħŦŧ";
  if (const auto place = own.find(character); place != own.npos) return "iDdHhTt"[place];
  std::array<char, 7> letter{};
  g_unichar_to_utf8(character, letter.data());
  const std::unique_ptr<char, decltype(&g_free)> ascii(g_str_to_ascii(letter.data(), "C"), g_free);
  return *ascii;
}

std::string csv_quote(std::string text) { return '"' + replace_all(std::move(text), "\"", "\"\"") + '"'; }

std::string digits(Date day) { return replace_all(base::dates::format(day), "-", ""); }
std::string digits(DateTime moment) { return replace_all(base::dates::stamp(moment), "_", ""); }

// A batch lies within one year, which its postings' dates do not name. Other files have no invoices.
std::string build_header(const Format& format, const DatevSettings& settings, DateTime now,
                         const std::vector<Invoice>& by_day = {}) {
  const Date first = by_day.empty() ? base::dates::day_of(now) : by_day.front().created_on();
  const std::string period = by_day.empty() ? ";" : digits(first) + ";" + digits(by_day.back().created_on());
  const char* kind = format.category == postings_format.category ? R"("Pflegerechnungen";;1;0;0;"EUR")" : ";;;;0;";
  return fmt::format(R"("EXTF";700;{};{};{};{}000;;"EN";"kestrowandelin";;{};{};{};{};{};{};;;;;{};;;;)",
                     format.category, csv_quote(format.name), format.version, digits(now), settings.berater_nr,
                     settings.mandant_nr, digits(first.year() / 1 / 1), sachkontenlaenge, period, kind,
                     csv_quote(settings.skr));
}

std::string full_row(const std::vector<std::string>& columns, const Row& row) {
  std::vector<std::string> cells(columns.size(), csv_quote(""));
  for (const Cell& cell : row)
    cells.at(std::ranges::find(columns, cell.column) - columns.begin()) =
        cell.kind == Cell::Number ? cell.value : csv_quote(cell.value);
  return base::text::join(cells, ";");
}

std::string assemble_csv(const std::string& header, const Format& format, const std::vector<Row>& rows) {
  const auto columns = base::text::split(format.columns, ';');
  std::string text = header + "\r\n\"" + base::text::join(columns, "\";\"") + "\"\r\n";
  for (const Row& row : rows) text += full_row(columns, row) + "\r\n";
  return cp1252_encode(text);
}

std::string debtor_account(std::int64_t patient_id) {
  return fmt::to_string(debitor_start + (patient_id % debtor_accounts + debtor_accounts) % debtor_accounts);
}

const std::string& revenue_account(const Invoice& invoice, const DatevSettings& settings) {
  if (invoice.category == "SGB XI") return settings.konto_sgb_xi;
  return invoice.category == "SGB V" ? settings.konto_sgb_v : settings.konto_privat;
}

Row posting(const Invoice& invoice, const DatevSettings& settings) {
  const std::string day = replace_all(base::dates::shown(invoice.created_on()), ".", "");
  const std::string text = fmt::format("Rechnung {} {}", invoice.invoice_number, invoice.patient_name);
  return {
      {"Umsatz (ohne Soll/Haben-Kz)", replace_all(fmt::format("{:.2f}", invoice.total_amount), ".", ","), Cell::Number},
      {"Soll/Haben-Kennzeichen", "H"},  // it speaks of "Konto", and revenue is a credit
      {"Konto", revenue_account(invoice, settings)},
      {"Gegenkonto (ohne BU-Schlüssel)", debtor_account(invoice.patient_id)},
      {"Belegdatum", day.substr(0, 4)},
      {"Belegfeld 1", invoice.invoice_number},
      {"Buchungstext", base::text::first(base::text::trim(text), 60)},
      {"Beleginfo - Art 1", "Rechnungsnummer"},
      {"Beleginfo - Inhalt 1", invoice.invoice_number},
      {"Beleginfo - Art 2", "Rechnungsdatum"},
      {"Beleginfo - Inhalt 2", day},
      {"Beleginfo - Art 3", "Kostenträger"},
      {"Beleginfo - Inhalt 3", invoice.patient_insurance},
      {"Beleginfo - Art 4", "Abrechnungsart"},
      {"Beleginfo - Inhalt 4", invoice.category}};
}

std::string posting_batch(std::vector<Invoice> invoices, const DatevSettings& settings, DateTime now) {
  std::ranges::stable_sort(invoices, std::less(), &Invoice::created_on);
  std::vector<Row> rows;
  for (const Invoice& invoice : invoices) rows.push_back(posting(invoice, settings));
  return assemble_csv(build_header(postings_format, settings, now, invoices), postings_format, rows);
}

std::string account_labels(const std::vector<Invoice>& invoices, const std::vector<Patient>& patients,
                           const DatevSettings& settings, DateTime now) {
  std::set<std::string> labelled;
  std::vector<Row> rows;
  const auto label = [&](const std::string& account, const std::string& text) {
    if (labelled.insert(account).second)
      rows.push_back({{"Konto", account}, {"Kontenbeschriftung", text}, {"Sprach-ID", "de-DE"}});
  };
  for (const Invoice& invoice : invoices)
    label(revenue_account(invoice, settings), "Erlöse steuerfrei § 4 Nr. 16 UStG (Pflegeleistungen)");
  for (const Patient& patient : patients)
    label(debtor_account(patient.id), patient.last_name + " " + patient.first_name);
  return assemble_csv(build_header(labels_format, settings, now), labels_format, rows);
}

Row debtor(const Patient& patient) {
  const auto recipient = invoice_recipient::recipient_of(patient);
  const bool in_person = recipient.company.empty();
  const std::string initial = patient.first_name.empty() ? "" : base::text::first(patient.first_name, 1) + ".";
  return {{"Konto", debtor_account(patient.id)},
          {"Name (Adressatentyp Unternehmen)", recipient.company},
          {"Name (Adressatentyp natürl. Person)", in_person ? patient.last_name : ""},
          {"Vorname (Adressatentyp natürl. Person)", in_person ? patient.first_name : ""},
          {"Adressatentyp", in_person ? "1" : "2"},
          {"Kurzbezeichnung", base::text::first(patient.last_name + " " + initial, 15)},
          {"EU-Land", "DE"},
          {"Adressart", "STR"},
          {"Straße", recipient.street},
          {"Postleitzahl", recipient.postal_code},
          {"Ort", recipient.city},
          {"Land", "DE"},
          {"Kundennummer", fmt::to_string(patient.id)}};
}

std::string debtors(const std::vector<Patient>& patients, const DatevSettings& settings, DateTime now) {
  std::vector<Row> rows;
  for (const Patient& patient : patients) rows.push_back(debtor(patient));
  return assemble_csv(build_header(debtors_format, settings, now), debtors_format, rows);
}

}  // namespace

DatevSettings DatevSettings::read() {
  DatevSettings settings;
  const auto config = db::config_db::ConfigDb::open();
  if (!config) return settings;
  const auto stored = [&](const std::string& key) {
    return config->get("datev_" + key).value_or(std::nullopt).value_or("");
  };
  const auto adopt = [&](const char* key, std::string& setting, std::size_t shortest = 1,
                         std::size_t longest = SIZE_MAX) {
    const std::string value = stored(key);
    if (value.size() >= shortest && value.size() <= longest) setting = value;
  };
  adopt("berater_nr", settings.berater_nr, 4, 7);
  adopt("mandant_nr", settings.mandant_nr, 1, 5);
  if (stored("skr") == "03") settings.skr = "03";
  adopt("konto_sgb_xi", settings.konto_sgb_xi);
  adopt("konto_sgb_v", settings.konto_sgb_v);
  adopt("konto_privat", settings.konto_privat);
  return settings;
}

std::string export_datev_zip(std::vector<Invoice> invoices, const std::vector<Patient>& patients,
                             const DatevSettings& settings, DateTime now) {
  std::erase_if(invoices, std::not_fn(models::invoice::stands));
  std::vector<base::zip::Entry> files = {
      {"EXTF_Buchungsstapel.csv", posting_batch({}, settings, now)},
      {"EXTF_Kontenbeschriftungen.csv", account_labels(invoices, patients, settings, now)},
      {"EXTF_Kunden.csv", debtors(patients, settings, now)}};
  std::map<int, std::vector<Invoice>, std::greater<>> years;
  for (Invoice& invoice : invoices) years[int(invoice.created_on().year())].push_back(std::move(invoice));
  for (auto& [year, of_year] : years) {
    std::string batch = posting_batch(std::move(of_year), settings, now);
    if (year == years.begin()->first)
      files.front().bytes = std::move(batch);
    else
      files.push_back({fmt::format("EXTF_Buchungsstapel_{}.csv", year), std::move(batch)});
  }
  return base::zip::build_stored_zip(files, now);
}

std::string cp1252_encode(std::string_view text) {
  // From 0x80 on; five places have no character.
  constexpr std::u32string_view own = U"€?‚ƒ„…†‡ˆ‰Š‹Œ?Ž??‘’“”•–—˜™š›œ?žŸ";
  static_assert(own.size() == 32);
  const std::string sound = base::text::valid(text);
  std::string coded;
  for (const char* at = sound.c_str(); *at; at = g_utf8_next_char(at)) {
    const char32_t character = g_utf8_get_char(at);
    if (character < 0x80 || (character >= 0xA0 && character <= 0xFF))
      coded += static_cast<char>(character);
    else
      coded += own.find(character) == own.npos ? plain(character) : static_cast<char>(0x80 + own.find(character));
  }
  return coded;
}

}  // namespace business::datev_export
