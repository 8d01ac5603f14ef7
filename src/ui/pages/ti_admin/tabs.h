#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "base/numbers.h"
#include "base/text.h"
#include "ui/pages/ti_admin/backend.h"

namespace ui::ti_admin {

// A tab of the telematics page. Its back end is loaded before it is first shown.
class Tab : public kit::View {
 public:
  // Once, when the page is first shown, whichever tab is in front then.
  virtual void begin() {}
  // Whenever the page comes to the front, whichever tab is in front then.
  virtual void arrive() {}

 protected:
  explicit Tab(Backend& backend) : backend_(backend) {}

  void tell(const std::string& message) { windows::show_message(this, message); }
  // Tells the id of what went out, or the error; true unless it failed. A gateway that names no id may have refused.
  bool tell_id(const char* sent, const char* failed, const base::Result<std::string>& id) {
    if (id && base::text::trim(*id).empty())
      tell(
          "Das Gateway hat geantwortet, aber keine lesbare ID genannt. Bitte prüfen Sie, ob die Sendung angekommen "
          "ist.");
    else
      tell(id ? sent + *id : failed + id.error().text);
    return id.has_value();
  }

  Backend& backend_;
};

// A patient's number, typed: a sign at most, digits, and nothing else.
class PatientIdField : public kit::DigitsField {
 public:
  using DigitsField::DigitsField;
  std::optional<std::int64_t> id() const { return base::numbers::parse<std::int64_t>(typed()); }

  // What stands beside the number belongs to its patient, and must not pass to the next. This calls back once the field
  // has been left with another patient than before, and says whether it stood empty in between. An id and an insurance
  // number name the same patient. One that is not stored is a slip, or somebody whom only the gateway knows: always, or
  // where it has the form of an insurance number.
  enum class Unknown { slip, somebody_insured, somebody };
  PatientIdField& on_other_patient(Unknown unknown, sigc::slot<void(bool emptied)> forget);
  // The same for a button's work, whether or not the button took the keyboard. False where the number is a slip, and
  // what stands beside it is still the patient's before.
  bool settle() { return settle(unknown_); }
  // The back end has taken or found something under the number, so it is no slip.
  void prove() { settle(Unknown::somebody); }
  // Nothing was left beside the number, and what is there now is new. True if it is no longer the same patient's.
  bool begin_anew();

 private:
  bool settle(Unknown unknown);

  Unknown unknown_ = Unknown::slip;
  sigc::slot<void(bool emptied)> forget_;
  std::string patient_;
  bool emptied_ = false;
};

// Whom a patient's papers go to. Another patient's go elsewhere, unless that was typed already.
class RecipientField : public kit::TextField {
 public:
  explicit RecipientField(const std::string& placeholder) : TextField(placeholder) {
    signal_changed().connect([this] { used_ = false; });
  }
  // At each press of the button that sends, and once the patient is another.
  void use() { used_ = true; }
  void forget() {
    if (used_) set("");
  }

 private:
  bool used_ = false;
};

// The name of whoever the number means. It follows the typing and changes nothing.
kit::Label& name_beside(PatientIdField& number);

Tab& create_config_tab(Backend& backend);
Tab& create_vsdm_tab(Backend& backend);
Tab& create_eau_tab(Backend& backend);
Tab& create_erezpt_tab(Backend& backend);
Tab& create_kim_tab(Backend& backend);
Tab& create_epa_tab(Backend& backend);
Tab& create_c5_tab(Backend& backend);
Tab& create_kim_address_tab(Backend& backend);
Tab& create_elnw_tab(Backend& backend);
Tab& create_medication_pio_tab(Backend& backend);

}  // namespace ui::ti_admin
