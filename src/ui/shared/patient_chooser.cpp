#include "ui/shared/patient_chooser.h"

#include "db/patient_db.h"
#include "ui/kit/keyboard.h"
#include "ui/kit/kit.h"
#include "ui/kit/labels.h"
#include "ui/kit/presses.h"
#include "ui/look/drawings.h"

using namespace ui::kit;
using app_state::AppState;
using db::patient_db::PatientDb;
using db::patient_db::PatientName;

namespace ui::patient_chooser {
namespace {

class PatientChooser : public Gtk::Popover, public Handlers {
 public:
  explicit PatientChooser(const AppState& state) : state_(state) {
    Button& clear = button("", on(&PatientChooser::choose, 0));
    clear.set_child(*icons::icon_label(drawings::cross, 14, "#c8ccd4", "Kontext löschen"));
    search_.property_placeholder_text() = "Patient suchen …";
    search_.signal_search_changed().connect(on(&PatientChooser::search));
    keyboard::intercept(search_, on(&PatientChooser::lead_to_first));
    search_.signal_stop_search().connect(sigc::mem_fun(*this, &PatientChooser::popdown));
    Gtk::Box& content = column({status_, clear, found_, search_});
    content.set_size_request(540, 500);
    set_child(content);
    signal_show().connect(on(&PatientChooser::open));
    state_.show_global_patient(on(&PatientChooser::show_patient));
  }

 private:
  Item card(const PatientName& patient) {
    Gtk::Button& name = link_button(fmt::format("{}, {}  (P-{:05})", patient.last_name, patient.first_name, patient.id),
                                    on(&PatientChooser::choose, patient.id));
    // Of a long name the middle goes: the number after it tells people of the same name apart.
    static_cast<Gtk::Label*>(name.get_child())->set_ellipsize(Pango::EllipsizeMode::MIDDLE);
    return name;
  }

  void show_patient(const app_state::ShownPatient& patient) { status_.set(patient.status); }

  void open() {
    refill();
    // The last search stays, and the next letter replaces it.
    search_.grab_focus();
    search_.select_region(0, -1);
  }

  // New cards would lose the keyboard that an Enter has led to one of them meanwhile.
  void search() {
    if (search_.get_text() != searched_) refill();
  }

  void refill() {
    searched_ = search_.get_text();
    found_.fill(with_store(&PatientDb::names, searched_.raw()), "Keine Patienten gefunden.",
                "Patienten nicht lesbar: ");
    found_.scroll_to_top();
  }

  // Only there: nobody shall work on somebody whose name they have not seen.
  bool lead_to_first(guint key) {
    if (key != GDK_KEY_Return && key != GDK_KEY_KP_Enter) return false;
    refill();  // the search waits a moment after each letter
    if (!found_.records().empty()) utils::focus_in_place(found_);
    // Who is the only one left is meant, however soon the next Enter comes.
    if (found_.records().size() == 1) presses::lead_to(*get_root()->get_focus());
    return true;
  }

  void choose(std::int64_t id) {
    popdown();
    state_.set_current_patient_id(id);
  }

  const AppState state_;
  Label status_;
  CardList<PatientName> found_{on(&PatientChooser::card)};
  Gtk::SearchEntry search_;
  Glib::ustring searched_;
};

}  // namespace

Gtk::Button& global_patient_button(const AppState& state) {
  Button& made = button("GlobalPatient", {});
  // A long name leaves room for what stands beside it.
  auto& label = *static_cast<Gtk::Label*>(made.get_child());
  label.set_ellipsize(Pango::EllipsizeMode::MIDDLE);
  state.show_global_patient(sigc::track_object(
      [&made, &label](const app_state::ShownPatient& patient) {
        label.set_text(patient.button);  // the button's own `set_label` would no longer shorten it
        made.set_tooltip_text(patient.tooltip);
      },
      made));
  attach(made, state);
  return made;
}

void attach(Gtk::Button& button, const AppState& state) {
  button.set_visible(state.may_open("global_patient"));
  utils::attach_popover(button, make<PatientChooser>(state));
}

}  // namespace ui::patient_chooser
