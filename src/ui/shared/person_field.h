#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "ui/kit/fields.h"
#include "ui/kit/handlers.h"

// Few people know numbers by heart, and one wrong digit is somebody else. So the name stands beside every number.
namespace ui::person_field {

// Somebody's id and the name. Either follows the other.
class PersonField : public Gtk::Box, public kit::Handlers {
 public:
  using Names = base::Result<kit::Choices<std::int64_t>>;  // the first entry, with 0, is nobody

  PersonField(const std::string& name, Names names);
  void set(std::optional<std::int64_t> id);
  base::Result<std::int64_t> value() const;
  std::string name() const { return names_.text(); }

 private:
  void show_name();

  std::string name_, unreadable_;
  kit::DigitsField id_{"", 8};
  kit::Choice<std::int64_t> names_;
};

// All patients, for a PersonField.
PersonField::Names patients();

}  // namespace ui::person_field
