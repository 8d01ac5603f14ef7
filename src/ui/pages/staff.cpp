#include "ui/pages/staff.h"

#include "base/text.h"
#include "db/remove_as_seen.h"
#include "db/staff_db.h"
#include "models/person.h"
#include "ui/kit/images.h"
#include "ui/kit/kit.h"
#include "ui/shared/qr_code.h"
#include "ui/shared/token_cell.h"

namespace ui::staff {
namespace {

using namespace kit;
using db::staff_db::StaffDb;
using models::person::listed_name;
using models::staff::StaffMember;
using models::staff::StaffRow;

constexpr std::pair<const char*, std::string StaffMember::*> details[] = {
    {"Vorname:", &StaffMember::first_name},
    {"Nachname:", &StaffMember::last_name},
    {"Rolle (z.B. Pflegefachkraft):", &StaffMember::role},
    {"Telefon:", &StaffMember::phone},
    {"E-Mail:", &StaffMember::email},
    {"Qualifikation:", &StaffMember::qualification},
    {"IK-Nummer:", &StaffMember::ik_number},
    {"Anschrift:", &StaffMember::address},
    {"Notizen:", &StaffMember::notes}};

class StaffForm : public FormWindow {
 public:
  StaffForm(Gtk::Widget* owner, const StaffMember& member)
      : FormWindow(owner, member.id == 0 ? "Mitarbeiter hinzufügen" : "Mitarbeiter bearbeiten", "Speichern", {700}),
        member_(member) {
    std::vector<std::pair<std::string, Item>> lines;
    for (const auto& [name, detail] : details) {
      TextField& field = fields_[lines.size()];
      field.set(member.*detail);
      lines.emplace_back(name, field);
    }
    Gtk::Widget* nurse = utils::load_image("picture/Kestrowandelin-nurse-red-allert.png", 110);
    add({row({captioned_grid(lines), nurse ? &at_top(nurse) : nullptr})});
  }

 private:
  Result<> store() override {
    StaffMember member = member_;
    for (std::size_t each = 0; each < fields_.size(); ++each) member.*details[each].second = fields_[each].typed();
    member.ik_number = base::text::trim(member.ik_number);
    if (base::text::trim(member.first_name).empty() || base::text::trim(member.last_name).empty())
      return fail("Bitte Vor- und Nachname angeben.");
    return with_store(&StaffDb::save_details, member, member_);
  }

  const StaffMember member_;  // as stored
  std::vector<TextField> fields_ = std::vector<TextField>(std::size(details));
};

class StaffPage : public Page {
 public:
  StaffPage()
      : Page(
            "Mitarbeiter",
            "Mitarbeiter / Pflegepersonal — Verwalten Sie hier das Pflegepersonal, Qualifikationen und Kontaktdaten.") {
    list_.add_menu("NAME",
                   [this](const StaffRow& member) { return namesakes_.told_apart(listed_name(member), member.id); },
                   {{"Bearbeiten", on(&StaffPage::edit)},
                    {"Deaktivieren", on(&StaffPage::set_active, false), &StaffRow::active},
                    {"Aktivieren", on(&StaffPage::set_active, true), std::not_fn(&StaffRow::active)},
                    {"Löschen", on(&StaffPage::ask_to_remove)}});
    list_.add_text("STATUS", [](const StaffRow& member) {
      return member.active ? colored("#66bb6a", "Aktiv") : colored("#ffa726", "Inaktiv");
    });
    list_.add_text("ROLLE", &StaffRow::role, 22);
    list_.add_text("TEL", &StaffRow::phone, 18);
    list_.add_column<token_cell::TokenCell<StaffRow>>("P2P-SYNC", on(&StaffPage::show_token),
                                                      on(&StaffPage::print_token));
    add({row({new_button("Neuer Mitarbeiter", on(&StaffPage::show_staff_dialog, StaffMember())),
              button("Liste aktualisieren", on(&StaffPage::refill))}),
         list_});
  }

  void refill() override {
    auto members = with_store(&StaffDb::get_rows);
    if (members) namesakes_ = models::person::Namesakes(*members);
    list_.fill(std::move(members), "Keine Mitarbeiter vorhanden. Nutzen Sie 'Neuer Mitarbeiter', um einen anzulegen.",
               "Fehler beim Laden der Mitarbeiter: ");
  }

 private:
  // Shows what is stored now, and says so where that is not what was asked for.
  template <class Value>
  bool settled(const Result<Value>& outcome, const std::string& failure) {
    refill();
    if (!outcome) show_message(this, failure, outcome.error().text);
    return outcome.has_value();
  }

  void show_staff_dialog(const StaffMember& member) {
    windows::open<StaffForm>(this, member).signal_stored().connect(on(&StaffPage::refill));
  }

  void edit(const StaffRow& shown) {
    auto member = with_store(&StaffDb::get_by_id, shown.id);
    if (member && !*member) member = tl::unexpected(db::staff_db::not_found(shown.id));
    if (settled(member, "Der Mitarbeiter konnte nicht geladen werden.")) show_staff_dialog(**member);
  }

  void set_active(bool active, const StaffRow& member) {
    settled(with_store(&StaffDb::set_active, member.id, active), "Der Status konnte nicht gespeichert werden.");
  }

  void ask_to_remove(const StaffRow& member) {
    // Whoever cannot be read can still be deleted.
    const auto seen = with_store(&StaffDb::get_by_id, member.id).value_or(std::nullopt);
    ask_to_delete(this,
                  fmt::format("Möchten Sie {} wirklich löschen?", namesakes_.told_apart(member.name(), member.id)),
                  on(&StaffPage::remove, member.id, seen));
  }

  void remove(std::int64_t id, const std::optional<StaffMember>& seen) {
    const auto removed =
        seen ? db::remove_as_seen(*seen, &StaffDb::get_by_id, &StaffDb::remove) : with_store(&StaffDb::remove, id);
    refill();
    if (removed) return fmt::print(stderr, "[Staff] Gelöscht: {} Zeile(n)\n", *removed);
    fmt::print(stderr, "[Staff] Löschfehler: {}\n", removed.error().text);
    show_not_deleted(this, removed.error(),
                     "Es gibt noch Einsätze oder Schichten des Mitarbeiters. Sie können ihn deaktivieren.");
  }

  void show_token(const StaffRow& member) {
    const auto token = with_store(&StaffDb::sync_token_of, member.id);
    if (settled(token, no_token)) qr_code::show_staff_token_qr(*token, listed_name(member));
  }

  void print_token(const StaffRow& member) {
    const auto token = with_store(&StaffDb::sync_token_of, member.id);
    if (settled(token, no_token)) qr_code::print_qr_token(*token, "Mitarbeiter", listed_name(member));
  }

  static constexpr char no_token[] = "Der Token konnte nicht gespeichert werden.";
  models::person::Namesakes namesakes_;  // visits and the roster name them with their number
  RecordList<StaffRow> list_;
};

}  // namespace

Page* create_staff_page(const app_state::AppState&) { return &make<StaffPage>(); }

}  // namespace ui::staff
