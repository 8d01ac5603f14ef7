#include "ui/shared/patient_chooser.h"

#include <fmt/format.h>

#include "db/database.h"
#include "ui/look/drawings.h"
#include "ui/look/icons.h"
#include "ui/kit/labels.h"

using app_state::AppState;

namespace ui::patient_chooser {
namespace {

class PatientChooser : public Gtk::Popover {
 public:
  explicit PatientChooser(const AppState& state) : state_(state) {
    status_.set_halign(Gtk::Align::START);
    status_.set_wrap();
    auto& clear = *Gtk::make_managed<Gtk::Button>();
    clear.set_child(*icons::icon_label(drawings::cross, 14, "#c8ccd4", "Kontext löschen"));
    clear.set_halign(Gtk::Align::START);
    clear.signal_clicked().connect([this] { choose(0); });
    nobody_.set_halign(Gtk::Align::START);
    nobody_.set_opacity(0.7);
    search_.property_placeholder_text() = "Patient suchen …";
    search_.signal_search_changed().connect(sigc::mem_fun(*this, &PatientChooser::refill));
    search_.signal_stop_search().connect(sigc::mem_fun(*this, &PatientChooser::popdown));

    auto& content = *Gtk::make_managed<Gtk::Box>(Gtk::Orientation::VERTICAL, 4);
    content.set_margin(6);
    content.set_size_request(540, -1);
    content.append(status_);
    content.append(clear);
    content.append(nobody_);
    content.append(*result_list());
    content.append(search_);
    set_child(content);
    signal_show().connect(sigc::mem_fun(*this, &PatientChooser::open));
  }

 private:
  // Thousands of patients: only the rows in sight are widgets.
  Gtk::Widget* result_list() {
    const auto rows = Gtk::SignalListItemFactory::create();
    rows->signal_setup().connect(sigc::mem_fun(*this, &PatientChooser::make_row));
    rows->signal_bind().connect([](const Glib::RefPtr<Gtk::ListItem>& item) {
      const auto text = std::dynamic_pointer_cast<Gtk::StringObject>(item->get_item());
      static_cast<Gtk::Button*>(item->get_child())->set_label(text->get_string());
    });
    auto* scrolled = Gtk::make_managed<Gtk::ScrolledWindow>();
    scrolled->set_policy(Gtk::PolicyType::NEVER, Gtk::PolicyType::AUTOMATIC);
    scrolled->set_min_content_height(400);
    scrolled->set_expand();
    scrolled->set_child(*Gtk::make_managed<Gtk::ListView>(Gtk::NoSelection::create(names_), rows));
    return scrolled;
  }

  void make_row(const Glib::RefPtr<Gtk::ListItem>& item) {
    auto& button = *Gtk::make_managed<Gtk::Button>("");
    // Of a long name the middle goes: the number after it tells people of the same name apart.
    dynamic_cast<Gtk::Label&>(*button.get_child()).set_ellipsize(Pango::EllipsizeMode::MIDDLE);
    button.add_css_class("ispf-link");
    button.set_halign(Gtk::Align::START);
    // The row owns its button, so the button must not own the row.
    button.signal_clicked().connect([this, row = item.get()] { choose(ids_[row->get_position()]); });
    item->set_child(button);
  }

  void open() {
    // Only one chooser is open at a time, whatever button it hangs on: its line is the one to keep up to date.
    state_.register_sidebar_gp_status_label(status_);
    state_.sync_global_patient_ui();
    refill();
    // The last search stays, and the next letter replaces it.
    search_.grab_focus();
    search_.select_region(0, -1);
  }

  void refill() {
    const auto found = state_.with_db_conn(
        [&](SQLite::Database& connection) { return db::load_patients_simple(connection, search_.get_text().raw()); });
    std::vector<Glib::ustring> names;
    ids_.clear();
    for (const db::PatientName& patient : found) {
      names.push_back(fmt::format("{}, {}  (P-{:05})", patient.last_name, patient.first_name, patient.id));
      ids_.push_back(patient.id);
    }
    names_->splice(0, names_->get_n_items(), names);
    nobody_.set_visible(found.empty());
  }

  void choose(std::int64_t id) {
    popdown();
    state_.set_current_patient_id(id);
  }

  const AppState state_;
  Gtk::Label status_;
  Gtk::Label nobody_{"Keine Patienten gefunden."};
  Gtk::SearchEntry search_;
  Glib::RefPtr<Gtk::StringList> names_ = Gtk::StringList::create({});
  std::vector<std::int64_t> ids_;  // of the names, by their place
};

}  // namespace

void attach(Gtk::Button& button, const AppState& state) {
  button.set_visible(state.may_open("global_patient"));
  utils::attach_popover(button, *Gtk::make_managed<PatientChooser>(state), state);
}

}  // namespace ui::patient_chooser
