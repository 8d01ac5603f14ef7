#pragma once

#include <functional>
#include <map>
#include <string>

namespace ui::kit {

// Fields of a page that one button stores together, each with its key. What somebody has typed there stays until it is
// stored or put back, whatever else is looked at meanwhile. All others show what is stored by now.
class KeptFields {
 public:
  using Texts = std::map<std::string, std::string>;

  template <class Field>
  void add(const std::string& key, Field& field) {
    fields_[key] = {[&field] { return field.typed(); }, [&field](const std::string& text) { field.set(text); }};
  }

  // For the page's own `refill`.
  void refill(const Texts& stored);
  // What was typed, once it is stored, and also where the next `refill` shall replace it.
  void let_go();

  Texts changed() const;
  // What the fields showed before somebody typed: whoever stores `changed` refuses where that is no longer stored.
  const Texts& read() const { return read_; }

 private:
  struct Field {
    std::function<std::string()> typed;
    std::function<void(const std::string&)> set;
  };

  std::map<std::string, Field> fields_;
  Texts read_;
};

}  // namespace ui::kit
