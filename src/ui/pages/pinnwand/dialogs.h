#pragma once

#include <string>
#include <vector>

#include "sync/pinnwand_api.h"
#include "ui/kit/windows.h"

namespace ui::pinnwand {

// A new entry; an empty category leaves the choice open.
windows::FormWindow& show_pinnwand_modal(Gtk::Widget& page, const std::string& category);

// Asks the server's question; `submit` hears the answer.
void show_publish_dialog(Gtk::Widget& page, std::size_t unsent, const std::string& question,
                         sigc::slot<void(const std::string&)> submit);

// What became of each decision appears in the page's status line, also after the dialog was closed.
void show_moderation_dialog(Gtk::Widget& page, kit::StatusLine& status,
                            std::vector<syncing::pinnwand_api::ServerPost> pending);

}  // namespace ui::pinnwand
