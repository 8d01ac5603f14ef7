#include "db/recent_ids.h"

#include "base/text.h"
#include "db/config_db.h"
#include "db/with_store.h"

namespace db::recent_ids {
namespace {

// An id as the list can hold it; otherwise it would not be recognised the next time.
std::string storable(const std::string& id) {
  const std::string plain = base::text::replace_all(std::string(base::text::trim(id)), ",", "%2C");
  return plain.empty() ? "%" : plain;
}

}  // namespace

RecentIds::RecentIds(std::string key, std::size_t most)
    : key_(std::move(key)),
      most_(most),
      in_order_(base::text::listed(config_db::text_of(key_))),
      known_(in_order_.begin(), in_order_.end()) {}

bool RecentIds::contains(const std::string& id) const { return known_.contains(storable(id)); }

bool RecentIds::add(const std::string& id) {
  if (!known_.insert(storable(id)).second) return false;
  in_order_.push_back(storable(id));
  return grown_ = true;
}

Result<> RecentIds::store() {
  if (!grown_) return {};
  if (in_order_.size() > most_) in_order_.erase(in_order_.begin(), in_order_.end() - std::ptrdiff_t(most_));
  return with_store(&config_db::ConfigDb::set, key_, base::text::join(in_order_, ","));
}

}  // namespace db::recent_ids
