#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <tuple>

#include "base/dates.h"
#include "base/record.h"

namespace models::wound {

inline constexpr std::array photo_types{"Standard", "Makro", "Infrarot", "3D-Scan", "UV-Licht"};

// One measurement of one wound.
struct WoundRecord {
  std::int64_t id = 0;
  std::int64_t patient_id = 0;
  std::string wound_type;
  std::string wound_location;
  float width_cm = 0;
  float length_cm = 0;
  float depth_cm = 0;
  std::string wound_exudate;
  std::string wound_tissue_type;
  std::string photo_path;
  std::string assessment;
  std::string treatment;
  std::string healing_progress;
  base::dates::DateTime recorded_at;
  base::dates::DateTime created_at;
  base::dates::DateTime updated_at;
  std::optional<base::dates::DateTime> photo_capture_date;
  std::string photo_type = photo_types.front();
  std::string photo_description;
  float area_cm2 = 0;
  float estimated_volume_cm3 = 0;
  std::string overlay_data;  // kept as it was entered, never read

  bool operator==(const WoundRecord&) const = default;

  bool is_measured() const { return width_cm != 0 || length_cm != 0 || depth_cm != 0; }

  // From the three sizes; the volume is that of an ellipsoid. Single precision and this order give the figures that
  // every installation stores.
  void compute_area_and_volume() {
    area_cm2 = width_cm * length_cm;
    estimated_volume_cm3 = area_cm2 * depth_cm * 0.5235988f;
  }

  static constexpr const char* record_name = "WoundRecord";
  static constexpr auto fields() {
    using base::field;
    return std::tuple{field("id", &WoundRecord::id),
                      field("patient_id", &WoundRecord::patient_id),
                      field("wound_type", &WoundRecord::wound_type),
                      field("wound_location", &WoundRecord::wound_location),
                      field("width_cm", &WoundRecord::width_cm),
                      field("length_cm", &WoundRecord::length_cm),
                      field("depth_cm", &WoundRecord::depth_cm),
                      field("wound_exudate", &WoundRecord::wound_exudate),
                      field("wound_tissue_type", &WoundRecord::wound_tissue_type),
                      field("photo_path", &WoundRecord::photo_path),
                      field("assessment", &WoundRecord::assessment),
                      field("treatment", &WoundRecord::treatment),
                      field("healing_progress", &WoundRecord::healing_progress),
                      field("recorded_at", &WoundRecord::recorded_at),
                      field("created_at", &WoundRecord::created_at),
                      field("updated_at", &WoundRecord::updated_at),
                      field("photo_capture_date", &WoundRecord::photo_capture_date),
                      field("photo_type", &WoundRecord::photo_type),
                      field("photo_description", &WoundRecord::photo_description),
                      field("area_cm2", &WoundRecord::area_cm2),
                      field("estimated_volume_cm3", &WoundRecord::estimated_volume_cm3),
                      field("overlay_data", &WoundRecord::overlay_data)};
  }
};

}  // namespace models::wound
