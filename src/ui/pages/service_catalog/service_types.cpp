#include <algorithm>

#include <fmt/format.h>

#include "base/numbers.h"
#include "base/text.h"
#include "business/leistungskomplexe.h"
#include "ui/kit/combo_box_compat.h"
#include "ui/pages/service_catalog/tabs.h"
#include "ui/kit/labels.h"
#include "ui/kit/windows.h"

using business::leistungskomplexe::LK_DEFINITIONS;
using business::leistungskomplexe::LkDefinition;
using models::service_catalog::ServiceType;

namespace ui::service_catalog {
namespace {

// Both lists end with what is stored, should it be none of the known: else saving the form would replace it.
std::vector<std::string> categories(const std::string& stored) {
  const auto& texts = models::billing_category::texts;
  std::vector<std::string> all(texts.begin(), texts.end());
  all.push_back(models::service_catalog::every_category);
  if (std::find(all.begin(), all.end(), stored) == all.end()) all.push_back(stored);
  return all;
}

// The codes with their texts; an empty code for a service that is billed by time.
std::vector<std::pair<std::string, std::string>> lk_choices(const std::string& stored) {
  std::vector<std::pair<std::string, std::string>> choices = {{"", "(keine / Zeitansatz)"}};
  for (const LkDefinition& lk : LK_DEFINITIONS)
    choices.emplace_back(lk.code, fmt::format("{} – {} ({} Pkt)", lk.code, lk.name, lk.points));
  if (!stored.empty() && !business::leistungskomplexe::find_lk(stored)) choices.emplace_back(stored, stored + "?");
  return choices;
}

class ServiceTypeForm : public windows::FormWindow {
 public:
  ServiceTypeForm(Gtk::Window* parent, const std::optional<ServiceType>& edited)
      : FormWindow(parent, edited ? "Leistungsart bearbeiten" : "Neue Leistungsart"),
        type_(edited.value_or(ServiceType())) {
    set_default_size(450, -1);
    name_.set_text(type_.name);
    add_field("Name:", name_);
    description_.set_text(type_.description);
    add_field("Beschreibung:", description_);
    duration_.set_text(fmt::to_string(type_.default_duration_minutes));
    duration_.set_width_chars(6);
    duration_.set_halign(Gtk::Align::START);
    add_field("Standard-Dauer (Minuten):", duration_);
    const auto all_categories = categories(type_.category);
    category_ = combo_box_compat::combo_from_texts(all_categories).first;
    combo_box_compat::combo_set_active_id(*category_, all_categories, type_.category);
    add_field("Kategorie:", *category_);
    const std::string lk_code = type_.lk_code.value_or("");
    std::tie(lk_, lk_codes_) = combo_box_compat::combo_from_items(lk_choices(lk_code));
    combo_box_compat::combo_set_active_id(*lk_, lk_codes_.ids, lk_code);
    add_field("Leistungskomplex (§ 89 SGB XI) — optional, für LK-Abrechnung:", *lk_);
    active_.set_active(type_.active);
    fields().append(active_);
  }

 private:
  base::Result<> store() override {
    type_.name = base::text::trim(name_.get_text().raw());
    if (type_.name.empty()) return base::fail("Bitte geben Sie einen Namen ein.");
    type_.description = base::text::trim(description_.get_text().raw());
    type_.default_duration_minutes =
        std::max(5, base::numbers::parse<std::int32_t>(duration_.get_text().raw()).value_or(30));
    type_.category = *combo_box_compat::combo_active_text(*category_);
    type_.lk_code = combo_box_compat::combo_active_id(*lk_, lk_codes_.ids);
    if (type_.lk_code == "") type_.lk_code.reset();
    type_.active = active_.get_active();
    return ServiceCatalogDb::open().and_then([&](ServiceCatalogDb catalog) -> base::Result<> {
      if (type_.id == 0) return catalog.insert_service_type(type_).map([](std::int64_t) {});
      return catalog.update_service_type(type_).and_then([](int changed) -> base::Result<> {
        if (changed == 0) return base::fail("Diese Leistungsart wurde inzwischen gelöscht.");
        return {};
      });
    });
  }

