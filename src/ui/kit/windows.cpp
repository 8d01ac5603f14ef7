#include "ui/kit/windows.h"

#include <sqlite3.h>

#include "ui/kit/labels.h"

namespace ui::windows {
namespace {

Gtk::Window* active_window() {
  const auto toplevels = Gtk::Window::get_toplevels();
  for (guint place = 0; place < toplevels->get_n_items(); ++place)
    if (const auto window = std::dynamic_pointer_cast<Gtk::Window>(toplevels->get_object(place));
        window && window->is_active())
      return window.get();
  return nullptr;
}

}  // namespace

void close_on_escape(Gtk::Window& window) {
  const auto keys = Gtk::EventControllerKey::create();
  keys->signal_key_pressed().connect(
      [&window](guint key, guint, Gdk::ModifierType) {
        if (key != GDK_KEY_Escape) return false;
        window.close();
        // GTK must stop here: a closing window drops controllers that would be next to hear of the key.
        return true;
      },
      false);
  window.add_controller(keys);
}

void present(Gtk::Window* window) {
  if (window->get_modal()) {
    close_on_escape(*window);
    // A window that asks for an answer stands over the one it was opened from.
    if (Gtk::Window* active = active_window(); active && !window->get_transient_for())
      window->set_transient_for(*active);
  }
  // A window that is destroyed in closing never says that it went.
  window->set_hide_on_close();
  // Not at once, since the handler that closed the window may still be at work in it; but before anything else.
  window->signal_hide().connect(
      [window] { Glib::signal_idle().connect_once([window] { delete window; }, Glib::PRIORITY_HIGH); });
  window->present();
}

void show_message(Gtk::Window* parent, const std::string& title, const std::string& text) {
  auto* message = new Gtk::MessageDialog(title, false, Gtk::MessageType::INFO, Gtk::ButtonsType::OK, true);
  // On its own, it keeps the program running until it was read.
  if (parent)
    message->set_transient_for(*parent);
  else
    message->set_application(std::dynamic_pointer_cast<Gtk::Application>(Gio::Application::get_default()));
  message->set_secondary_text(text);
  message->signal_response().connect([message](int) { message->close(); });
  present(message);
}

void ask_to_delete(Gtk::Window* parent, const std::string& question, sigc::slot<void()> work,
                   const std::string& detail) {
  auto* dialog = new Gtk::MessageDialog(question, false, Gtk::MessageType::QUESTION, Gtk::ButtonsType::NONE, true);
  if (parent) dialog->set_transient_for(*parent);
  dialog->set_secondary_text(detail);
  dialog->add_button("Cancel", Gtk::ResponseType::CANCEL);
  dialog->add_button("OK", Gtk::ResponseType::OK);
  dialog->signal_response().connect([dialog, work = std::move(work)](int answer) {
    dialog->close();
    if (answer == Gtk::ResponseType::OK) work();
  });
  present(dialog);
}

void show_not_deleted(Gtk::Window* parent, const base::Error& error, const std::string& references) {
  if (error.code == SQLITE_CONSTRAINT_FOREIGNKEY)
    show_message(parent, "Fehler beim Löschen: " + references, error.text);
  else
    show_message(parent, "Fehler beim Löschen: " + error.text);
}

FormWindow::FormWindow(Gtk::Window* parent, const std::string& title, const std::string& accept_text) {
  set_title(title);
  set_modal();
  if (parent) set_transient_for(*parent);

  auto& content = *Gtk::make_managed<Gtk::Box>(Gtk::Orientation::VERTICAL, 10);
  content.set_margin(12);
  error_.add_css_class("hud-error-label");
  error_.set_wrap();
  error_.set_xalign(0);
  error_.set_visible(false);
  fields_.set_vexpand();

  auto& buttons = *Gtk::make_managed<Gtk::Box>(Gtk::Orientation::HORIZONTAL, 8);
  buttons.set_halign(Gtk::Align::END);
  auto& cancel = *Gtk::make_managed<Gtk::Button>("Abbrechen");
  cancel.signal_clicked().connect(sigc::mem_fun(*this, &FormWindow::close));
  auto& save = *Gtk::make_managed<Gtk::Button>(accept_text);
  save.add_css_class("suggested-action");
  save.signal_clicked().connect(sigc::mem_fun(*this, &FormWindow::accept));
  set_default_widget(save);
  buttons.append(cancel);
  buttons.append(save);

  content.append(error_);
  content.append(fields_);
  content.append(buttons);
  set_child(content);
}

void FormWindow::add_page(const std::string& name, const std::string& title) {
  if (!pages_) {
    pages_ = Gtk::make_managed<Gtk::Stack>();
    pages_->set_transition_type(Gtk::StackTransitionType::SLIDE_LEFT);
    auto& switcher = *Gtk::make_managed<Gtk::StackSwitcher>();
    switcher.set_stack(*pages_);
    switcher.set_halign(Gtk::Align::CENTER);
    fields_.append(switcher);
    fields_.append(*pages_);
  }
  page_ = Gtk::make_managed<Gtk::Box>(Gtk::Orientation::VERTICAL, 6);
  page_->set_margin_top(12);
  auto& scrolled = *Gtk::make_managed<Gtk::ScrolledWindow>();
  scrolled.set_expand();
  scrolled.set_overlay_scrolling(false);  // it would lie on the ends of the fields
  scrolled.set_child(*page_);
  pages_->add(scrolled, name, title);
}

void FormWindow::add_heading(const std::string& text) {
  auto& heading = *Gtk::make_managed<Gtk::Label>();
  heading.set_markup("<span weight='bold' size='large'>" + utils::escape_markup(text) + "</span>");
  heading.set_halign(Gtk::Align::START);
  heading.set_margin_top(12);
  heading.set_margin_bottom(4);
  page_->append(heading);
}

void FormWindow::add_field(const std::string& caption, Gtk::Widget& field) {
  auto& label = *Gtk::make_managed<Gtk::Label>(caption);
  label.set_halign(Gtk::Align::START);
  label.set_mnemonic_widget(field);
  page_->append(label);
  page_->append(field);
  accept_on_enter(field);
}

void FormWindow::add_row(const std::vector<std::pair<std::string, Gtk::Widget*>>& captioned) {
  auto& row = *Gtk::make_managed<Gtk::Box>(Gtk::Orientation::HORIZONTAL, 6);
  for (const auto& [caption, field] : captioned) {
    auto& label = *Gtk::make_managed<Gtk::Label>(caption);
    label.set_xalign(0);
    label.set_width_chars(9);  // as wide as "Nachname", so that the rows of a form stand in line
    label.set_mnemonic_widget(*field);
    field->set_hexpand();
    row.append(label);
    row.append(*field);
    accept_on_enter(*field);
  }
  page_->append(row);
}

void FormWindow::accept_on_enter(Gtk::Widget& field) {
  // Entries of every kind have the property, though no class in common.
  constexpr char property[] = "activates-default";
  if (!pages_ && g_object_class_find_property(G_OBJECT_GET_CLASS(field.gobj()), property))
    field.set_property(property, true);
}

void FormWindow::accept() {
  if (const auto outcome = store(); !outcome) {
    const base::Error& error = outcome.error();
    // The database speaks in its own short words; "FOREIGN KEY constraint failed" tells nobody anything.
    if (error.code == 0)
      error_.set_text(error.text);
    else if (error.code == SQLITE_CONSTRAINT_FOREIGNKEY)
      error_.set_text("Nicht gespeichert: Wozu dieser Eintrag gehört, wurde inzwischen gelöscht.");
    else
      error_.set_text("Nicht gespeichert: " + error.text);
    error_.set_visible();
    return;
  }
  close();
  stored_.emit();
}

}  // namespace ui::windows
