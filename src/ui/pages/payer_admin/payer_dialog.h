#pragma once

#include "models/payer.h"
#include "ui/kit/kit.h"

namespace ui::payer_admin {

// The form for a payer; one with the id 0 is a new one.
class PayerDialog : public kit::FormWindow {
 public:
  PayerDialog(Gtk::Widget* owner, const models::payer::Payer& payer);

  // As it was stored, once it has been. A new one keeps the id 0.
  const models::payer::Payer& payer() const { return payer_; }

 private:
  using Member = std::optional<std::string> models::payer::Payer::*;

  base::Result<> store() override;
  kit::TextField& entry(const std::string& placeholder, Member member, int characters = 0);
  kit::Item address(Member street, Member postal_code, Member city);
  kit::Item kinds();

  const models::payer::Payer read_;
  models::payer::Payer payer_;
  kit::TextField name_{"z.B. AOK Bayern"}, ik_number_{"Institutionen-Kennzahl"};
  kit::Switch active_;
  kit::NoteField terms_;
  std::vector<std::pair<const char*, kit::Check*>> kinds_;
  std::vector<std::pair<Member, kit::TextField*>> entries_;
};

}  // namespace ui::payer_admin
