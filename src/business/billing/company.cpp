#include "business/billing/company.h"

#include "base/text.h"
#include "business/billing/iban.h"
#include "db/config_db.h"
#include "db/settings_db.h"

namespace business::company {

base::Result<Company> read() {
  return db::attempt([] {
    const auto settings = take(db::settings_db::SettingsDb::open());
    const auto config = take(db::config_db::ConfigDb::open());
    const auto value = [&](const std::string& name) {
      const auto in = [&](const auto& store) {
        return std::string(base::text::trim(take(store.get("company_" + name)).value_or("")));
      };
      const std::string entered = in(settings);
      return entered.empty() ? in(config) : entered;
    };
    const std::string name = value("name"), iban = value("iban");
    return Company{.name = name.empty() ? program : name,
                   .street = value("street"),
                   .street_number = value("street_number"),
                   .postal_code = value("postal_code"),
                   .city = value("city"),
                   .phone = value("phone"),
                   .email = value("email"),
                   .website = value("website"),
                   .account_holder = value("account_holder"),
                   .iban = iban::grouped(iban).value_or(iban),
                   .bic = value("bic"),
                   .bank_name = value("bank_name"),
                   .tax_id = value("tax_id"),
                   .care_institution_id = value("care_institution_id")};
  });
}

}  // namespace business::company
