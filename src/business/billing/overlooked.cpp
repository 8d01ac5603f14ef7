#include "business/billing/overlooked.h"

#include <map>
#include <set>
#include <unordered_map>

#include <fmt/format.h>

#include "base/numbers.h"
#include "business/billing/invoicing.h"
#include "db/care_service_db.h"
#include "db/with_store.h"
#include "models/payer.h"
#include "models/person.h"

namespace business::overlooked {
namespace {

using base::take;
using db::care_service_db::CareServiceDb;
using db::invoice_db::InvoiceDb;
using Patients = std::map<std::int64_t, const models::patient::Patient*>;

// Counts services, and remembers the first day of each patient.
class Services {
 public:
  void add(std::int64_t patient_id, const std::string& day) {
    ++number_;
    std::string& first = first_days_.try_emplace(patient_id, day).first->second;
    if (day < first) first = day;
  }
  void tell(const char* finding, const Patients& patients, std::vector<std::string>& hints) const {
    if (number_ == 0) return;
    std::set<std::pair<std::string, std::int64_t>> by_day;
    for (const auto& [id, day] : first_days_) by_day.emplace(day, id);
    std::vector<std::string> named;
    for (const auto& [day, id] : by_day)
      named.push_back(fmt::format("{} ({})", models::person::full_name(*patients.at(id)),
                                  base::dates::shown(base::dates::parse_date(day).value())));
    hints.push_back(fmt::format("{} {}: {}", number_, finding, base::text::first_ten(std::move(named))));
  }

 private:
  std::size_t number_ = 0;
  std::unordered_map<std::int64_t, std::string> first_days_;
};

// The months for which nobody pays anything more. Of the billed ones only those are looked at that somebody asks
// for, since all lines of all years are too many.
class UsedUp {
 public:
  UsedUp(const std::string& category, const Patients& patients) : category_(category), patients_(patients) {
    if (category == as_str(models::billing_category::BillingCategory::SgbXi))
      totals_ = take(invoices_.get_totals_by_month(category));
  }

  bool contains(std::int64_t patient_id, const std::string& day) {
    const auto billed = totals_.find({patient_id, day.substr(0, 7)});
    if (billed == totals_.end()) return false;
    const auto [known, is_new] = known_.try_emplace(billed->first);
    if (is_new) known->second = is_used_up(patient_id, base::dates::parse_date(day).value(), billed->second);
    return known->second;
  }

 private:
  bool is_used_up(std::int64_t patient_id, base::dates::Date day, double total) const {
    const models::patient::Patient& patient = *patients_.at(patient_id);
    const auto cap = invoicing::monthly_cap(patient, category_, static_cast<int>(day.year()));
    return (cap && total >= *cap && !models::payer::pays_alone(patient.insurance_name)) ||
           take(invoices_.is_full(patient_id, category_, day));
  }

  const std::string& category_;
  const Patients& patients_;
  const InvoiceDb invoices_ = take(InvoiceDb::open());
  db::billed::MonthTotals totals_;
  std::map<std::pair<std::int64_t, std::string>, bool> known_;
};

}  // namespace

std::vector<std::string> hints(const std::string& category, date::year_month billed,
                               const std::vector<models::patient::Patient>& all_patients) {
  Patients patients;
  for (const auto& patient : all_patients) patients[patient.id] = &patient;
  UsedUp used_up(category, patients);
  Services late, future;
  CareServiceDb services = take(CareServiceDb::open());
  // A file that was written without foreign keys may hold services of somebody who is gone.
  take(services.for_each_unbilled_before(category, billed / 1, [&](std::int64_t patient_id, const std::string& day) {
    if (patients.contains(patient_id) && !used_up.contains(patient_id, day)) late.add(patient_id, day);
  }));
  take(services.for_each_after(category, base::dates::today(), [&](std::int64_t patient_id, const std::string& day) {
    if (patients.contains(patient_id)) future.add(patient_id, day);
  }));
  std::vector<std::string> hints;
  late.tell("Leistung(en) aus früheren Monaten sind noch nicht abgerechnet", patients, hints);
  future.tell("Leistung(en) liegen in der Zukunft", patients, hints);
  return hints;
}

}  // namespace business::overlooked
