#include <algorithm>
#include <future>
#include <thread>
#include <vector>

#include <fmt/format.h>

#include "base/text.h"
#include "business/admin/approval_apply.h"
#include "pipe_cleaner/phases.h"

using namespace db::approval_queue_db;
using base::Result;
using base::take;
using base::json::Json;

namespace pipe_cleaner {
namespace {

constexpr int per_agent = 2;

// What an approved invoice would be written into, and where a service finds its category.
constexpr char target_tables[] = R"(
CREATE TABLE IF NOT EXISTS invoices (
    id INTEGER PRIMARY KEY, patient_id INTEGER, patient_name TEXT, patient_insurance TEXT, invoice_number TEXT,
    category TEXT, status TEXT, period_start TEXT, period_end TEXT, total_amount REAL, item_count INTEGER,
    created_at TEXT, updated_at TEXT);
CREATE TABLE IF NOT EXISTS invoice_items (
    id INTEGER PRIMARY KEY, invoice_id INTEGER, care_service_id INTEGER, service_type TEXT, service_date TEXT,
    duration_minutes INTEGER, billing_category TEXT, rate_per_minute REAL, amount REAL);
CREATE TABLE IF NOT EXISTS service_types (id INTEGER PRIMARY KEY, name TEXT, category TEXT, active INTEGER);)";

[[noreturn]] void refuse(std::string reason) { throw base::Failure({std::move(reason)}); }

Json service(std::int64_t patient, const char* type, const std::string& day, int minutes, const char* by,
             const char* category = nullptr) {
  Json payload = {{"patient_id", patient},
                  {"service_type", type},
                  {"service_date", day},
                  {"duration_minutes", minutes},
                  {"performed_by", by}};
  if (category) payload["billing_category"] = category;
  return payload;
}

Proposal proposal(std::string agent, std::string session, std::string summary, const Json& payload,
                  std::optional<std::string> key, ApprovalKind kind = ApprovalKind::Service) {
  return {.kind = kind,
          .origin = "mcp",
          .agent = std::move(agent),
          .session_id = std::move(session),
          .payload_json = base::json::compact(payload),
          .summary = std::move(summary),
          .client_idempotency_key = std::move(key)};
}

Result<ApprovalItem> carry_out(ApprovalQueueDb& queue, const ApprovalItem& item, std::chrono::milliseconds pause = {}) {
  return queue.apply(item.id, [&](SQLite::Database& connection) {
    std::this_thread::sleep_for(pause);
    return business::approval_apply::apply(kind_of(item.kind).value_or(ApprovalKind::Service), connection,
                                           base::json::parse(item.payload_json).value_or(Json()));
  });
}

// What the person at the inbox does. It throws like `take`.
ApprovalItem approve_and_apply(ApprovalQueueDb& queue, const ApprovalItem& item) {
  if (!queue.decide(item.id, true)) refuse("decide failed");
  return take(carry_out(queue, item));
}

// Each number below `threads` gets a thread; the sum of what they return. One that throws counts nothing.
template <class Work>
std::int64_t sum_of_threads(int threads, const Work& work) {
  std::vector<std::future<int>> running;
  for (int number = 0; number < threads; ++number) running.push_back(std::async(std::launch::async, work, number));
  std::int64_t sum = 0;
  for (auto& thread : running) sum += db::attempt([&] { return thread.get(); }).value_or(0);
  return sum;
}

// Each step builds on the rows that the ones before it left. One that returns false leaves nothing to go on with.
class AgentChaos {
 public:
  AgentChaos(Report& report, const Sandbox& sandbox, std::uint32_t rounds)
      : report_(report), sandbox_(sandbox), agents_(8 * static_cast<int>(std::clamp(rounds, 1u, 8u))) {}

  void run() {
    if (!set_up() || !proposal_storm()) return;
    human_gate();
    idempotency_key();
    poisoned_payloads();
    if (double_apply_race()) ledger_consistency();
  }

 private:
  bool set_up() {
    if (!open()) return give_up(phase_h, "approval queue setup failed");
    connection_ = sandbox_.db();
    if (!db::attempt([&] { connection_->exec(target_tables); }))
      return give_up(phase_h, "could not create sandbox target tables");
    baseline_ = services();
    if (baseline_ < 0) return give_up(phase_h, "care_services table missing from sandbox");
    alpha_ = patient_insert(*connection_, "Chaos", "Alpha", 910001).value_or(0);
    beta_ = patient_insert(*connection_, "Chaos", "Beta", 910002).value_or(0);
    return (alpha_ > 0 && beta_ > 0) || give_up(phase_h, "patient seeding failed");
  }

