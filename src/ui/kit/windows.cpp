#include "ui/kit/windows.h"

#include <algorithm>
#include <limits>
#include <memory>

#include <sqlite3.h>

#include "base/text.h"
#include "ui/kit/background.h"
#include "ui/kit/enter.h"
#include "ui/kit/fields.h"
#include "ui/kit/keyboard.h"
#include "ui/kit/presses.h"
#include "ui/kit/speech.h"
#include "ui/kit/standing.h"

using namespace ui::kit;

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

Gtk::Window* window_of(Gtk::Widget* owner) { return owner ? dynamic_cast<Gtk::Window*>(owner->get_root()) : nullptr; }

Gtk::MessageDialog* make_message(Gtk::Widget* owner, const std::string& title, const std::string& text) {
  // One of the two may be a report, which would push the button off the screen.
  const auto is_long = [](const std::string& part) {
    return part.size() > 1500 || std::ranges::count(part, '\n') > 16;
  };
  auto* message = new Gtk::MessageDialog(is_long(title) ? "" : markup::readable(title), false, Gtk::MessageType::INFO,
                                         Gtk::ButtonsType::NONE, true);
  if (is_long(title) || is_long(text)) {
    auto& report = *Gtk::make_managed<Output>(18);
    report.view().set_monospace(false);
    report.set_size_request(640, -1);
    report.set(is_long(title) ? title + "\n\n" + text : text);
    message->get_message_area()->append(report);
  } else if (!text.empty()) {
    message->set_secondary_text(markup::readable(text));
  }
  // A paragraph takes the whole width. GTK would try all others first, for more than a tenth of a second.
  for (Gtk::Widget* part = message->get_message_area()->get_first_child(); part; part = part->get_next_sibling())
    if (auto* label = dynamic_cast<Gtk::Label*>(part))
      for (const std::string& line : base::text::split(label->get_text().raw(), '\n'))
        if (base::text::length(line) > static_cast<std::size_t>(label->get_max_width_chars()))
          label->set_width_chars(label->get_max_width_chars());
  // On its own, it keeps the program running until it was read.
  if (Gtk::Window* parent = window_of(owner))
    message->set_transient_for(*parent);
  else
    message->set_application(std::dynamic_pointer_cast<Gtk::Application>(Gio::Application::get_default()));
  return message;
}

void add_button_at_hand(Gtk::MessageDialog& message, const std::string& label, int response, const std::string& text) {
  Gtk::Widget& button = *message.add_button(label, response);
  message.set_focus(button);
  speech::read_out(text, message, button);
}

void rest_on_text(Gtk::MessageDialog& message, const std::string& text) {
  auto& title = dynamic_cast<Gtk::Label&>(*message.get_message_area()->get_first_child());
  title.set_selectable();  // no other label takes the keyboard
  message.set_focus(title);
  speech::read_out(text, message, title);
}

// False where the last page is in front already.
bool turn_page(Gtk::Stack& pages) {
  Gtk::Widget* next = pages.get_visible_child()->get_next_sibling();
  if (next) pages.set_visible_child(*next);
  return next != nullptr;
}

gboolean refuse_inspector(GtkWindow* window, gboolean, gpointer) {
  g_signal_stop_emission_by_name(window, "enable-debugging");
  return true;
}

void guard_new_windows(GListModel* windows, guint first, guint, guint added, gpointer) {
  for (guint place = first; place < first + added; ++place) {
    gpointer window = g_list_model_get_item(windows, place);
    g_signal_connect(window, "enable-debugging", G_CALLBACK(refuse_inspector), nullptr);
    presses::watch(GTK_WINDOW(window));
    speech::watch(GTK_WINDOW(window));
    g_object_unref(window);
  }
}

// For every window, also those that GTK makes itself, such as a file chooser. Control+Shift+I would open GTK's
// inspector there, in which anybody can show what is hidden and unlock what is locked.
void guard_windows() {
  static bool done = false;
  if (std::exchange(done, true)) return;
  GListModel* windows = gtk_window_get_toplevels();
  guard_new_windows(windows, 0, 0, g_list_model_get_n_items(windows), nullptr);
  g_signal_connect(windows, "items-changed", G_CALLBACK(guard_new_windows), nullptr);
}

