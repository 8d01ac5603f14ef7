#include "business/telematics/medication_service.h"

#include <algorithm>
#include <array>
#include <functional>
#include <map>

#include "base/digits.h"
#include "base/stamp.h"
#include "base/text.h"
#include "business/telematics/epa_fhir.h"
#include "business/telematics/fhir.h"
#include "db/patient_db.h"
#include "db/with_store.h"
#include "models/card_number.h"
#include "models/person.h"

namespace business::medication_service {
namespace {

namespace text = base::text;
namespace card_number = models::card_number;
using base::fail;
using base::take;
using base::json::member;
using base::json::text_of;
using db::patient_db::PatientDb;
using fhir::Json;
using fhir::list_of;
using models::patient::Patient;
using ti_abstraction::EpaDocument;

constexpr char pzn_system[] = "http://fhir.de/CodeSystem/bfarm/pzn";
// Only names the two profiles; nothing is fetched from there.
constexpr char profile_host[] = "https://fhir.kestrowandelin.invalid";

constexpr std::array columns{&MedicationEntry::pzn,       &MedicationEntry::name, &MedicationEntry::dosage,
                             &MedicationEntry::status,    &MedicationEntry::from, &MedicationEntry::to,
                             &MedicationEntry::prescriber};

std::string type_of(Kind kind) { return kind == Kind::plan ? "eMP" : "eML"; }
std::string profile_of(Kind kind) { return fmt::format("{}/fhir/StructureDefinition/{}", profile_host, type_of(kind)); }

bool is_pzn(std::string_view digits) { return digits.size() == 8 && base::digits::only(digits); }

// A dosage that has codes and numbers in place of a text: "morgens 1 Tablette".
std::string spelled_out(const Json& dosage) {
  static const std::map<std::string, const char*> words{
      {"MORN", "morgens"},  {"NOON", "mittags"},  {"EVE", "abends"},      {"NIGHT", "zur Nacht"}, {"mon", "montags"},
      {"tue", "dienstags"}, {"wed", "mittwochs"}, {"thu", "donnerstags"}, {"fri", "freitags"},    {"sat", "samstags"},
      {"sun", "sonntags"},  {"h", "Stunde(n)"},   {"d", "Tag(en)"},       {"wk", "Woche(n)"},     {"mo", "Monat(en)"}};
  constexpr std::pair<std::string_view, const char*> parts[] = {{"/timing/repeat/when/", "{}"},
                                                                {"/timing/repeat/dayOfWeek/", "{}"},
                                                                {"/timing/repeat/timeOfDay/", "{} Uhr"},
                                                                {"/timing/repeat/frequency", "{}x"},
                                                                {"/timing/repeat/periodUnit", "{}"},
                                                                {"/timing/repeat/period", "in {}"},
                                                                {"/doseAndRate/0/doseQuantity/value", "{}"},
                                                                {"/doseAndRate/0/doseQuantity/unit", "{}"},
                                                                {"/doseAndRate/0/doseQuantity/", ""},  // its codes
                                                                {"/asNeededBoolean", "bei Bedarf"},
                                                                {"/patientInstruction", "{}"},
                                                                {"/sequence", ""},
                                                                {"/text", ""}};
  std::vector<std::string> said;
  bool whole = true;
  const Json leaves = dosage.flatten();
  for (const auto& [path, value] : leaves.items()) {
    if (value.is_null() || value == false) continue;
    const auto part = std::ranges::find_if(parts, [&path = path](const auto& each) {
      return each.first.ends_with('/') ? path.starts_with(each.first) : path == each.first;
    });
    if (part == std::end(parts)) {
      whole = false;
      continue;
    }
    std::string word = value.is_string() ? value.get<std::string>() : text::replace_all(value.dump(), ".", ",");
    if (const auto known = words.find(word); known != words.end()) word = known->second;
    said.push_back(fmt::format(fmt::runtime(part->second), word));
  }
  std::erase(said, "");
  if (!whole) said.push_back("(weitere Angaben in der ePA)");
  return text::join(said, " ");
}

// All that the resource says about taking the medicine: the lines that people edit have no other place for it.
std::string dosage_in(const Json& resource) {
  std::vector<std::string> texts;
  for (const char* name : {"dosage", "dosageInstruction", "note"})  // the second is a prescription's
    if (const Json& list = member(resource, name); list.is_array())
      for (const Json& each : list) {
        texts.push_back(text_of(each, "text"));
        if (texts.back().empty() && each.is_object() && name != std::string_view("note"))
          texts.back() = spelled_out(each);
      }
  std::erase(texts, "");
  return text::join(texts, ", ");
}

std::string pzn_in(const Json& codings) {
  if (codings.is_array())
    for (const Json& coding : codings)
      if (text_of(coding, "system") == pzn_system) return text_of(coding, "code");
  return "";
}

MedicationEntry read_line(std::string_view line) {
  std::vector<std::string> parts = text::split(line, '|');
  parts.resize(columns.size());
  MedicationEntry entry;
  for (std::size_t column = 0; column < columns.size(); ++column) entry.*columns[column] = text::trim(parts[column]);
  return entry;
}

MedicationEntry read_entry(const Json& resource) {
  const Json& medicine = member(
      resource, resource.contains("medicationCodeableConcept") ? "medicationCodeableConcept" : "medicationReference");
  const Json& period = member(resource, "effectivePeriod");
  return {
      .name = text_of(medicine, "text"),
      .pzn = pzn_in(member(medicine, "coding")),
      .dosage = dosage_in(resource),
      .status = member(resource, "status").is_string() ? text_of(resource, "status") : "active",
      .from = resource.contains("effectivePeriod") ? text_of(period, "start") : text_of(resource, "effectiveDateTime"),
      .to = text_of(period, "end"),
      .prescriber = text_of(member(resource, "informationSource"), "display")};
}

bool holds_medication(const EpaDocument& document) {
  const std::string type = text::lower(document.document_type);
  const auto noted = document.metadata.find("documentType");
  return std::ranges::any_of(std::array{"emp", "eml"}, [&](const char* kind) {
    return type.find(kind) != type.npos || (noted != document.metadata.end() && text::lower(noted->second) == kind);
  });
}

// The doctor has taken it back, so nobody may take the medicine because of it.
bool withdrawn(const models::ti::ERezeptRecord& prescription) {
  constexpr std::array words{"cancelled", "canceled",  "stopped",  "entered-in-error",
                             "revoked",   "storniert", "gelöscht", "widerrufen"};
  return std::ranges::count(words, text::lower(text::trim(prescription.status))) > 0;
}

// Nobody where only the gateway knows the number.
std::optional<Patient> patient_with(const std::string& number) {
  const auto named = take(db::with_store(&PatientDb::by_number, number));
  return named ? take(db::with_store(&PatientDb::get_by_id, named->id)) : std::nullopt;
}

std::string insurance_number(std::string_view written) { return text::lower(base::digits::without_blanks(written)); }

// One word of the first name and one of the last are enough: titles and further names are often left out. Practices
// without umlauts write "Koehler".
bool may_be_named(const std::string& written, const Patient& patient) {
  const auto words = [](const std::string& name) {
    std::string plain = models::person::letters(name);
    for (const char* vowel : {"a", "o", "u"}) plain = text::replace_all(plain, vowel + std::string("e"), vowel);
    return text::listed(plain, ' ');
  };
  const auto known = words(written);
  return known.empty() || std::ranges::all_of(std::array{patient.first_name, patient.last_name}, [&](const auto& part) {
           const auto own = words(part);
           return own.empty() || std::ranges::find_first_of(own, known) != own.end();
         });
}

// Earlier documents were filed under whatever was typed, with its blanks.
std::vector<std::string> numbers_of(const Patient& patient, const std::string& typed) {
  std::vector<std::string> numbers = take(db::with_store(&PatientDb::insurance_numbers, patient.id));
  for (const std::string& other : {std::string(text::trim(typed)), std::to_string(patient.id)})
    if (std::ranges::find(numbers, other) == numbers.end()) numbers.push_back(other);
  return numbers;
}

// Some gateways file a patient's documents under one of his numbers only, and do not know the others.
std::vector<EpaDocument> documents_under(const KonnektorAdapter& adapter, const std::vector<std::string>& numbers) {
  constexpr int not_a_number = 400, not_found = 404;
  std::vector<EpaDocument> documents;
  std::size_t unknown = 0;
  for (const std::string& number : numbers) {
    auto found = adapter.query_epa_documents(number);
    const bool refused = !found && (found.error().code == not_a_number || found.error().code == not_found);
    if (refused && ++unknown < numbers.size()) continue;
    std::ranges::move(take(std::move(found), "ePA-Abfrage: "), std::back_inserter(documents));
  }
  return documents;
}

// The health card numbers of whoever the document is about: the one that it is filed under, and those that it holds.
std::vector<std::string> insured_in(const EpaDocument& document) {
  std::vector<std::string> numbers{document.patient_id};
  const Json bundle = base::json::parse(document.content).value_or(nullptr);
  for (const Json& entry : member(bundle, "entry"))
    if (const Json& resource = member(entry, "resource"); text_of(resource, "resourceType") == "Patient")
      for (const Json& identifier : member(resource, "identifier"))
        if (text_of(identifier, "system").ends_with("/kvid-10")) numbers.push_back(text_of(identifier, "value"));
  std::erase_if(numbers, std::not_fn(card_number::has_form));
  return numbers;
}

// A time that cannot be read is older than any other.
base::dates::Instant uploaded(const EpaDocument& document) {
  for (const char* missing : {"", "Z", "T00:00:00Z"})
    if (const auto moment = base::dates::parse_instant(document.uploaded_at + missing)) return *moment;
  return base::dates::Instant::min();
}

Result<std::string> upload(const KonnektorAdapter& adapter, const std::string& number, const Entries& entries,
                           Kind kind) {
  if (text::trim(number).empty()) return fail("Bitte Patienten-ID eingeben.");
  const auto patient = db::attempt([&] { return patient_with(number); });
  if (!patient) return fail(patient.error().text);
  const std::string patient_id = *patient ? std::to_string((*patient)->id) : number;
  const auto content = build_bundle(patient_id, entries, kind).map(base::json::pretty);
  if (!content) return content;
  // A list has only the limit of the back end.
  if (const auto fits = epa_fhir::validate_size(*content); !fits && kind == Kind::plan) return fail(fits.error().text);
  return adapter.upload_epa_document(
      patient_id, type_of(kind), *content,
      {{"mimeType", fhir::mime_type}, {"profile", profile_of(kind)}, {"documentType", type_of(kind)}});
}

}  // namespace

Result<> MedicationEntry::validate() const {
  if (text::trim(name).empty()) return fail("Arzneimittelname fehlt");
  if (!pzn.empty() && !is_pzn(pzn)) return fail(fmt::format("PZN '{}' ist keine 8-stellige Nummer", pzn));
  return {};
}

Json MedicationEntry::as_fhir() const {
  const Json coding = pzn.empty() ? Json::array() : list_of({{"system", pzn_system}, {"code", pzn}});
  Json statement = {{"resourceType", "MedicationStatement"},
                    {"status", status.empty() ? "active" : status},
                    {"medicationCodeableConcept", {{"coding", coding}, {"text", name}}},
                    {"dosage", list_of({{"text", dosage}})}};
  if (!from.empty()) statement["effectivePeriod"]["start"] = from;
  if (!to.empty()) statement["effectivePeriod"]["end"] = to;
  if (!prescriber.empty()) statement["informationSource"]["display"] = prescriber;
  if (!note.empty()) statement["note"] = list_of({{"text", note}});
  return base::json::sorted(std::move(statement));
}

MedicationEntry from_erezept(const models::ti::ERezeptRecord& prescription) {
  constexpr std::string_view dash = " — ";
  const std::string_view whole = prescription.medication;
  const std::size_t at = whole.find(dash);
  const std::string_view front = text::trim(whole.substr(0, at));
  const std::string_view rest = at == whole.npos ? "" : whole.substr(at + dash.size());
  return {.name = std::string(text::trim(is_pzn(front) ? rest : whole)),
          .pzn = std::string(is_pzn(front) ? front : ""),
          .dosage = prescription.dosage,
          .status = "active",
          .from = prescription.issued_date,  // its last day is that for redeeming it, not that of the treatment
          .prescriber = prescription.doctor_name,
          .note = "Rezept-ID: " + prescription.prescription_id};
}

Result<Entries> parse_entries(std::string_view lines) {
  Entries entries;
  int number = 0;
  for (const std::string& typed : text::split(lines, '\n')) {
    ++number;
    const std::string_view line = text::trim(typed);
    if (line.empty() || line.starts_with('#')) continue;
    if (line.find('|') == line.npos)
      return fail(fmt::format("Zeile {}: erwartet mindestens 'PZN | Name' (PZN darf leer sein)", number));
    const MedicationEntry& entry = entries.emplace_back(read_line(line));
    if (const auto valid = entry.validate(); !valid)
      return fail(fmt::format("Zeile {}: {}", number, valid.error().text));
  }
  return entries;
}

std::string write_entries(const Entries& entries) {
  std::vector<std::string> lines;
  for (const MedicationEntry& entry : entries) {
    std::vector<std::string> fields;
    for (const auto column : columns) {
      std::string field = text::replace_all(text::valid(entry.*column), "|", "/");
      for (const char* line_break : {"\r\n", "\n", "\r", "\u2028", "\u2029"})
        field = text::replace_all(std::move(field), line_break, " ");
      fields.push_back(std::move(field));
    }
    lines.push_back(text::join(fields, " | "));
  }
  return text::join(lines, "\n");
}

std::string add_entries(std::string_view lines, const Entries& entries) {
  const auto typed = text::split(lines, '\n');
  std::string all(text::trim(lines).empty() ? "" : lines);
  for (const MedicationEntry& entry : entries) {
    const std::string line = write_entries({entry});
    const auto says_the_same = [added = read_line(line)](std::string_view other) {
      const MedicationEntry there = read_line(other);
      return there.pzn == added.pzn && there.dosage == added.dosage && (!added.pzn.empty() || there.name == added.name);
    };
    if (std::ranges::any_of(typed, says_the_same)) continue;
    if (!all.empty() && !all.ends_with('\n')) all += '\n';
    all += line;
  }
  return all;
}

Result<Json> build_bundle(const std::string& patient_id, const Entries& entries, Kind kind) {
  const std::string now = base::stamp::now();
  std::vector<Json> resources;
  resources.push_back({{"resourceType", "Patient"},
                       {"id", fhir::patient_resource_id(patient_id)},
                       {"identifier", list_of({{"system", "urn:kx:patient-id"}, {"value", patient_id}})}});
  if (kind == Kind::plan) {
    const Json section = {{"title", "Medikation"}, {"entry", Json::array_t(entries.size(), Json::object())}};
    resources.push_back(fhir::composition("Elektronischer Medikationsplan", patient_id, now, list_of(section)));
  }
  for (const MedicationEntry& entry : entries) {
    if (const auto valid = entry.validate(); !valid) return fail(valid.error().text);
    resources.push_back(entry.as_fhir());
  }
  return fhir::collection(std::move(resources), now, profile_of(kind));
}

Result<Entries> parse_epa_document(std::string_view content) {
  const auto bundle = base::json::parse(content);
  if (!bundle) return fail("ePA-Medikationsdokument kein JSON: " + bundle.error().text);
  if (text_of(*bundle, "resourceType") != "Bundle") return fail("Kein FHIR-Bundle");
  if (!member(*bundle, "entry").is_array()) return fail("Bundle enthält keine Einträge");
  Entries entries;
  for (const Json& element : member(*bundle, "entry")) {
    const Json& resource = member(element, "resource");
    const std::string type = text_of(resource, "resourceType");
    if (type == "MedicationStatement" || type == "MedicationRequest") entries.push_back(read_entry(resource));
  }
  return entries;
}

Result<std::string> upload_plan(const KonnektorAdapter& adapter, const std::string& number, const Entries& entries) {
  return upload(adapter, number, entries, Kind::plan);
}

Result<std::string> upload_list(const KonnektorAdapter& adapter, const std::string& number, const Entries& entries) {
  return upload(adapter, number, entries, Kind::list);
}

Result<Entries> load_prescribed(const KonnektorAdapter& adapter, std::int64_t patient_id) {
  return db::attempt([&] {
    auto prescriptions = take(adapter.query_erezept(patient_id), "eRezept-Abfrage: ");
    std::erase_if(prescriptions, withdrawn);
    if (prescriptions.empty()) throw base::Failure({"Keine eRezepte für diese Patienten-ID gefunden."});
    const auto patient = take(db::with_store(&PatientDb::get_by_id, patient_id));
    const std::string own = patient ? insurance_number(patient->insurance_id) : "";
    Entries entries;
    for (const auto& prescription : prescriptions) {
      const std::string named = insurance_number(prescription.patient_insurance_id);
      // Private patients are often kept under their contract's number, and prescribed for under their health card's.
      const bool comparable =
          !own.empty() && !named.empty() &&
          (card_number::has_form(own) == card_number::has_form(named) || text::trim(prescription.patient_name).empty());
      if (comparable && named != own)
        throw base::Failure(
            {fmt::format("Nicht übernommen: Die eRezepte gehören zu einer anderen Versichertennummer "
                         "({}, nicht {}).",
                         prescription.patient_insurance_id, patient->insurance_id)});
      if (!comparable && patient && !may_be_named(prescription.patient_name, *patient))
        throw base::Failure({fmt::format("Nicht übernommen: Ein eRezept nennt einen anderen Patienten ({}, nicht {}).",
                                         prescription.patient_name, models::person::full_name(*patient))});
      entries.push_back(from_erezept(prescription));
    }
    return entries;
  });
}

Result<Entries> load_latest(const KonnektorAdapter& adapter, const std::string& number) {
  return db::attempt([&] {
    const auto patient = patient_with(number);
    const auto own = patient ? numbers_of(*patient, number) : std::vector{number};
    const auto documents = documents_under(adapter, own);
    const auto card = std::ranges::find_if(own, card_number::has_form);
    const auto is_strange = [&](const std::string& named) {
      return card != own.end() && insurance_number(named) != insurance_number(*card);
    };
    const EpaDocument* latest = nullptr;
    std::string refused = "Kein eMP/eML-Dokument in der ePA gefunden.";
    for (const EpaDocument& document : documents) {
      if (!holds_medication(document)) continue;
      const auto owner = patient_with(document.patient_id);
      const auto insured = insured_in(document);
      if (owner && !(patient && owner->id == patient->id))
        refused = fmt::format("Nicht übernommen: Das Dokument gehört zu einem anderen Patienten (Nr. {}).", owner->id);
      else if (const auto stranger = std::ranges::find_if(insured, is_strange); stranger != insured.end())
        refused =
            fmt::format("Nicht übernommen: Das Dokument gehört zu einer anderen Versichertennummer ({}, nicht {}).",
                        *stranger, *card);
      else if (!latest || uploaded(document) >= uploaded(*latest))
        latest = &document;
    }
    if (!latest) throw base::Failure({refused});
    const Entries entries = take(parse_epa_document(latest->content), "Parsen: ");
    if (entries.empty()) throw base::Failure({"ePA-Dokument enthält keine Medikationseinträge."});
    return entries;
  });
}

}  // namespace business::medication_service
