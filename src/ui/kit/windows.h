#pragma once

#include <filesystem>
#include <functional>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "db/database.h"
#include "db/with_store.h"
#include "ui/kit/handlers.h"
#include "ui/kit/status_line.h"

// Windows beside the main window: messages, questions, file choosers and forms. Each stands over the window of its
// `owner`, which is any widget: a page passes `this`.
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

// A text of many lines scrolls.
void show_message(Gtk::Widget* owner, const std::string& title, const std::string& text = "",
                  const std::string& button = "OK", const sigc::slot<void()>& closed = {});

// What a question may interrupt. Where somebody types on without looking up, the keyboard rests on its text, where
// nothing typed is an answer. Amid clicks, as where somebody ticks row after row, it takes no click until 1.5 seconds
// have passed without one.
enum class Amid { nothing, typing, clicks };

struct Question {
  std::string text;
  std::string detail = {};
  std::string yes = "OK";
  std::string no = "Cancel";
  Amid amid = Amid::nothing;
};

// The work is done only after "yes", and where there is an owner, only if `standing` still allows it. For 0.7 seconds,
// no click is an answer: it was meant for what lies behind.
void ask(Gtk::Widget* owner, const Question& question, sigc::slot<void()> work);
// Where there is more to choose from. The first answer without work has the keyboard, or the first of all; Escape is
// none.
struct Answer {
  std::string text;
  sigc::slot<void()> work = {};
};
void ask_which(Gtk::Widget* owner, const std::string& question, const std::string& detail,
               const std::vector<Answer>& answers, Amid amid = Amid::nothing);
// The question before something is deleted for good.
void ask_to_delete(Gtk::Widget* owner, const std::string& question, sigc::slot<void()> work);

// Says why it is still there. `references` tells what the database may have kept it for.
void show_not_deleted(Gtk::Widget* owner, const base::Error& error,
                      const std::string& references = "Andere Einträge gehören noch dazu.");

struct FileRequest {
  enum class Kind { open, save, folder };
  struct Filter {
    std::string name;
    std::vector<std::string> patterns;  // "*.pdf"
    std::vector<std::string> mime_types = {};
  };

  Kind kind;
  std::string title;
  std::string name = {};  // what a file to be saved is offered as
  std::vector<Filter> filters = {};
  std::string accept = {};  // in place of the usual word on the button
  sigc::slot<void()> cancelled = {};
};

// The work is not done where the person cancels.
void choose_file(Gtk::Widget* owner, const FileRequest& request, sigc::slot<void(const std::filesystem::path&)> work);

// With a height, what it holds scrolls; without, it is as high as that, as far as the screen goes.
struct Size {
  int width = 440;
  int height = -1;
};

// A modal window with a column of its own things above a row of buttons.
class Dialog : public Gtk::Window, public kit::Handlers {
 public:
  Dialog(Gtk::Widget* owner, const std::string& title, Size size = {});

  void add(const kit::Items& items) { kit::append_to(*content_, items); }
  // Stays in sight above the buttons while what was added scrolls.
  void add_last_line(kit::Item line);
  void add_buttons(const kit::Items& buttons) { kit::append_to(buttons_, buttons); }
  kit::Button& close_button(const std::string& text = "Schließen");

 protected:
  kit::StatusLine status_;  // above everything, so that it is seen
  Gtk::Box* content_;

  Gtk::Box& buttons_;
};

// A form. Its accept button stores first and closes only when that succeeded; otherwise the form says why and keeps the
// input. Every other way of closing stores nothing. Enter in a field leads to the next one, as Tab does, and from the
// last one to the next page or to the accept button's work.
class FormWindow : public Dialog {
 public:
  FormWindow(Gtk::Widget* owner, const std::string& title, const std::string& accept = "Speichern", Size size = {},
             const std::string& cancel = "Abbrechen");

  // After the form was stored and closed: the place to fill a list again.
  sigc::signal<void()>& signal_stored() { return stored_; }

 protected:
  // Writes what was entered. An error's text appears above the fields, so it must read as a sentence; the database's
  // own words get one around them. `take(field_.value())` ends it with the field's refusal.
  virtual base::Result<> store() = 0;

  // The record that the form edits, as it is stored now, since a list may have been filled long ago. The store takes it
  // beside what was entered, and refuses where somebody else has changed it meanwhile. A new one has the id 0.
  template <class Record, class Store>
  Record read_again(const Record& listed, base::Result<std::optional<Record>> (Store::*read)(std::int64_t) const) {
    if (listed.id == 0) return listed;
    const auto stored = db::with_store(read, listed.id);
    if (stored && *stored) return **stored;
    status_.failed(stored ? db::deleted_meanwhile : stored.error().text);
    return listed;
  }

  // For `store`. The first leaves what may take longer than a tenth of a second to a worker; the form is locked
  // meanwhile, and closes once that succeeded. The second ends it with a question, unless that was answered with "yes",
  // which goes on. Its text says what it is about, as an answer holds for as long as the form is open.
  void store_beside(std::function<base::Result<>()> work) { beside_ = std::move(work); }
  void confirm(const Question& question) const;

  // Captions with their fields below them.
  void add_fields(const std::vector<std::pair<std::string, kit::Item>>& fields);
  // Several of those beside each other.
  void add_row(const std::vector<std::pair<std::string, kit::Item>>& fields);
  // A large form has several pages, with buttons above them that lead to each. What is added goes to the last.
  void add_page(const std::string& name, const std::string& title);

 private:
  void accept();
  void accept_confirmed(const std::string& question);
  void finish(const base::Result<>& stored);

  Gtk::Stack* pages_ = nullptr;
  std::set<std::string> confirmed_;
  std::function<base::Result<>()> beside_;
  sigc::signal<void()> stored_;
};

}  // namespace ui::windows
