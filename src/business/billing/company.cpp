#include "business/billing/company.h"

#include "base/text.h"
#include "db/config_db.h"
#include "db/settings_db.h"

namespace business::company {

Company read() {
  const auto settings = db::settings_db::SettingsDb::open();
  const auto config = db::config_db::ConfigDb::open();
  const auto value = [&](const std::string& name) {
    const auto in = [&](const auto& store) {
      const std::string stored = store ? store->get("company_" + name).value_or(std::nullopt).value_or("") : "";
      return std::string(base::text::trim(stored));
    };
    const std::string entered = in(settings);
    return entered.empty() ? in(config) : entered;
  };
  const std::string name = value("name");
  return {.name = name.empty() ? "Kestrowandelin" : name,
          .street = value("street"),
          .street_number = value("street_number"),
          .postal_code = value("postal_code"),
          .city = value("city"),
          .phone = value("phone"),
          .email = value("email"),
          .website = value("website"),
          .account_holder = value("account_holder"),
          .iban = value("iban"),
          .bic = value("bic"),
          .bank_name = value("bank_name"),
          .tax_id = value("tax_id"),
          .care_institution_id = value("care_institution_id")};
}

}  // namespace business::company
