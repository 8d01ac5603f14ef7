#include "business/admin/data_import.h"

#include <algorithm>
#include <map>
#include <numeric>
#include <set>

#include <fmt/format.h>
#include <glib.h>

#include "base/digits.h"
#include "base/files.h"
#include "base/json.h"
#include "base/text.h"
#include "business/admin/data_export.h"
#include "db/patient_db.h"
#include "db/payer_db.h"
#include "db/restore_lock.h"
#include "db/staff_db.h"
#include "models/person.h"

using base::Failure;
using base::prefixed;
using base::Result;
using base::take;
using base::json::Json;
using business::data_export::EntityType;
using business::data_export::Kind;
using business::data_export::kinds;
using models::patient::Patient;
using models::payer::Payer;
using models::person::letters;
using models::staff::StaffMember;

namespace business::data_import {
namespace {

template <class Record>
Result<> add_to(std::vector<Record>& records, const Json& element) {
  return base::json::read<Record>(element).map([&](Record record) { records.push_back(std::move(record)); });
}

Result<> read_element(FullExport& document, std::string_view list, const Json& element) {
  const auto kind = std::ranges::find(kinds, list, &Kind::document_key);
  if (kind == kinds.end()) return {};
  const std::size_t number = ++document.found.counts.at(static_cast<std::size_t>(kind->type));
  const Result<> read = kind->type == EntityType::Patients ? add_to(document.patients, element)
                        : kind->type == EntityType::Staff  ? add_to(document.staff, element)
                        : kind->type == EntityType::Payers ? add_to(document.payers, element)
                                                           : kind->check(element);
  return read ? read : prefixed(fmt::format("{}, Eintrag {}: ", list, number), read);
}

// What is left of the document without the elements of its lists.
Result<> check_frame(const Json& frame) {
  for (const char* key : {"export_date", "version"}) {
    if (!frame.contains(key)) return base::fail(fmt::format("missing field `{}`", key));
    if (!frame[key].is_string()) return base::fail(fmt::format("{}: invalid type, expected a text", key));
  }
  for (const Kind& kind : kinds)
    if (frame.contains(kind.document_key) && !frame[kind.document_key].is_array())
      return base::fail(fmt::format("{}: invalid type, expected a list", kind.document_key));
  return {};
}

// What a record is called, and what it is recognised by.
struct Identity {
  enum class Name { tells_without_mark, tells_of_unknown_mark, tells_nothing };

  std::string description;
  std::string mark;  // empty where the record has none
  std::string name;
  Name trusted = Name::tells_without_mark;
};

// Old lists are written in capitals, and with blanks too many.
template <class Person>
std::string name_of(const Person& person) {
  return letters(person.first_name) + "\n" + letters(person.last_name);
}

Identity identity_of(const Patient& patient) {
  const bool has_birth_date = patient.birth_date != date::year(1) / 1 / 1;  // what the store makes of a missing one
  return {fmt::format("Patient {} {}", patient.first_name, patient.last_name), patient.sync_token.value_or(""),
          fmt::format("{}\n{}", name_of(patient), base::dates::format(patient.birth_date)),
          has_birth_date ? Identity::Name::tells_of_unknown_mark : Identity::Name::tells_nothing};
}
Identity identity_of(const StaffMember& member) {
  return {fmt::format("Mitarbeiter {} {}", member.first_name, member.last_name), member.sync_token.value_or(""),
          name_of(member)};
}
Identity identity_of(const Payer& payer) {
  return {"Kostenträger " + payer.name, base::digits::without_blanks(payer.ik_number),
          base::text::lower(base::text::trim(payer.name))};
}

template <class Record>
constexpr bool has_token = requires(Record record) {
  record.sync_token;
};

// The rows that records can conflict with. Two payers may share an IK number and two people a name: such records take
// their rows in turn, so that an overwrite does not put both into the first.
class Stored {
 public:
  template <class Record>
  explicit Stored(const std::vector<Record>& rows) {
    for (const Record& row : rows) {
      const Identity identity = identity_of(row);
      by_mark_[identity.mark].push_back({row.id, identity.name});
      by_name_[identity.name].push_back({row.id, identity.name});
    }
  }

  // Whoever makes a new record of a copied one copies its token, too. People marry, and birth dates are corrected, but
  // nobody gets another of both. Twins differ in one thing alone, and only the document that has both can tell.
  bool is_of_somebody_else(const Identity& record, bool repeated) const {
    const auto rows = by_mark_.find(record.mark);
    const auto parts = base::text::split(record.name, '\n');
    const auto is_other = [&](const Row& row) {
      const auto own = base::text::split(row.name, '\n');
      return std::ranges::count_if(parts, [&](const std::string& part) { return !std::ranges::count(own, part); }) >
             (repeated ? 0 : 1);
    };
    return !record.mark.empty() && rows != by_mark_.end() && std::ranges::all_of(rows->second, is_other);
  }