  // On a thread of its own. How many of its proposals were the same item when they were sent again.
  int agent(int j) const {
    int good = 0;
    for (int k = 0; k < per_agent; ++k) {
      const Proposal sent =
          proposal(fmt::format("agent-{}", j), fmt::format("ses-{}", j),
                   fmt::format("Chaos-Agent {}: 45 min Grundpflege (prop {})", j, k),
                   service(j % 2 == 0 ? alpha_ : beta_, "Grundpflege", today_, 45, "Chaos-Agent", "SGB XI"),
                   fmt::format("agent{}-prop{}", j, k));
      auto queue = open();
      if (!queue) break;
      const auto first = queue->propose(sent), second = queue->propose(sent);
      if (first && second && first->id == second->id) ++good;
    }
    return good;
  }

  bool proposal_storm() {
    constexpr char name[] = "H · agent proposal storm";
    const std::int64_t ok = sum_of_threads(agents_, [this](int j) { return agent(j); });
    const auto queue = open();
    if (!queue) return give_up(name, "queue reopen: " + queue.error().text);
    const std::int64_t pending = queue->pending_count().value_or(-1), rows = count("approval_queue"), now = services();
    report_.check(name, ok == expected_ && pending == expected_ && rows == pending && now == baseline_,
                  fmt::format("{} agents × {} props with idempotent retries: {} pending, {} queue rows, 0 new "
                              "care_services rows before approval (baseline {})",
                              agents_, per_agent, pending, rows, baseline_),
                  fmt::format("ok={}/{} pending={} rows={} care_services={} (baseline {}, expected {} pending, 0 new "
                              "writes)",
                              ok, expected_, pending, rows, now, baseline_, expected_));
    return true;
  }

  void human_gate() {
    const auto items = open()
                           .and_then([](const ApprovalQueueDb& queue) { return queue.list("pending", {}, 10000); })
                           .value_or(std::vector<ApprovalItem>());
    std::int64_t applied = 0;
    for (const ApprovalItem& item : items)
      applied += succeeds(fmt::format("#{}: ", item.id), [&] {
        ApprovalQueueDb queue = take(open(), "open: ");
        const ApprovalItem done = approve_and_apply(queue, item);
        if (done.status != "applied")
          refuse(fmt::format("status={} err={}", done.status, done.applied_result.value_or("")));
      });
    const std::int64_t after = services(), delta = after - baseline_;
    report_.check("H · human gate (approve+apply)", applied == std::ssize(items) && delta == applied,
                  fmt::format("{} proposals approved + applied → {} new care_services rows (1:1, nothing auto-saved "
                              "before the gate)",
                              applied, delta),
                  fmt::format("applied={}/{} rows={}; failures: {}", applied, items.size(), after, first_failures(5)));
  }

  void idempotency_key() {
    const Proposal sent = proposal("dup-agent", "ses-dup", "Dup-Agent: 30 min Hauswirtschaft (idempotent key)",
                                   service(alpha_, "Hauswirtschaft", today_, 30, "Dup-Agent", "Privat"), "dup-key-1");
    const std::int64_t expected = std::max<std::int64_t>(services_of(alpha_, "Hauswirtschaft"), 0) + 1;
    std::optional<std::int64_t> first_id;
    bool same_item = true;
    const bool proposed = succeeds("H.3: ", [&] {
      for (int attempt = 0; attempt < 3; ++attempt) {
        ApprovalQueueDb queue = take(open(), "open: ");
        const ApprovalItem item = take(queue.propose(sent), "propose: ");
        if (!first_id) first_id = item.id;
        if (item.id != *first_id) {
          failures_.push_back(fmt::format("H.3: idempotency broken on attempt {} (new id {})", attempt, item.id));
          same_item = false;
        }
        // A sound queue refuses this from the second attempt on.
        if (!queue.decide(item.id, true))
          failures_.push_back(fmt::format("H.3: decide attempt {} failed", attempt));
        else if (const auto done = carry_out(queue, item); !done)
          failures_.push_back("H.3: apply: " + done.error().text);
      }
    });
    const std::int64_t found = services_of(alpha_, "Hauswirtschaft");
    report_.check("H · idempotency key", proposed && same_item && found == expected,
                  "3 propose+decide+apply attempts with key 'dup-key-1' → exactly 1 new real row (no double-write)",
                  fmt::format("expected {} row(s), found {}; failures: {}", expected, found, first_failures(3)));
  }

  void poisoned_payloads() {
    const auto poison = [](const char* name, const Json& payload, ApprovalKind kind) {
      return proposal("poison-agent", "ses-poison", name, payload, std::nullopt, kind);
    };
    const Json empty_invoice = {{"patient_id", alpha_},
                                {"category", "Privat"},
                                {"period_start", today_},
                                {"period_end", today_},
                                {"items", Json::array()}};
    const std::vector<Proposal> cases = {
        poison("poison-date", service(alpha_, "BEP", "not-a-date", 30, "Poison"), ApprovalKind::Service),
        poison("poison-patient", service(9999999, "BEP", today_, 30, "Poison"), ApprovalKind::Service),
        poison("poison-invoice", empty_invoice, ApprovalKind::Invoice)};
    std::size_t landed = 0;
    for (const Proposal& sent : cases)
      succeeds(fmt::format("H.4: {}: ", sent.summary), [&] {
        ApprovalQueueDb queue = take(open(), "open: ");
        const ApprovalItem done = approve_and_apply(queue, take(queue.propose(sent), "propose: "));
        if (done.status == "failed" && done.applied_result)
          ++landed;
        else
          failures_.push_back(fmt::format("H.4: {} ended {}", sent.summary, done.status));
      });
    report_.check("H · poisoned payloads", landed == cases.size(),
                  fmt::format("all {} bad payloads → status=failed with the error kept (payload preserved for retry, "
                              "nothing written)",
                              cases.size()),
                  fmt::format("only {}/{} landed as failed; failures: {}", landed, cases.size(), first_failures(3)));
  }

