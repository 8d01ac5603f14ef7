#pragma once

#include <array>
#include <cstddef>
#include <filesystem>
#include <string>
#include <vector>

#include "base/progress.h"
#include "base/result.h"
#include "models/patient.h"
#include "models/payer.h"
#include "models/staff.h"

namespace business::data_import {

// What becomes of a record that is stored already: one with its token (a payer: its IK number) or, where the record has
// none, with its name (a patient: and birth date, without which only the token counts). Ids mean nothing between
// installations. What was changed here later than in the file is never overwritten, and what is stored of a patient who
// is recognised by name and birth date stays where the file says nothing.
enum class ConflictStrategy { Skip, Overwrite, AlwaysInsert };

struct ImportPreview {
  std::array<std::size_t, 12> counts{};  // in the order of `data_export::kinds`

  std::size_t total() const;
  std::vector<std::string> summary_lines() const;
  std::string report() const;
};

// An export document that was read and found complete. The kinds that are not imported are only counted: they can be
// millions.
struct FullExport {
  std::vector<models::patient::Patient> patients;
  std::vector<models::staff::StaffMember> staff;
  std::vector<models::payer::Payer> payers;
  ImportPreview found;
};

struct ImportResult {
  std::vector<std::string> notes;
  std::vector<std::string> created;
  std::vector<std::string> updated;
  std::size_t failed = 0;  // each has a note
  std::size_t patients_written = 0;
  std::size_t staff_written = 0;
  std::size_t payers_written = 0;

  std::string report() const;
};

class DataImporter {
 public:
  static base::Result<FullExport> load_export(const std::filesystem::path& path, const base::Progress& progress = {});
  static base::Result<ImportPreview> preview(const std::filesystem::path& path, const base::Progress& progress = {});
  // Nothing is written unless the whole document can be read. A record that cannot be stored becomes a note.
  static base::Result<ImportResult> import_with_strategy(const std::filesystem::path& path, ConflictStrategy strategy,
                                                         const base::Progress& progress = {});
};

}  // namespace business::data_import