int least_size(const Gtk::Widget& widget, Gtk::Orientation orientation, int for_size = -1) {
  int least = 0, natural = 0, baseline = 0;
  widget.measure(orientation, for_size, least, natural, baseline, baseline);
  return least;
}

// What a dialog holds, as wide as that needs. The dialog grows with it as far as the screen goes, and only then does it
// scroll. In a dialog that has a height of its own it scrolls at once.
class Content : public Gtk::ScrolledWindow {
 public:
  Content(Gtk::Widget& shown, bool grows) : grows_(grows) {
    grows ? set_child(shown) : scroll(*this, shown);
    set_policy(Gtk::PolicyType::NEVER, grows ? Gtk::PolicyType::EXTERNAL : Gtk::PolicyType::AUTOMATIC);
    set_overlay_scrolling(false);
    set_vexpand();
  }

  // The window hears of its screen only while it looks for a size. Where that is news, it looks once more.
  void fit(Gtk::Window& window, Gdk::ToplevelSize& size) {
    constexpr int title = 50;  // where the desktop draws it, nobody tells how high it is
    constexpr auto high = Gtk::Orientation::VERTICAL;
    int width = 0, height = 0, screen_width = 0, screen_height = 0;
    size.get_bounds(screen_width, screen_height);
    window.get_default_size(width, height);
    width = std::max(width, least_size(window, Gtk::Orientation::HORIZONTAL));
    const int others = least_size(window, high, width) - least_size(*this, high, width);
    if (const int most = screen_height - title - others; std::exchange(most_, most) == most) return;
    window.set_default_size(width, std::min(height, screen_height - title));
    queue_resize();
    g_signal_emit_by_name(window.get_surface()->gobj(), "compute-size", size.gobj());
  }

 private:
  void measure_vfunc(Gtk::Orientation orientation, int for_size, int& least, int& natural, int& least_baseline,
                     int& natural_baseline) const override {
    if (orientation == Gtk::Orientation::VERTICAL && !grows_)
      return Gtk::ScrolledWindow::measure_vfunc(orientation, for_size, least, natural, least_baseline,
                                                natural_baseline);
    get_child()->measure(orientation, for_size, least, natural, least_baseline, natural_baseline);
    if (orientation == Gtk::Orientation::VERTICAL) {
      least = std::min(least, most_);
      natural = std::min(natural, most_);
    } else if (!grows_) {
      least += least_size(*get_vscrollbar(), orientation);
      natural = std::max(natural, least);
    }
  }

  const bool grows_;
  int most_ = std::numeric_limits<int>::max();
};

// The scroll bar lies on the dialog's margin, so that nothing moves when it appears.
Gtk::Widget& with_scroll_bar(Gtk::ScrolledWindow& window) {
  const auto position = window.get_vadjustment();
  auto& bar = *Gtk::make_managed<Gtk::Scrollbar>(position, Gtk::Orientation::VERTICAL);
  bar.set_halign(Gtk::Align::END);
  position->signal_changed().connect(sigc::track_object(
      [&bar, position = position.get()] { bar.set_child_visible(position->get_upper() > position->get_page_size()); },
      bar));
  auto& both = *Gtk::make_managed<Gtk::Overlay>();
  both.add_css_class("growing");
  both.set_child(window);
  both.add_overlay(bar);
  return both;
}

// How a form's `store` ends where it needs an answer first.
struct Unconfirmed {
  Question question;
};

