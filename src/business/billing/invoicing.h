#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "business/billing/pricing.h"
#include "db/audit_db.h"
#include "db/invoice_db.h"
#include "models/patient.h"

namespace business::invoicing {

// From its first day up to its end, which is the first day of the next.
struct Period {
  base::dates::Date start, end;

  static Period of(date::year_month month) { return {month / 1, (month + date::months(1)) / 1}; }
  bool contains(base::dates::Date day) const { return start <= day && day < end; }
};

struct Generated {
  std::optional<models::invoice::Invoice> invoice;  // as it was stored, with its lines; absent where nothing was left
  std::vector<std::string> hints = {};              // what somebody should look at, each with the patient's name
  std::size_t without_staff = 0;                    // services on the invoice that nobody is named for
  bool beyond_the_cap = false;                      // there is no invoice because no cent of the cap was left
};

// An invoice has its new status even where the budget could not follow; this says why it could not.
struct StatusChange {
  std::optional<std::string> budget_error;
};

std::string nothing_to_bill(const std::string& category);

// Whether an invoice of that category asks for the service, on whatever day it was.
bool is_billed_as(const models::care_service::CareService& service, const std::string& category);
// What the insurer pays of a month's invoices of that category; nothing where no law caps them. A care level in the
// record caps those of a "Selbstzahler" all the same.
std::optional<double> monthly_cap(const models::patient::Patient& patient, const std::string& category, int year);

// Makes invoices and moves them through their statuses. It is opened like a store, once for a run or an action.
class Invoicing {
 public:
  static base::Result<Invoicing> open();

  // An invoice for the patient's services of that category and period, as far as they stand on no other one and the cap
  // leaves anything. The rules see all of the patient's services in the list.
  base::Result<Generated> generate_and_persist(const models::patient::Patient& patient,
                                               const std::vector<models::care_service::CareService>& services,
                                               Period period, const std::string& category);

  // Its two halves, for whoever looks at the prices before anything is stored. A draft has all of the services, and no
  // line where there are none.
  base::Result<models::invoice::Invoice> draft(const models::patient::Patient& patient,
                                               const std::vector<models::care_service::CareService>& services,
                                               Period period, const std::string& category);
  base::Result<Generated> persist(const models::patient::Patient& patient,
                                  const std::vector<models::care_service::CareService>& services,
                                  const models::invoice::Invoice& draft);
  // Why the drafts so far may ask for a wrong price or the wrong payer, and why nothing caps one that should be, or a
  // care level cuts one that the patient pays.
  std::set<std::string> price_doubts() const { return pricing_->doubts(); }
  base::Result<std::optional<std::string>> cap_doubt(const models::patient::Patient& patient,
                                                     const models::invoice::Invoice& draft) const;

  // Paying debits the patient's budget, and cancelling what was paid credits it.
  base::Result<StatusChange> update_invoice_status(std::int64_t id, models::invoice::InvoiceStatus status);
  // A planned invoice passes through "erstellt" on its way.
  base::Result<StatusChange> mark_sent(std::int64_t id);

  // Around many invoices, so that not each of them waits for the disk. No run begins without prices.
  base::Result<> begin_run();
  base::Result<> end_run() { return invoices_.sync(); }

 private:
  explicit Invoicing(db::invoice_db::InvoiceDb invoices) : invoices_(std::move(invoices)) {}

  void audit(const char* action, std::int64_t id, const std::optional<std::string>& before, const std::string& after);

  db::invoice_db::InvoiceDb invoices_;
  base::Result<db::audit_db::AuditDb> audit_log_ = db::audit_db::AuditDb::open();
  base::Result<pricing::Pricing> pricing_ = pricing::Pricing::open();  // a status changes without it
};

}  // namespace business::invoicing
