#include <gtest/gtest.h>
#include <gtkmm.h>

#include "pipe_cleaner/report.h"
#include "pipe_cleaner/window_phases.h"
#include "support/data_folder.h"

namespace {

// Hears of every widget that comes onto the screen, and spoils two pages.
gboolean spoil(GSignalInvocationHint*, guint, const GValue* values, gpointer) {
  auto* widget = static_cast<GtkWidget*>(g_value_get_object(values));
  GtkWidget* parent = gtk_widget_get_parent(widget);
  if (!GTK_IS_STACK(parent)) return true;
  const char* key = gtk_stack_get_visible_child_name(GTK_STACK(parent));
  if (g_strcmp0(key, "news") == 0) g_critical("\nassertion\nfailed");
  if (g_strcmp0(key, "staff") == 0)
    Glib::signal_idle().connect_once([window = GTK_WINDOW(gtk_widget_get_root(widget))] { gtk_window_close(window); },
                                     Glib::PRIORITY_HIGH);
  return true;
}

}  // namespace

TEST(SelfCheckWalk, NamesAPageThatComplainsAndStopsWhereTheWindowIsLost) {
  const support::DataFolder folder;
  gtk_init();
  g_type_class_ref(GTK_TYPE_WIDGET);
  g_signal_add_emission_hook(g_signal_lookup("map", GTK_TYPE_WIDGET), 0, spoil, nullptr, nullptr);
  pipe_cleaner::Report report;
  pipe_cleaner::run_phase_g(report);
  EXPECT_EQ(report.lines, std::vector<std::string>{"[FAIL] G · full-page walk — 4/41 pages ok; problems: news: "
                                                   "assertion failed; staff: window lost after navigate"});
  EXPECT_EQ(data_dir::db_path(), folder.path() / "kestrowandelin.db");
  EXPECT_TRUE(std::filesystem::is_empty(folder.path()));
}