// The database speaks in its own short words; "FOREIGN KEY constraint failed" tells nobody anything.
std::string sentence_of(const base::Error& error) {
  if (error.code == 0) return error.text;
  if (error.code == SQLITE_CONSTRAINT_FOREIGNKEY)
    return "Nicht gespeichert: Wozu dieser Eintrag gehört, wurde inzwischen gelöscht.";
  return "Nicht gespeichert: " + error.text;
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
  keyboard::watch(*window);
  guard_windows();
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

void show_message(Gtk::Widget* owner, const std::string& title, const std::string& text, const std::string& button,
                  const sigc::slot<void()>& closed) {
  Gtk::MessageDialog* message = make_message(owner, title, text);
  add_button_at_hand(*message, button, Gtk::ResponseType::OK, title + " " + text);
  message->signal_response().connect([message](int) { message->close(); });
  if (!closed.empty()) message->signal_hide().connect(closed);
  presses::when_nobody_types([message] { present(message); });
}

void ask(Gtk::Widget* owner, const Question& question, sigc::slot<void()> work) {
  // Somebody else may have taken the account away since the question. The one that leads back to the login has no
  // owner.
  if (owner)
    work = [confirmed = std::move(work)] {
      if (standing::allows(standing::Step::store)) confirmed();
    };
  ask_which(owner, question.text, question.detail, {{question.no}, {question.yes, std::move(work)}}, question.amid);
}

void ask_which(Gtk::Widget* owner, const std::string& question, const std::string& detail,
               const std::vector<Answer>& answers, Amid amid) {
  Gtk::MessageDialog* message = make_message(owner, question, detail);
  const auto idle = std::ranges::find_if(answers, [](const Answer& answer) { return answer.work.empty(); });
  const auto& at_hand = idle == answers.end() ? answers.front() : *idle;
  for (int place = 0; const Answer& answer : answers)
    if (&answer == &at_hand)
      add_button_at_hand(*message, answer.text, place++, question + " " + detail);
    else
      message->add_button(answer.text, place++);
  if (amid == Amid::typing) rest_on_text(*message, question + " " + detail);
  message->signal_response().connect([message, answers](int place) {
    message->close();
    if (place >= 0 && !answers[static_cast<std::size_t>(place)].work.empty())
      answers[static_cast<std::size_t>(place)].work();
  });
  presses::when_nobody_types([message, is_amid_clicks = amid == Amid::clicks] {
    present(message);
    // Whoever ticks one row after the other has the next click on its way, and maybe more behind it.
    const gint64 wait = is_amid_clicks ? 3 * G_USEC_PER_SEC / 2 : presses::on_its_way;
    presses::hold_back(*message, [=, until = g_get_monotonic_time() + wait](GdkEvent*) mutable {
      const gint64 now = g_get_monotonic_time();
      const bool is_late = now < until;
      if (is_late && is_amid_clicks) until = now + wait;
      return is_late;
    });
  });
}

void ask_to_delete(Gtk::Widget* owner, const std::string& question, sigc::slot<void()> work) {
  ask(owner, {question, "Diese Aktion kann nicht rückgängig gemacht werden."}, std::move(work));
}

void show_not_deleted(Gtk::Widget* owner, const base::Error& error, const std::string& references) {
  if (error.code == SQLITE_CONSTRAINT_FOREIGNKEY)
    show_message(owner, "Fehler beim Löschen: " + references, error.text);
  else
    show_message(owner, "Fehler beim Löschen: " + error.text);
}

void choose_file(Gtk::Widget* owner, const FileRequest& request, sigc::slot<void(const std::filesystem::path&)> work) {
  using Kind = FileRequest::Kind;
  using Action = Gtk::FileChooser::Action;
  const auto [action, accept] = request.kind == Kind::open   ? std::pair(Action::OPEN, "Öffnen")
                                : request.kind == Kind::save ? std::pair(Action::SAVE, "Speichern")
                                                             : std::pair(Action::SELECT_FOLDER, "Auswählen");
  // GTK does not hold a chooser while it is open, so its own handler does.
  const auto held = std::make_shared<Glib::RefPtr<Gtk::FileChooserNative>>(Gtk::FileChooserNative::create(
      request.title, action, request.accept.empty() ? accept : request.accept, "Abbrechen"));
  Gtk::FileChooserNative& chooser = **held;
  chooser.set_modal();
  if (Gtk::Window* parent = window_of(owner)) chooser.set_transient_for(*parent);
  if (request.kind == Kind::save) chooser.set_current_name(request.name);
  for (const FileRequest::Filter& wanted : request.filters) {
    const auto filter = Gtk::FileFilter::create();
    filter->set_name(wanted.name);
    for (const std::string& pattern : wanted.patterns)
      pattern == "*" ? filter->add_pattern(pattern) : filter->add_suffix(pattern.substr(2));  // cameras write ".JPG"
    for (const std::string& type : wanted.mime_types) filter->add_mime_type(type);
    chooser.add_filter(filter);
  }
  chooser.signal_response().connect([held, work = std::move(work), cancelled = request.cancelled](int answer) {
    const auto file = answer == Gtk::ResponseType::ACCEPT ? (*held)->get_file() : nullptr;
    Glib::signal_idle().connect_once([held] { held->reset(); });
    file ? work(file->get_path()) : cancelled();
  });
  chooser.show();
}

Dialog::Dialog(Gtk::Widget* owner, const std::string& title, Size size) : content_(&column({})), buttons_(row({})) {
  set_title(markup::readable(title));
  set_modal();
  set_default_size(size.width, size.height);
  if (Gtk::Window* parent = window_of(owner)) set_transient_for(*parent);
  buttons_.set_halign(Gtk::Align::END);
  auto& content = *Gtk::make_managed<Content>(*content_, size.height < 0);
  Gtk::Box& all = column({status_, size.height < 0 ? with_scroll_bar(content) : content, buttons_}, Gap::wide);
  all.set_margin(static_cast<int>(Gap::wide));
  set_child(all);
  signal_realize().connect([this, &content] {
    const auto surface = std::dynamic_pointer_cast<Gdk::Toplevel>(get_surface());
    surface->signal_compute_size().connect(
        sigc::track_object([this, &content](Gdk::ToplevelSize& found) { content.fit(*this, found); }, *this));
  });
}

void Dialog::add_last_line(Item line) {
  dynamic_cast<Gtk::Box&>(*buttons_.get_parent()).insert_child_after(*line.widget, *buttons_.get_prev_sibling());
}

Button& Dialog::close_button(const std::string& text) { return button(text, sigc::mem_fun(*this, &Dialog::close)); }

FormWindow::FormWindow(Gtk::Widget* owner, const std::string& title, const std::string& accept_text, Size size,
                       const std::string& cancel)
    : Dialog(owner, title, size) {
  Button& accept = button(accept_text, on(&FormWindow::accept)).suggested();
  add_buttons({close_button(cancel), accept});
  // What a worker is storing may still fail, and the input would be lost.
  signal_close_request().connect([this] { return !buttons_.get_sensitive(); }, false);
  work_by_enter(*this, accept, [this] {
    return lead_on(pages_ ? *pages_->get_visible_child() : *content_) || (pages_ && turn_page(*pages_));
  });
}

void FormWindow::add_fields(const std::vector<std::pair<std::string, Item>>& fields) {
  for (const auto& [name, field] : fields) add({captioned_above(name, field)});
}

void FormWindow::add_row(const std::vector<std::pair<std::string, Item>>& fields) {
  Gtk::Box& beside = row({}, Gap::wide);
  for (const auto& [name, field] : fields) {
    Gtk::Box& one = captioned_above(name, field);
    one.set_hexpand(field.widget->get_halign() == Gtk::Align::FILL);
    beside.append(one);
  }
  add({beside});
}

void FormWindow::add_page(const std::string& name, const std::string& title) {
  if (!pages_) {
    pages_ = Gtk::make_managed<Gtk::Stack>();
    pages_->set_transition_type(Gtk::StackTransitionType::SLIDE_LEFT);
    pages_->property_visible_child().signal_changed().connect(sigc::track_object(
        [this] {
          if (Gtk::Widget* front = pages_->get_visible_child()) keyboard::follow_into(*front);
        },
        *this));
    auto& switcher = *Gtk::make_managed<Gtk::StackSwitcher>();
    switcher.set_stack(*pages_);
    add({centered(switcher), tall(pages_)});
  }
  content_ = &column({});
  pages_->add(scrolled(content_), name, title);
}

void FormWindow::confirm(const Question& question) const {
  if (!confirmed_.contains(question.text)) throw Unconfirmed{question};
}

void FormWindow::accept() {
  if (!standing::allows(standing::Step::store)) return;
  beside_ = nullptr;
  try {
    base::take(store());
  } catch (Unconfirmed& open) {
    open.question.amid = Amid::typing;  // whoever copies from paper has begun the next entry
    return ask(this, open.question, on(&FormWindow::accept_confirmed, open.question.text));
  } catch (const base::Failure& failure) {
    return finish(tl::unexpected(failure.error()));
  }
  if (!beside_) return finish({});
  background::run(*this, {{*content_, buttons_}, &status_, "Speichern …"}, beside_, on(&FormWindow::finish));
}

void FormWindow::accept_confirmed(const std::string& question) {
  confirmed_.insert(question);
  accept();
}

void FormWindow::finish(const base::Result<>& stored) {
  if (!stored) {
    if (beside_) error_bell();  // a job's end is no press that the line could answer
    return status_.failed(sentence_of(stored.error()));
  }
  close();
  stored_.emit();
}

}  // namespace ui::windows
