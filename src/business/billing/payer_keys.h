#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>

#include "base/result.h"

// Making, fetching, handing out and removing the payers' keys. Key files lie in the data folder.
namespace business::payer_keys {

struct Notice {
  std::string title;
  std::string text;
};

// The active key of one payer, or which of all payers have one.
base::Result<Notice> describe(std::optional<std::int64_t> payer_id);

// Lines for the log, which also tell of a failure, and what is announced after a success.
struct Outcome {
  std::string log;
  std::optional<Notice> success;
};

// Whether the payer's own key is active, which a generated one would replace: what is encrypted then, the payer cannot
// open.
base::Result<bool> has_imported_key(std::int64_t payer_id);
// Stores the public half and then writes the private one into a file that only its owner can read.
Outcome generate(std::int64_t payer_id);
Outcome import_public_key(std::int64_t payer_id, const std::filesystem::path& file);
Outcome export_public_key(std::int64_t payer_id);
Outcome delete_all(std::int64_t payer_id);

}  // namespace business::payer_keys
