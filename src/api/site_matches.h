#pragma once

#include <string>
#include <vector>

#include "base/progress.h"
#include "base/result.h"

// Telling the user of matches that the website has found, each of them once.
namespace api::site_matches {

struct Announcement {
  std::string title;
  std::string body;
};

// Asks the website and notes every match as seen. Of those that were new, the first three are to be announced.
base::Result<std::vector<Announcement>> poll(const base::Progress& progress = {});

}  // namespace api::site_matches
