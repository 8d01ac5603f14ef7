#pragma once

#include "base/dates.h"
#include "base/result.h"

// The consultation visits that people with a care allowance have to take (§37.3 SGB XI).
namespace models::beratungsbesuch {

// The last day on which one may be held by video.
constexpr base::dates::Date video_consultation_deadline() { return date::year{2027} / date::March / 31; }

inline base::Result<> validate_video_consultation(base::dates::Date visit) {
  if (visit <= video_consultation_deadline()) return {};
  return base::fail("Beratungsbesuche per Video waren nur bis zum " +
                    base::dates::shown(video_consultation_deadline()) + " zulässig.");
}

}  // namespace models::beratungsbesuch
