#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <tuple>

#include "base/dates.h"
#include "base/record.h"
#include "base/result.h"

namespace models::inventory {

inline constexpr std::array categories = {"IT", "Medizingerät", "Schlüssel", "Möbel", "Dokumente", "Sonstiges"};

inline constexpr const char* present = "vorhanden";
inline constexpr const char* defective = "defekt";
inline constexpr const char* missing = "vermisst";

// One piece of the service's durable equipment.
struct InventoryItem {
  std::int64_t id = 0;
  std::string name;
  std::string category = categories.back();
  std::string serial_number;
  std::string location;
  std::string assigned_to;
  std::optional<base::dates::Date> purchase_date;
  double value_eur = 0;
  std::string status = present;
  std::string note;
  base::dates::DateTime created_at;
  base::dates::DateTime updated_at;

  static constexpr auto fields() {
    using base::field;
    return std::tuple{field("id", &InventoryItem::id),
                      field("name", &InventoryItem::name),
                      field("category", &InventoryItem::category),
                      field("serial_number", &InventoryItem::serial_number),
                      field("location", &InventoryItem::location),
                      field("assigned_to", &InventoryItem::assigned_to),
                      field("purchase_date", &InventoryItem::purchase_date),
                      field("value_eur", &InventoryItem::value_eur),
                      field("status", &InventoryItem::status),
                      field("note", &InventoryItem::note),
                      field("created_at", &InventoryItem::created_at),
                      field("updated_at", &InventoryItem::updated_at)};
  }
};

// A typed value in euros; none is 0. Where there is a comma, points are thousands marks: "1.299,50".
base::Result<double> parse_value(std::string typed);

}  // namespace models::inventory
