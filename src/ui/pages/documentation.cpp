#include "ui/pages/documentation.h"

#include <fmt/format.h>

#include "base/numbers.h"
#include "base/text.h"
#include "db/care_service_db.h"
#include "ui/shared/patient_chooser.h"
#include "ui/shared/patient_drop_down.h"
#include "ui/kit/labels.h"
#include "ui/kit/windows.h"

using app_state::AppState;
using db::care_service_db::CareService;
using db::care_service_db::CareServiceDb;
using ui::patient_drop_down::PatientDropDown;

namespace ui::documentation {
namespace {

class CareServiceForm : public windows::FormWindow {
 public:
  // For the patient who is already in view, unless another one is chosen.
  CareServiceForm(const AppState& state, std::optional<std::int64_t> patient)
      : FormWindow(state.get_window(), "Leistungseintrag hinzufügen"), state_(state), patient_(state) {
    set_default_size(420, -1);
    patient_.select(patient);
    add_field("Patient", patient_);
    add_entry("Datum (TT.MM.JJJJ)", date_);
    add_entry("Art der Leistung", service_type_);
    add_entry("Dauer (Minuten)", minutes_);
    add_entry("Beschreibung", description_);
  }

  std::optional<std::int64_t> patient() const { return patient_.patient(); }

 private:
  void add_entry(const char* placeholder, Gtk::Entry& entry) {
    entry.set_placeholder_text(placeholder);
    entry.set_activates_default();
    fields().append(entry);
  }

  base::Result<> store() override {
    const auto day = base::dates::parse_shown(date_.get_text().raw());
    if (!day) return base::fail("Ungültiges Datum. Bitte TT.MM.JJJJ.");
    if (!patient()) return base::fail("Bitte legen Sie zuerst einen Patienten an.");
    const std::string typed(base::text::trim(minutes_.get_text().raw()));
    const auto minutes = typed.empty() ? 0 : base::numbers::parse<std::int32_t>(typed);
    if (!minutes || *minutes < 0) return base::fail("Ungültige Dauer. Bitte ganze Minuten eingeben, zum Beispiel 30.");
    return state_
        .with_db_conn([&](SQLite::Database& connection) {
          return db::care_service_db::add_care_service(connection, *patient(), *day, service_type_.get_text(),
                                                       description_.get_text(), *minutes);
        })
        .map([](int) {});
  }

  AppState state_;
  PatientDropDown patient_;
  Gtk::Entry date_, service_type_, minutes_, description_;
};

// The day, kind and minutes of a service above its description.
class ServiceRow : public Gtk::Grid {
 public:
  ServiceRow() {
    set_margin(2);
    set_margin_end(16);  // room for the scroll bar
    set_column_spacing(10);
    set_row_spacing(2);
    what_.set_hexpand();
    attach(what_, 0, 0);
    attach(minutes_, 1, 0);
    attach(description_, 0, 1, 2);
    for (Gtk::Label* text : {&what_, &description_}) {
      text->set_xalign(0);
      text->set_wrap();
      text->set_wrap_mode(Pango::WrapMode::WORD_CHAR);
    }
    utils::make_labels_selectable(*this);
  }

  void show_service(const CareService& service) {
    what_.set_text(base::dates::shown(service.service_date) + " - " + service.service_type);
    minutes_.set_text(fmt::format("{} min", service.duration_minutes));
    description_.set_text(service.description);
  }

  static Glib::RefPtr<Gtk::ListItemFactory> factory(const std::vector<CareService>& services) {
    const auto rows = Gtk::SignalListItemFactory::create();
    rows->signal_setup().connect([](const Glib::RefPtr<Gtk::ListItem>& item) {
      item->set_activatable(false);
      item->set_child(*Gtk::make_managed<ServiceRow>());
    });
    rows->signal_bind().connect([&services](const Glib::RefPtr<Gtk::ListItem>& item) {
      static_cast<ServiceRow*>(item->get_child())->show_service(services[item->get_position()]);
    });
    return rows;
  }

 private:
  Gtk::Label what_, minutes_, description_;
};

class DocumentationPage : public Gtk::Box {
 public:
  explicit DocumentationPage(const AppState& state)
      : Gtk::Box(Gtk::Orientation::VERTICAL, 10), state_(state), patient_(state) {
    set_margin(20);
    append(*utils::page_title("Pflegedokumentation"));
    append(make_global_patient_button());
    auto& tabs = *Gtk::make_managed<Gtk::Notebook>();
    tabs.append_page(build_pflege_tab(), "Leistungen");
    append(tabs);
    state.when_shown("docs", sigc::mem_fun(*this, &DocumentationPage::refill));
  }

