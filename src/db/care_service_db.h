#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <unordered_set>
#include <utility>
#include <vector>

#include "base/progress.h"
#include "data_dir.h"
#include "db/database.h"
#include "models/care_service.h"

namespace db::care_service_db {

using models::care_service::CareService;

// The category of older private services, which are billed like any other.
inline constexpr char private_before[] = "private";

// What a report says of a service; the day as it is stored.
struct ListedService {
  std::string service_date;
  std::string patient_name;
  std::string service_type;
  std::string description;
  std::int64_t duration_minutes = 0;
  std::string billing_category;
  std::int64_t patient_id = 0;
};

struct LatestServices {
  std::vector<CareService> newest_first;
  std::int64_t total = 0;
};

// What somebody means who types the name of a service: the active service type of that name, whatever its capitals and
// blanks, with its category. Where the catalogue has none, it is private and stays as it was typed.
struct Kind {
  std::string service_type;
  std::string billing_category;
  // Nobody may have meant it to be private: the catalogue has other types, or this one is for whoever pays.
  bool unknown = false;
  bool for_every_payer = false;
};

// The services that were performed, oldest first. One that cannot be read fails its whole list: an invoice must not
// quietly miss it.
class CareServiceDb {
 public:
  static Result<CareServiceDb> open(const std::filesystem::path& file = data_dir::db_path());

  // As `add_care_service`.
  Result<int> add(std::int64_t patient_id, base::dates::Date service_date, const std::string& service_type,
                  const std::string& description, std::int32_t minutes);

  // As the function below.
  Result<Kind> kind_of(const std::string& typed) const;

  Result<std::vector<CareService>> get_by_patient(std::int64_t patient_id) const;
  // From that day up to, and without, the end. A service whose day cannot be read may be one of them, and fails the
  // list.
  Result<std::vector<CareService>> get_between(base::dates::Date start, base::dates::Date end) const;
  // The ids of those in such a period that stand on an invoice.
  Result<std::unordered_set<std::int64_t>> get_billed_between(base::dates::Date start, base::dates::Date end) const;
  // The patient and the day ("2025-03-07") of each service of a category: of those before a day that stand on no
  // invoice, and of all those after it.
  using VisitDay = std::function<void(std::int64_t patient_id, const std::string& day)>;
  Result<> for_each_unbilled_before(const std::string& category, base::dates::Date day, const VisitDay& visit) const;
  Result<> for_each_after(const std::string& category, base::dates::Date day, const VisitDay& visit) const;
  // How many before that day stand on no invoice, the most frequent first: by their category, which no page bills (the
  // budgets within SGB XI, and whatever an import brought), or by their type, where they are private only because the
  // catalogue lacks it.
  using Numbers = std::vector<std::pair<std::string, std::int64_t>>;
  Result<Numbers> count_without_page(base::dates::Date day) const;
  Result<Numbers> count_without_type(base::dates::Date day) const;
  Result<LatestServices> get_latest_for_patient(std::int64_t patient_id, std::int64_t limit) const;
  // One by one, since there may be a million. The two days are compared as texts, and belong to the period.
  Result<> for_each_in_period(const std::string& from, const std::string& to,
                              const std::function<void(ListedService)>& visit, const base::Progress& progress) const;

 private:
  Result<> for_each_day(const std::string& condition, const std::string& category, base::dates::Date day,
                        const VisitDay& visit) const;
  Result<Numbers> count_unbilled(const char* by, const std::string& condition, base::dates::Date day) const;

  explicit CareServiceDb(Connection connection) : connection_(std::move(connection)) {}

  Connection connection_;
};

Result<Kind> kind_of(SQLite::Database& connection, const std::string& typed);

// Records a service as the kind that somebody typed. Returns the number of rows written.
Result<int> add_care_service(SQLite::Database& connection, std::int64_t patient_id, base::dates::Date service_date,
                             const std::string& service_type, const std::string& description, std::int32_t minutes);

}  // namespace db::care_service_db
