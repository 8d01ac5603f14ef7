#include <gtest/gtest.h>
#include <gtkmm.h>

#include "pipe_cleaner/report.h"
#include "pipe_cleaner/window_phases.h"
#include "support/data_folder.h"

namespace {

// Hears of every widget that comes onto the screen, and spoils three pages.
gboolean spoil(GSignalInvocationHint*, guint, const GValue* values, gpointer) {
  auto* widget = static_cast<GtkWidget*>(g_value_get_object(values));
  GtkWidget* parent = gtk_widget_get_parent(widget);
  if (!GTK_IS_STACK(parent)) return true;
  const char* key = gtk_stack_get_visible_child_name(GTK_STACK(parent));
  if (g_strcmp0(key, "news") == 0) g_critical("\nassertion\nfailed");
  if (g_strcmp0(key, "patients") == 0)
    Glib::signal_idle().connect_once([] { throw std::runtime_error("broken"); }, Glib::PRIORITY_HIGH);
  if (g_strcmp0(key, "staff") == 0)
    Glib::signal_idle().connect_once([window = GTK_WINDOW(gtk_widget_get_root(widget))] { gtk_window_close(window); },
                                     Glib::PRIORITY_HIGH);
  return true;
}

// Says yes to a question before anybody has seen it.
gboolean answer_unseen(GSignalInvocationHint*, guint, const GValue* values, gpointer) {
  if (gpointer widget = g_value_get_object(values); GTK_IS_MESSAGE_DIALOG(widget))
    Glib::signal_idle().connect_once([widget] { gtk_dialog_response(GTK_DIALOG(widget), 1); }, Glib::PRIORITY_HIGH);
  return true;
}

void whenever_mapped(GSignalEmissionHook hook) {
  gtk_init();
  g_type_class_ref(GTK_TYPE_WIDGET);
  g_signal_add_emission_hook(g_signal_lookup("map", GTK_TYPE_WIDGET), 0, hook, nullptr, nullptr);
}

}  // namespace

TEST(SelfCheckQuestion, FailsWhereSomethingIsDeletedUnasked) {
  whenever_mapped(answer_unseen);
  pipe_cleaner::Report report;
  pipe_cleaner::run_phase_b(report);
  EXPECT_EQ(report.lines,
            std::vector<std::string>{"[FAIL] B · Lösch-Absturz — handler fired before the dialog was answered"});
}

TEST(SelfCheckWalk, NamesPagesThatComplainOrThrowAndStopsWhereTheWindowIsLost) {
  const support::DataFolder folder;
  whenever_mapped(spoil);
  pipe_cleaner::Report report;
  pipe_cleaner::run_phase_g(report);
  EXPECT_EQ(report.lines, std::vector<std::string>{
                              "[FAIL] G · full-page walk — 3/41 pages ok; problems: news: "
                              "assertion failed; patients: exception: broken; staff: window lost after navigate"});
  EXPECT_EQ(data_dir::db_path(), folder.path() / "kestrowandelin.db");
  EXPECT_TRUE(std::filesystem::is_empty(folder.path()));
}
