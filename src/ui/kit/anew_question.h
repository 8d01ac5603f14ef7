#pragma once

#include <optional>
#include <string>

#include "ui/kit/fields.h"

namespace ui::kit {

// For a form that edits what was found on an earlier day. Whoever has found something new often edits the last entry
// rather than fill in an empty one, and that entry must stay as it was. Hidden until it is needed.
class AnewQuestion : public Gtk::Box {
 public:
  AnewQuestion(const std::string& question, const std::string& anew)
      : question_(question),
        chosen_({{std::nullopt, "(bitte wählen)"}, {true, anew}, {false, "Nur berichtigt: dieser Eintrag"}}) {
    append(captioned(question, chosen_));
    set_visible(false);
  }

  // Once answered it stays in sight, and the answer holds whatever is typed after it.
  void show_if(bool needed) { set_visible(needed || chosen()); }
  // Whether it was found anew. An answer that is needed and missing is refused, with the place where to give it.
  base::Result<bool> answer(bool needed, const std::string& place) {
    show_if(needed);
    if (needed && !chosen()) return base::fail(question_ + " Bitte wählen Sie das " + place + ".");
    return chosen().value_or(false);
  }

 private:
  std::optional<bool> chosen() const { return chosen_.chosen().value_or(std::nullopt); }

  const std::string question_;
  Choice<std::optional<bool>> chosen_;
};

}  // namespace ui::kit
