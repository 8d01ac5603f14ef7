#pragma once

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <stop_token>
#include <string>
#include <unordered_map>

#include "db/geocache_db.h"

namespace business::geocoding {

using db::geocache_db::Position;

// "Lindenweg 3, 10115 Berlin, Deutschland"; empty parts leave their blanks and commas.
std::string build_address(const std::string& street, const std::string& number, const std::string& postal_code,
                          const std::string& city);

// The key of an address in the table of those that were found.
std::int64_t address_hash(const std::string& address);

// Finds addresses for the length of one run: in its own memory, in the table, at the geocoder, and where all that
// fails, at the centre of the postal region. It waits for the network, so it belongs on a worker.
class GeocodingEngine {
 public:
  // An address without postal code is taken to lie in the depot's region.
  explicit GeocodingEngine(std::string depot, std::stop_token stop = {});

  Position geocode(const std::string& address);
  // How many addresses got no more than their region.
  std::size_t estimated() const { return estimated_; }

 private:
  std::optional<Position> nominatim_lookup(const std::string& address);
  bool wait_for_turn();

  std::string depot_;
  std::stop_token stop_;
  base::Result<db::geocache_db::GeocacheDb> table_ = db::geocache_db::GeocacheDb::open();
  std::unordered_map<std::string, Position> cache_;
  std::chrono::steady_clock::time_point last_request_ = std::chrono::steady_clock::now();
  bool reachable_ = true;
  std::size_t estimated_ = 0;
};

}  // namespace business::geocoding
