#include "db/all_stores.h"

#include "db/audit_db.h"
#include "db/care_service_db.h"
#include "db/config_db.h"
#include "db/patient_db.h"
#include "db/service_catalog_db.h"
#include "db/settings_db.h"
#include "db/user_db.h"

namespace db {

Result<> open_all_stores(const std::filesystem::path& file) {
  return attempt([&] {
    take(patient_db::PatientDb::open(file));
    take(user_db::UserDb::open(file));
    take(config_db::ConfigDb::open(file));
    take(settings_db::SettingsDb::open(file));
    take(audit_db::AuditDb::open(file));
    take(service_catalog_db::ServiceCatalogDb::open(file));
    take(care_service_db::CareServiceDb::open(file));
  });
}

}  // namespace db
