#pragma once

#include <array>
#include <cstddef>
#include <string>
#include <vector>

#include "base/enums.h"
#include "base/result.h"
#include "sync/crypto.h"
#include "sync/message.h"

// Payers shared by all installations, through one group on the rendezvous server. The key comes from the group's name,
// so the encryption hides nothing from that server.
namespace syncing::global_broadcast {

enum class BroadcastSection { Payer };
constexpr auto table_of(BroadcastSection) {
  return std::array{base::enums::Row<BroadcastSection>{BroadcastSection::Payer, "payer", "Payer", "Kostenträger"}};
}

// A switch that was never set is on; one that cannot be read is off. A section needs the master switch too.
bool is_global_broadcast_enabled();
bool is_section_enabled(BroadcastSection section);
base::Result<> set_global_broadcast_enabled(bool on);
base::Result<> set_section_enabled(BroadcastSection section, bool on);

crypto::SyncCrypto global_crypto();

struct Credentials {
  std::string token;
  std::string email;
};
// From the environment, else the configuration, else the administrator's account.
base::Result<Credentials> global_service_credentials();

// How many were published. Like the fetch, it waits for the server.
base::Result<std::size_t> publish_payer_global(const std::vector<message::PayerData>& payers);

struct Fetched {
  std::vector<message::PayerData> payers;  // each IK number once, as it came first
  std::vector<std::string> message_ids;
};
// What the messages that were not taken yet hold. They come again until they are marked.
base::Result<Fetched> fetch_global_payers();
base::Result<> mark_global_processed(const std::vector<std::string>& message_ids);

}  // namespace syncing::global_broadcast
