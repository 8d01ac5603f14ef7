#include "base/text.h"
#include "business/billing/leistungskomplexe.h"
#include "db/remove_as_seen.h"
#include "db/service_catalog_db.h"
#include "ui/kit/kit.h"
#include "ui/pages/service_catalog/tabs.h"

using namespace ui::kit;
using business::leistungskomplexe::LkDefinition;
using db::service_catalog_db::Recategorised, db::service_catalog_db::ServiceCatalogDb;
using models::service_catalog::ServiceType;

namespace ui::service_catalog {
namespace {

Choices<std::string> categories() {
  const auto& texts = models::billing_category::texts;
  std::vector<std::string> all(texts.begin(), texts.end());
  all.push_back(models::service_catalog::every_category);
  return choices_of(all);
}

// No code for a service that is billed by time.
Choices<std::optional<std::string>> lk_codes() {
  Choices<std::optional<std::string>> choices = {{std::nullopt, "(keine / Zeitansatz)"}};
  for (const LkDefinition& lk : business::leistungskomplexe::LK_DEFINITIONS)
    choices.emplace_back(lk.code, fmt::format("{} – {} ({} Pkt)", lk.code, lk.name, lk.points));
  return choices;
}

class ServiceTypeForm : public FormWindow {
 public:
  ServiceTypeForm(Gtk::Widget* owner, const ServiceType& type)
      : FormWindow(owner, type.id ? "Leistungsart bearbeiten" : "Neue Leistungsart"), type_(type) {
    name_.set(type.name);
    description_.set(type.description);
    duration_.set(type.default_duration_minutes);
    category_.select_stored(type.category, type.category);
    if (type.lk_code && !type.lk_code->empty()) lk_.select_stored(type.lk_code, *type.lk_code + "?");
    active_.set(type.active);
    add_fields({{"Name:", name_},
                {"Beschreibung:", description_},
                {"Standard-Dauer (Minuten):", duration_},
                {"Kategorie:", category_},
                {"Leistungskomplex (§ 89 SGB XI) — optional, für LK-Abrechnung:", lk_}});
    add({active_});
  }

  // What else changed with the type that was stored; empty where nothing did.
  std::string consequences() const {
    std::vector<std::string> sentences;
    if (moved_->number > 0) {
      const auto day = base::dates::parse_date(moved_->first_day);
      sentences.push_back(fmt::format("{} nicht abgerechnete Leistung(en) ab dem {} haben jetzt die Kategorie '{}'.",
                                      moved_->number, day ? base::dates::shown(*day) : moved_->first_day,
                                      category_.chosen().value_or("")));
    }
    if (type_.id != 0 && type_.lk_code.value_or("") != lk_.chosen().value_or(std::nullopt).value_or(""))
      sentences.push_back(fmt::format("Die Änderung des Leistungskomplexes {}", holds_from_now_on));
    return base::text::join(sentences, "\n\n");
  }

 private:
  Result<> store() override {
    ServiceType type = type_;
    type.name = name_.trimmed();
    if (type.name.empty()) return fail("Bitte geben Sie einen Namen ein.");
    type.description = description_.trimmed();
    type.default_duration_minutes = std::max(5, take(duration_.optional_value()).value_or(30));
    type.category = take(category_.value());
    type.lk_code = take(lk_.value());
    type.active = active_.value();
    // Its name and category also go to the services that are not billed yet.
    store_beside([type, read = type_, moved = moved_] {
      const auto done = type.id == 0 ? with_store(&ServiceCatalogDb::insert_service_type, type)
                                     : with_store(&ServiceCatalogDb::update_service_type, type, read);
      return done.map([&](const Recategorised& services) { *moved = services; });
    });
    return {};
  }

  const ServiceType type_;  // as stored
  const std::shared_ptr<Recategorised> moved_ = std::make_shared<Recategorised>();
  TextField name_, description_;
  NumberField duration_;
  Choice<std::string> category_{categories()};
  Choice<std::optional<std::string>> lk_{lk_codes()};
  Check active_{"Aktiv"};
};

std::string lk_part(const ServiceType& type) {
  if (!type.lk_code) return "";
  const LkDefinition* lk = business::leistungskomplexe::find_lk(*type.lk_code);
  return lk ? fmt::format("  |  LK {} ({} Pkt)", lk->code, lk->points) : fmt::format("  |  LK {}?", *type.lk_code);
}

class ServiceTypesTab : public View {
 public:
  ServiceTypesTab() {
    add({row({new_button("Neue Leistungsart", on(&ServiceTypesTab::show_service_type_dialog, ServiceType())),
              refresh_button(on(&ServiceTypesTab::refill))}),
         types_});
  }

  void refill() override {
    types_.fill(with_store(&ServiceCatalogDb::get_all_service_types), "Keine Leistungsarten definiert.");
  }

 private:
  Item card(const ServiceType& type) {
    return row({types_.menu_link(type.name, {{"Bearbeiten", on(&ServiceTypesTab::edit, type)},
                                             {"Löschen", on(&ServiceTypesTab::ask_to_remove, type)}}),
                wide(text(rich(" — {}  |  {} Min  |  {}{}", type.description, type.default_duration_minutes,
                               type.category, lk_part(type))))});
  }

  void show_service_type_dialog(const ServiceType& type) {
    auto& form = windows::open<ServiceTypeForm>(this, type);
    form.signal_stored().connect(on(&ServiceTypesTab::after_storing, &form));
  }

  void after_storing(const ServiceTypeForm* form) {
    refill();
    if (const std::string told = form->consequences(); !told.empty()) show_message(this, "Hinweis", told);
  }

  void edit(const ServiceType& shown) {
    // Somebody may have changed it since the list was filled.
    const auto type = with_store(&ServiceCatalogDb::get_service_type_by_id, shown.id);
    if (type && *type) return show_service_type_dialog(**type);
    show_message(this, fmt::format("Leistungsart '{}' kann nicht bearbeitet werden", shown.name),
                 type ? "Sie wurde inzwischen gelöscht." : type.error().text);
    refill();
  }

  void ask_to_remove(const ServiceType& type) {
    ask(this, {fmt::format("Leistungsart '{}' wirklich löschen?", type.name)}, on(&ServiceTypesTab::remove, type));
  }

  void remove(const ServiceType& type) {
    background::run(
        *this,
        [type] {
          return db::remove_as_seen(type, &ServiceCatalogDb::get_service_type_by_id,
                                    &ServiceCatalogDb::delete_service_type);
        },
        on(&ServiceTypesTab::after_removing));
  }

  void after_removing(const Result<int>& removed) {
    if (!removed) show_not_deleted(this, removed.error());
    refill();
  }

  CardList<ServiceType> types_{on(&ServiceTypesTab::card)};
};

}  // namespace

View& create_service_types_tab() { return make<ServiceTypesTab>(); }

}  // namespace ui::service_catalog
