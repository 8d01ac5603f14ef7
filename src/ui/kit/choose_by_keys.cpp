#include "ui/kit/choose_by_keys.h"

#include <algorithm>
#include <memory>
#include <utility>

#include "ui/kit/enter.h"

namespace ui::kit {
namespace {

bool moves(guint key) {
  return (key >= GDK_KEY_Home && key <= GDK_KEY_End) || (key >= GDK_KEY_KP_Home && key <= GDK_KEY_KP_End);
}

bool is_shortcut(Gdk::ModifierType held) {
  using enum Gdk::ModifierType;
  return (held & (CONTROL_MASK | ALT_MASK | SUPER_MASK | META_MASK)) != Gdk::ModifierType();
}

class Chooser {
 public:
  Chooser(Gtk::DropDown& drop_down, Gtk::Widget& rows, MeantBy meant_by)
      : drop_down_(drop_down), rows_(rows), meant_by_(std::move(meant_by)) {}

  // When the list shows. GTK lays it out only with its next picture, and the next key may come before.
  void begin() {
    letters_.clear();
    if (!rows_.get_mapped()) return;
    lay_out();
    lead();
  }

  // Whether the key has done its work here.
  bool hear(guint key, Gdk::ModifierType held) {
    if (moves(key)) {
      letters_.clear();
      marked_row();  // from which GTK moves on
      return false;
    }
    if (is_shortcut(held)) return false;
    const bool is_open = rows_.get_mapped();
    const gunichar letter = gdk_keyval_to_unicode(key);
    if (letter == ' ' && (!is_open || letters_.empty())) return false;
    if (g_unichar_isprint(letter)) {
      if (!is_open) dynamic_cast<Gtk::ToggleButton&>(*drop_down_.get_first_child()).set_active();
      letters_ += letter;
      lead();
      return true;
    }
    if (!is_open) return false;
    if (key == GDK_KEY_BackSpace && !letters_.empty()) {
      letters_.erase(std::prev(letters_.end()));
      lead();
      return true;
    }
    const bool takes =
        key == GDK_KEY_Return || key == GDK_KEY_KP_Enter || key == GDK_KEY_Tab || key == GDK_KEY_ISO_Left_Tab;
    return takes && take(key);
  }

 private:
  void lay_out() {
    Gtk::Requisition least, natural;
    rows_.get_parent()->get_preferred_size(least, natural);
    rows_.get_parent()->size_allocate({0, 0, natural.get_width(), natural.get_height()}, -1);
  }

  void lead() {
    const auto meant = letters_.empty() ? std::nullopt : meant_by_(letters_);
    if (meant)
      lead_to(static_cast<guint>(meant->place));
    else if (letters_.empty() && drop_down_.get_selected() != GTK_INVALID_LIST_POSITION)
      lead_to(drop_down_.get_selected());
  }

  void lead_to(guint place) {
    // With the next few, so that it is seen where the letters fit several.
    scroll_to(std::min(place + 3, drop_down_.get_model()->get_n_items() - 1));
    lay_out();
    scroll_to(place);
    gtk_widget_activate_action(rows_.gobj(), "list.select-item", "(ubb)", place, false, false);
    for (Gtk::Widget* row = rows_.get_first_child(); row; row = row->get_next_sibling())
      if ((row->get_state_flags() & Gtk::StateFlags::SELECTED) != Gtk::StateFlags()) row->grab_focus();
  }

  void scroll_to(guint place) { gtk_widget_activate_action(rows_.gobj(), "list.scroll-to-item", "u", place); }

  // The row on which the keyboard is, if there is one. The mouse may have marked the one under it.
  Gtk::Widget* marked_row() {
    Gtk::Widget* row = drop_down_.get_root()->get_focus();
    if (!row || !row->is_ancestor(rows_)) return nullptr;
    gtk_widget_activate_action(row->gobj(), "listitem.select", "(bb)", false, false);
    return row;
  }

  bool take(guint key) {
    if (!letters_.empty()) {
      const auto meant = meant_by_(letters_);
      if (!meant || !meant->alone) {
        drop_down_.error_bell();
        return true;
      }
      lead_to(static_cast<guint>(meant->place));
    }
    Gtk::Widget* row = marked_row();
    if (!row) return false;
    // What follows the choice may take the drop-down away.
    const sigc::slot<void()> go_on = sigc::track_object([this, key] { go_on_by(key); }, drop_down_);
    row->activate();
    go_on();
    return true;
  }

  void go_on_by(guint key) {
    if (key == GDK_KEY_Return || key == GDK_KEY_KP_Enter) return lead_on_from(drop_down_);
    if (drop_down_.get_mapped()) drop_down_.grab_focus();
    const GtkDirectionType direction = key == GDK_KEY_Tab ? GTK_DIR_TAB_FORWARD : GTK_DIR_TAB_BACKWARD;
    if (drop_down_.get_root()) g_signal_emit_by_name(drop_down_.get_root()->gobj(), "move-focus", direction);
  }

  Gtk::DropDown& drop_down_;
  Gtk::Widget& rows_;
  const MeantBy meant_by_;
  Glib::ustring letters_;  // typed since the list opened, or since the last arrow
};

}  // namespace

void choose_by_keys(Gtk::DropDown& drop_down, Gtk::Widget& rows, MeantBy meant_by) {
  Gtk::Widget& list = *drop_down.get_last_child();
  const auto chooser = std::make_shared<Chooser>(drop_down, rows, std::move(meant_by));
  list.signal_show().connect([chooser] { chooser->begin(); });
  // While the list is open, the drop-down itself hears of no key.
  for (Gtk::Widget* widget : {static_cast<Gtk::Widget*>(&drop_down), &list}) {
    const auto keys = Gtk::EventControllerKey::create();
    keys->set_propagation_phase(Gtk::PropagationPhase::CAPTURE);
    keys->signal_key_pressed().connect(
        [chooser](guint key, guint, Gdk::ModifierType held) { return chooser->hear(key, held); }, false);
    widget->add_controller(keys);
  }
}

}  // namespace ui::kit
