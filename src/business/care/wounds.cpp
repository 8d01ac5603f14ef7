#include "business/care/wounds.h"

#include <algorithm>
#include <array>

#include "base/crypto.h"
#include "base/files.h"
#include "base/text.h"
#include "data_dir.h"
#include "db/with_store.h"
#include "db/wound_db.h"

namespace fs = std::filesystem;
namespace files = base::files;
using base::Result;

namespace business::wounds {
namespace {

const fs::path folder = "wound_photos";  // in the data folder, whose place differs from computer to computer

Result<> copy_into(const fs::path& photo, const fs::path& draft) {
  Result<> written;
  bool empty = true;
  const auto read = files::read_in_pieces(photo, [&](std::string_view piece) {
    empty = false;
    if (written) written = files::append(draft, piece);
  });
  if (read && empty) return base::fail("Die Datei ist leer.");  // as a camera leaves it that was unplugged too early
  return read ? written : read;
}

// The path of the copy from the data folder. Other installations get the entry without its photo, and must have none of
// that name.
Result<fs::path> keep(const fs::path& photo) {
  const fs::path copies = data_dir::folder() / folder;
  const std::string ending =
      "_" + base::crypto::random_hex(8) + files::name_from(base::text::valid(photo.extension().string()));
  const auto kept = files::make_folder(copies).and_then([&] {
    return files::write_stamped(
        copies / "", ending, [&](const fs::path& draft) { return copy_into(photo, draft); }, files::Access::secret);
  });
  if (!kept) return base::fail("Nicht gespeichert: Das Foto ließ sich nicht kopieren. " + kept.error().text);
  return folder / kept->filename();
}

// One that cannot be looked at may well be there.
bool may_be_file(const fs::path& path) {
  std::error_code unreadable;
  const auto type = fs::status(path, unreadable).type();
  return type == fs::file_type::regular || type == fs::file_type::none;
}

}  // namespace

bool may_be_new(const WoundRecord& entry, const WoundRecord& read, base::dates::Date today) {
  const auto measures = [](const WoundRecord& wound) {
    return std::tuple(wound.width_cm, wound.length_cm, wound.depth_cm);
  };
  // What is filled in late, or taken out, hides nothing that was found that day.
  const auto replaced = [&](std::string WoundRecord::*found) {
    return !(entry.*found).empty() && !(read.*found).empty() && entry.*found != read.*found;
  };
  constexpr std::array findings{&WoundRecord::photo_path, &WoundRecord::wound_exudate, &WoundRecord::wound_tissue_type,
                                &WoundRecord::assessment, &WoundRecord::treatment,     &WoundRecord::healing_progress};
  return entry.id != 0 && (measures(entry) != measures(read) || std::ranges::any_of(findings, replaced)) &&
         (today > base::dates::day_of(read.recorded_at) || replaced(&WoundRecord::wound_location));
}

WoundRecord measured_anew(WoundRecord entry, const WoundRecord& read, bool chosen) {
  const WoundRecord blank{};
  entry.id = blank.id;
  if (entry.photo_capture_date == read.photo_capture_date) entry.photo_capture_date = blank.photo_capture_date;
  if (entry.photo_description == read.photo_description) entry.photo_description = blank.photo_description;
  if (chosen || entry.photo_path != read.photo_path) return entry;
  entry.photo_path = blank.photo_path;
  entry.photo_type = blank.photo_type;
  return entry;
}

Result<> save(WoundRecord entry, const WoundRecord& read, const fs::path& chosen) {
  entry.created_at = entry.updated_at = base::dates::now();
  entry.recorded_at = entry.id != 0 ? read.recorded_at : entry.updated_at;

  fs::path photo = chosen;
  if (photo.empty() && entry.photo_path != read.photo_path && may_be_file(photo_of(entry))) photo = photo_of(entry);
  if (!photo.empty()) {
    const auto kept = keep(photo);
    if (!kept) return tl::unexpected(kept.error());
    entry.photo_path = kept->string();
  }
  const auto saved = db::with_store(&db::wound_db::WoundDb::save, entry, read);
  std::error_code ignored;
  if (!saved && !photo.empty()) fs::remove(photo_of(entry), ignored);
  return saved;
}

fs::path photo_of(const WoundRecord& entry) {
  return entry.photo_path.empty() ? fs::path() : data_dir::folder() / entry.photo_path;
}

}  // namespace business::wounds
