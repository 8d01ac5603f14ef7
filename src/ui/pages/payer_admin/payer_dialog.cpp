#include "ui/pages/payer_admin/payer_dialog.h"

#include "base/digits.h"
#include "db/payer_db.h"

namespace ui::payer_admin {

using namespace kit;
using db::payer_db::PayerDb;
using models::payer::Payer;

PayerDialog::PayerDialog(Gtk::Widget* owner, const Payer& payer)
    : FormWindow(owner, payer.id == 0 ? "Neuer Kostenträger" : "Kostenträger bearbeiten", "Speichern", {600, 700}),
      read_(read_again(payer, &PayerDb::get_by_id)),
      payer_(read_) {
  add({heading("Basisinformationen")});
  add_fields({{"Name:", name_}, {"IK-Nummer:", ik_number_}, {"Art:", kinds()}});
  add({captioned("Aktiv:", active_)});
  add({heading("Adresse"), address(&Payer::address, &Payer::postal_code, &Payer::city)});
  add({heading("Abrechnungsstelle"),
       hint(small("Viele Krankenkassen haben die Abrechnung an separate Abrechnungsstellen abgegeben. Auch für "
                  "Pflegeversicherungsleistungen kann es eine andere Adresse geben.")),
       address(&Payer::billing_address, &Payer::billing_postal_code, &Payer::billing_city)});
  add({heading("Kontakt"), entry("Ansprechpartner", &Payer::contact_person), entry("E-Mail", &Payer::contact_email),
       entry("Telefon", &Payer::contact_phone)});
  add({heading("Vertrag & Notizen")});
  add_fields({{"Vertragsnummer:", entry("Vertragsnummer", &Payer::contract_number)},
              {"Notizen:", entry("Notizen", &Payer::notes)},
              {"Vereinbarungen / Details:", terms_}});

  name_.set(read_.name);
  ik_number_.set(read_.ik_number);
  active_.set(read_.active);
  terms_.set(read_.agreement_terms.value_or(""));
}

TextField& PayerDialog::entry(const std::string& placeholder, Member member, int characters) {
  TextField& field = make<TextField>(placeholder, characters);
  field.set((payer_.*member).value_or(""));
  entries_.emplace_back(member, &field);
  return field;
}

Item PayerDialog::address(Member street, Member postal_code, Member city) {
  return row({wide(entry("Straße", street)), entry("PLZ", postal_code, 6), wide(entry("Ort", city))});
}

Item PayerDialog::kinds() {
  Items choices;
  for (const auto& [art, label] : {std::pair{"gesetzlich", "Gesetzliche Krankenkasse"},
                                   {"privat", "Private Krankenkasse"},
                                   {"beihilfe", "Beihilfe"}}) {
    Check& choice = make<Check>(label);
    if (!kinds_.empty()) choice.set_group(*kinds_.front().second);
    choice.set(payer_.id != 0 && payer_.art.find(art) != std::string::npos);
    kinds_.emplace_back(art, &choice);
    choices.push_back(choice);
  }
  return column(choices, Gap::tight);
}

Result<> PayerDialog::store() {
  payer_.name = name_.trimmed();
  payer_.ik_number = base::digits::without_blanks(ik_number_.typed());
  payer_.art = Payer().art;
  for (const auto& [art, choice] : kinds_)
    if (choice->value()) payer_.art = art;
  payer_.active = active_.value();
  for (const auto& [member, field] : entries_) payer_.*member = field->typed();
  payer_.agreement_terms = terms_.typed();
  payer_.created_at = payer_.updated_at = base::dates::now();
  return with_store(&PayerDb::save, payer_, read_);
}

}  // namespace ui::payer_admin
