#include "ui/pages/pinnwand/categories.h"

namespace ui::pinnwand {

std::span<const Category> categories() {
  static constexpr Category all[] = {
      {"pflegeheim", "Pflegeheim",
       R"(<path fill="currentColor" d="M4 3h16v18H4z"/><path stroke="#fff" stroke-width="3" d="M12 7v10M7 12h10"/>)"},
      {"altenheim", "Altenheim",
       R"(<path fill="currentColor" d="M12 2l10 7H2zM4 10h3v9H4zM10.5 10h3v9h-3zM17 10h3v9h-3zM2 20h20v2H2z"/>)"},
      {"seniorenwg", "Senioren-WG",
       R"(<g fill="currentColor"><circle cx="7" cy="8" r="3.5"/><circle cx="17" cy="8" r="3.5"/>)"
       R"(<path d="M1 21a6 8 0 0 1 12 0zM11 21a6 8 0 0 1 12 0z"/></g>)"},
      {"demenzwg", "Demenz-WG",
       R"(<path fill="currentColor" d="M11 3a9 9 0 0 0 0 18z"/>)"
       R"(<path fill="none" stroke="currentColor" stroke-width="2" d="M14 4a8 8 0 0 1 0 16z"/>)"},
      {"intensivwg", "Intensivpflege-WG",
       R"(<path fill="currentColor" d="M11 2h2v10h-2zM10 8C4 8 2 15 2 21c5 0 8-1 8-5zM14 8c6 0 8 7 8 13-5 0-8-1-8-5z"/>)"},
      {"wg", "WG-Zimmer",
       R"(<path fill="currentColor" d="M3 2h2v20H3zM19 2h2v20h-2zM7 3h10v19H7z"/><circle cx="14" cy="13" r="1.5" fill="#fff"/>)"},
      {"seniorenwohnung", "Senioren-Wohnung", R"(<path fill="currentColor" d="M12 2l11 10h-3v10H4V12H1z"/>)"},
      {"betreutes-wohnen", "Betreutes Wohnen",
       R"(<g stroke="currentColor" stroke-width="2"><path fill="none" d="M12 3l9 8v10H3V11z"/>)"
       R"(<path fill="#fff" d="M9 13h6v8H9z"/></g>)"},
      {"kurzzeitpflege", "Kurzzeitpflege", R"(<path fill="currentColor" d="M5 2h14v4l-6 6 6 6v4H5v-4l6-6-6-6z"/>)"},
      {"tagespflege", "Tagespflege",
       R"(<circle cx="12" cy="12" r="5" fill="#f5b301"/><path stroke="#f5b301" stroke-width="2" )"
       R"(d="M12 1v4M12 19v4M1 12h4M19 12h4M4 4l3 3M17 17l3 3M4 20l3-3M17 7l3-3"/>)"},
      {"nachtpflege", "Nachtpflege", R"(<path fill="currentColor" d="M10 2a10 10 0 1 0 12 12A9 9 0 0 1 10 2z"/>)"},
      {"ambulant", "Ambulante Pflege",
       R"(<path fill="currentColor" d="M1 5h15v4h4l3 4v5H1z"/><path stroke="#fff" stroke-width="2" d="M8 7v7M4.5 10.5h7"/>)"
       R"(<g fill="#fff" stroke="currentColor"><circle cx="6" cy="18.5" r="2.5"/><circle cx="18" cy="18.5" r="2.5"/></g>)"},
      {"hospiz", "Hospiz / Palliativ",
       R"(<path fill="currentColor" d="M1 17l7-2C5 12 4 8 5 3c3 3 6 5 9 6 0-5 6-5 7-2l2 1-2 1c0 8-6 13-15 12z"/>)"},
      {"hilfsmittel", "Hilfsmittel-Börse",
       R"(<path fill="currentColor" d="M1 5h2v5h17a3 3 0 0 1 3 3v7h-2v-3H3v3H1z"/>)"
       R"(<rect x="4" y="8" width="6" height="4" rx="2" fill="#fff" stroke="currentColor"/>)"},
      {"stellenanzeigen", "Stellenanzeigen",
       R"(<rect x="2" y="5" width="20" height="15" rx="2" fill="currentColor"/><path fill="#fff" d="M15 10h7v5h-7z"/>)"
       R"(<circle cx="18" cy="12.5" r="1.2" fill="currentColor"/>)"},
      {"essen-auf-raedern", "Essen auf Rädern",
       R"(<path fill="currentColor" d="M2 12h20a10 10 0 0 1-20 0z"/><path fill="none" stroke="currentColor" )"
       R"(stroke-width="1.6" d="M7 10c-3-4 3-4 0-8M12 10c-3-4 3-4 0-8M17 10c-3-4 3-4 0-8"/>)"}};
  return all;
}

}  // namespace ui::pinnwand
