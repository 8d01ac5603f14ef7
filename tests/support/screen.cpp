#include "support/screen.h"

#include <gtest/gtest.h>

#include "db/all_stores.h"
#include "ui/kit/background.h"
#include "ui/kit/windows.h"
#include "ui/look/theme.h"
#include "ui/shell/pages.h"

namespace support {
namespace {

GLogWriterOutput fail_on_criticals(GLogLevelFlags level, const GLogField* fields, gsize count, gpointer) {
  if (level & G_LOG_LEVEL_CRITICAL) ADD_FAILURE() << "GTK complains:";
  return g_log_writer_default(level, fields, count, nullptr);
}

Glib::RefPtr<Gtk::Application> registered_application() {
  static const bool watching = (g_log_set_writer_func(fail_on_criticals, nullptr, nullptr), true);
  static_cast<void>(watching);
  g_set_prgname("kestrowandelin-test");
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

// The field of several lines that follows a label with that text.
Gtk::TextView* note_of(const std::string& name) {
  bool captioned = false;
  for (Gtk::Widget* widget : Screen::all<Gtk::Widget>()) {
    if (auto* note = dynamic_cast<Gtk::TextView*>(widget); note && captioned) return note;
    if (dynamic_cast<Gtk::Label*>(widget) || dynamic_cast<Gtk::Editable*>(widget))
      captioned = dynamic_cast<Gtk::Label*>(widget) && text_of(*widget) == name;
  }
  return nullptr;
}

Gtk::Widget* control_of(Gtk::Widget* widget) {
  if (auto* label = dynamic_cast<Gtk::Label*>(widget)) {
    if (auto* switched = dynamic_cast<Gtk::Switch*>(label->get_mnemonic_widget())) return switched;
    if (label->get_parent()->get_css_name() == "tab") return label;
  }
  while (widget && !dynamic_cast<Gtk::Button*>(widget) && !dynamic_cast<Gtk::CheckButton*>(widget) &&
         !dynamic_cast<Gtk::ListBoxRow*>(widget))
    widget = widget->get_parent();
  return widget;
}

Gtk::Widget* selectable_row_of(Gtk::Widget* widget) {
  while (widget && !widget->has_css_class("record-row") && !widget->has_css_class("list-card"))
    widget = widget->get_parent();
  return widget && widget->get_focusable() ? widget : nullptr;
}

// The nth that can be pressed and shows the text alone, else the nth row of a list with the text in it.
Gtk::Widget* control_with(const std::string& text, int nth) {
  std::vector<Gtk::Widget*> found, rows;
  for (Gtk::Widget* widget : Screen::all<Gtk::Widget>()) {
    const std::string shown = text_of(*widget);
    if (shown.find(text) == std::string::npos) continue;
    if (Gtk::Widget* row = selectable_row_of(widget); row && (rows.empty() || rows.back() != row)) rows.push_back(row);
    if (Gtk::Widget* control = shown == text ? control_of(widget) : nullptr;
        control && control->is_sensitive() && (found.empty() || found.back() != control))
      found.push_back(control);
  }
  if (found.empty()) found = rows;
  return static_cast<int>(found.size()) < nth ? nullptr : found[static_cast<std::size_t>(nth - 1)];
}

void press(Gtk::Widget& pressed) {
  if (auto* check = dynamic_cast<Gtk::CheckButton*>(&pressed)) {
    check->set_active(!check->get_active());
  } else if (auto* switched = dynamic_cast<Gtk::Switch*>(&pressed)) {
    switched->set_active(!switched->get_active());
  } else if (auto* row = dynamic_cast<Gtk::ListBoxRow*>(&pressed)) {
    static_cast<Gtk::ListBox*>(row->get_parent())->select_row(*row);
    row->activate();
  } else if (dynamic_cast<Gtk::Button*>(&pressed)) {
    g_signal_emit_by_name(pressed.gobj(), "clicked");
  } else if (dynamic_cast<Gtk::Label*>(&pressed)) {
    auto& tabs = dynamic_cast<Gtk::Notebook&>(*pressed.get_ancestor(GTK_TYPE_NOTEBOOK));
    for (int place = 0; place < tabs.get_n_pages(); ++place)
      if (tabs.get_tab_label(*tabs.get_nth_page(place)) == &pressed) tabs.set_current_page(place);
  } else {
    const auto controllers = pressed.observe_controllers();
    for (guint place = 0; place < controllers->get_n_items(); ++place)
      if (const auto click = std::dynamic_pointer_cast<Gtk::GestureClick>(controllers->get_object(place)))
        g_signal_emit_by_name(click->gobj(), "pressed", 1, 0.0, 0.0);
  }
}

}  // namespace

Screen::Screen() : app(registered_application()), state(base::take(app_state::AppState::open())) {
  unsetenv("KX_RENDEZVOUS_SERVER");  // else the payers that a test saves would reach real installations
  unsetenv("KX_AUTO_LOGIN");         // which a developer's shell may have
  state.set_app(app);
  ui::theme::install_base_stylesheet();
  state.init_theme();
}

Screen::~Screen() {
  for (Gtk::Window* window : windows()) window->close();
  ui::background::end();
  settle();
}

void Screen::log_in(const std::string& username) {
  const auto users = db::with_store(&db::user_db::UserDb::get_all_users);
  for (const auto& user : *users)
    if (user.username == username) state.set_current_user(user);
}

void Screen::open(const std::string& page) {
  if (!state.get_window()) {
    EXPECT_TRUE(db::open_all_stores());
    auto& window = ui::windows::open<Gtk::Window>();
    window.set_default_size(1040, 800);  // what the sidebar leaves of a small screen
    window.set_child(ui::pages::create_stack(state));
    state.set_window(window);
    state.refresh_current_page();
    until([&] { return window.get_height() > 0; });
  }
  state.navigate(page);
  // The page before it may take a moment to slide away.
  until([] { return std::ranges::none_of(all<Gtk::Stack>(), &Gtk::Stack::get_transition_running); });
}

void Screen::finish_work() {
  EXPECT_TRUE(until(ui::background::idle, std::chrono::seconds(90)));
  settle();
}

void Screen::settle() {
  // Counted in pauses, so that a busy machine gets as far as an idle one.
  const auto context = Glib::MainContext::get_default();
  const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(2);
  for (int pauses = 0; pauses < 35 && std::chrono::steady_clock::now() < end;)
    if (!context->iteration(false)) ++pauses, g_usleep(1000);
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

Gtk::Widget* Screen::find(const std::string& text, int nth) {
  Gtk::Widget* control = control_with(text, nth);
  return control ? control : dynamic_cast<Gtk::Widget*>(field_of<Gtk::Editable>(text, nth));
}

double Screen::top_of(const std::string& text) {
  Gtk::Widget& found = *find(text);
  double left = 0, top = 0;
  found.translate_coordinates(dynamic_cast<Gtk::Widget&>(*found.get_root()), 0, 0, left, top);
  return top;
}

void Screen::click(const std::string& text, int nth) {
  if (Gtk::Widget* control = control_with(text, nth))
    press(*control);
  else
    ADD_FAILURE() << "nothing on the screen can be pressed at \"" << text << "\"";
  settle();
}

void Screen::type(const std::string& field, const std::string& text, int nth) {
  if (Gtk::TextView* note = note_of(field))
    note->get_buffer()->set_text(text);
  else if (auto* entry = field_of<Gtk::Editable>(field, nth))
    entry->set_text(text);
  settle();
}

std::string Screen::typed(const std::string& field, int nth) {
  if (const Gtk::TextView* note = note_of(field)) return text_of(*note);
  const auto* entry = field_of<Gtk::Editable>(field, nth);
  return entry ? entry->get_text().raw() : "";
}

void Screen::choose_file(const std::filesystem::path& file) {
  GtkFileChooser* chooser = nullptr;
  ASSERT_TRUE(until([&] {
    for (Gtk::Window* window : windows())
      if (GTK_IS_FILE_CHOOSER(window->gobj())) chooser = GTK_FILE_CHOOSER(window->gobj());
    return chooser != nullptr;
  })) << "no file chooser is open";
  const auto wanted = Gio::File::create_for_path(file);
  const bool saving = gtk_file_chooser_get_action(chooser) == GTK_FILE_CHOOSER_ACTION_SAVE;
  const auto is_chosen = [&] {
    const auto chosen = Glib::wrap(gtk_file_chooser_get_file(chooser));
    return chosen && chosen->equal(wanted);
  };
  // A chooser that has just opened is still on its way to a folder of its own.
  for (int attempt = 0; attempt < 10 && !is_chosen(); ++attempt) {
    if (saving) {
      gtk_file_chooser_set_current_folder(chooser, wanted->get_parent()->gobj(), nullptr);
      gtk_file_chooser_set_current_name(chooser, file.filename().c_str());
    } else {
      gtk_file_chooser_set_file(chooser, wanted->gobj(), nullptr);
    }
    until([] { return false; }, std::chrono::milliseconds(300));
    until(is_chosen, std::chrono::seconds(1));
  }
  ASSERT_TRUE(is_chosen()) << file;
  gtk_dialog_response(GTK_DIALOG(chooser), GTK_RESPONSE_ACCEPT);
  until([&] { return std::ranges::none_of(windows(), [&](auto* open) { return GTK_IS_FILE_CHOOSER(open->gobj()); }); });
  settle();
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
