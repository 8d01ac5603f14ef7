#pragma once

#include <concepts>
#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <type_traits>
#include <vector>

#include <fmt/format.h>
#include <nlohmann/json.hpp>

#include "base/dates.h"
#include "base/enums.h"
#include "base/numbers.h"
#include "base/record.h"
#include "base/result.h"

// Described records as JSON: written in field order, read strictly.
namespace base::json {

using Json = nlohmann::ordered_json;

// Refuses what is no JSON, an object that names a key twice, and more than 128 levels.
Result<Json> parse(std::string_view text);
// The same, where members of that name which list numbers from 0 to 255 become binary values, at a byte a number.
Result<Json> parse_with_bytes(std::string_view text, std::string_view name);
// The same for a long object of lists: their elements are handed on as they are read, and the lists stay empty.
using UseElement = std::function<Result<>(std::string_view list, const Json& element)>;
Result<Json> parse_lists(std::string_view text, const UseElement& use);

// For answers that are read leniently: null, or an empty text, where the value has no such member.
const Json& member(const Json& value, std::string_view name);
std::string text_of(const Json& value, std::string_view name);

// With the members of every object in the byte order of their names.
Json sorted(Json value);

// Two blanks a level, or none at all on one line; bytes that are no UTF-8 become U+FFFD.
std::string pretty(const Json& value);
std::string compact(const Json& value);

template <class Value>
Json write(const Value& value);
template <class Value>
Result<Value> read(const Json& json);
template <class Value>
Result<Value> parse_as(std::string_view text) {
  return parse(text).and_then(read<Value>);
}

namespace detail {

template <class Type>
constexpr bool is_list = false;
template <class Type>
constexpr bool is_list<std::vector<Type>> = true;

std::string written_time(dates::Time value);
std::optional<dates::Time> read_time(std::string_view text);
std::optional<dates::DateTime> read_datetime(std::string_view text);

inline tl::unexpected<Error> expected(const char* what, const Json& found) {
  return fail(fmt::format("invalid type: {}, expected {}", found.type_name(), what));
}

template <class Integer>
Result<Integer> read_integer(const Json& json) {
  const auto fits = [](auto number) { return std::in_range<Integer>(number); };
  if (json.is_number_unsigned() && fits(json.get<std::uint64_t>()))
    return static_cast<Integer>(json.get<std::uint64_t>());
  if (json.is_number_integer() && !json.is_number_unsigned() && fits(json.get<std::int64_t>()))
    return static_cast<Integer>(json.get<std::int64_t>());
  return expected("an integer in range", json);
}

template <class Value>
Result<Value> read_text_form(const Json& json, const char* what, std::optional<Value> (*parse)(std::string_view)) {
  if (!json.is_string()) return expected(what, json);
  const auto& text = json.get_ref<const std::string&>();
  if (const auto value = parse(text)) return *value;
  return fail(fmt::format("invalid value \"{}\", expected {}", text, what));
}

// One field of a record: from an object by its name, from an array by its place.
template <class Record, class Value>
Result<> read_field(const Json& json, std::size_t place, const Field<Record, Value>& field, Record& record) {
  const Json* found = nullptr;
  if (json.is_array()) {
    found = &json[place];
  } else if (const auto member = json.find(field.name); member != json.end()) {
    found = &*member;
  }
  if (!found) {
    if (is_optional<Value> || field.absent == Absent::defaulted) return {};
    return fail(fmt::format("missing field `{}`", field.name));
  }
  auto value = read<Value>(*found);
  if (!value) return fail(fmt::format("{}: {}", field.name, value.error().text));
  record.*field.member = std::move(*value);
  return {};
}

template <class Record>
Result<Record> read_record(const Json& json) {
  if (!json.is_object() && !json.is_array()) return expected(Record::record_name, json);
  if (json.is_array() && json.size() != field_count<Record>)
    return fail(fmt::format("invalid length {}, expected struct {} with {} elements", json.size(), Record::record_name,
                            field_count<Record>));
  Record record;
  Result<> outcome;
  std::size_t place = 0;
  for_each_field<Record>([&](const auto& field) {
    if (outcome) outcome = read_field(json, place, field, record);
    ++place;
  });
  if (!outcome) return fail(std::move(outcome.error().text));
  return record;
}

}  // namespace detail

template <class Value>
Json write(const Value& value) {
  if constexpr (Described<Value>) {
    Json::object_t object;
    object.reserve(field_count<Value>);  // growing would copy every member, since their names are constant
    for_each_field<Value>([&](const auto& field) {
      Json written = write(value.*field.member);
      if (!written.is_null() || field.absent != Absent::left_out) object.emplace_back(field.name, std::move(written));
    });
    return object;
  } else if constexpr (is_optional<Value>) {
    return value ? write(*value) : Json();
  } else if constexpr (detail::is_list<Value>) {
    Json list = Json::array();
    for (const auto& element : value) list.push_back(write(element));
    return list;
  } else if constexpr (std::same_as<Value, dates::Date>) {
    return dates::format(value);
  } else if constexpr (std::same_as<Value, dates::DateTime>) {
    return dates::format(value, 'T');
  } else if constexpr (std::same_as<Value, dates::Time>) {
    return detail::written_time(value);
  } else if constexpr (std::same_as<Value, dates::Instant>) {
    return dates::format(value);
  } else if constexpr (enums::Tabled<Value>) {
    return enums::row_of(value).name;
  } else if constexpr (std::same_as<Value, float>) {
    return numbers::widened(value);
  } else {
    return value;
  }
}

template <class Value>
Result<Value> read(const Json& json) {
  if constexpr (Described<Value>) {
    return detail::read_record<Value>(json);
  } else if constexpr (is_optional<Value>) {
    if (json.is_null()) return Value();
    return read<typename Value::value_type>(json).map([](auto&& inner) { return Value(std::move(inner)); });
  } else if constexpr (detail::is_list<Value>) {
    if (!json.is_array()) return detail::expected("a list", json);
    Value list;
    for (const Json& element : json) {
      auto read_element = read<typename Value::value_type>(element);
      if (!read_element) return fail(std::move(read_element.error().text));
      list.push_back(std::move(*read_element));
    }
    return list;
  } else if constexpr (std::same_as<Value, dates::Date>) {
    return detail::read_text_form<Value>(json, "a date", dates::parse_date);
  } else if constexpr (std::same_as<Value, dates::DateTime>) {
    return detail::read_text_form<Value>(json, "a date and time", detail::read_datetime);
  } else if constexpr (std::same_as<Value, dates::Time>) {
    return detail::read_text_form<Value>(json, "a time", detail::read_time);
  } else if constexpr (std::same_as<Value, dates::Instant>) {
    return detail::read_text_form<Value>(json, "a date and time with its zone", dates::parse_instant);
  } else if constexpr (enums::Tabled<Value>) {
    // A name, or an object with nothing but that name and null.
    const bool wrapped = json.is_object() && json.size() == 1 && json.front().is_null();
    return detail::read_text_form<Value>(wrapped ? Json(json.begin().key()) : json, "a known variant",
                                         enums::from_name<Value>);
  } else if constexpr (std::same_as<Value, bool>) {
    if (!json.is_boolean()) return detail::expected("a boolean", json);
    return json.get<bool>();
  } else if constexpr (std::integral<Value>) {
    return detail::read_integer<Value>(json);
  } else if constexpr (std::floating_point<Value>) {
    if (!json.is_number()) return detail::expected("a number", json);
    return json.get<Value>();
  } else {
    static_assert(std::same_as<Value, std::string>, "this type has no JSON form yet");
    if (!json.is_string()) return detail::expected("a text", json);
    return json.get<std::string>();
  }
}

}  // namespace base::json
