#pragma once

#include <string>

#include <gtkmm.h>

#include "base/result.h"

// Synchronisation tokens and other short texts as QR codes, on the screen and on paper.
namespace ui::qr_code {

// The picture of a code: black modules on white, in the light margin that scanners need.
base::Result<Glib::RefPtr<Gdk::Pixbuf>> draw(const std::string& text);

// A sheet that is printed from it bears the name of whoever the token belongs to, or else the title.
void show_qr_code_window(const std::string& token, const std::string& title, const std::string& explanation,
                         const std::string& name = {});
void show_user_token_qr(const std::string& token, const std::string& name);
void show_group_token_qr(const std::string& token);
void show_staff_token_qr(const std::string& token, const std::string& name);
void show_patient_token_qr(const std::string& token, const std::string& name);

// Prints a sheet with the token, after the print dialog.
void print_qr_token(const std::string& token, const std::string& kind, const std::string& name);

}  // namespace ui::qr_code
