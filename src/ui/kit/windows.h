#pragma once

#include <string>
#include <utility>

#include <gtkmm.h>

#include "base/result.h"

// Windows beside the main window: messages, questions and forms.
namespace ui::windows {

// Shows a window that owns itself and goes once it is closed, whichever way. A modal one closes on Escape.
void present(Gtk::Window* window);
template <class Window, class... Arguments>
Window& open(Arguments&&... arguments) {
  auto* window = new Window(std::forward<Arguments>(arguments)...);
  present(window);
  return *window;
}

void close_on_escape(Gtk::Window& window);

void show_message(Gtk::Window* parent, const std::string& title, const std::string& text = "");

// The question before something is deleted for good. The work is done only after "OK".
void ask_to_delete(Gtk::Window* parent, const std::string& question, sigc::slot<void()> work,
                   const std::string& detail = "Diese Aktion kann nicht rückgängig gemacht werden.");

// Says why it is still there. `references` tells what the database may have kept it for.
void show_not_deleted(Gtk::Window* parent, const base::Error& error,
                      const std::string& references = "Andere Einträge gehören noch dazu.");

// A form. Its accept button stores first and closes only when that succeeded; otherwise the form says why and keeps the
// input. Every other way of closing stores nothing. Enter accepts it too, unless there are more pages to fill in.
class FormWindow : public Gtk::Window {
 public:
  FormWindow(Gtk::Window* parent, const std::string& title, const std::string& accept = "Speichern");

  // After the form was stored and closed: the place to fill a list again.
  sigc::signal<void()>& signal_stored() { return stored_; }

 protected:
  // Writes what was entered. An error's text appears above the fields, so it must read as a sentence.
  virtual base::Result<> store() = 0;

  // Where fields go: the page that was added last, or the form itself.
  Gtk::Box& fields() { return *page_; }

  // A large form has several pages, with buttons above them that lead to each.
  void add_page(const std::string& name, const std::string& title);
  void add_heading(const std::string& text);

  // A caption with its field below, as forms have them.
  void add_field(const std::string& caption, Gtk::Widget& field);
  // Several captions with their fields beside each other.
  void add_row(const std::vector<std::pair<std::string, Gtk::Widget*>>& captioned);

 private:
  void accept_on_enter(Gtk::Widget& field);
  void accept();

  Gtk::Box fields_{Gtk::Orientation::VERTICAL, 6};
  Gtk::Box* page_ = &fields_;
  Gtk::Stack* pages_ = nullptr;
  Gtk::Label error_;
  sigc::signal<void()> stored_;
};

}  // namespace ui::windows
