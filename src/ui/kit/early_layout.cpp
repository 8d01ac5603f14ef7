#include "ui/kit/early_layout.h"

#include <utility>
#include <vector>

#include "ui/kit/exceptions.h"

namespace ui::early_layout {
namespace {

std::vector<sigc::slot<void()>> after_layout;

// What one of them throws must not keep the others from their turn. During a key press, it would end the program.
void follow_layout() {
  for (const auto& work : std::exchange(after_layout, {})) exceptions::watch_over(work);
}

}  // namespace

void lay_out(GtkWidget* window_or_popover) {
  GdkSurface* surface = gtk_native_get_surface(GTK_NATIVE(window_or_popover));
  // What has just opened has neither a size nor a place yet.
  if (gtk_widget_get_width(window_or_popover) == 0) return;
  if (GDK_IS_POPUP(surface) && gdk_popup_get_surface_anchor(GDK_POPUP(surface)) == 0) return;
  for (int round = 0; round < 4; ++round) {
    g_signal_emit_by_name(surface, "layout", gdk_surface_get_width(surface), gdk_surface_get_height(surface));
    if (after_layout.empty()) return;
    follow_layout();  // which may make new widgets
  }
}

void once_laid_out(sigc::slot<void()> work) {
  if (after_layout.empty()) Glib::signal_idle().connect_once(sigc::ptr_fun(follow_layout), Glib::PRIORITY_HIGH_IDLE);
  after_layout.push_back(std::move(work));
}

}  // namespace ui::early_layout
