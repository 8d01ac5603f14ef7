#include "ui/kit/layout.h"

#include <algorithm>
#include <limits>

#include "base/text.h"
#include "ui/kit/excerpt.h"
#include "ui/kit/labels.h"
#include "ui/look/icons.h"
#include "ui/look/theme.h"

namespace ui::kit {
namespace {

constexpr char known_mark[] = "known-as";

gboolean make_legible(PangoAttribute* attribute, gpointer) {
  if (attribute->klass->type != PANGO_ATTR_FOREGROUND) return false;
  PangoColor& color = reinterpret_cast<PangoAttrColor*>(attribute)->color;
  const std::string given = fmt::format("#{:02x}{:02x}{:02x}", color.red >> 8, color.green >> 8, color.blue >> 8);
  pango_color_parse(&color, theme::legible(given).c_str());
  return false;
}

Gtk::Box& box(Gtk::Orientation orientation, const Items& items, Gap gap) {
  auto& made = *Gtk::make_managed<Gtk::Box>(orientation, static_cast<int>(gap));
  append_to(made, items);
  return made;
}

bool is_row(const Gtk::Widget& widget) {
  return dynamic_cast<const Gtk::Box*>(&widget) && widget.has_css_class("horizontal");
}

// Fields, buttons and rows name baselines for which GTK finds two heights of the row around them. A column names none.
Gtk::Widget& with_sound_baseline(Gtk::Widget& widget) {
  if (dynamic_cast<Gtk::Label*>(&widget)) return widget;
  Gtk::Box& around = column({widget});
  around.set_homogeneous();
  g_object_bind_property(widget.gobj(), "visible", around.gobj(), "visible", G_BINDING_SYNC_CREATE);
  return around;
}

Label& styled_text(const Text& content, const char* css_class) {
  Label& label = text(content);
  label.add_css_class(css_class);
  return label;
}

}  // namespace

Label::Label(const Text& text) : text_(text) {
  set_xalign(0);
  set_wrap();
  set_wrap_mode(Pango::WrapMode::WORD_CHAR);
  paint();
}

void Label::set(const Text& text) {
  if (text.markup() == text_.markup()) return;
  text_ = text;
  paint();
}

Label& Label::one_line(int characters) {
  set_wrap(false);
  set_single_line_mode();
  set_ellipsize(Pango::EllipsizeMode::END);
  set_max_width_chars(characters);
  most_characters_ = 250;
  paint();
  return *this;
}

void Label::on_map() {
  Gtk::Label::on_map();
  if (dark_ != theme::is_dark()) paint();
}

// Only a pointer or a finger selects, and few labels ever meet one. To be ready for it would cost each of them more
// time and memory than all the rest.
void Label::on_state_flags_changed(Gtk::StateFlags before) {
  Gtk::Label::on_state_flags_changed(before);
  const bool touched = (get_state_flags() & (Gtk::StateFlags::PRELIGHT | Gtk::StateFlags::ACTIVE)) != Gtk::StateFlags();
  if (touched && !std::exchange(touched_before_, true)) utils::mache_kopierbar(*this);
}

void Label::measure_vfunc(Gtk::Orientation orientation, int for_size, int& least, int& natural, int& least_baseline,
                          int& natural_baseline) const {
  if (orientation == Gtk::Orientation::VERTICAL || !get_wrap() || get_max_width_chars() > 0 || get_width_chars() > 0)
    return Gtk::Label::measure_vfunc(orientation, for_size, least, natural, least_baseline, natural_baseline);
  // To find the least width, GTK would set every letter in a line of its own: half a second for a page of cards.
  constexpr int still_readable = 64;
  PangoLayout* unbroken = pango_layout_copy(gtk_label_get_layout(const_cast<GtkLabel*>(gobj())));
  pango_layout_set_width(unbroken, -1);
  pango_layout_get_pixel_size(unbroken, &natural, nullptr);
  g_object_unref(unbroken);
  least = std::min(natural, still_readable);
  least_baseline = natural_baseline = -1;
}

void Label::paint() {
  dark_ = theme::is_dark();
  PangoAttrList* attributes = nullptr;
  char* parsed = nullptr;
  const bool sound = pango_parse_markup(text_.markup().c_str(), -1, 0, &attributes, &parsed, nullptr, nullptr);
  const std::string plain = sound ? Glib::convert_return_gchar_ptr_to_stdstring(parsed) : text_.markup();
  set_text(excerpt(plain, most_characters_, std::numeric_limits<int>::max()));
  if (attributes) pango_attr_list_filter(attributes, make_legible, nullptr);
  gtk_label_set_attributes(gobj(), attributes);
  pango_attr_list_unref(attributes);
}

Label& text(const Text& text) { return *Gtk::make_managed<Label>(text); }
Label& heading(const Text& text) { return styled_text(text, "abschnitt"); }
Label& hint(const Text& text) { return styled_text(text, "dim-label"); }
Label& mono(const Text& text) { return styled_text(text, "ispf-data-row"); }

Gtk::Box& row(const Items& items, Gap gap) { return box(Gtk::Orientation::HORIZONTAL, items, gap); }
Gtk::Box& column(const Items& items, Gap gap) { return box(Gtk::Orientation::VERTICAL, items, gap); }

Gtk::Grid& grid(const std::vector<Items>& rows, Gap gap) {
  auto& made = *Gtk::make_managed<Gtk::Grid>();
  made.set_row_spacing(static_cast<guint>(gap));
  made.set_column_spacing(2 * static_cast<guint>(gap));
  int columns = 0, top = 0;
  for (const Items& items : rows) columns = std::max(columns, static_cast<int>(items.size()));
  for (const Items& items : rows) {
    int left = 0;
    for (const Item& item : items) {
      if (item.widget) made.attach(*item.widget, left, top, &item == &items.back() ? columns - left : 1);
      ++left;
    }
    ++top;
  }
  return made;
}

Gtk::Box& framed(const Text& title, const Items& items) {
  Gtk::Box& frame = column({title.empty() ? nullptr : &heading(title)});
  frame.add_css_class("summary-box");
  append_to(frame, items);
  return frame;
}

Gtk::ScrolledWindow& scrolled(Item content) {
  auto& window = *Gtk::make_managed<Gtk::ScrolledWindow>();
  scroll(window, *content.widget);
  window.set_overlay_scrolling(false);  // it would lie on the ends of the fields
  window.set_vexpand();
  return window;
}

void scroll(Gtk::ScrolledWindow& window, Gtk::Widget& content) {
  window.set_child(content);
  if (auto* view = dynamic_cast<Gtk::Viewport*>(window.get_child()))
    view->set_vscroll_policy(Gtk::Scrollable::Policy::NATURAL);
}

Gtk::Widget& separator() { return *Gtk::make_managed<Gtk::Separator>(); }
Gtk::Widget& spacer() { return wide(row({})); }

void append_to(Gtk::Box& box, const Items& items) {
  for (const Item& item : items)
    if (item.widget) box.append(is_row(box) ? with_sound_baseline(*item.widget) : *item.widget);
}

void replace_in(Gtk::Box& box, const Items& items) {
  for (Gtk::Widget* child = box.get_first_child(); child; child = child->get_next_sibling()) utils::retire(*child);
  append_to(box, items);
}

Gtk::Widget& known_as(Item item, const std::string& name) {
  g_object_set_data_full(G_OBJECT(item.widget->gobj()), known_mark, g_strdup(name.c_str()), g_free);
  return *item.widget;
}

const char* known_name(Gtk::Widget& widget) {
  return static_cast<const char*>(g_object_get_data(G_OBJECT(widget.gobj()), known_mark));
}

Label& caption(const std::string& name, Item field) {
  Label& label = text(name);
  label.set_wrap(base::text::length(name) > 40);  // a short one would be the first to give way in a crowded row
  label.set_mnemonic_widget(*field.widget);
  if (auto* typed = dynamic_cast<Named*>(field.widget)) typed->name_after(name);
  return label;
}

Gtk::Box& captioned(const std::string& name, Item field) { return row({caption(name, field), field}); }
Gtk::Box& captioned_above(const std::string& name, Item field) {
  return column({caption(name, field), field}, Gap::tight);
}

Gtk::Grid& captioned_grid(const std::vector<std::pair<std::string, Item>>& fields) {
  std::vector<Items> rows;
  for (const auto& [name, field] : fields) {
    field.widget->set_hexpand();
    rows.push_back({caption(name, field), field});
  }
  return grid(rows);
}

void Named::name_after(const std::string& caption) {
  name_ = base::text::trim(std::string_view(caption).substr(0, caption.find_first_of("(:*")));
}

Button::Button(const std::string& label, sigc::slot<void()> work) {
  if (!label.empty()) set_label(markup::readable(label));
  set_halign(Gtk::Align::START);
  set_valign(Gtk::Align::CENTER);
  if (!work.empty()) signal_clicked().connect(std::move(work));
}

Button& Button::suggested() {
  add_css_class("suggested-action");
  return *this;
}

Button& Button::destructive() {
  add_css_class("destructive-action");
  return *this;
}

Button& button(const std::string& label, sigc::slot<void()> work) {
  return *Gtk::make_managed<Button>(label, std::move(work));
}

Button& button(const std::string& svg, const std::string& label, sigc::slot<void()> work) {
  Button& made = button("", std::move(work));
  made.set_child(*icons::icon_label(svg, 16, icon_color, label));
  return made;
}

Button& new_button(const std::string& label, sigc::slot<void()> work) {
  return button(label, std::move(work)).suggested();
}

Button& refresh_button(sigc::slot<void()> work, const std::string& tooltip) {
  Button& made = button("↻", std::move(work));
  made.set_tooltip_text(tooltip);
  made.add_css_class("hud-btn-refresh");
  return made;
}

Gtk::Button& link_button(const Text& content, sigc::slot<void()> work) {
  Button& made = button("", std::move(work));
  made.set_css_classes({"ispf-link"});
  made.set_child(text(content).one_line());
  return made;
}

Gtk::Button& icon_button(const std::string& svg, const std::string& name, sigc::slot<void()> work) {
  Gtk::Button& made = *icons::icon_button(svg, 16, "#9aa0a8", name);
  made.set_valign(Gtk::Align::CENTER);
  made.signal_clicked().connect(std::move(work));
  return made;
}

Gtk::Widget& wide(Item item) {
  item.widget->set_hexpand();
  item.widget->set_halign(Gtk::Align::FILL);
  return *item.widget;
}

Gtk::Widget& tall(Item item) {
  item.widget->set_vexpand();
  item.widget->set_valign(Gtk::Align::FILL);
  return *item.widget;
}

Gtk::Widget& narrow(Item item) {
  item.widget->set_hexpand(false);
  item.widget->set_halign(Gtk::Align::START);
  return *item.widget;
}

Gtk::Widget& filling(Item item) {
  item.widget->set_halign(Gtk::Align::FILL);
  return *item.widget;
}

Gtk::Widget& centered(Item item) {
  item.widget->set_halign(Gtk::Align::CENTER);
  if (auto* label = dynamic_cast<Gtk::Label*>(item.widget)) {
    label->set_xalign(0.5);
    label->set_justify(Gtk::Justification::CENTER);
  }
  return *item.widget;
}

Gtk::Widget& at_top(Item item) {
  item.widget->set_valign(Gtk::Align::START);
  return *item.widget;
}

Gtk::Widget& indented(Item item) {
  item.widget->set_margin_start(static_cast<int>(Gap::wide));
  return *item.widget;
}

Gtk::Widget& styled(Item item, const std::string& css_class) {
  item.widget->add_css_class(css_class);
  return *item.widget;
}

Gtk::Widget& with_tooltip(Item item, const std::string& text) {
  item.widget->set_tooltip_text(base::text::first(markup::readable(text), 1000));
  return *item.widget;
}

}  // namespace ui::kit
