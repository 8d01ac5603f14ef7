#include "db/all_stores.h"

#include <glib.h>

#include <mutex>

#include "db/absence_db.h"
#include "db/administration_db.h"
#include "db/approval_queue_db.h"
#include "db/audit_db.h"
#include "db/backup_db.h"
#include "db/billing_channel_db.h"
#include "db/budget_db.h"
#include "db/care_plan_db.h"
#include "db/care_service_db.h"
#include "db/config_db.h"
#include "db/contact_db.h"
#include "db/deployment_db.h"
#include "db/dta_keys_db.h"
#include "db/elnw_db.h"
#include "db/geocache_db.h"
#include "db/inventory_db.h"
#include "db/invoice_db.h"
#include "db/kim_registry.h"
#include "db/medication_db.h"
#include "db/patient_db.h"
#include "db/payer_db.h"
#include "db/pinnwand_db.h"
#include "db/prescription_db.h"
#include "db/report_db.h"
#include "db/service_catalog_db.h"
#include "db/settings_db.h"
#include "db/shift_db.h"
#include "db/sis_db.h"
#include "db/staff_db.h"
#include "db/task_db.h"
#include "db/ti_db.h"
#include "db/user_db.h"
#include "db/visit_db.h"
#include "db/vital_signs_db.h"
#include "db/wound_db.h"

namespace db {

Result<> open_all_stores(const std::filesystem::path& database) {
  return attempt([&] {
    // Each store would parse the whole schema anew, which took a third of the start. In SQLite's shared cache it lasts
    // as long as one connection does. Those that share it do not wait for each other's locks, so they take turns.
    static std::mutex turn;
    const std::scoped_lock one_at_a_time(turn);
    const std::unique_ptr<char, decltype(&g_free)> uri(g_filename_to_uri(database.c_str(), nullptr, nullptr), g_free);
    const std::filesystem::path file = uri ? uri.get() + std::string("?cache=shared") : database.string();
    const Connection keeps_schema = take(open_connection(file));

    take(patient_db::PatientDb::open(file));
    take(contact_db::ContactDb::open(file));
    take(absence_db::AbsenceDb::open(file));
    take(sis_db::SISDb::open(file));
    take(care_plan_db::CarePlanDb::open(file));
    take(wound_db::WoundDb::open(file));
    take(vital_signs_db::VitalSignsDb::open(file));
    take(report_db::ReportDb::open(file));
    take(user_db::UserDb::open(file));
    take(config_db::ConfigDb::open(file));
    take(settings_db::SettingsDb::open(file));
    take(medication_db::MedicationDb::open(file));
    take(administration_db::AdministrationDb::open(file));
    take(prescription_db::PrescriptionDb::open(file));
    take(pinnwand_db::PinnwandDb::open(file));
    take(audit_db::AuditDb::open(file));
    take(ti_db::TiDb::open(file));
    take(kim_registry::KimRegistry::open(file));
    take(elnw_db::ElnwDb::open(file));
    take(staff_db::StaffDb::open(file));
    take(deployment_db::DeploymentDb::open(file));
    take(visit_db::VisitDb::open(file));
    take(shift_db::ShiftDb::open(file));
    take(task_db::TaskDb::open(file));
    take(approval_queue_db::ApprovalQueueDb::open(file));
    take(backup_db::BackupDb::open(file));
    take(inventory_db::InventoryDb::open(file));
    take(geocache_db::GeocacheDb::open(file));
    take(service_catalog_db::ServiceCatalogDb::open(file));
    take(care_service_db::CareServiceDb::open(file));
    take(payer_db::PayerDb::open(file));
    take(invoice_db::InvoiceDb::open(file));
    take(budget_db::BudgetDb::open(file));
    take(dta_keys_db::DTAKeysDb::open(file));
    take(billing_channel_db::KassenanbindungDb::open(file));
  });
}

}  // namespace db
