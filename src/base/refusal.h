#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace base {

inline constexpr char without_reason[] = "ohne Begründung";

// Why a server did nothing, though its answer has a status of success: some refuse in what they say. Nothing where it
// does not refuse.
std::optional<std::string> refusal_in(std::string_view answer);

}  // namespace base
