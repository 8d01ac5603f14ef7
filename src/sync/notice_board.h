#pragma once

#include <cstddef>
#include <string>
#include <vector>

#include "base/progress.h"
#include "base/result.h"
#include "models/pinnwand.h"
#include "sync/pinnwand_api.h"

// What travels between the entries in the database and the posts on the notice-board server.
namespace syncing::notice_board {

using models::pinnwand::PinnwandEntry;

// Stores what somebody wrote as a new entry, which gets its id and time here.
base::Result<> write_entry(PinnwandEntry entry);

PinnwandEntry server_post_to_entry(const pinnwand_api::ServerPost& post);

// Fetches the approved posts and stores them; how many the server sent.
base::Result<std::size_t> load_from_server();

// The posts that wait for a moderator.
base::Result<std::vector<pinnwand_api::ServerPost>> fetch_pending();

struct Published {
  std::size_t stored = 0;  // accepted by the server, and noted as such
  std::size_t failed = 0;
  std::string first_failure;
};

// Submits every entry that the server has not accepted yet, newest first, but for those that another run is sending.
base::Result<Published> publish_unsent(const pinnwand_api::CaptchaChallenge& challenge, const std::string& answer,
                                       const base::Progress& progress = {});

}  // namespace syncing::notice_board
