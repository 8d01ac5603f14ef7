#include "support/screen.h"

#include <gtest/gtest.h>

#include "ui/look/theme.h"

namespace support {
namespace {

Glib::RefPtr<Gtk::Application> registered_application() {
  auto app = Gtk::Application::create("org.kestrowandelin.Test", Gio::Application::Flags::NON_UNIQUE);
  app->register_application();
  return app;
}

void walk(Gtk::Widget& widget, const std::function<void(Gtk::Widget&)>& see) {
  if (!widget.get_mapped()) return;
  see(widget);
  for (Gtk::Widget* child = widget.get_first_child(); child; child = child->get_next_sibling()) walk(*child, see);
}

std::string text_of(const Gtk::Widget& widget) {
  if (const auto* label = dynamic_cast<const Gtk::Label*>(&widget)) return label->get_text().raw();
  if (const auto* entry = dynamic_cast<const Gtk::Editable*>(&widget)) return entry->get_text().raw();
  if (const auto* view = dynamic_cast<const Gtk::TextView*>(&widget)) return view->get_buffer()->get_text().raw();
  // What stands on an icon is told by its tooltip.
  const auto* button = dynamic_cast<const Gtk::Button*>(&widget);
  if (button && dynamic_cast<const Gtk::Image*>(button->get_child())) return button->get_tooltip_text().raw();
  return {};
}

// The nth field with that placeholder, else the nth that follows a label with that text.
template <class Field>
Field* field_of(const Glib::ustring& name, int nth) {
  std::vector<Field*> found;
  for (Field* field : Screen::all<Field>()) {
    const auto* search = dynamic_cast<const Gtk::SearchEntry*>(field);
    const auto* entry = search ? nullptr : dynamic_cast<const Gtk::Entry*>(field);  // only gtkmm calls a search one
    const auto* password = dynamic_cast<const Gtk::PasswordEntry*>(field);
    if ((entry && entry->get_placeholder_text() == name) ||
        (search && search->property_placeholder_text().get_value() == name) ||
        (password && password->property_placeholder_text().get_value() == name))
      found.push_back(field);
  }
  if (found.empty()) {
    bool captioned = false;
    for (Gtk::Widget* widget : Screen::all<Gtk::Widget>()) {
      const auto* label = dynamic_cast<const Gtk::Label*>(widget);
      if (label && !dynamic_cast<const Gtk::Label*>(widget->get_parent()))
        captioned = captioned || label->get_text() == name;
      if (auto* field = dynamic_cast<Field*>(widget); field && captioned) {
        found.push_back(field);
        captioned = false;
      }
    }
  }
  if (static_cast<int>(found.size()) >= nth) return found[static_cast<std::size_t>(nth - 1)];
  ADD_FAILURE() << "no field \"" << name << "\" on the screen";
  return nullptr;
}

}  // namespace

Screen::Screen() : app(registered_application()), state(*app_state::AppState::open()) {
  state.set_app(app);
  ui::theme::install_base_stylesheet();
  state.init_theme(data_dir::db_path());
}

Screen::~Screen() {
  for (Gtk::Window* window : windows()) window->close();
  settle();
}

void Screen::log_in(const std::string& username) {
  const auto users = state.with_user_db([](const auto& store) { return store.get_all_users(); });
  for (const auto& user : *users)
    if (user.username == username) state.set_current_user(user);
}

void Screen::settle() {
  until([] { return false; }, std::chrono::milliseconds(50));
}

bool Screen::until(const std::function<bool()>& condition, std::chrono::milliseconds at_most) {
  const auto end = std::chrono::steady_clock::now() + at_most;
  const auto context = Glib::MainContext::get_default();
  while (!condition()) {
    if (std::chrono::steady_clock::now() > end) return false;
    if (!context->iteration(false)) g_usleep(1000);
  }
  return true;
}

std::vector<Gtk::Window*> Screen::windows() {
  std::vector<Gtk::Window*> open;
  const auto all_windows = Gtk::Window::get_toplevels();
  for (guint place = 0; place < all_windows->get_n_items(); ++place) {
    const auto window = std::dynamic_pointer_cast<Gtk::Window>(all_windows->get_object(place));
    if (window && window->get_visible()) open.push_back(window.get());
  }
  return open;
}

void Screen::visit(const std::function<void(Gtk::Widget&)>& see) {
  settle();
  std::vector<Gtk::Window*> reachable = windows();
  for (Gtk::Window* window : windows())
    if (window->get_modal()) reachable = {window};
  for (Gtk::Window* window : reachable) walk(*window, see);
}

bool Screen::shows(const std::string& text) {
  for (const Gtk::Widget* widget : all<Gtk::Widget>())
    if (text_of(*widget).find(text) != std::string::npos) return true;
  return false;
}

void Screen::click(const std::string& text, int nth) {
  std::vector<Gtk::Widget*> found;
  for (Gtk::Widget* widget : all<Gtk::Widget>()) {
    if (text_of(*widget) != text) continue;
    while (widget && !dynamic_cast<Gtk::Button*>(widget) && !dynamic_cast<Gtk::CheckButton*>(widget) &&
           !dynamic_cast<Gtk::ListBoxRow*>(widget))
      widget = widget->get_parent();
    if (widget && widget->is_sensitive() && (found.empty() || found.back() != widget)) found.push_back(widget);
  }
  if (static_cast<int>(found.size()) < nth) {
    ADD_FAILURE() << "nothing on the screen can be pressed at \"" << text << "\"";
    return;
  }
  Gtk::Widget* pressed = found[static_cast<std::size_t>(nth - 1)];
  if (auto* check = dynamic_cast<Gtk::CheckButton*>(pressed)) {
    check->set_active(!check->get_active());
  } else if (auto* row = dynamic_cast<Gtk::ListBoxRow*>(pressed)) {
    static_cast<Gtk::ListBox*>(row->get_parent())->select_row(*row);
    row->activate();
  } else {
    g_signal_emit_by_name(pressed->gobj(), "clicked");
  }
  settle();
}

void Screen::type(const std::string& field, const std::string& text, int nth) {
  if (auto* entry = field_of<Gtk::Editable>(field, nth)) entry->set_text(text);
  settle();
}

std::string Screen::typed(const std::string& field, int nth) {
  const auto* entry = field_of<Gtk::Editable>(field, nth);
  return entry ? entry->get_text().raw() : "";
}

void Screen::choose(const std::string& field, const std::string& text, int nth) {
  auto* combo = field_of<Gtk::DropDown>(field, nth);
  if (!combo) return;
  const auto texts = std::dynamic_pointer_cast<Gtk::StringList>(combo->get_model());
  for (guint place = 0; texts && place < texts->get_n_items(); ++place) {
    if (texts->get_string(place).raw() != text) continue;
    combo->set_selected(place);
    settle();
    return;
  }
  ADD_FAILURE() << "the drop-down \"" << field << "\" has no entry \"" << text << "\"";
}

bool Screen::press_escape() {
  // GTK has no way to make up a key press, so the window in front hears of it directly.
  gboolean taken = false;
  const auto controllers = windows().back()->observe_controllers();
  for (guint place = 0; place < controllers->get_n_items() && !taken; ++place)
    if (const auto keys = std::dynamic_pointer_cast<Gtk::EventControllerKey>(controllers->get_object(place)))
      g_signal_emit_by_name(keys->gobj(), "key-pressed", GDK_KEY_Escape, 0, 0, &taken);
  settle();
  return taken;
}

}  // namespace support
