#pragma once

#include <optional>
#include <string>
#include <string_view>

// The two digits by which a billing line names the budget of SGB XI that pays for it.
namespace gkv::leistungsbereich {

// The text with its category's code and a blank in front, where the category has a code and the text lacks it.
std::string mit_leistungsbereich(std::string_view text, std::string_view kategorie);

// The code that is the text's first word: "07", "08", "09" or "10".
std::optional<std::string_view> kennung_von_text(std::string_view text);

}  // namespace gkv::leistungsbereich
