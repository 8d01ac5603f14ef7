#include "business/invoicing.h"

#include "business/leistungskomplexe.h"
#include "db/config_db.h"

namespace business::invoicing {

double lk_pricing_from_config() {
  const auto stored =
      db::config_db::ConfigDb::open().and_then([](const auto& config) { return config.get(punktwert_key); });
  return leistungskomplexe::parse_punktwert(stored.value_or(std::nullopt).value_or("")).value_or(0.0975);
}

}  // namespace business::invoicing
