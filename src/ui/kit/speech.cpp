#include "ui/kit/speech.h"

#include <vector>

#include "ui/kit/excerpt.h"

namespace ui::speech {
namespace {

constexpr char begin_mark[] = "begins-with";

void collect_labels(Gtk::Widget& widget, bool with_buttons, std::vector<Gtk::Label*>& labels) {
  if (!widget.get_visible() || !widget.get_child_visible()) return;
  if (auto* label = dynamic_cast<Gtk::Label*>(&widget)) return labels.push_back(label);
  if (!with_buttons && dynamic_cast<Gtk::Button*>(&widget) && !widget.has_css_class("ispf-link")) return;
  for (Gtk::Widget* child = widget.get_first_child(); child; child = child->get_next_sibling())
    collect_labels(*child, with_buttons, labels);
}

void name_by(Gtk::Widget& widget, const std::vector<Gtk::Label*>& labels) {
  if (labels.empty()) return;
  GList* list = nullptr;
  for (Gtk::Label* label : labels) list = g_list_append(list, label->gobj());
  GtkAccessibleRelation relation = GTK_ACCESSIBLE_RELATION_LABELLED_BY;
  GValue value = G_VALUE_INIT;
  gtk_accessible_relation_init_value(relation, &value);
  g_value_set_pointer(&value, list);
  gtk_accessible_update_relation_value(GTK_ACCESSIBLE(widget.gobj()), 1, &relation, &value);
  g_value_unset(&value);
}

void describe(GtkWidget* widget, const char* text) {
  gtk_accessible_update_property(GTK_ACCESSIBLE(widget), GTK_ACCESSIBLE_PROPERTY_DESCRIPTION, text, -1);
}

void name_focus(GtkWindow* window, GParamSpec*, gpointer) {
  GtkWidget* focus = gtk_window_get_focus(window);
  if (GTK_IS_TEXT(focus)) {
    // A field without a caption has its placeholder, also while that is hidden by what was typed.
    Gtk::Widget& field = *Glib::wrap(gtk_widget_get_parent(focus));
    auto* placeholder = dynamic_cast<Gtk::Label*>(Glib::wrap(gtk_widget_get_first_child(focus)));
    if (placeholder && field.list_mnemonic_labels().empty()) name_by(field, {placeholder});
  } else if (GTK_IS_BUTTON(focus) && !gtk_button_get_label(GTK_BUTTON(focus))) {
    std::vector<Gtk::Label*> labels;
    collect_labels(*Glib::wrap(focus), true, labels);
    name_by(*Glib::wrap(focus), labels);
    Gtk::Widget* around = Glib::wrap(gtk_widget_get_parent(focus));
    if (GTK_IS_DROP_DOWN(around->gobj()) && around->list_mnemonic_labels().empty()) name(*around, "Auswahl");
  }
}

}  // namespace

void watch(GtkWindow* window) { g_signal_connect(window, "notify::focus-widget", G_CALLBACK(name_focus), nullptr); }

std::string text_in(Gtk::Widget& widget) {
  std::vector<Gtk::Label*> labels;
  collect_labels(widget, false, labels);
  std::string text;
  for (Gtk::Widget* first = &widget; first && text.empty(); first = first->get_first_child())
    if (const void* words = g_object_get_data(G_OBJECT(first->gobj()), begin_mark))
      text = static_cast<const char*>(words);
  for (Gtk::Label* label : labels) text += (text.empty() ? "" : " ") + label->get_text().raw();
  return kit::excerpt(text);
}

Gtk::Widget& begins_with(Gtk::Widget& widget, const std::string& words) {
  g_object_set_data_full(G_OBJECT(widget.gobj()), begin_mark, g_strdup(words.c_str()), g_free);
  return widget;
}

void name(const Gtk::Widget& widget, const std::string& name) {
  auto* accessible = GTK_ACCESSIBLE(const_cast<GtkWidget*>(widget.gobj()));
  gtk_accessible_update_property(accessible, GTK_ACCESSIBLE_PROPERTY_LABEL, name.c_str(), -1);
}

void read_out(const std::string& message, Gtk::Window& window, Gtk::Widget& focus) {
  const std::string words = kit::excerpt(message, 1000);
  GTK_IS_LABEL(focus.gobj()) ? name(focus, words) : describe(focus.gobj(), words.c_str());
  // It hears of no keyboard in a window that is not the active one yet.
  window.property_is_active().signal_changed().connect([&window, &focus] {
    if (!window.is_active()) return;
    Glib::signal_idle().connect_once(sigc::track_object(
        [&window, &focus] {
          if (window.get_focus() != &focus) return;
          window.unset_focus();
          window.set_focus(focus);
        },
        focus));
  });
}

void say(Gtk::Widget& beside, const Glib::ustring& text) {
  // What the handler at work does to the keyboard comes first.
  Glib::signal_idle().connect_once(sigc::track_object(
      [&beside, text] {
        GtkWidget* focus = beside.get_root() ? gtk_root_get_focus(beside.get_root()->gobj()) : nullptr;
        if (!focus || !beside.get_mapped()) return;
        if (GTK_IS_TEXT(focus)) focus = gtk_widget_get_parent(focus);
        // It reads the new description of what has the keyboard, which then gets its own again.
        describe(focus, text.c_str());
        if (const char* own = gtk_widget_get_tooltip_text(focus))
          describe(focus, own);
        else
          gtk_accessible_reset_property(GTK_ACCESSIBLE(focus), GTK_ACCESSIBLE_PROPERTY_DESCRIPTION);
      },
      beside));
}

}  // namespace ui::speech