  std::optional<std::int64_t> claim(const Identity& record) {
    const bool known = !record.mark.empty() && by_mark_.contains(record.mark);
    if (!known && record.trusted == Identity::Name::tells_nothing) return std::nullopt;
    // Every stored patient has a token, so an installation that knows the same people has others for them.
    const bool unknown = !known && !record.mark.empty() && record.trusted == Identity::Name::tells_of_unknown_mark;
    auto& rows = record.mark.empty() || unknown ? by_name_[record.name] : by_mark_[record.mark];
    const auto best = std::ranges::min_element(
        rows, {}, [&](const Row& row) { return std::pair(row.name != record.name, claimed_.contains(row.id)); });
    if (best == rows.end() || (unknown && claimed_.contains(best->id))) return std::nullopt;
    claimed_.insert(best->id);
    return best->id;
  }

 private:
  struct Row {
    std::int64_t id;
    std::string name;
  };
  std::map<std::string, std::vector<Row>> by_mark_, by_name_;
  std::set<std::int64_t> claimed_;
};

// Names what a field is part of: half of one address and half of another is nobody's.
std::string_view whole_of(std::string_view field) {
  if (field == "street_number" || field == "postal_code" || field == "city") return "street";
  if (field == "insurance_company_id") return "insurance_name";
  if (field == "invoice_recipient_email") return field;
  for (const char* whole :
       {"health_billing", "care_billing", "invoice_recipient", "emergency_contact", "preferred_time"})
    if (field.starts_with(whole)) return whole;
  return field;
}

// Leaves what is stored of a patient wherever the record says nothing new.
void keep_known(Patient& record, const Patient& stored) {
  const auto is_empty = [](const Json& value) {
    return value.is_null() || (value.is_string() && base::text::trim(value.get<std::string>()).empty());
  };
  const auto differ = [](const Json& one, const Json& other) {
    if (!one.is_string() || !other.is_string()) return one != other;
    return !base::text::same_letters(base::text::trim(one.get<std::string>()),
                                     base::text::trim(other.get<std::string>()));
  };
  // A number without a name is not that of the contact who is known.
  if (is_empty(base::json::write(record.emergency_contact_name)) && stored.emergency_contact_name)
    record.emergency_contact_phone = record.emergency_contact_relation = std::nullopt;
  // The file has another address, say. A contact who is the same may have a new phone.
  std::set<std::string_view> others;
  base::for_each_field<Patient>([&](const auto& field) {
    const Json here = base::json::write(stored.*field.member), there = base::json::write(record.*field.member);
    const std::string_view name = field.name;
    const bool tells_whose = name != "emergency_contact_phone" && name != "emergency_contact_relation";
    if (tells_whose && !is_empty(here) && !is_empty(there) && differ(here, there)) others.insert(whole_of(name));
  });
  base::for_each_field<Patient>([&](const auto& field) {
    if (is_empty(base::json::write(record.*field.member)) && !others.contains(whole_of(field.name)))
      record.*field.member = stored.*field.member;
  });
}

// One call of `import_with_strategy`.
struct Import {
  ConflictStrategy strategy;
  const base::Progress& progress;
  std::size_t total = 0;
  std::size_t done = 0;
  ImportResult result;

  // The number of rows written.
  template <class Store, class Record>
  std::size_t write_all(Store& store, Stored stored, std::vector<Record> records) {
    std::size_t written = 0;
    std::multiset<std::string> tokens;
    if constexpr (has_token<Record>)
      for (const Record& record : records) tokens.insert(record.sync_token.value_or(""));
    for (Record& record : records) {
      if (progress.stopped()) throw Failure({"Abgebrochen"});
      Identity identity = identity_of(record);
      // A token stands for one person, even where a document repeats it.
      const bool repeated = !identity.mark.empty() && tokens.count(identity.mark) > 1;
      if (repeated) stored = Stored(take(store.get_all()));
      if (has_token<Record> && stored.is_of_somebody_else(identity, repeated)) identity.mark.clear();
      const std::optional<std::int64_t> row = stored.claim(identity);
      if constexpr (has_token<Record>) {
        if (row || identity.mark.empty()) record.sync_token.reset();
      }
      if (!row || strategy == ConflictStrategy::AlwaysInsert) {
        const auto inserted = store.insert(record);
        written += note(inserted.has_value(), result.created, identity, inserted ? "" : inserted.error().text);
      } else if (strategy == ConflictStrategy::Overwrite) {
        record.id = *row;
        const auto here = store.get_by_id(*row);
        const bool newer = here && *here && (*here)->updated_at > record.updated_at;
        // Another installation, which has tokens of its own, may know less of a patient.
        if constexpr (std::is_same_v<Record, Patient>)
          if (here && *here && (identity.mark.empty() || (*here)->sync_token != identity.mark))
            keep_known(record, **here);
        written += note(!newer && store.update(record).value_or(0) > 0, result.updated, identity,
                        newer ? "hier später geändert als in der Datei und deshalb nicht überschrieben"
                              : "konnte nicht aktualisiert werden");
      }
      progress.report(++done, total);
    }
    return written;
  }

