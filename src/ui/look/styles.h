#pragma once

// The stylesheets beside this file in styles/, compiled into the program.
namespace ui::styles {

extern const char* const base;
extern const char* const dark;
extern const char* const text_tables;
extern const char* const logo;  // SVG, and the icon on the desktop

}  // namespace ui::styles
