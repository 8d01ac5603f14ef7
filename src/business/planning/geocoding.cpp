#include "business/planning/geocoding.h"

#include <cmath>
#include <condition_variable>
#include <mutex>

#include <fmt/format.h>
#include <openssl/core_names.h>
#include <openssl/evp.h>

#include "base/http.h"
#include "base/json.h"
#include "base/numbers.h"
#include "base/percent.h"
#include "service_addresses.h"

namespace business::geocoding {
namespace {

// The first two digits of the last run of five or more.
std::optional<std::string> postal_region(const std::string& address) {
  std::optional<std::string> region;
  std::size_t run = 0;
  for (std::size_t at = 0; at < address.size(); ++at) {
    run = address[at] >= '0' && address[at] <= '9' ? run + 1 : 0;
    if (run == 5) region = address.substr(at - 4, 2);
  }
  return region;
}

Position centre_of(const std::string& region) {
  constexpr std::pair<const char*, Position> centres[] = {
      {"17", {53.5, 14.0}}, {"10", {52.5, 13.4}}, {"20", {53.6, 10.0}}, {"30", {52.4, 9.7}},  {"40", {51.2, 6.8}},
      {"50", {50.9, 6.9}},  {"60", {50.1, 8.7}},  {"70", {48.8, 9.2}},  {"80", {48.1, 11.6}}, {"90", {49.5, 11.1}}};
  for (const auto& [digits, centre] : centres)
    if (region == digits) return centre;
  return {53.0, 13.5};
}

std::optional<double> degrees_in(const base::json::Json& place, const char* key, double most) {
  const auto degrees = base::numbers::parse<double>(base::json::text_of(place, key));
  return degrees && std::abs(*degrees) <= most ? degrees : std::nullopt;
}

}  // namespace

std::string build_address(const std::string& street, const std::string& number, const std::string& postal_code,
                          const std::string& city) {
  return fmt::format("{} {}, {} {}, Deutschland", street, number, postal_code, city);
}

// SipHash-1-3 with a key of zeros, over the text and a byte FF: stored tables hold these values.
std::int64_t address_hash(const std::string& address) {
  const std::string text = address + '\xFF';
  unsigned char key[16] = {}, digest[8] = {};
  std::size_t size = sizeof digest;
  unsigned compression_rounds = 1, final_rounds = 3;
  const OSSL_PARAM parameters[] = {OSSL_PARAM_construct_size_t(OSSL_MAC_PARAM_SIZE, &size),
                                   OSSL_PARAM_construct_uint(OSSL_MAC_PARAM_C_ROUNDS, &compression_rounds),
                                   OSSL_PARAM_construct_uint(OSSL_MAC_PARAM_D_ROUNDS, &final_rounds),
                                   OSSL_PARAM_construct_end()};
  if (!EVP_Q_mac(nullptr, "SIPHASH", nullptr, nullptr, parameters, key, sizeof key,
                 reinterpret_cast<const unsigned char*>(text.data()), text.size(), digest, sizeof digest, nullptr))
    throw base::Failure({"OpenSSL kennt SipHash nicht"});
  std::uint64_t hash = 0;
  for (int byte = 7; byte >= 0; --byte) hash = hash << 8 | digest[byte];
  return static_cast<std::int64_t>(hash);
}

GeocodingEngine::GeocodingEngine(std::string depot, std::stop_token stop)
    : depot_(std::move(depot)), stop_(std::move(stop)) {}

Position GeocodingEngine::geocode(const std::string& address) {
  if (const auto known = cache_.find(address); known != cache_.end()) return known->second;
  std::optional<Position> position;
  if (table_) position = table_->get(address_hash(address)).value_or(std::nullopt);
  if (!position) position = nominatim_lookup(address);
  if (!position) {
    ++estimated_;
    position = centre_of(postal_region(address).value_or(postal_region(depot_).value_or("")));
  }
  return cache_[address] = *position;
}

std::optional<Position> GeocodingEngine::nominatim_lookup(const std::string& address) {
  if (!reachable_ || !wait_for_turn()) return std::nullopt;
  const auto answer =
      base::http::send({.url = fmt::format("{}/search?q={}&format=json&limit=1&addressdetails=1",
                                           service_addresses::geocoder(), base::percent::encode_with_plus(address)),
                        .headers = {"User-Agent: Kestrowandelin/0.1 (nursing-management)"},
                        .timeout = std::chrono::seconds(10)});
  // Every further address would wait as long for the same failure.
  reachable_ = answer.has_value();
  if (!answer || !answer->ok()) return std::nullopt;
  const auto places = base::json::parse(answer->body);
  if (!places || !places->is_array() || places->empty()) return std::nullopt;
  const auto lat = degrees_in(places->front(), "lat", 90), lon = degrees_in(places->front(), "lon", 180);
  if (!lat || !lon) return std::nullopt;

  const std::string name = base::json::text_of(places->front(), "display_name");
  fmt::print(stderr, "[Geocoding] {} → ({:.4f}, {:.4f}) — {}\n", address, *lat, *lon, name);
  // What cannot be kept is asked for again next time.
  if (table_) static_cast<void>(table_->set(address_hash(address), {*lat, *lon}, name));
  return Position{*lat, *lon};
}

// The service allows one request a second. The first one waits too, for the last one of the run before it.
bool GeocodingEngine::wait_for_turn() {
  std::mutex unshared;
  std::unique_lock lock(unshared);
  std::condition_variable_any().wait_until(lock, stop_, last_request_ + std::chrono::seconds(1), [] { return false; });
  last_request_ = std::chrono::steady_clock::now();
  return !stop_.stop_requested();
}

}  // namespace business::geocoding
