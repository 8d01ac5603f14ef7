#pragma once

#include <string>

#include "ui/icons.h"

// The icons of the login windows.
namespace ui::login::drawings {

inline const std::string stethoscope = icons::svg(
    R"(<g fill="none" stroke="currentColor" stroke-width="2" stroke-linecap="round" stroke-linejoin="round">)"
    R"(<path d="M6 3H4v6a5 5 0 0 0 10 0V3h-2M9 14v2a5 5 0 0 0 10 0v-3"/><circle cx="19" cy="11" r="2"/></g>)");
inline const std::string person = icons::svg(
    R"(<circle cx="12" cy="8" r="4" fill="currentColor"/><path d="M4 21c0-4.4 3.6-7 8-7s8 2.6 8 7" fill="currentColor"/>)");
inline const std::string locked =
    icons::svg(R"(<path d="M8 11V7.5a4 4 0 0 1 8 0V11" fill="none" stroke="currentColor" stroke-width="2"/>)"
               R"(<rect x="5" y="11" width="14" height="10" rx="2" fill="currentColor"/>)");
inline const std::string unlocked = icons::svg(
    R"(<path d="M8 11V6.5a4 4 0 0 1 7.8-1.2" fill="none" stroke="currentColor" stroke-width="2" stroke-linecap="round"/>)"
    R"(<rect x="5" y="11" width="14" height="10" rx="2" fill="currentColor"/>)");
inline const std::string key = icons::svg(
    R"(<g fill="none" stroke="currentColor" stroke-width="2.4" stroke-linecap="round"><circle cx="7.5" cy="12" r="4"/>)"
    R"(<path d="M11.5 12H21v4M17 12v3"/></g>)");
inline const std::string warning =
    icons::svg(R"(<path d="M12 2.5 23 21.5H1z" fill="#ffca28" stroke="#ffca28" stroke-linejoin="round"/>)"
               R"(<path d="M12 9v6.5M12 18.2v.3" stroke="#212121" stroke-width="2.4" stroke-linecap="round"/>)");
inline const std::string passed =
    icons::svg(R"(<circle cx="12" cy="12" r="11" fill="#2e7d32"/>)"
               R"(<path d="m6.5 12.5 4 4 7-8" fill="none" stroke="#fff" stroke-width="2.6" stroke-linecap="round"/>)");
inline const std::string refused =
    icons::svg(R"(<circle cx="12" cy="12" r="11" fill="#d32f2f"/>)"
               R"(<path d="m8 8 8 8M16 8l-8 8" stroke="#fff" stroke-width="2.6" stroke-linecap="round"/>)");

}  // namespace ui::login::drawings
