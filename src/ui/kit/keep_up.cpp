#include "ui/kit/keep_up.h"

#include <algorithm>
#include <set>

#include "ui/kit/card_list.h"
#include "ui/kit/keyboard.h"
#include "ui/kit/labels.h"
#include "ui/kit/presses.h"

namespace ui::kit {
namespace {

constexpr int until_laid_out = 150;  // milliseconds
// Counted from then. After one's own change it is as long in all as in a list that rests.
constexpr gint64 reaction = 2 * G_USEC_PER_SEC, reaction_to_own = presses::on_its_way - until_laid_out * 1000;

void visit_known(Gtk::Widget& within, const std::function<void(Gtk::Widget&, const std::string& name)>& see) {
  if (!within.get_visible()) return;  // it may be about to go
  if (const char* name = known_name(within)) see(within, name);
  for (Gtk::Widget* child = within.get_first_child(); child; child = child->get_next_sibling())
    visit_known(*child, see);
}

double top_of(Gtk::Widget& widget) {
  double left = 0, top = 0;
  widget.translate_coordinates(dynamic_cast<Gtk::Widget&>(*widget.get_root()), 0, 0, left, top);
  return top;
}

// Where the keyboard is: in the row of that name, and there down this way from child to child.
struct Spot {
  std::string row;
  std::vector<int> way;
};

Spot spot_of_keyboard(Gtk::Widget& sheet) {
  Spot spot;
  for (Gtk::Widget* at = sheet.get_root()->get_focus(); at != &sheet; at = at->get_parent()) {
    if (const char* name = known_name(*at)) {
      spot.row = name;
      return spot;
    }
    int place = 0;
    for (Gtk::Widget* before = at->get_prev_sibling(); before; before = before->get_prev_sibling()) ++place;
    spot.way.insert(spot.way.begin(), place);
  }
  return {};
}

// The same spot in the new widgets, or what is left of the way to it.
Gtk::Widget* found_again(Gtk::Widget& sheet, const Spot& spot) {
  Gtk::Widget* found = nullptr;
  visit_known(sheet, [&](Gtk::Widget& row, const std::string& name) {
    if (!found && name == spot.row) found = &row;
  });
  for (std::size_t step = 0; found && step < spot.way.size(); ++step) {
    Gtk::Widget* child = found->get_first_child();
    for (int place = 0; child && place < spot.way[step]; ++place) child = child->get_next_sibling();
    if (!child || !child->get_visible() || !child->get_sensitive()) break;
    found = child;
  }
  return found;
}

// Tab passes by what cannot be pressed, once the keyboard has left it.
void pass_by_when_left(Gtk::Widget& widget) {
  const auto focus = Gtk::EventControllerFocus::create();
  focus->signal_leave().connect(sigc::track_object([&widget] { widget.set_focusable(false); }, widget));
  widget.add_controller(focus);
}

GdkDrag* dragged = nullptr;

gboolean note_drag(GSignalInvocationHint*, guint, const GValue* arguments, gpointer begins) {
  g_set_weak_pointer(&dragged, begins ? static_cast<GdkDrag*>(g_value_get_object(&arguments[1])) : nullptr);
  return true;
}

void watch_drags() {
  static bool done = false;
  if (std::exchange(done, true)) return;
  g_type_class_ref(GTK_TYPE_DRAG_SOURCE);  // before that, it has no signals
  g_signal_add_emission_hook(g_signal_lookup("drag-begin", GTK_TYPE_DRAG_SOURCE), 0, note_drag, &dragged, nullptr);
  g_signal_add_emission_hook(g_signal_lookup("drag-end", GTK_TYPE_DRAG_SOURCE), 0, note_drag, nullptr, nullptr);
}

// Beside the rows, such as in a form above them, a click means what it hits. So it does in a drop-down of a row, which
// was opened since.
const char* row_at(GdkEvent* event) {
  GtkNative* native = gtk_native_get_for_surface(gdk_event_get_surface(event));
  double x = 0, y = 0, left = 0, top = 0;
  gdk_event_get_position(event, &x, &y);
  gtk_native_get_surface_transform(native, &left, &top);
  GtkWidget* at = gtk_widget_pick(GTK_WIDGET(native), x - left, y - top, GTK_PICK_DEFAULT);
  while (at && !known_name(*Glib::wrap(at))) at = GTK_IS_NATIVE(at) ? nullptr : gtk_widget_get_parent(at);
  return at ? known_name(*Glib::wrap(at)) : nullptr;
}

}  // namespace

bool is_busy(const Gtk::Widget& sheet) {
  const Gtk::Widget* focus = sheet.get_root() ? sheet.get_root()->get_focus() : nullptr;
  while (focus && !GTK_IS_POPOVER(focus->gobj())) focus = focus->get_parent();
  return dragged || (focus && focus->get_mapped());
}

KeepUp::KeepUp(Gtk::Widget& sheet, sigc::slot<void()> look) : sheet_(sheet) {
  watch_drags();
  pass_by_when_left(sheet);
  const auto look_again = [this, look = std::move(look)] {
    if (sheet_.get_mapped() && !is_busy(sheet_)) look();
    return true;
  };
  Glib::signal_timeout().connect_seconds(sigc::track_object(look_again, *this), 10);
  presses::hold_back(sheet, [this](GdkEvent* click) {
    const char* row = row_at(click);
    const bool is_late = g_get_monotonic_time() < rests_until_ || (is_new_ && time_to_notice() > 0);
    if (row && !is_late) worked_on_ = row;
    return row && is_late;
  });
}

void KeepUp::redraw(const Draw& draw) {
  const Spot spot = keyboard::is_in(sheet_) ? spot_of_keyboard(sheet_) : Spot();
  if (keyboard::is_in_use()) worked_on_ = spot.row;
  if (spot.row.empty()) return draw();
  std::set<std::string> behind;
  visit_known(sheet_, [&, passed = false](Gtk::Widget&, const std::string& name) mutable {
    if (passed) behind.insert(name);
    passed |= name == spot.row;
  });
  // Left in a row that goes, the keyboard would land on another one's first button, and the next key would press that.
  utils::rest_in_place(sheet_);
  draw();
  auto* cards = dynamic_cast<Cards*>(&sheet_);
  if (cards) cards->lead_on_to(std::move(behind));
  const auto find = [&] {
    Gtk::Widget* found = found_again(sheet_, spot);
    // The next key would change what nobody sees.
    return found && cards && !cards->is_in_sight(*found) ? nullptr : found;
  };
  Gtk::Widget* found = find();
  if (cards && !found) {
    cards->show_chosen();
    found = find();
  }
  if (!found) return;
  if (!found->get_focusable()) pass_by_when_left(*found);
  utils::rest_in_place(*found);
}

void KeepUp::show_news(const Draw& draw) {
  if (!is_busy(sheet_)) show(draw, false);
}

void KeepUp::show_change(const Draw& draw) { show(draw, true); }

void KeepUp::show(const Draw& draw, bool is_own) {
  note_moves();
  before_ = tops();
  redraw(draw);
  is_own_ = is_own;
  is_new_ = true;
  // By then the new rows have their places, and hardly anybody has scrolled them. Where a locked database has held the
  // window meanwhile, they are seen only now: a low priority lets them be drawn first.
  Glib::signal_timeout().connect_once(sigc::mem_fun(*this, &KeepUp::note_moves), until_laid_out, Glib::PRIORITY_LOW);
}

KeepUp::Tops KeepUp::tops() const {
  Tops tops;
  visit_known(sheet_, [&](Gtk::Widget& row, const std::string& name) { tops.emplace_back(name, top_of(row)); });
  return tops;
}

void KeepUp::note_moves() {
  if (!std::exchange(is_new_, false)) return;
  // Later news, which moves nothing, must not end the time that earlier news needs.
  rests_until_ = std::max(rests_until_, g_get_monotonic_time() + time_to_notice());
}

// Nothing unless a row that was there stands elsewhere, or another one in its place.
gint64 KeepUp::time_to_notice() const {
  const Tops rows = tops();
  bool moved = false;
  for (const auto& [row, top] : rows)
    for (const auto& [row_before, top_before] : before_) moved |= (row == row_before) != (top == top_before);
  return !moved ? 0 : is_own_ && !have_others_changed(rows) ? reaction_to_own : reaction;
}

// Whether there is more to see than that the row which was worked on has gone or moved.
bool KeepUp::have_others_changed(const Tops& rows) const {
  const auto others = [this, edge = top_of(sheet_)](Tops seen) {
    std::erase_if(seen, [&](const auto& row) { return row.first == worked_on_ || row.second < edge; });
    return seen;
  };
  const Tops before = others(before_), now = others(rows);
  const auto [was, is] = std::ranges::mismatch(before, now, {}, &Top::first, &Top::first);
  return was != before.end() && is != now.end();
}

}  // namespace ui::kit
