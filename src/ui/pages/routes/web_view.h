#pragma once

#include <string>

#include <gtkmm.h>

namespace ui::web_view {

// WebKitGTK ends the whole program where it cannot set up its sandbox, as on a system that forbids user namespaces. So
// ask this before a page is shown. It tries one out and waits for it, which belongs on a worker.
bool sandbox_starts();

// A page in WebKitGTK. The library is loaded for the first page: it is larger than all the rest of the program, and few
// people need it.
class WebView : public Gtk::Box {
 public:
  ~WebView() override;

  // False where the library is not installed.
  bool show_html(const std::string& html);
  // The process that draws the page has ended.
  sigc::signal<void()>& signal_failed() { return failed_; }

 private:
  void create_webview();

  GtkWidget* view_ = nullptr;
  sigc::signal<void()> failed_;
};

}  // namespace ui::web_view
