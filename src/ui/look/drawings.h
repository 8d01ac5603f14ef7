#pragma once

#include <string>

#include "ui/look/icons.h"

// Icons that stand in several places.
namespace ui::drawings {

inline constexpr char person_shapes[] =
    R"(<circle cx="12" cy="8" r="4" fill="currentColor"/><path d="M4 21c0-4.4 3.6-7 8-7s8 2.6 8 7" fill="currentColor"/>)";
inline const std::string person = icons::svg(person_shapes);

inline const std::string tick =
    icons::svg(R"(<circle cx="12" cy="12" r="11" fill="#2e7d32"/>)"
               R"(<path d="m6.5 12.5 4 4 7-8" fill="none" stroke="#fff" stroke-width="2.6" stroke-linecap="round"/>)");
inline const std::string cross =
    icons::svg(R"(<circle cx="12" cy="12" r="11" fill="#c62828"/>)"
               R"(<path d="M8 8l8 8M16 8l-8 8" stroke="#fff" stroke-width="2.6" stroke-linecap="round"/>)");

inline const std::string printer =
    icons::svg(R"(<path fill="currentColor" d="M6 2h12v5H6zM2 8h20v9h-4v-4H6v4H2z"/>)"
               R"(<path fill="#fff" d="M7 14h10v8H7z"/><circle cx="18.5" cy="10.5" r="1" fill="#fff"/>)");
inline const std::string globe =
    icons::svg(R"(<g fill="none" stroke="currentColor"><circle cx="12" cy="12" r="9" stroke-width="2"/>)"
               R"(<ellipse cx="12" cy="12" rx="4" ry="9" stroke-width="1.6"/>)"
               R"(<path d="M3 12h18M4.5 7h15M4.5 17h15" stroke-width="1.4"/></g>)");
inline const std::string dot = icons::svg(R"(<circle cx="12" cy="12" r="9" fill="currentColor"/>)");
inline const std::string pencil = icons::svg(R"(<path d="M4 20l1-4L16.5 4.5a2 2 0 0 1 3 3L8 19z" fill="currentColor"/>)"
                                             R"(<path d="M14.5 6.5l3 3" stroke="#fff" stroke-width="1.4"/>)");
inline const std::string waste_bin =
    icons::svg(R"(<path d="M5 7h14l-1 13a2 2 0 0 1-2 2H8a2 2 0 0 1-2-2z" fill="currentColor"/>)"
               R"(<path d="M4 7h16" stroke="currentColor" stroke-width="2" stroke-linecap="round"/>)"
               R"(<rect x="9" y="4" width="6" height="3" rx="1" fill="currentColor"/>)"
               R"(<path d="M10 11v6M14 11v6" stroke="#fff" stroke-width="1.6" stroke-linecap="round"/>)");

inline std::string padlock(bool closed) {
  return icons::svg(
      std::string(R"(<rect x="5" y="10" width="14" height="11" rx="2" fill="currentColor"/><path d=")") +
      (closed ? "M8 10V7a4 4 0 0 1 8 0v3" : "M8 10V7a4 4 0 0 1 7.6-1.7") +
      R"(" fill="none" stroke="currentColor" stroke-width="2.4"/><circle cx="12" cy="15.5" r="1.6" fill="#fff"/>)");
}

}  // namespace ui::drawings
