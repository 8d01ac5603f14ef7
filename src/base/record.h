#pragma once

#include <cstdint>
#include <optional>
#include <tuple>

// One description per record drives its JSON, its CSV and its way through the database. A record names its fields in
// declaration order:
//
//   struct Visit {
//     std::int64_t id = 0;
//     std::optional<std::string> note;
//
//     static constexpr const char* record_name = "Visit";
//     static constexpr auto fields() { return std::tuple{base::field("id", &Visit::id), base::field("note",
//     &Visit::note)}; }
//   };
//
// Fields of an optional type may be missing when a record is read; all others must be there.
namespace base {

// How an absent value is written: as null and an empty cell, or not at all. A `defaulted` field is written like any
// other; it may be missing when read, though not null, and then keeps the value that its record starts with.
enum class Absent { written, left_out, defaulted };

template <class Record, class Value>
struct Field {
  const char* name;
  Value Record::*member;
  Absent absent;
};

template <class Record, class Value>
constexpr Field<Record, Value> field(const char* name, Value Record::*member, Absent absent = Absent::written) {
  return {name, member, absent};
}

template <class Type>
constexpr bool is_optional = false;
template <class Type>
constexpr bool is_optional<std::optional<Type>> = true;

template <class Type>
concept Described = requires {
  Type::fields();
};

template <Described Record, class Visit>
constexpr void for_each_field(Visit&& visit) {
  std::apply([&](const auto&... field) { (visit(field), ...); }, Record::fields());
}

template <Described Record>
constexpr std::size_t field_count = std::tuple_size_v<decltype(Record::fields())>;

}  // namespace base
