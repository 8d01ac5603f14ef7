#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "data_dir.h"
#include "db/database.h"
#include "models/deployment.h"

namespace db::deployment_db {

using models::deployment::DayCount;
using models::deployment::Deployment;
using models::deployment::DeploymentRow;

// Which visits the planning list shows; what is absent does not restrict.
struct Filter {
  std::optional<std::int64_t> staff_id;
  // The visits of that day, and those of the night before that still last. Until 06:00 also last evening's open ones.
  std::optional<base::dates::DateTime> now;
};

// The outline of the planning list, which is read without its rows.
struct Overview {
  std::int64_t planned = 0;  // these three count every visit, whatever the filter
  std::int64_t done = 0;
  std::int64_t cancelled = 0;
  std::vector<DayCount> days;  // those with visits that pass the filter, oldest first

  std::int64_t total() const { return planned + done + cancelled; }
  bool operator==(const Overview&) const = default;
};

// The planned visits, by day and start time. The store checks no value but that member and patient exist.
class DeploymentDb {
 public:
  static Result<DeploymentDb> open(const std::filesystem::path& file = data_dir::db_path());

  // The number of rows written. The times are the record's.
  Result<int> insert(const Deployment& deployment);

  // The office's changes. A visit that was deleted meanwhile is an error, and nothing is written. A visit that is done
  // stays on its day and with its patient; a cancelled one is planned anew when it moves to another day, unless it is
  // over there. `save` plans a new visit when the id is 0. Else it replaces the one that was `read`, unless somebody
  // else has changed it. Another patient, member or time also plans a cancelled one anew.
  Result<> save(const Deployment& deployment, const DeploymentRow& read = {});
  // Whoever opens the form of a visit that looks cancelled does not mean one that is planned again.
  Result<> expect_status(const DeploymentRow& seen) const;
  // These are decided at a look, so they refuse a visit that has another patient, member, day, time or status than was
  // `seen`.
  Result<> set_status(const DeploymentRow& seen, const std::string& status);
  Result<> move_to_date(const DeploymentRow& seen, const std::string& day);
  Result<> swap_times(const DeploymentRow& one, const DeploymentRow& other);  // the days stay
  Result<> remove(const DeploymentRow& seen);

  Result<std::vector<Deployment>> get_all() const;
  Result<std::vector<Deployment>> get_for_date(base::dates::Date day) const;
  Result<std::vector<Deployment>> get_for_staff(std::int64_t staff_id) const;
  Result<std::vector<std::int64_t>> visited_patients() const;
  Result<std::vector<DayCount>> count_per_day(base::dates::Date first, base::dates::Date last) const;

  // The planning list, which leaves out the visits of a patient who is gone.
  Result<Overview> overview(const Filter& filter) const;
  Result<std::optional<DeploymentRow>> row_of(std::int64_t id) const;
  Result<std::vector<DeploymentRow>> rows_of(const std::string& day, const Filter& filter) const;

 private:
  explicit DeploymentDb(Connection connection) : connection_(std::move(connection)) {}

  Result<> change(const DeploymentRow& seen, const std::function<void()>& write);

  Connection connection_;
};

// For the transaction that deletes the visits with this value: without them, nothing would tell any more that what was
// confirmed did not take place.
void remove_withdrawn_confirmations(SQLite::Database& connection, const char* column, std::int64_t value);

// From when until when a visit lasts. One that ends before it starts ends on the next day. Nothing where its texts tell
// no time.
struct Period {
  base::dates::DateTime begin, end;
};
std::optional<Period> period_of(const DeploymentRow& visit);

// An error that names the day where a visit of that day cannot be done, since it has not come yet.
Result<> may_be_done(const std::string& day);

// Whether a visit begins later today, by more than an hour.
bool begins_much_later(const std::string& day, const std::string& start, base::dates::DateTime now);

// For the transaction that stores a visit's confirmation; it refuses like the changes above.
Result<> mark_deployment_done(SQLite::Database& connection, const DeploymentRow& seen);

}  // namespace db::deployment_db
