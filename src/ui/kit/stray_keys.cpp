#include "ui/kit/stray_keys.h"

#include <algorithm>
#include <utility>

#include "ui/kit/labels.h"
#include "ui/kit/presses.h"

namespace ui::stray_keys {
namespace {

// After letters, the next Enter or Space rings, however late. After that, a look at the screen is enough.
enum class Stray { none, letters, enter } last_stray = Stray::none;
guint32 last_key = 0;  // when it was

// In a drop-down and in GTK's file chooser they search, in its menus they choose, and on the street map they zoom.
bool has_use_for_letters(GtkWidget* focus) {
  const GType types[] = {GTK_TYPE_DROP_DOWN, GTK_TYPE_FILE_CHOOSER, GTK_TYPE_POPOVER_MENU,
                         g_type_from_name("WebKitWebView")};
  return std::ranges::any_of(types, [&](GType type) { return gtk_widget_get_ancestor(focus, type) != nullptr; });
}

bool can_be_written_in(GtkWidget* focus) {
  if (GTK_IS_TEXT_VIEW(focus)) return gtk_text_view_get_editable(GTK_TEXT_VIEW(focus));
  return GTK_IS_EDITABLE(focus) && gtk_editable_get_editable(GTK_EDITABLE(focus));
}

bool is_letter(GdkEvent* key) {
  const bool is_shortcut = gdk_event_get_modifier_state(key) & (GDK_CONTROL_MASK | GDK_ALT_MASK | GDK_SUPER_MASK);
  return !is_shortcut && g_unichar_isgraph(gdk_keyval_to_unicode(gdk_key_event_get_keyval(key)));
}

}  // namespace

bool keep_back(GdkEvent* key, bool is_enter_or_space, GtkWidget* focus) {
  const guint32 now = gdk_event_get_time(key);
  const bool is_soon = now - std::exchange(last_key, now) < 500;
  const bool writes = is_letter(key);
  if ((!writes && !is_enter_or_space) || has_use_for_letters(focus)) return false;
  if (can_be_written_in(focus)) {
    if (writes) forget();
    return false;
  }
  if (writes) last_stray = Stray::letters;
  const bool is_on_button = presses::is_button(focus);
  const bool can_press = is_on_button || GTK_IS_LIST_BOX_ROW(focus);
  const bool rings = last_stray == Stray::letters || (last_stray == Stray::enter && (is_soon || !can_press));
  if (rings) gtk_widget_error_bell(focus);
  if (!is_enter_or_space) return false;
  last_stray = rings ? Stray::enter : Stray::none;
  // Whoever looks up at the bell may press once more before looking where the keyboard is. Tab leads back there.
  if (rings && is_on_button) utils::rest_beside(*Glib::wrap(focus));
  return rings;
}

void forget() { last_stray = Stray::none; }

}  // namespace ui::stray_keys
