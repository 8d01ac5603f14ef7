#pragma once

#include <array>
#include <optional>
#include <string_view>
#include <type_traits>

// One table per enumeration says how it is stored, exported and shown. It stands beside the enumeration:
//
//   enum class Priority { Low, High };
//   constexpr auto table_of(Priority) {
//     using Row = base::enums::Row<Priority>;
//     return std::array{Row{Priority::Low, "niedrig", "Low", "Niedrig"}, Row{Priority::High, "hoch", "High", "Hoch"}};
//   }
//
// A stored code that the table lacks is an error, unless `constexpr Priority fallback_of(Priority)` says what it reads
// as. A table with further columns has a row type of its own, with these members among its own.
namespace base::enums {

template <class Enum>
struct Row {
  Enum value;
  const char* code;        // in the database
  const char* name;        // in JSON and CSV
  const char* label = "";  // on the screen
};

template <class Enum>
concept Tabled = std::is_enum_v<Enum> && requires(Enum value) {
  table_of(value);
};

template <Tabled Enum>
inline constexpr auto all = table_of(Enum{});

template <Tabled Enum>
constexpr const auto& row_of(Enum value) {
  for (const auto& row : all<Enum>) {
    if (row.value == value) return row;
  }
  return all<Enum>.front();
}

template <Tabled Enum>
constexpr std::optional<Enum> from_code(std::string_view code) {
  for (const auto& row : all<Enum>) {
    if (code == row.code) return row.value;
  }
  if constexpr (requires { fallback_of(Enum{}); }) return fallback_of(Enum{});
  return std::nullopt;
}

template <Tabled Enum>
constexpr std::optional<Enum> from_name(std::string_view name) {
  for (const auto& row : all<Enum>) {
    if (name == row.name) return row.value;
  }
  return std::nullopt;
}

}  // namespace base::enums
