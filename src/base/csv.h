#pragma once

#include <algorithm>
#include <concepts>
#include <string>
#include <string_view>
#include <type_traits>
#include <vector>

#include <fmt/format.h>

#include "base/json.h"
#include "base/numbers.h"
#include "base/record.h"

// Described records as CSV: a line of field names, then a line a record, cells separated by commas.
namespace base::csv {

// The cell, in quotes only where a comma, a quote or a line break in it asks for them.
std::string cell(std::string_view text);

namespace detail {

// A value's cell text is its JSON form without the quotes, save that no number is lost.
template <class Value>
std::string cell_text(const Value& value) {
  if constexpr (is_optional<Value>) {
    return value ? cell_text(*value) : std::string();
  } else if constexpr (std::same_as<Value, float>) {
    return numbers::shortest(numbers::widened(value));
  } else if constexpr (std::floating_point<Value>) {
    return numbers::shortest(value);
  } else {
    const json::Json written = json::write(value);
    return written.is_string() ? written.get<std::string>() : written.dump();
  }
}

// The cells of a field, each with the name of its column. A record within the record gives one for each of its own
// fields: "mobility_level", "mobility_description".
template <class Value, class Visit>
void for_each_cell(const std::string& name, const Value& value, const Visit& visit) {
  if constexpr (Described<Value>)
    for_each_field<Value>(
        [&](const auto& field) { for_each_cell(name + '_' + field.name, value.*field.member, visit); });
  else
    visit(name, value);
}

}  // namespace detail

// Nothing for no records. The columns that are left out when absent appear together, once any record has one.
template <Described Record>
std::string write(const std::vector<Record>& records) {
  if (records.empty()) return {};
  bool with_all = false;
  for_each_field<Record>([&](const auto& field) {
    const auto present = [&](const Record& record) { return !json::write(record.*field.member).is_null(); };
    if (field.absent == Absent::left_out && std::ranges::any_of(records, present)) with_all = true;
  });
  std::string text;
  const auto line = [&](const Record& record, const auto& cell_of) {
    std::string_view separator;
    for_each_field<Record>([&](const auto& field) {
      if (field.absent == Absent::left_out && !with_all) return;
      detail::for_each_cell(field.name, record.*field.member, [&](const std::string& name, const auto& value) {
        text += separator;
        text += cell(cell_of(name, value));
        separator = ",";
      });
    });
    text += '\n';
  };
  line(records.front(), [](const std::string& name, const auto&) { return name; });
  for (const Record& record : records)
    line(record, [](const std::string&, const auto& value) { return detail::cell_text(value); });
  return text;
}

}  // namespace base::csv
