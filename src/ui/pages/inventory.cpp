#include "ui/pages/inventory.h"

#include "db/inventory_db.h"
#include "ui/kit/enter.h"
#include "ui/kit/kit.h"
#include "ui/kit/labels.h"
#include "ui/look/drawings.h"

using namespace ui::kit;
using namespace models::inventory;
using db::inventory_db::InventoryDb;

namespace ui::inventory {
namespace {

constexpr char missing_color[] = "#ff003c";

const std::string warning_icon =
    icons::svg(R"(<path d="M12 2 23 21H1z" fill="#f5b301"/><path d="M11 9h2v6h-2zM11 17h2v2h-2z" fill="#212121"/>)");

using Work = std::function<void(const InventoryItem&)>;

class ButtonsCell : public Gtk::Box {
 public:
  ButtonsCell(const Work& toggle_missing, const Work& remove)
      : lost_(button_for(warning_icon, "Als vermisst melden", toggle_missing)),
        found_(button_for(drawings::tick, "Als wieder vorhanden markieren", toggle_missing)) {
    append(row({lost_, found_, button_for(drawings::waste_bin, "Aus Inventarliste entfernen", remove)}, Gap::tight));
  }

  void show_record(const InventoryItem& item) {
    item_ = item;
    Gtk::Button& fits = item.status == missing ? found_ : lost_;
    Gtk::Button& other = item.status == missing ? lost_ : found_;
    fits.set_visible();
    if (other.is_focus()) utils::focus_in_place(fits);  // else the keyboard would be nowhere
    other.set_visible(false);
  }

 private:
  Gtk::Button& button_for(const std::string& svg, const char* name, const Work& work) {
    return icon_button(svg, name, [this, work] { work(InventoryItem(item_)); });
  }

  InventoryItem item_;
  Gtk::Button &lost_, &found_;
};

std::string value_of(const InventoryItem& item) {
  return item.value_eur > 0 ? fmt::format("{:.2f}", item.value_eur) : "—";
}
std::string status_of(const InventoryItem& item) { return item.status + (item.note.empty() ? "" : "  • " + item.note); }

// A cell in the colour of its item's status.
RecordList<InventoryItem>::Shown tinted(std::function<std::string(const InventoryItem&)> cell) {
  return [cell](const InventoryItem& item) -> Text {
    if (item.status == missing) return colored(missing_color, cell(item));
    return item.status == defective ? colored("#FFB000", cell(item)) : cell(item);
  };
}

class InventoryPage : public Page {
 public:
  InventoryPage()
      : Page("Inventarliste",
             "Dauerhafte Gegenstände des Dienstes erfassen (PC, Smartphone, Schlüssel, Medizingeräte). Bei Verlust "
             "oder Diebstahl lässt sich abgleichen, was fehlt — mit Seriennummer, Standort und Wert.") {
    items_.add_text("Bezeichnung", tinted(&InventoryItem::name), 22);
    items_.add_text("Kategorie", tinted(&InventoryItem::category), 12);
    items_.add_text("Serien-Nr.", tinted(&InventoryItem::serial_number), 15);
    items_.add_text("Standort", tinted(&InventoryItem::location), 14);
    items_.add_text("Verantw.", tinted(&InventoryItem::assigned_to), 16);
    items_.add_number("Wert €", tinted(value_of));
    items_.add_text("Status", tinted(status_of), 30);
    items_.add_column<ButtonsCell>("", Work(on(&InventoryPage::toggle_missing)), Work(on(&InventoryPage::remove)));
    purchased_.name_after("Anschaffung");
    Button& add_item = new_button("Gegenstand aufnehmen", on(&InventoryPage::store));
    add({as_form(column({row({wide(name_), category_, condition_}),
                         row({wide(serial_), wide(location_), wide(responsible_)}),
                         row({purchased_, value_, wide(note_), add_item})}),
                 add_item),
         separator(), row({refresh_button(on(&InventoryPage::refill)), count_, wide(status_)}), items_});
  }

  void refill() override {
    const auto all = with_store(&InventoryDb::get_all);
    items_.fill(all, "Inventarliste ist leer. Gegenstände über das Formular oben aufnehmen.",
                "Inventar-Datenbank nicht erreichbar. ");
    if (!all) return count_.set({});
    const std::string total = fmt::format("{} Gegenstand/Gegenstände — ", all->size());
    const auto lost = std::ranges::count(*all, missing, &InventoryItem::status);
    count_.set(lost > 0 ? tag(missing_color, fmt::format("{}{} VERMISST!", total, lost)) : total + "alles vorhanden");
  }

 private:
  std::array<TextField*, 7> entries() {
    return {&name_, &serial_, &location_, &responsible_, &purchased_, &value_, &note_};
  }

  InventoryItem entered() const {
    const base::dates::DateTime now = base::dates::now();
    return {.name = name_.trimmed(),
            .category = *category_.chosen(),
            .serial_number = serial_.typed(),
            .location = location_.typed(),
            .assigned_to = responsible_.typed(),
            .purchase_date = take(purchased_.optional_value()),
            .value_eur = take(parse_value(value_.typed())),
            .status = *condition_.chosen(),
            .note = note_.typed(),
            .created_at = now,
            .updated_at = now};
  }

  void store() {
    if (!name_.trimmed().empty()) {
      const auto id = attempt([&] { return take(with_store(&InventoryDb::insert, entered())); });
      if (!status_.report(id)) return;
      for (TextField* field : entries()) field->set("");
      refill();
      items_.turn_to(*id);
    }
    name_.grab_focus();
  }

  void toggle_missing(const InventoryItem& item) {
    status_.report(with_store(&InventoryDb::set_status, item.id, item.status == missing ? present : missing));
    items_.keep_order();
    refill();
  }

  void remove(const InventoryItem& item) {
    status_.report(with_store(&InventoryDb::remove, item.id));
    items_.keep_order();
    refill();
  }

  TextField name_{"Bezeichnung *"};
  Choice<std::string> category_{choices_of({categories.begin(), categories.end()})};
  Choice<std::string> condition_{choices_of({present, defective, missing})};
  TextField serial_{"Seriennummer / IMEI"}, location_{"Standort / Raum"}, responsible_{"Verantwortlich"};
  DateField purchased_{"Anschaffung (JJJJ-MM-TT)", DateForm::iso};
  DigitsField value_{"Wert (€)", 10};
  TextField note_{"Notiz"};
  StatusLine status_;
  Label count_;
  RecordList<InventoryItem> items_;
};

}  // namespace

Page* create_inventory_page(const app_state::AppState&) { return &make<InventoryPage>(); }

}  // namespace ui::inventory
