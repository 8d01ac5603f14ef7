#include "base/json.h"

#include <map>
#include <set>

#include "base/text.h"

namespace base::json {
namespace {

// Builds the value from the parser's events, in time that grows only with the length of the text. Copying and writing
// a value are recursive, which is why its depth is bounded.
class Builder final : public Json::json_sax_t {
 public:
  explicit Builder(std::optional<std::string_view> bytes_name, UseElement use = {})
      : bytes_name_(bytes_name), use_(std::move(use)) {}

  Result<Json> build(std::string_view text) {
    if (!Json::sax_parse(text, this)) return fail(std::move(error_));
    return std::move(whole_);
  }

  bool null() override { return add(nullptr); }
  bool boolean(bool value) override { return add(value); }
  bool number_integer(number_integer_t value) override { return add(value); }
  bool number_unsigned(number_unsigned_t value) override {
    if (open_.empty() || !open_.back().bytes || value > 255) return add(value);
    open_.back().bytes->push_back(static_cast<std::uint8_t>(value));
    return true;
  }
  bool number_float(number_float_t value, const string_t&) override { return add(value); }
  bool string(string_t& value) override { return add(value); }
  bool binary(binary_t&) override { return false; }

  bool start_object(std::size_t) override { return descend(); }
  bool key(string_t& name) override {
    if (!open_.back().known.insert(name).second) return refuse(fmt::format("duplicate field `{}`", name));
    open_.back().names.push_back(name);
    return true;
  }
  bool end_object() override {
    Open done = ascend();
    Json::object_t object;
    object.reserve(done.names.size());
    for (std::size_t place = 0; place < done.names.size(); ++place)
      object.emplace_back(std::move(done.names[place]), std::move(done.values[place]));
    return add(std::move(object));
  }

  bool start_array(std::size_t) override {
    const bool of_bytes = !open_.empty() && !open_.back().names.empty() && open_.back().names.back() == bytes_name_;
    if (!descend()) return false;
    if (of_bytes) open_.back().bytes.emplace();
    return true;
  }
  bool end_array() override {
    Open done = ascend();
    return add(done.bytes ? Json::binary(std::move(*done.bytes)) : Json(std::move(done.values)));
  }

  bool parse_error(std::size_t, const std::string&, const Json::exception& error) override {
    return refuse(text::first(text::valid(error.what()), 300));  // it quotes what it read last, however long
  }

 private:
  struct Open {
    std::vector<std::string> names;
    std::set<std::string> known;
    Json::array_t values;
    std::optional<std::vector<std::uint8_t>> bytes;
  };

  bool add(Json value) {
    if (open_.empty()) {
      whole_ = std::move(value);
      return true;
    }
    Open& parent = open_.back();
    if (parent.bytes) return refuse(fmt::format("invalid value in `{}`, expected a byte", *bytes_name_));
    if (bytes_name_ && ++others_ > 1'000'000) return refuse("too many values");
    // Within an object every value has a name before it.
    if (use_ && open_.size() == 2 && !open_.front().names.empty() && parent.names.empty()) {
      const Result<> used = use_(open_.front().names.back(), value);
      return used || refuse(used.error().text);
    }
    parent.values.push_back(std::move(value));
    return true;
  }
  bool descend() {
    if (open_.size() == 128) return refuse("recursion limit exceeded");
    open_.emplace_back();
    return true;
  }
  Open ascend() {
    Open done = std::move(open_.back());
    open_.pop_back();
    return done;
  }
  bool refuse(std::string why) {
    error_ = std::move(why);
    return false;
  }

  std::optional<std::string_view> bytes_name_;
  std::size_t others_ = 0;  // a text may be long for its bytes; other values take many times their room
  UseElement use_;
  std::vector<Open> open_;
  Json whole_;
  std::string error_;
};

}  // namespace

Result<Json> parse(std::string_view text) { return Builder(std::nullopt).build(text); }
Result<Json> parse_with_bytes(std::string_view text, std::string_view name) { return Builder(name).build(text); }
Result<Json> parse_lists(std::string_view text, const UseElement& use) {
  return Builder(std::nullopt, use).build(text);
}

const Json& member(const Json& value, std::string_view name) {
  static const Json none;
  const auto found = value.find(std::string(name));
  return found == value.end() ? none : *found;
}

std::string text_of(const Json& value, std::string_view name) {
  const Json& found = member(value, name);
  return found.is_string() ? found.get<std::string>() : "";
}

Json sorted(Json value) {
  if (value.is_structured())
    for (Json& inner : value) inner = sorted(std::move(inner));
  if (!value.is_object()) return value;
  std::map<std::string, Json> members;
  for (auto& [name, inner] : value.get_ref<Json::object_t&>()) members.emplace(name, std::move(inner));
  return Json::object_t(std::make_move_iterator(members.begin()), std::make_move_iterator(members.end()));
}

std::string pretty(const Json& value) { return value.dump(2, ' ', false, Json::error_handler_t::replace); }
std::string compact(const Json& value) { return value.dump(-1, ' ', false, Json::error_handler_t::replace); }

namespace detail {

std::string written_time(dates::Time value) { return dates::format(value) + ":00"; }

std::optional<dates::Time> read_time(std::string_view text) {
  // Seconds may follow; the program keeps hours and minutes.
  if (text.size() == 8 && !dates::parse_datetime("2000-01-01 " + std::string(text))) return std::nullopt;
  return dates::parse_time(text.size() == 8 ? text.substr(0, 5) : text);
}

std::optional<dates::DateTime> read_datetime(std::string_view text) {
  // A fraction of a second may follow; the program keeps whole seconds.
  if (text.size() > 20 && text[19] == '.' && text.find_first_not_of("0123456789", 20) == std::string_view::npos)
    text = text.substr(0, 19);
  return dates::parse_datetime(text, 'T');
}

}  // namespace detail
}  // namespace base::json
