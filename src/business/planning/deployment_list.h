#pragma once

#include <cstddef>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "base/result.h"
#include "db/deployment_db.h"
#include "models/staff.h"

// The planning list: day after day a heading, the visits and a total.
namespace business::deployment_list {

using models::deployment::DeploymentRow;

struct Line {
  enum class Kind { heading, visit, remark } kind = Kind::remark;
  std::string text;  // of a heading, which is its day as stored, and of a remark, such as the day's total
  DeploymentRow visit;
  std::string patient, member;  // the visit's, told apart from others of that name
  bool conflict = false;        // while it begins, its member has another visit

  bool operator==(const Line&) const = default;
};

// It knows how long every day is, but reads a day only when one of its lines is asked for. So it opens as quickly with
// years of visits as with a week's. Today is listed even when nobody is visited, or another day would stand in its
// place. Right above it stand last night's visits that still concern it, under their date.
class Listing {
 public:
  Listing() = default;
  // The day that will be asked for first is read at once.
  static base::Result<Listing> load(const db::deployment_db::Filter& filter, const std::string& first_day = "",
                                    base::dates::DateTime moment = base::dates::now());

  const db::deployment_db::Overview& overview() const { return overview_; }
  std::size_t size() const { return starts_.back(); }
  Line at(std::size_t place);
  // Whether the newer one shows something else, as far as this one was read.
  bool is_outdated_by(const Listing& newer) const;
  // Where that day begins, or else the next one that has visits, or else the last one. Today begins with last night's
  // visits above it.
  std::size_t place_of(const std::string& day) const;
  std::string patient_of(const DeploymentRow& visit) const;  // told apart from others of that name

 private:
  std::vector<Line> read_day(std::size_t day) const;
  std::string member_of(const DeploymentRow& visit) const;

  db::deployment_db::Filter filter_;
  db::deployment_db::Overview overview_;
  std::vector<models::staff::StaffRow> members_;
  models::person::Namesakes patients_, staff_;  // those who share a name
  std::string today_;
  std::set<std::int64_t> last_night_;                                     // the visits above today
  std::size_t night_heading_ = 0;                                         // the line of the heading above them
  std::vector<std::size_t> starts_ = {0};                                 // of each day, and the end of the last
  std::map<std::size_t, std::shared_ptr<const std::vector<Line>>> read_;  // which copies share
};

const char* status_tag(const DeploymentRow& visit);
const char* glyph(const DeploymentRow& visit);

// What to ask before a visit counts as done that begins much later on that day. Nothing where that is no question.
std::optional<std::string> question_before_start(const DeploymentRow& visit,
                                                 base::dates::DateTime now = base::dates::now());

// What to ask before a visit is planned for a day that is over, such as one of last January. Nothing for any other day.
std::optional<std::string> question_about_past(const std::string& day);

// Who is away on that day; empty when nobody is.
base::Result<std::string> absence_notice(base::dates::Date day);

}  // namespace business::deployment_list