  bool note(bool written, std::vector<std::string>& list, const Identity& record, const std::string& otherwise) {
    if (written) {
      list.push_back(record.description);
    } else {
      result.notes.push_back(record.description + ": " + otherwise);
      ++result.failed;
    }
    return written;
  }
};

template <class Store>
std::pair<Store, Stored> open_with_rows(const char* prefix) {
  Store store = take(Store::open(), prefix);
  Stored rows(take(store.get_all(), prefix));
  return {std::move(store), std::move(rows)};
}

std::string lines(const char* sign, const std::vector<std::string>& entries) {
  std::string text;
  for (const std::string& entry : entries) text += fmt::format("  {} {}\n", sign, entry);
  return text;
}

}  // namespace

Result<FullExport> DataImporter::load_export(const std::filesystem::path& path, const base::Progress& progress) {
  return db::attempt([&] {
    const std::string text = take(base::files::read(path), "Datei lesen: ");
    if (!g_utf8_validate_len(text.data(), text.size(), nullptr))
      throw Failure({"Datei lesen: Die Datei ist kein Text in UTF-8"});
    FullExport document;
    const auto use = [&](std::string_view list, const Json& element) {
      return progress.stopped() ? base::fail("Abgebrochen") : read_element(document, list, element);
    };
    take(base::json::parse_lists(text, use).and_then(check_frame), "JSON parsen: ");
    return document;
  });
}

Result<ImportPreview> DataImporter::preview(const std::filesystem::path& path, const base::Progress& progress) {
  return load_export(path, progress).map([](const FullExport& document) { return document.found; });
}

Result<ImportResult> DataImporter::import_with_strategy(const std::filesystem::path& path, ConflictStrategy strategy,
                                                        const base::Progress& progress) {
  return db::attempt([&] {
    const auto held = take(db::restore_lock::keep_restores_out());
    FullExport document = take(load_export(path, progress));
    auto [patients, stored_patients] = open_with_rows<db::patient_db::PatientDb>("Patient-DB: ");
    auto [staff, stored_staff] = open_with_rows<db::staff_db::StaffDb>("Mitarbeiter-DB: ");
    auto [payers, stored_payers] = open_with_rows<db::payer_db::PayerDb>("Kostenträger-DB: ");

    Import run{strategy, progress, document.patients.size() + document.staff.size() + document.payers.size()};
    ImportResult& result = run.result;
    result.patients_written = run.write_all(patients, std::move(stored_patients), std::move(document.patients));
    result.staff_written = run.write_all(staff, std::move(stored_staff), std::move(document.staff));
    result.payers_written = run.write_all(payers, std::move(stored_payers), std::move(document.payers));
    if (const std::size_t others = document.found.total() - run.total)
      result.notes.push_back(fmt::format("{} weitere Datensätze übersprungen (Vollimport in Entwicklung).", others));
    return result;
  });
}

std::size_t ImportPreview::total() const { return std::reduce(counts.begin(), counts.end()); }

std::vector<std::string> ImportPreview::summary_lines() const {
  if (total() == 0) return {"Keine Datensätze"};
  std::vector<std::string> summary;
  for (std::size_t kind = 0; kind < counts.size(); ++kind)
    if (counts[kind] > 0) summary.push_back(fmt::format("{} {}", counts[kind], kinds[kind].counted_as));
  return summary;
}

std::string ImportPreview::report() const {
  return fmt::format("Gefundene Datensätze:\n{}\nGesamt: {} Datensätze", lines("•", summary_lines()), total());
}

std::string ImportResult::report() const {
  if (created.empty() && updated.empty() && notes.empty())
    return "Keine neuen Datensätze (alle bereits vorhanden oder übersprungen).";
  std::string text = "Import abgeschlossen.\n\nNeu angelegt:\n" + lines("+", created);
  if (!updated.empty()) text += "\nAktualisiert:\n" + lines("*", updated);
  if (!notes.empty()) text += fmt::format("\nHinweise/Fehler ({}):\n{}", notes.size(), lines("!", notes));
  return text;
}

}  // namespace business::data_import
