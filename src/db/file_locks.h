#pragma once

// How SQLite locks its files in this process.
namespace db::file_locks {

// SQLite locks for the process, and such a lock ends as soon as anything in it closes the same file: a file chooser
// that looks into the data folder, or a database that is picked as a photo. Other programs would then write into a
// database that is in use here. From now on the locks belong to an open file instead, and end with nothing else.
//
// To be called before the first connection.
void outlast_other_readers();

}  // namespace db::file_locks
