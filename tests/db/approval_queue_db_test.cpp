#include "db/approval_queue_db.h"

#include <atomic>
#include <thread>

#include <gtest/gtest.h>
#include <sqlite3.h>

#include "support/data_folder.h"

using namespace db::approval_queue_db;
using base::take;

namespace {

struct ApprovalQueue : testing::Test {
  ApprovalQueue() {
    look.exec(R"(PRAGMA journal_mode = WAL; CREATE TABLE work (id INTEGER PRIMARY KEY,
        parent REFERENCES work DEFERRABLE INITIALLY DEFERRED))");
  }

  std::int64_t propose(std::optional<std::string> key = {}, const char* origin = "mcp") {
    return take(queue.propose({.origin = origin, .payload_json = "{}", .client_idempotency_key = key})).id;
  }
  std::int64_t approved(ApprovalKind kind = ApprovalKind::Service) {
    return take(queue.decide(take(queue.propose({.kind = kind})).id, true)).id;
  }
  std::string works() { return support::value(look, "SELECT COUNT(*) FROM work"); }
  static base::Result<Applied> work(SQLite::Database& connection) {
    connection.exec("INSERT INTO work DEFAULT VALUES");
    return Applied{connection.getLastInsertRowid(), "getan"};
  }

  support::DataFolder folder;
  SQLite::Database look = folder.database();
  ApprovalQueueDb queue = take(ApprovalQueueDb::open());
};

TEST_F(ApprovalQueue, AKeyFindsItsItemUnlessThatWasRejectedOrFailed) {
  const std::pair<const char*, bool> cases[] = {
      {"pending", true}, {"approved", true}, {"applied", true}, {"rejected", false}, {"failed", false}};
  for (const auto& [status, found] : cases) {
    const std::int64_t first = propose(status);
    db::execute(look, "UPDATE approval_queue SET status = ?1 WHERE id = ?2", status, first);
    EXPECT_EQ(propose(status) == first, found) << status;
  }
  EXPECT_NE(propose("key", "one"), propose("key", "other"));
  EXPECT_NE(propose("  "), propose("  "));
}

TEST_F(ApprovalQueue, DecidesOnceAndAppliesOnlyWhatIsApproved) {
  const std::int64_t id = propose();
  EXPECT_EQ(queue.apply(id, work).error().text, "Antrag #1 ist nicht genehmigt (status: pending)");
  EXPECT_TRUE(take(queue.decide(id, true)).decided_at);
  const base::Error again = queue.decide(id, false).error();
  EXPECT_EQ(again.text, "Antrag #1 ist bereits approved (nur pending kann entschieden werden)");
  EXPECT_EQ(again.code, SQLITE_AUTH);

  const ApprovalItem item = take(queue.apply(id, work));
  EXPECT_EQ(std::tuple(item.status, item.applied_ref, item.applied_result), std::tuple("applied", 1, "getan"));
  EXPECT_FALSE(queue.apply(id, work));
  EXPECT_FALSE(queue.decide(99, true));
  EXPECT_EQ(works(), "1");
}

TEST_F(ApprovalQueue, AFailedOperationOrCommitLeavesNothingButItsReason) {
  const ApprovalItem failed = take(queue.apply(approved(), [](SQLite::Database& connection) {
    return work(connection).and_then([](const Applied&) -> base::Result<Applied> { return base::fail("nein"); });
  }));
  EXPECT_EQ(std::tuple(failed.status, failed.applied_result), std::tuple("failed", "nein"));

  const ApprovalItem uncommitted = take(queue.apply(approved(), [](SQLite::Database& connection) {
    connection.exec("INSERT INTO work (parent) VALUES (77)");
    return work(connection);
  }));
  EXPECT_EQ(uncommitted.applied_result, "Commit fehlgeschlagen: FOREIGN KEY constraint failed");
  EXPECT_FALSE(uncommitted.applied_ref);
  EXPECT_EQ(works(), "0");
}

TEST_F(ApprovalQueue, RacingAppliersDoTheWorkOnce) {
  for (int round = 0; round < 10; ++round) {
    const std::int64_t id = approved();
    std::atomic<int> ran = 0;
    const auto apply = [&] {
      static_cast<void>(take(ApprovalQueueDb::open()).apply(id, [&](SQLite::Database& connection) {
        ++ran;
        return work(connection);
      }));
    };
    { const std::jthread one(apply), other(apply); }
    EXPECT_EQ(ran, 1);
    EXPECT_EQ(take(queue.get(id)).status, "applied");
  }
}

TEST_F(ApprovalQueue, BillingMayWriteOnOtherConnectionsFirst) {
  const auto item = queue.apply(approved(ApprovalKind::Billing), [&](SQLite::Database& connection) {
    take(work(look));
    return work(connection);
  });
  EXPECT_EQ(take(item).status, "applied");
  EXPECT_EQ(works(), "2");
}

TEST_F(ApprovalQueue, ListsByStatusAndKindNewestFirst) {
  propose();
  approved(ApprovalKind::Invoice);
  propose();
  const auto ids = [&](std::optional<std::string> status, std::optional<ApprovalKind> kind, std::size_t limit = 9) {
    std::string listed;
    for (const ApprovalItem& item : take(queue.list(status, kind, limit))) listed += std::to_string(item.id);
    return listed;
  };
  EXPECT_EQ(ids("pending", {}), "31");
  EXPECT_EQ(ids("' OR 1", {}, 2), "32");
  EXPECT_EQ(ids({}, ApprovalKind::Invoice), "2");
  EXPECT_EQ(take(queue.pending_count()), 2);
  EXPECT_EQ(take(queue.pending_count(ApprovalKind::Invoice)), 0);
}

}  // namespace
