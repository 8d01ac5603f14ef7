#pragma once

#include <memory>

#include "base/result.h"

// A restore replaces the whole database between two transactions of everybody else. Work that consists of many must
// not have its first half replaced: it would report a success that is nowhere to be seen.
//
// Both hold as long as the result lives, also against other programs on the same data folder. An error tells a person
// what to wait for.
namespace db::restore_lock {

using Held = std::shared_ptr<const void>;

// For a billing run and its like: refuses while a restore is going on, and keeps one from beginning.
base::Result<Held> keep_restores_out();
// For the restore.
base::Result<Held> keep_others_out();

}  // namespace db::restore_lock
