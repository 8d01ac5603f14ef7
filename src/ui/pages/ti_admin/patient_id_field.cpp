#include "base/text.h"
#include "db/patient_db.h"
#include "models/card_number.h"
#include "ui/kit/keyboard.h"
#include "ui/pages/ti_admin/tabs.h"

using namespace ui::kit;
using db::patient_db::PatientDb;
using db::patient_db::PatientName;

namespace ui::ti_admin {
namespace {

class NameBeside : public Label, public Handlers {
 public:
  explicit NameBeside(PatientIdField& number) : number_(number) {
    constexpr int characters = 24;
    one_line(characters).set_width_chars(characters);  // no name may push a button from under the pointer
    set_ellipsize(Pango::EllipsizeMode::MIDDLE);
    number.signal_changed().connect(on(&NameBeside::follow));
  }

 private:
  void follow() {
    set("");
    const std::string typed = number_.trimmed();
    if (typed.empty()) return;
    background::run(
        *this, [typed] { return with_store(&PatientDb::by_number, typed); }, on(&NameBeside::show, typed));
  }

  void show(const std::string& typed, const Result<std::optional<PatientName>>& patient) {
    if (typed != number_.trimmed()) return;
    const std::string name = !patient    ? "Patienten nicht lesbar"
                             : !*patient ? "kein Patient"
                                         : models::person::full_name(**patient);
    set(name);
    set_tooltip_text(base::text::valid(name));
  }

  PatientIdField& number_;
};

}  // namespace

PatientIdField& PatientIdField::on_other_patient(Unknown unknown, sigc::slot<void(bool emptied)> forget) {
  unknown_ = unknown;
  forget_ = std::move(forget);
  const auto keyboard = Gtk::EventControllerFocus::create();
  // Whoever looks the number up in another program goes on typing it.
  keyboard->signal_leave().connect([this] {
    if (!keyboard::is_in(*this)) settle();
  });
  add_controller(keyboard);
  return *this;
}

bool PatientIdField::settle(Unknown unknown) {
  const std::string number = trimmed();
  if (number.empty()) {
    emptied_ = true;
    return true;
  }
  const auto stored = with_store(&PatientDb::by_number, number).value_or(std::nullopt);
  const std::string now = stored ? std::to_string(stored->id) : base::text::lower(base::digits::without_blanks(number));
  const bool is_somebody = stored || unknown == Unknown::somebody ||
                           (unknown == Unknown::somebody_insured && models::card_number::has_form(number));
  if (!is_somebody) return patient_.empty() || patient_ == now;
  const std::string before = std::exchange(patient_, now);
  const bool emptied = std::exchange(emptied_, false);
  if (!before.empty() && before != now) forget_(emptied);
  return true;
}

bool PatientIdField::begin_anew() {
  const std::string before = std::exchange(patient_, "");
  settle();
  return patient_ != before;
}

Label& name_beside(PatientIdField& number) { return make<NameBeside>(number); }

}  // namespace ui::ti_admin