  bool double_apply_race() {
    constexpr char name[] = "H · double-apply race";
    const Proposal sent =
        proposal("race-agent", "ses-race", "Race-Agent: 60 min Verhinderungspflege",
                 service(beta_, "Verhinderungspflege", today_, 60, "Race-Agent", "SGB XI"), "race-key-1");
    const auto item = open().and_then([&](ApprovalQueueDb queue) { return queue.propose(sent); });
    if (!item) return give_up(name, "propose: " + item.error().text);
    if (!open().and_then([&](ApprovalQueueDb queue) { return queue.decide(item->id, true); })) {
      report_.line(Status::fail, name, "could not approve the race proposal");
      return true;
    }
    const std::int64_t winners = sum_of_threads(2, [&](int) -> int {
      ApprovalQueueDb queue = take(open());
      // The first takes its time, or it might be done before the second has looked at the item: no race at all.
      return take(carry_out(queue, *item, std::chrono::milliseconds(100))).status == "applied";
    });
    const std::int64_t rows = services_of(beta_, "Verhinderungspflege");
    report_.check(name, rows == 1 && winners == 1,
                  fmt::format("2 concurrent applies → {} real row(s), {} reported applied (at-least-once, loser is "
                              "retryable `failed`)",
                              rows, winners),
                  fmt::format("expected 1 row, found {} (winners: {})", rows, winners));
    return true;
  }

  void ledger_consistency() {
    constexpr char name[] = "H · ledger consistency";
    const auto queue = open();
    if (!queue) return report_.line(Status::fail, name, "queue open: " + queue.error().text);
    const auto items = queue->list("all", {}, 100000).value_or(std::vector<ApprovalItem>());
    const auto with = [&](const char* status) { return std::ranges::count(items, status, &ApprovalItem::status); };
    const std::int64_t applied = with("applied"), failed = with("failed"), rejected = with("rejected");
    const std::int64_t total = std::ssize(items), terminal = applied + failed + rejected;
    const std::int64_t delta = services() - baseline_;
    report_.check(name, terminal == total && applied >= expected_ && delta == applied,
                  fmt::format("queue ledger: {} rows, all terminal (applied={} failed={} rejected={}); care_services "
                              "delta={} — nothing lost, nothing stuck pending",
                              total, applied, failed, rejected, delta),
                  fmt::format("queue rows={} pending={} approved={} applied={} (want ≥{}) failed={} rejected={}; "
                              "terminal={}/{}; care_services delta={} — inconsistent",
                              total, with("pending"), with("approved"), applied, expected_, failed, rejected, terminal,
                              total, delta));
  }

  Result<ApprovalQueueDb> open() const { return ApprovalQueueDb::open(sandbox_.file()); }

  // -1 where they cannot be counted.
  template <class... Values>
  std::int64_t count(const std::string& rows, const Values&... values) const {
    return try_select(*connection_, "SELECT COUNT(*) FROM " + rows, values...).value_or(-1);
  }
  std::int64_t services() const { return count("care_services"); }
  std::int64_t services_of(std::int64_t patient, const char* type) const {
    return count("care_services WHERE patient_id=?1 AND service_type=?2", patient, type);
  }

  // What the work throws is noted among the failures.
  bool succeeds(const std::string& prefix, const std::function<void()>& work) {
    const Result<> done = db::attempt(work);
    if (!done) failures_.push_back(prefix + done.error().text);
    return done.has_value();
  }

  std::string first_failures(std::ptrdiff_t most) const {
    return base::text::join({failures_.begin(), failures_.begin() + std::min(most, std::ssize(failures_))}, "; ");
  }

  bool give_up(const char* name, const std::string& why) {
    report_.line(Status::fail, name, why);
    return false;
  }

  Report& report_;
  const Sandbox& sandbox_;
  const int agents_;
  const std::int64_t expected_ = agents_ * per_agent;
  const std::string today_ = base::dates::format(base::dates::today());
  db::Connection connection_;  // the main thread's, for counting
  std::int64_t baseline_ = 0, alpha_ = 0, beta_ = 0;
  std::vector<std::string> failures_;
};

}  // namespace

void run_phase_h(Report& report, const Sandbox& sandbox, std::uint32_t rounds) {
  AgentChaos(report, sandbox, rounds).run();
}

}  // namespace pipe_cleaner
