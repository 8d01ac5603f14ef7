#include "ui/pages/service_catalog/page.h"

#include <algorithm>
#include <utility>

#include "ui/pages/service_catalog/tabs.h"
#include "ui/kit/labels.h"
#include "ui/kit/windows.h"

using app_state::AppState;

namespace ui::service_catalog {

Gtk::Widget* create_service_catalog_page(const AppState& state) {
  auto* page = Gtk::make_managed<Gtk::Box>(Gtk::Orientation::VERTICAL, 8);
  page->set_margin(16);
  auto& purpose = *Gtk::make_managed<Gtk::Label>(
      "Leistungskatalog & Preisliste — Verwalten Sie abrechenbare Pflegeleistungen und deren Preise pro "
      "Kostenträger-Kategorie.");
  purpose.set_wrap();
  purpose.set_justify(Gtk::Justification::CENTER);
  auto& tabs = *Gtk::make_managed<Gtk::Notebook>();
  tabs.append_page(*create_service_types_tab(state), "Leistungsarten");
  tabs.append_page(*create_prices_tab(state), "Preisliste");
  tabs.append_page(*create_lk_tab(state), "Leistungskomplexe");
  tabs.set_vexpand();
  page->append(*utils::page_title("Leistungskatalog"));
  page->append(purpose);
  page->append(tabs);
  return page;
}

ListTab::ListTab(const AppState& state, const std::string& add_text, const std::string& when_empty)
    : Gtk::Box(Gtk::Orientation::VERTICAL, 8), state_(state), when_empty_(when_empty) {
  set_margin(8);
  auto& tools = *Gtk::make_managed<Gtk::Box>(Gtk::Orientation::HORIZONTAL, 8);
  auto& add_button = *Gtk::make_managed<Gtk::Button>(add_text);
  add_button.signal_clicked().connect(sigc::mem_fun(*this, &ListTab::add));
  auto& refresh = *Gtk::make_managed<Gtk::Button>("↻");
  refresh.set_tooltip_text("Liste aktualisieren");
  refresh.signal_clicked().connect(sigc::mem_fun(*this, &ListTab::refill));
  tools.append(add_button);
  tools.append(refresh);
  list_.set_margin_end(16);  // room for the scroll bar
  auto& scrolled = *Gtk::make_managed<Gtk::ScrolledWindow>();
  scrolled.set_child(list_);
  scrolled.set_vexpand();
  append(tools);
  append(scrolled);
  state.when_shown("service_catalog", sigc::mem_fun(*this, &ListTab::refill));
}

void ListTab::refill() {
  std::ptrdiff_t place = -1;  // of the row that has the keyboard
  for (auto* row = gtk_widget_get_focus_child(list_.Gtk::Widget::gobj()); row; row = gtk_widget_get_prev_sibling(row))
    ++place;
  const auto before = std::exchange(ids_, {});
  utils::clear_children(list_);
  const auto catalog = ServiceCatalogDb::open();
  if (!catalog) {
    say("DB-Fehler: " + catalog.error().text);
  } else if (const auto rows = read_rows(*catalog); !rows) {
    say("Fehler: " + rows.error().text);
  } else if (rows->empty()) {
    say(when_empty_).set_opacity(0.7);
  } else {
    for (const auto& [id, row] : *rows) {
      ids_.push_back(id);
      list_.append(*row);
    }
  }
  utils::make_labels_selectable(list_);
  if (place < 0) return;
  // The same record may stand elsewhere now; where it is gone, the next one takes the keyboard.
  if (place < std::ssize(before))
    if (const auto same = std::find(ids_.begin(), ids_.end(), before[static_cast<std::size_t>(place)]);
        same != ids_.end())
      place = same - ids_.begin();
  Gtk::Widget* row = list_.get_first_child();
  while (place-- > 0 && row->get_next_sibling()) row = row->get_next_sibling();
  row->child_focus(Gtk::DirectionType::TAB_FORWARD);
}

Gtk::Label& ListTab::say(const std::string& text) {
  auto& label = *Gtk::make_managed<Gtk::Label>(text);
  label.set_halign(Gtk::Align::START);
  label.set_wrap();
  list_.append(label);
  return label;
}

Gtk::Box& make_row() {
  auto& row = *Gtk::make_managed<Gtk::Box>(Gtk::Orientation::HORIZONTAL, 8);
  row.set_margin_top(2);
  row.set_margin_bottom(2);
  return row;
}

Gtk::Label& make_details(const std::string& markup) {
  auto& label = *Gtk::make_managed<Gtk::Label>();
  label.set_markup(markup);
  label.set_xalign(0);
  label.set_wrap();
  label.set_wrap_mode(Pango::WrapMode::WORD_CHAR);
  label.set_hexpand();
  return label;
}

void ListTab::remove(const std::string& question, std::function<base::Result<int>(ServiceCatalogDb)> removal) {
  const auto confirmed = [this, removal = std::move(removal)] {
    if (const auto removed = ServiceCatalogDb::open().and_then(removal); !removed)
      windows::show_not_deleted(state_.get_window(), removed.error());
    refresh_lists();
  };
  windows::ask_to_delete(state_.get_window(), question, sigc::track_object(confirmed, *this), "");
}

}  // namespace ui::service_catalog
