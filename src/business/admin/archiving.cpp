#include "business/admin/archiving.h"

#include <sys/stat.h>

#include <algorithm>
#include <map>

#include <fmt/format.h>

#include "base/files.h"
#include "base/pdf.h"
#include "base/text.h"
#include "db/patient_db.h"
#include "db/with_store.h"
#include "models/person.h"

namespace fs = std::filesystem;
namespace dates = base::dates;
using base::Result;
using base::take;
using db::patient_db::PatientDb;
using models::patient::Patient;
using models::patient::PatientSummary;

namespace business::archiving {
namespace {

constexpr int retention_years = 30;

dates::Date retention_end(dates::Date archived_on) { return dates::days_after(archived_on, retention_years * 365); }

std::string prefix_of(const std::string& name) { return "Archive_" + base::files::name_from(name) + "_"; }
std::string name_by_id(std::int64_t patient_id) { return fmt::format("Patient_{}", patient_id); }

constexpr std::string_view ending = "########_######.pdf";
constexpr std::size_t stamp_length = ending.find('.');

// What stands before the time in an archive's name; nothing for any other file.
std::optional<std::string> prefix_in(const std::string& file_name) {
  const auto fits = [](char wanted, char found) {
    return wanted == '#' ? found >= '0' && found <= '9' : wanted == found;
  };
  if (file_name.size() <= ending.size() || !std::equal(ending.rbegin(), ending.rend(), file_name.rbegin(), fits))
    return std::nullopt;
  return file_name.substr(0, file_name.size() - ending.size());
}

// A copy from a medium that keeps no times is older than what it copies.
dates::Date archived_on(const std::string& file_name, std::time_t written) {
  const std::string day = file_name.substr(file_name.size() - ending.size(), 8);
  const auto named = dates::parse_date(day.substr(0, 4) + '-' + day.substr(4, 2) + '-' + day.substr(6));
  return std::max(dates::day_of(dates::local(written)), named.value_or(dates::Date()));
}

// The archives in the data folder, read once for all patients.
class Shelf {
 public:
  struct Archive {
    fs::path file;
    dates::Date written;
    std::string stamp;  // the time in its name
  };

  Shelf() {
    for (const fs::directory_entry& entry : fs::directory_iterator(data_dir::folder())) {
      const std::string name = entry.path().filename().string();
      const auto prefix = prefix_in(name);
      struct stat status {};
      if (!prefix || stat(entry.path().c_str(), &status) != 0 || !S_ISREG(status.st_mode)) continue;
      by_prefix_.emplace(*prefix, Archive{entry.path(), archived_on(name, status.st_mtime),
                                          name.substr(prefix->size(), stamp_length)});
    }
  }

  // What is older than her record is a namesake's.
  std::vector<Archive> of(const RetentionInfo& patient) const {
    std::vector<Archive> archives;
    const std::string since = dates::stamp(patient.created_at);
    for (const std::string& name : {patient.patient_name, name_by_id(patient.patient_id)})
      for (auto [at, end] = by_prefix_.equal_range(prefix_of(name)); at != end; ++at)
        if (at->second.stamp >= since) archives.push_back(at->second);
    return archives;
  }

  std::vector<RetentionInfo> status(dates::Date today) const {
    std::vector<RetentionInfo> all;
    for (const PatientSummary& patient : take(db::with_store(&PatientDb::get_all<PatientSummary>))) {
      RetentionInfo& info = all.emplace_back(RetentionInfo{.patient_name = models::person::full_name(patient),
                                                           .patient_id = patient.id,
                                                           .created_at = patient.created_at});
      const std::vector<Archive> archives = of(info);
      if (archives.empty()) continue;
      info.archived_on = std::ranges::max(archives, {}, &Archive::written).written;
      info.retention_until = retention_end(*info.archived_on);
      info.within_retention = today <= *info.retention_until;
    }
    return all;
  }

