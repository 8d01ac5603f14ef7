#pragma once

#include <string>
#include <vector>

// The namespace is not called `sync`, since POSIX has a function of that name.
namespace syncing {

// What this computer is called.
std::string hostname();

// Change capture: triggers note every change of the synchronised tables in `sync_log`, whoever makes it.
namespace db_sync {

// Every table that can be synchronised.
const std::vector<std::string>& all_tables();

// Makes the triggers of these tables anew, with this process's device id and the tables' current columns. A login goes
// on whatever happens here; what went wrong stands in the log.
void init_for_user(const std::vector<std::string>& tables);

}  // namespace db_sync
}  // namespace syncing
