#include "ui/kit/enter.h"

#include <algorithm>
#include <vector>

#include "ui/kit/keyboard.h"
#include "ui/kit/presses.h"

namespace ui::kit {
namespace {

constexpr char settled_mark[] = "is-settled-by-a-field-beside-it";

void collect_passed(Gtk::Widget& widget, std::vector<Gtk::Widget*>& passed) {
  const auto* choice = dynamic_cast<Gtk::DropDown*>(&widget);
  const bool is_passed = choice ? widget.get_data(settled_mark) || choice->get_model()->get_n_items() == 0
                                : dynamic_cast<Gtk::Button*>(&widget) != nullptr;
  if (is_passed && widget.get_can_focus()) passed.push_back(&widget);
  if (is_passed || choice) return;
  for (Gtk::Widget* child = widget.get_first_child(); child; child = child->get_next_sibling())
    collect_passed(*child, passed);
}

void collect_texts(Gtk::Widget& widget, std::vector<Gtk::Text*>& texts) {
  if (dynamic_cast<Gtk::DropDown*>(&widget)) return;
  if (auto* text = dynamic_cast<Gtk::Text*>(&widget)) texts.push_back(text);
  for (Gtk::Widget* child = widget.get_first_child(); child; child = child->get_next_sibling())
    collect_texts(*child, texts);
}

}  // namespace

Gtk::Widget& as_form(Item fields, Gtk::Button& button, AtEnd at_end) {
  Gtk::Widget& form = *fields.widget;
  work_by_enter(
      form, button, [&form] { return lead_on(form); }, at_end);
  button.signal_clicked().connect(sigc::track_object(
      [&form] {
        std::vector<Gtk::Text*> texts;
        collect_texts(form, texts);
        const bool emptied = std::ranges::all_of(texts, [](const Gtk::Text* text) { return text->get_text().empty(); });
        if (emptied && !texts.empty()) texts.front()->grab_focus();
      },
      form));
  return form;
}

void work_by_enter(Gtk::Widget& around, Gtk::Button& button, sigc::slot<bool()> lead, AtEnd at_end) {
  keyboard::intercept(around, [&around, &button, lead, at_end](guint key) {
    if (key != GDK_KEY_Return && key != GDK_KEY_KP_Enter) return false;
    GtkWidget* field = gtk_root_get_focus(around.get_root()->gobj());
    if (!GTK_IS_TEXT(field) && !GTK_IS_CHECK_BUTTON(field) && !GTK_IS_SWITCH(field)) return false;
    if (lead()) return true;
    if (at_end == AtEnd::lead)
      button.grab_focus();
    else if (button.is_sensitive())
      g_signal_emit_by_name(button.gobj(), "clicked");
    return true;
  });
  const auto actions = Gio::SimpleActionGroup::create();
  actions->add_action("lead-on", [&button, lead, at_end] {
    if (!lead()) at_end == AtEnd::press ? presses::lead_to(button) : static_cast<void>(button.grab_focus());
  });
  around.insert_action_group("fields", actions);
}

bool lead_on(Gtk::Widget& fields) {
  std::vector<Gtk::Widget*> passed;
  collect_passed(fields, passed);
  for (Gtk::Widget* widget : passed) widget->set_can_focus(false);
  const bool moved = fields.child_focus(Gtk::DirectionType::TAB_FORWARD);
  for (Gtk::Widget* widget : passed) widget->set_can_focus();
  Gtk::Widget* reached = fields.get_root()->get_focus();
  if (moved && reached && dynamic_cast<Gtk::DropDown*>(reached->get_parent()))
    dynamic_cast<Gtk::ToggleButton&>(*reached).set_active();
  return moved;
}

void lead_on_from(Gtk::DropDown& chosen) {
  // Once GTK has taken the entry and closed the list, and what follows the choice is done.
  Glib::signal_idle().connect_once(sigc::track_object(
                                       [&chosen] {
                                         chosen.grab_focus();
                                         chosen.activate_action("fields.lead-on");
                                       },
                                       chosen),
                                   Glib::PRIORITY_HIGH);
}

void mark_settled(Gtk::DropDown& drop_down, bool settled) {
  drop_down.set_data(settled_mark, settled ? &drop_down : nullptr);
}

}  // namespace ui::kit
