#include "business/planning/deployment_list.h"

#include <algorithm>
#include <set>
#include <utility>

#include <fmt/format.h>

#include "base/text.h"
#include "db/absence_db.h"
#include "db/patient_db.h"
#include "db/staff_db.h"
#include "db/with_store.h"

namespace business::deployment_list {

using db::deployment_db::DayCount;
using db::deployment_db::DeploymentDb;
using db::patient_db::PatientDb;
using models::person::Namesakes;

namespace {

// Nobody can be in two places. The visits come by their day and start.
std::set<std::int64_t> conflicting(const std::vector<DeploymentRow>& visits) {
  struct Latest {
    std::int64_t id;
    base::dates::DateTime start, last_end;
  };
  std::map<std::int64_t, Latest> of_member;
  std::set<std::int64_t> ids;
  for (const DeploymentRow& visit : visits) {
    const auto period = db::deployment_db::period_of(visit);
    if (!period || !visit.staff_id || visit.status == models::deployment::cancelled) continue;
    const auto& [begins, ends] = *period;
    const auto [found, first] = of_member.try_emplace(*visit.staff_id, Latest{visit.id, begins, ends});
    if (first) continue;
    Latest& before = found->second;
    const bool together = begins == before.start;
    if (together) ids.insert(before.id);
    if (together || begins < before.last_end) ids.insert(visit.id);
    before = {visit.id, begins, std::max(before.last_end, ends)};
  }
  return ids;
}

}  // namespace

base::Result<Listing> Listing::load(const db::deployment_db::Filter& filter, const std::string& first_day,
                                    base::dates::DateTime moment) {
  return db::with_store(&DeploymentDb::overview, filter).map([&](db::deployment_db::Overview&& overview) {
    Listing listing;
    listing.filter_ = filter;
    listing.overview_ = std::move(overview);
    // Without them the visits still have their names.
    listing.members_ =
        db::with_store(&db::staff_db::StaffDb::get_rows).value_or(std::vector<models::staff::StaffRow>());
    listing.staff_ = Namesakes(listing.members_);
    listing.patients_ = db::with_store(&PatientDb::namesakes).value_or(Namesakes());
    auto& days = listing.overview_.days;
    const base::dates::DateTime now = filter.now.value_or(moment);
    const base::dates::Date day_now = base::dates::day_of(now);
    const std::string& today = listing.today_ = base::dates::format(day_now);
    const auto place = std::ranges::lower_bound(days, today, {}, &DayCount::day);
    if (!days.empty() && (place == days.end() || place->day != today)) days.insert(place, {today, 0});
    const auto night =
        std::ranges::find(days, base::dates::format(base::dates::days_after(day_now, -1)), &DayCount::day);
    if (!filter.now && night != days.end()) {
      const auto visits =
          db::with_store(&DeploymentDb::rows_of, night->day, db::deployment_db::Filter{filter.staff_id, now});
      // Somebody may have planned another one since the days were counted.
      if (visits && std::cmp_less_equal(visits->size(), night->count))
        for (const DeploymentRow& visit : *visits) listing.last_night_.insert(visit.id);
    }
    for (auto day = days.begin(); day != days.end(); ++day) {
      const auto start = listing.size(), count = static_cast<std::size_t>(day->count);
      const auto above_today = day == night ? listing.last_night_.size() : 0;
      // Behind others of their day, they get a heading of their own.
      const bool parted = above_today > 0 && above_today < count;
      if (above_today > 0) listing.night_heading_ = parted ? start + 1 + count - above_today : start;
      listing.starts_.push_back(start + count + (parted ? 3 : 2));
    }
    const std::size_t first = listing.place_of(first_day);
    if (first > 0) listing.at(first - 1);  // the line above the screen is made as well
    if (listing.size() > 0) listing.at(first);
    return listing;
  });
}

Line Listing::at(std::size_t place) {
  const auto day = static_cast<std::size_t>(std::ranges::upper_bound(starts_, place) - starts_.begin()) - 1;
  if (!read_.contains(day)) {
    constexpr std::size_t more_than_a_screen = 32;
    if (read_.size() >= more_than_a_screen) read_.clear();
    read_[day] = std::make_shared<const std::vector<Line>>(read_day(day));
  }
  return read_[day]->at(place - starts_[day]);
}

bool Listing::is_outdated_by(const Listing& newer) const {
  if (overview_ != newer.overview_ || last_night_ != newer.last_night_) return true;
  return std::ranges::any_of(read_, [&](const auto& day) { return *day.second != newer.read_day(day.first); });
}

std::vector<Line> Listing::read_day(std::size_t day) const {
  const std::string& date = overview_.days.at(day).day;
  std::vector<Line> lines = {{.kind = Line::Kind::heading, .text = date}};
  auto visits = db::with_store(&DeploymentDb::rows_of, date, filter_);
  if (!visits || std::cmp_not_equal(visits->size(), overview_.days[day].count)) {
    lines.push_back({.text = visits ? "Dieser Tag wurde inzwischen geändert. Bitte aktualisieren Sie die Liste."
                                    : visits.error().text});
    lines.resize(starts_[day + 1] - starts_[day]);
    return lines;
  }
  // Of last night only the visits that still last are shown, but they may have begun during another.
  const auto whole_day =
      filter_.now ? db::with_store(&DeploymentDb::rows_of, date, db::deployment_db::Filter()).value_or(*visits)
                  : *visits;
  std::vector<DeploymentRow> since_evening;
  if (const auto midnight = base::dates::parse_datetime(date + " 00:00:00"))
    since_evening = db::with_store(&DeploymentDb::rows_of,
                                   base::dates::format(base::dates::days_after(base::dates::day_of(*midnight), -1)),
                                   db::deployment_db::Filter{filter_.staff_id, midnight})
                        .value_or(std::vector<DeploymentRow>());
  since_evening.insert(since_evening.end(), whole_day.begin(), whole_day.end());
  const auto conflicts = conflicting(since_evening);
  std::ranges::stable_partition(*visits, [&](const DeploymentRow& visit) { return !last_night_.contains(visit.id); });
  std::int64_t travel = 0, breaks = 0;
  for (const DeploymentRow& visit : *visits) {
    if (starts_[day] + lines.size() == night_heading_) lines.push_back(lines.front());
    lines.push_back({.kind = Line::Kind::visit,
                     .visit = visit,
                     .patient = patient_of(visit),
                     .member = member_of(visit),
                     .conflict = conflicts.contains(visit.id)});
    travel += visit.travel_time_minutes;
    breaks += visit.break_time_minutes;
  }
  lines.push_back(
      {.text = fmt::format("Tagesgesamt: {} Einsätze | Wege {} Min | Pause {} Min", visits->size(), travel, breaks)});
  return lines;
}

std::string Listing::patient_of(const DeploymentRow& visit) const {
  return patients_.told_apart(visit.patient_name, visit.patient_id);
}

std::string Listing::member_of(const DeploymentRow& visit) const {
  const auto member = std::ranges::find(members_, visit.staff_id, &models::staff::StaffRow::id);
  if (member == members_.end()) return visit.staff_name;
  const bool to_come = visit.status != models::deployment::done && visit.status != models::deployment::cancelled &&
                       visit.service_date >= base::dates::format(base::dates::today());
  return staff_.told_apart(visit.staff_name, member->id) + (to_come && !member->active ? " (inaktiv)" : "");
}

std::size_t Listing::place_of(const std::string& day) const {
  const auto& days = overview_.days;
  if (days.empty()) return 0;
  const auto found = std::min(std::ranges::lower_bound(days, day, {}, &DayCount::day), days.end() - 1);
  const std::size_t start = starts_[static_cast<std::size_t>(found - days.begin())];
  return found->day == today_ && !last_night_.empty() ? night_heading_ : start;
}

const char* status_tag(const DeploymentRow& visit) {
  if (visit.status == models::deployment::done) return "[OK]";
  return visit.status == models::deployment::cancelled ? "[CRT]" : "[--]";
}

const char* glyph(const DeploymentRow& visit) {
  const auto named = [&](const char* word) { return visit.patient_name.find(word) != std::string::npos; };
  return named("Meds") ? "[D]" : named("Injektion") ? "[I]" : "[S]";
}

std::optional<std::string> question_before_start(const DeploymentRow& visit, base::dates::DateTime now) {
  if (!db::deployment_db::begins_much_later(visit.service_date, visit.start_time, now)) return {};
  return fmt::format("Beginnt erst um {} Uhr. Schon gemacht?", visit.start_time);
}

std::optional<std::string> question_about_past(const std::string& day) {
  const auto date = base::dates::parse_date(day);
  if (!date || *date >= base::dates::today()) return {};
  return fmt::format("Der {} ist schon vorbei. Trotzdem dort planen?", day);
}

base::Result<std::string> absence_notice(base::dates::Date day) {
  return db::with_store(&db::absence_db::AbsenceDb::all_active_on, day).map([](const auto& absences) {
    const auto namesakes = db::with_store(&PatientDb::namesakes).value_or(Namesakes());
    std::vector<std::string> away;
    for (const db::absence_db::NamedAbsence& named : absences) {
      std::string told = fmt::format("{} (bis {})", namesakes.told_apart(named.patient_name, named.absence.patient_id),
                                     base::dates::format(named.absence.to_date));
      // Where one absence goes on from another, both may cover the day.
      if (std::ranges::find(away, told) == away.end()) away.push_back(std::move(told));
    }
    if (away.empty()) return std::string();
    return fmt::format("Abwesend: {} — Einsätze entsprechend anpassen!", base::text::join(away, ", "));
  });
}

}  // namespace business::deployment_list
