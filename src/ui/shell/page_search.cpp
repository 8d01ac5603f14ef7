#include "ui/shell/page_search.h"

#include <algorithm>
#include <utility>

#include "base/text.h"
#include "ui/kit/labels.h"
#include "ui/kit/layout.h"
#include "ui/shell/pages.h"

using app_state::AppState;

namespace ui::page_search {
namespace {

// "sis dokumentation " means "SIS-Dokumentation".
std::string plain(const std::string& text) {
  std::string letters = base::text::lower(text);
  std::erase_if(letters, [](char c) { return g_ascii_isspace(c) || g_ascii_ispunct(c); });
  return letters;
}

// Whether a page is meant by a plain text.
bool matches(const pages::Page& page, const std::string& text) {
  const auto contains = [&](const std::string& name) { return plain(name).find(text) != std::string::npos; };
  return contains(page.label) || contains(page.category) ||
         std::any_of(page.synonyms.begin(), page.synonyms.end(), contains);
}

class PageSearch : public Gtk::Popover {
 public:
  explicit PageSearch(const AppState& state) : state_(state) {
    search_.property_placeholder_text() = "Seitenname eingeben …";
    search_.signal_changed().connect(sigc::mem_fun(*this, &PageSearch::refill));
    search_.signal_stop_search().connect(sigc::mem_fun(*this, &PageSearch::popdown));
    auto& scrolled = *Gtk::make_managed<Gtk::ScrolledWindow>();
    scrolled.set_min_content_height(200);
    scrolled.set_max_content_height(400);
    scrolled.set_propagate_natural_height();
    scrolled.set_expand();
    scrolled.set_child(results_);

    auto& content = *Gtk::make_managed<Gtk::Box>(Gtk::Orientation::VERTICAL, 6);
    content.set_margin(8);
    content.set_size_request(320, -1);
    content.append(search_);
    content.append(scrolled);
    set_child(content);
    signal_show().connect(sigc::mem_fun(*this, &PageSearch::open));
  }

 private:
  // The last search stays, and the next letter replaces it.
  void open() {
    refill();  // in the colours of the look in use
    search_.grab_focus();
    search_.select_region(0, -1);
  }

  void refill() {
    kit::replace_in(results_, {});
    const std::string text = plain(search_.get_text());
    if (text.empty()) return;
    for (const pages::Page& page : pages::all())
      if (state_.may_open(page.key) && matches(page, text)) results_.append(*result(page));
  }

  Gtk::Button* result(const pages::Page& page) {
    auto& label = kit::text(kit::rich("{}  <span color='#888888' size='small'>{}</span>", page.label, page.category));
    label.set_wrap(false);
    auto* button = Gtk::make_managed<Gtk::Button>();
    button->set_child(label);
    button->set_halign(Gtk::Align::START);
    button->signal_clicked().connect([this, &page] {
      popdown();
      state_.navigate(page.key);
    });
    return button;
  }

  const AppState state_;
  Gtk::SearchEntry search_;
  Gtk::Box results_{Gtk::Orientation::VERTICAL, 2};
};

// A popover can only point at what is on the screen, so the sidebar scrolls first, which takes it a frame.
void scroll_and_open(Gtk::Button& button, Gtk::Popover& popover) {
  if (auto* sidebar = dynamic_cast<Gtk::ScrolledWindow*>(button.get_ancestor(Gtk::ScrolledWindow::get_type())))
    sidebar->get_vadjustment()->set_value(sidebar->get_vadjustment()->get_upper());
  button.add_tick_callback(sigc::track_object(
      [&popover, scrolled = false](const Glib::RefPtr<Gdk::FrameClock>&) mutable {
        if (scrolled) popover.popup();
        return !std::exchange(scrolled, true);
      },
      popover));
}

void open_with_control_f(Gtk::Button& button, Gtk::Popover& popover) {
  const auto shortcuts = Gtk::ShortcutController::create();
  shortcuts->set_scope(Gtk::ShortcutScope::GLOBAL);
  // Before the focused widget sees the key: labels move their cursor with it.
  shortcuts->set_propagation_phase(Gtk::PropagationPhase::CAPTURE);
  shortcuts->add_shortcut(Gtk::Shortcut::create(Gtk::KeyvalTrigger::create(GDK_KEY_f, Gdk::ModifierType::CONTROL_MASK),
                                                Gtk::CallbackAction::create(sigc::track_object(
                                                    [&](Gtk::Widget&, const Glib::VariantBase&) {
                                                      scroll_and_open(button, popover);
                                                      return true;
                                                    },
                                                    popover))));
  button.add_controller(shortcuts);
}

}  // namespace

void attach(Gtk::Button& button, const AppState& state) {
  auto& search = *Gtk::make_managed<PageSearch>(state);
  utils::attach_popover(button, search);
  open_with_control_f(button, search);
}

}  // namespace ui::page_search