 private:
  std::multimap<std::string, Archive> by_prefix_;
};

Result<std::string> render(const std::string& name, const std::string& content) {
  using base::pdf::bold;
  using base::pdf::sans;
  constexpr double left = 20;
  base::pdf::Document page("Archiv - " + name);
  page.text(bold(16), left, 275, "Kestrowandelin - Archivdokument");
  page.text(sans(10), left, 265, "Erstellt: " + dates::shown(dates::now()));
  page.text(sans(10), left, 258,
            fmt::format("Aufbewahrungsfrist: {} Jahre (bis {})", retention_years,
                        dates::shown(retention_end(dates::today()))));
  page.text(bold(11), left, 248, "Patient: " + name);
  double height = 238;
  for (const std::string& line : base::text::split(base::text::replace_all(content, "\r\n", "\n"), '\n')) {
    if (height < 20) break;
    page.text(sans(9), left, height, line);
    height -= 5;
  }
  page.text(sans(8), left, 15, "Archiviert mit Kestrowandelin");
  return page.bytes();
}

std::string master_data(const std::string& name, const Patient& patient) {
  return fmt::format(
      "Patient: {}\nGeburtsdatum: {}\nAdresse: {} {}\n{} {}\nVersicherung: {} ({})\nPflegegrad: {}\n"
      "Erstellt: {}",
      name, dates::shown(patient.birth_date), patient.street, patient.street_number, patient.postal_code, patient.city,
      patient.insurance_name, patient.insurance_id, patient.care_level, dates::shown(dates::now()));
}

void note(ArchiveRun& run, const std::string& name, const Result<std::string>& file) {
  if (file)
    run.files.push_back(*file);
  else
    run.errors.push_back(name + ": " + file.error().text);
}

}  // namespace

Result<std::string> Archiver::export_pdf(const std::string& name, const std::string& content) {
  return db::attempt([&] {
    const std::string bytes = take(render(name, content));
    const auto fill = [&](const fs::path& draft) { return base::files::append(draft, bytes); };
    return take(base::files::write_stamped(data_dir::folder() / prefix_of(name), ".pdf", fill)).filename().string();
  });
}

Result<std::string> Archiver::archive_patient_record(std::int64_t patient_id, const std::string& content) {
  return export_pdf(name_by_id(patient_id), content);
}

ArchiveRun Archiver::archive_selected(const std::vector<RetentionInfo>& patients, const base::Progress& progress) {
  ArchiveRun run;
  for (const RetentionInfo& patient : patients) {
    if (progress.stopped()) break;
    const std::string content =
        fmt::format("Patient: {}\nArchiviert am: {}", patient.patient_name, dates::shown(dates::now()));
    note(run, patient.patient_name, archive_patient_record(patient.patient_id, content));
    progress.report(run.files.size() + run.errors.size(), patients.size());
  }
  return run;
}

Result<ArchiveRun> Archiver::archive_all_patients(const base::Progress& progress) {
  return db::with_store(&PatientDb::get_all<Patient>).map([&](const std::vector<Patient>& patients) {
    ArchiveRun run;
    for (const Patient& patient : patients) {
      if (progress.stopped()) break;
      const std::string name = models::person::full_name(patient);
      const auto file = export_pdf(name, master_data(name, patient));
      if (!file) fmt::print(stderr, "Archive error for patient {}: {}\n", patient.id, file.error().text);
      note(run, name, file);
      progress.report(run.files.size() + run.errors.size(), patients.size());
    }
    return run;
  });
}

Result<std::vector<RetentionInfo>> Archiver::check_retention_status(dates::Date today) {
  return db::attempt([&] {
    auto all = Shelf().status(today);
    const auto namesakes = take(db::with_store(&PatientDb::namesakes));
    for (RetentionInfo& patient : all)
      patient.patient_name = namesakes.told_apart(patient.patient_name, patient.patient_id);
    return all;
  });
}

Result<std::size_t> Archiver::purge_expired(dates::Date today) {
  return db::attempt([&] {
    const Shelf shelf;
    std::size_t deleted = 0;
    std::error_code stays;
    for (const RetentionInfo& patient : shelf.status(today)) {
      if (patient.within_retention) continue;
      for (const Shelf::Archive& archive : shelf.of(patient)) deleted += fs::remove(archive.file, stays);
    }
    return deleted;
  });
}

std::string ArchiveRun::error_report() const {
  return fmt::format("Fehler ({}):\n{}", errors.size(), base::text::join(errors, "\n"));
}

}  // namespace business::archiving
