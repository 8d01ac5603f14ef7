#pragma once

#include <string>

#include "base/progress.h"
#include "base/result.h"
#include "models/payer.h"

// Between the stored payers and the broadcast. Both directions wait for the server.
namespace syncing::payer_exchange {

base::Result<> publish(const models::payer::Payer& payer);

// Stores the received payers whose IK number is new here, and says what came of it. A message counts as taken only
// once its payers are stored, so after a failure the next import brings the rest.
base::Result<std::string> import_global_payers(const base::Progress& progress = {});

struct Explanation {
  std::string message;
  std::string detail;
};
Explanation explain(const base::Error& failed_import);

}  // namespace syncing::payer_exchange
