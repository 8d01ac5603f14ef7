#include "ui/shared/person_field.h"

#include "base/numbers.h"
#include "db/patient_db.h"
#include "ui/kit/enter.h"
#include "ui/kit/kit.h"

using namespace ui::kit;
using db::patient_db::PatientDb;

namespace ui::person_field {

PersonField::PersonField(const std::string& name, Names names) : name_(name) {
  if (!names) unreadable_ = "Die Namen konnten nicht geladen werden: " + names.error().text;
  names_.offer(names ? std::move(*names) : Choices<std::int64_t>{{0, "– nicht lesbar –"}});
  append(column({caption(name + ":", id_), row({id_, wide(names_)})}, Gap::tight));
  id_.signal_changed().connect(on(&PersonField::show_name));
  names_.on_change([this] { set(names_.chosen()); });
}

void PersonField::set(std::optional<std::int64_t> id) { id_.set(id.value_or(0) == 0 ? "" : std::to_string(*id)); }

Result<std::int64_t> PersonField::value() const {
  if (const std::int64_t id = names_.chosen().value_or(0)) return id;
  if (!unreadable_.empty()) return fail(name_ + ": " + unreadable_);
  return fail(name_ + (id_.trimmed().empty() ? ": Bitte treffen Sie eine Auswahl." : ": Diese ID gibt es nicht."));
}

void PersonField::show_name() {
  if (!names_.select(base::numbers::parse<std::int64_t>(id_.trimmed()).value_or(0))) names_.select(0);
  mark_settled(names_, names_.chosen().value_or(0) != 0);
}

PersonField::Names patients() {
  return with_store(&PatientDb::names, "").map([](const auto& all) {
    Choices<std::int64_t> names = {{0, "– Patient –"}};
    const models::person::Namesakes namesakes(all);
    for (const auto& patient : all)
      names.emplace_back(patient.id, namesakes.told_apart(models::person::listed_name(patient), patient.id));
    return names;
  });
}

}  // namespace ui::person_field
