#pragma once

#include <filesystem>

#include "base/result.h"
#include "models/wound.h"

// How an entry of the wound documentation gets its day and its photo.
namespace business::wounds {

using models::wound::WoundRecord;

// Stores a new entry, or the one that was `read` and edited, as `WoundDb::save` does. Only other measures give an
// edited one today's date. Another photo than before is copied into the data folder, since a camera soon gives its name
// to the next picture: the `chosen` file, or else the typed path where a file lies there.
base::Result<> save(WoundRecord entry, const WoundRecord& read, const std::filesystem::path& chosen = {});

// Where the photo lies; empty where there is none.
std::filesystem::path photo_of(const WoundRecord& entry);

}  // namespace business::wounds
