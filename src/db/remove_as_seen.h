#pragma once

#include "db/database.h"
#include "db/with_store.h"

namespace db {

// Deletes a record that somebody chose from a list, unless somebody else has changed it since the list was filled.
// remove_as_seen(wound, &WoundDb::get_by_id, &WoundDb::remove)
template <class Record, class Store, class Id, class Removed>
Result<Removed> remove_as_seen(const Record& seen, Result<std::optional<Record>> (Store::*read)(std::int64_t) const,
                               Result<Removed> (Store::*remove)(Id)) {
  return with_store<Store>([&](Store& store) {
    return attempt([&] {
      const auto stored = take((store.*read)(seen.id));
      if (stored && !attempt([&] { expect_unchanged(stored, seen); }))
        throw base::Failure(
            {"Dieser Eintrag wurde inzwischen anderswo geändert. Bitte sehen Sie ihn sich noch einmal an."});
      return take((store.*remove)(seen.id));
    });
  });
}

}  // namespace db
