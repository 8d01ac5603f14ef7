#pragma once

#include <string_view>

#include "base/result.h"

namespace base::xml {

// XML has no way to write most control characters, escaped or not, and a reader refuses the whole document over one.
// They come with pasted or imported texts, and nobody sees them: the error quotes what stands before the first.
Result<> check_characters(std::string_view document);

}  // namespace base::xml
