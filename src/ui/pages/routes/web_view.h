#pragma once

#include <string>

#include <gtkmm.h>

#include "base/result.h"

namespace ui::web_view {

// Loads WebKitGTK, which is larger than all the rest of the program and which few people need, and tries out its
// sandbox: where that cannot be set up, as on a system that forbids user namespaces, it would end the whole program.
// Both take a while and belong on a worker.
base::Result<> prepare();

// A page in WebKitGTK.
class WebView : public Gtk::Box {
 public:
  ~WebView() override;

  // Only after `prepare` has succeeded.
  void show_html(const std::string& html);
  // The process that draws the page has ended.
  sigc::signal<void()>& signal_failed() { return failed_; }

 private:
  void create_webview();

  GtkWidget* view_ = nullptr;
  sigc::signal<void()> failed_;
};

}  // namespace ui::web_view
