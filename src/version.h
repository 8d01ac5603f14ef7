#pragma once

namespace version {

inline constexpr char number[] = "0.1.5.8";

}  // namespace version
