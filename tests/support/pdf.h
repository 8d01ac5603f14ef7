#pragma once

#include <filesystem>
#include <string>

#include "support/shell.h"

namespace support {

// A PDF's text as it stands on the paper, with a form feed after every page.
inline std::string pdf_text(const std::filesystem::path& file) {
  return shell("pdftotext -layout '" + file.string() + "' -").output;
}

}  // namespace support
