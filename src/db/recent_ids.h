#pragma once

#include <cstddef>
#include <set>
#include <string>
#include <vector>

#include "base/result.h"

namespace db::recent_ids {

// The ids of what a server has sent before, kept in the configuration: joined by commas, oldest first, and only so
// many. A list that cannot be read is empty.
class RecentIds {
 public:
  RecentIds(std::string key, std::size_t most);

  bool contains(const std::string& id) const;
  // False when it was there already.
  bool add(const std::string& id);
  // Writes only when something was added.
  base::Result<> store();

 private:
  std::string key_;
  std::size_t most_;
  std::vector<std::string> in_order_;
  std::set<std::string> known_;
  bool grown_ = false;
};

}  // namespace db::recent_ids