 private:
  Gtk::Button& make_global_patient_button() {
    auto& name = *Gtk::make_managed<Gtk::Label>("GlobalPatient");
    name.set_halign(Gtk::Align::START);
    name.set_hexpand();
    auto& content = *Gtk::make_managed<Gtk::Box>(Gtk::Orientation::HORIZONTAL, 4);
    content.append(name);
    auto& button = *Gtk::make_managed<Gtk::Button>();
    button.set_child(content);
    button.set_halign(Gtk::Align::START);
    state_.register_documentation_gp_button_label(name);
    state_.sync_global_patient_ui();
    patient_chooser::attach(button, state_);
    return button;
  }

  Gtk::Box& build_pflege_tab() {
    auto& purpose = *Gtk::make_managed<Gtk::Label>("Pflegeleistungen und Maßnahmen dokumentieren.");
    purpose.set_halign(Gtk::Align::START);
    patient_.signal_chosen().connect(sigc::mem_fun(*this, &DocumentationPage::choose_patient));
    auto& caption = *Gtk::make_managed<Gtk::Label>("Patient:");
    caption.set_mnemonic_widget(patient_);
    auto& add = *Gtk::make_managed<Gtk::Button>("Neuer Eintrag");
    add.signal_clicked().connect(sigc::mem_fun(*this, &DocumentationPage::show_care_service_dialog));
    auto& tools = *Gtk::make_managed<Gtk::Box>(Gtk::Orientation::HORIZONTAL, 10);
    tools.append(caption);
    tools.append(patient_);
    tools.append(add);
    error_.set_xalign(0);
    error_.set_wrap();
    auto& scrolled = *Gtk::make_managed<Gtk::ScrolledWindow>();
    scrolled.set_child(list_);
    scrolled.set_vexpand();

    auto& tab = *Gtk::make_managed<Gtk::Box>(Gtk::Orientation::VERTICAL, 10);
    tab.set_margin(10);
    tab.append(purpose);
    tab.append(tools);
    tab.append(error_);
    tab.append(scrolled);
    return tab;
  }

  // Whom somebody chooses here becomes the global patient, which refills this page as well.
  void choose_patient() { state_.set_current_patient_id(patient_.patient().value_or(0)); }

  void refill() {
    patient_.refill();
    refresh_services_list();
  }

  void refresh_services_list() {
    auto services = CareServiceDb::open().and_then(
        [this](const CareServiceDb& store) { return store.get_by_patient(patient_.patient().value_or(0)); });
    error_.set_visible(!services);
    if (!services) error_.set_text("Fehler: " + services.error().text);
    services_ = std::move(services).value_or(std::vector<CareService>());
    // The list asks for its rows by their place alone.
    places_->splice(0, places_->get_n_items(), std::vector<Glib::ustring>(services_.size()));
    // The newest service stands at the end: there the list opens, and there appears what was just recorded. It is one
    // frame late, since GTK loses its way among rows that have no height yet.
    list_.add_tick_callback([this, have_height = false](const auto&) mutable {
      if (!std::exchange(have_height, true)) return true;
      if (const auto count = places_->get_n_items(); count > 0) {
        list_.activate_action("list.scroll-to-item", Glib::Variant<guint32>::create(count - 1));
        // Else the Tab key would enter the list at the oldest, out of sight.
        auto* list = list_.Gtk::Widget::gobj();
        gtk_widget_set_focus_child(list, gtk_widget_get_last_child(list));
      }
      return false;
    });
  }

  void show_care_service_dialog() {
    auto& form = windows::open<CareServiceForm>(state_, patient_.patient());
    form.signal_stored().connect(sigc::track_object([this, &form] { show_patient(form.patient()); }, *this));
  }

  // Turns to the one for whom a service was just recorded, so that nobody records it twice. The form may know somebody
  // who came after this page was filled; becoming the global patient refills it.
  void show_patient(std::optional<std::int64_t> patient) {
    if (patient == patient_.patient())
      refresh_services_list();
    else
      state_.set_current_patient_id(patient.value_or(0));
  }

  AppState state_;
  PatientDropDown patient_;
  Gtk::Label error_;
  std::vector<CareService> services_;
  Glib::RefPtr<Gtk::StringList> places_ = Gtk::StringList::create({});
  Gtk::ListView list_{Gtk::NoSelection::create(places_), ServiceRow::factory(services_)};
};

}  // namespace

Gtk::Widget* create_documentation_page(const AppState& state) { return Gtk::make_managed<DocumentationPage>(state); }

}  // namespace ui::documentation
