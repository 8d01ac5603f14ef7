#pragma once

#include <filesystem>

#include "base/result.h"
#include "models/wound.h"

// How an entry of the wound documentation gets its day and its photo.
namespace business::wounds {

using models::wound::WoundRecord;

// Whether an edited entry has other measures, another photo or other findings on a later day or in another place: they
// may be new, or set the old ones right. Who finds two wounds at one visit easily types the second over the first.
bool may_be_new(const WoundRecord& entry, const WoundRecord& read, base::dates::Date today);
// The edited entry as one of its own, beside the one that was `read`. What was said about the old photo stays there,
// and so does the photo itself, unless another one was `chosen`.
WoundRecord measured_anew(WoundRecord entry, const WoundRecord& read, bool chosen);

// Stores a new entry, or the one that was `read` and edited, as `WoundDb::save` does. An edited one keeps its date.
// Another photo than before is copied into the data folder, since a camera soon gives its name to the next picture: the
// `chosen` file, or else the typed path where a file lies there.
base::Result<> save(WoundRecord entry, const WoundRecord& read, const std::filesystem::path& chosen = {});

// Where the photo lies; empty where there is none.
std::filesystem::path photo_of(const WoundRecord& entry);

}  // namespace business::wounds
