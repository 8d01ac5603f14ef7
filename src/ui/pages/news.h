#pragma once

namespace ui::news {

// Whether the program runs inside a Flatpak sandbox: only there do its news concern the user.
bool running_in_flatpak();

}  // namespace ui::news
