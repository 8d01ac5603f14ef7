#pragma once

#include <string>

#include <gtkmm.h>

namespace ui::web_view {

// A widget that shows the page, or null where WebKitGTK is not installed. `failed` is called when the process behind it
// ends. The library is loaded by the first call: it is larger than all the rest of the program, and few people need it.
Gtk::Widget* create_webview(const std::string& html, sigc::slot<void()> failed);

}  // namespace ui::web_view