  ServiceType type_;
  Gtk::Entry name_, description_, duration_;
  Gtk::DropDown* category_;
  Gtk::DropDown* lk_;
  combo_box_compat::ComboModel lk_codes_;
  Gtk::CheckButton active_{"Aktiv"};
};

std::string lk_part(const ServiceType& type) {
  if (!type.lk_code) return "";
  const LkDefinition* lk = business::leistungskomplexe::find_lk(*type.lk_code);
  return lk ? fmt::format("  |  LK {} ({} Pkt)", lk->code, lk->points) : fmt::format("  |  LK {}?", *type.lk_code);
}

class ServiceTypesTab : public ListTab {
 public:
  explicit ServiceTypesTab(const app_state::AppState& state)
      : ListTab(state, "Neue Leistungsart", "Keine Leistungsarten definiert.") {}

 private:
  void add() override { show_service_type_dialog(std::nullopt); }

  void show_service_type_dialog(const std::optional<ServiceType>& type) {
    windows::open<ServiceTypeForm>(state_.get_window(), type)
        .signal_stored()
        .connect(sigc::mem_fun(*this, &ServiceTypesTab::refresh_lists));
  }

  base::Result<Rows> read_rows(const ServiceCatalogDb& catalog) override {
    return catalog.get_all_service_types().map([this](const std::vector<ServiceType>& types) {
      Rows rows;
      for (const ServiceType& type : types) rows.emplace_back(type.id, &make_row_of(type));
      return rows;
    });
  }

  Gtk::Box& make_row_of(const ServiceType& type) {
    auto& actions = *Gtk::make_managed<Gtk::Box>(Gtk::Orientation::VERTICAL, 4);
    auto& popover = *Gtk::make_managed<Gtk::Popover>();
    popover.set_child(actions);
    const auto add_action = [&](const char* text, void (ServiceTypesTab::*action)(const ServiceType&)) {
      auto& button = *Gtk::make_managed<Gtk::Button>(text);
      button.signal_clicked().connect(sigc::mem_fun(popover, &Gtk::Popover::popdown));
      button.signal_clicked().connect(sigc::bind(sigc::mem_fun(*this, action), type));
      actions.append(button);
    };
    add_action("Bearbeiten", &ServiceTypesTab::edit);
    add_action("Löschen", &ServiceTypesTab::ask_to_delete);

    auto& label = *Gtk::make_managed<Gtk::Label>(type.name);
    label.set_xalign(0);
    label.set_wrap();
    label.set_wrap_mode(Pango::WrapMode::WORD_CHAR);
    label.set_lines(5);
    label.set_ellipsize(Pango::EllipsizeMode::END);
    auto& name = *Gtk::make_managed<Gtk::Button>();
    name.set_child(label);
    name.add_css_class("ispf-link");
    name.set_halign(Gtk::Align::START);
    utils::attach_popover(name, popover, state_);
    auto& details = make_details(utils::escape_markup(fmt::format(
        " — {}  |  {} Min  |  {}{}", type.description, type.default_duration_minutes, type.category, lk_part(type))));
    auto& row = make_row();
    row.append(name);
    row.append(details);
    return row;
  }

  void edit(const ServiceType& shown) {
    // Somebody may have changed it since the list was filled.
    const auto stored = ServiceCatalogDb::open().and_then(
        [&](const ServiceCatalogDb& catalog) { return catalog.get_service_type_by_id(shown.id); });
    if (stored && *stored) return show_service_type_dialog(*stored);
    windows::show_message(state_.get_window(),
                          fmt::format("Leistungsart '{}' kann nicht bearbeitet werden", shown.name),
                          stored ? "Sie wurde inzwischen gelöscht." : stored.error().text);
    refresh_lists();
  }

  void ask_to_delete(const ServiceType& type) {
    remove(fmt::format("Leistungsart '{}' wirklich löschen?", type.name),
           [id = type.id](ServiceCatalogDb catalog) { return catalog.delete_service_type(id); });
  }
};

}  // namespace

Gtk::Widget* create_service_types_tab(const app_state::AppState& state) {
  return Gtk::make_managed<ServiceTypesTab>(state);
}

}  // namespace ui::service_catalog
