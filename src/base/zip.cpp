#include "base/zip.h"

#include <zlib.h>

namespace base::zip {
namespace {

// A number in so many bytes, the lowest first.
std::string number(std::uint64_t value, int bytes) {
  std::string coded;
  for (; bytes > 0; --bytes, value >>= 8) coded += static_cast<char>(value & 0xFF);
  return coded;
}

std::string dos_time_and_date(dates::DateTime moment) {
  const auto midnight = date::floor<date::days>(moment);
  const date::hh_mm_ss time(moment - midnight);
  const dates::Date day(midnight);
  return number(time.hours().count() * 2048 + time.minutes().count() * 32 + time.seconds().count() / 2, 2) +
         number((int(day.year()) - 1980) * 512 + unsigned(day.month()) * 32 + unsigned(day.day()), 2);
}

}  // namespace

std::string build_stored_zip(const std::vector<Entry>& entries, dates::DateTime made) {
  const std::string version = number(20, 2);
  std::string archive, directory;
  for (const auto& [name, bytes] : entries) {
    const auto checksum = crc32_z(0, reinterpret_cast<const Bytef*>(bytes.data()), bytes.size());
    // No flags and no compression, so both sizes are the same; no extra field.
    const std::string header = version + number(0, 4) + dos_time_and_date(made) + number(checksum, 4) +
                               number(bytes.size(), 4) + number(bytes.size(), 4) + number(name.size(), 2) +
                               number(0, 2);
    // No comment, the first disk, no attributes.
    directory += "PK\1\2" + version + header + number(0, 10) + number(archive.size(), 4) + name;
    archive += "PK\3\4" + header + name;
    archive += bytes;
  }
  const std::string end = "PK\5\6" + number(0, 4) + number(entries.size(), 2) + number(entries.size(), 2) +
                          number(directory.size(), 4) + number(archive.size(), 4) + number(0, 2);
  return std::move(archive) + directory + end;
}

}  // namespace base::zip
