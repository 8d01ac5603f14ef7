#include "db/key_figures.h"

#include <gtest/gtest.h>

#include "support/data_folder.h"

TEST(KeyFigures, CountWhatIsThereAndTakeMissingTablesAsEmpty) {
  const support::DataFolder folder;
  folder.database().exec(R"(
      CREATE TABLE staff AS SELECT column1 AS active FROM (VALUES (1), (0), (1));
      CREATE TABLE deployments AS SELECT column1 AS service_date FROM (VALUES ('2025-03-04'), ('2025-03-05'));
      CREATE TABLE invoices AS SELECT column1 AS status, column2 AS total_amount
        FROM (VALUES ('geplant', 1), ('geplant', 2), ('fremd', 4), ('bezahlt', 8.5), ('storniert', 16));
      CREATE TABLE audit_log AS WITH RECURSIVE n(id) AS (SELECT 1 UNION SELECT id + 1 FROM n WHERE id < 12)
        SELECT id, nullif('a' || id, 'a11') AS action, '' AS entity_type, id AS entity_id, '' AS created_at FROM n)");
  const auto figures = base::take(db::key_figures::read(*base::dates::parse_date("2025-03-04")));
  EXPECT_EQ(std::tuple(figures.patients, figures.staff, figures.active_staff, figures.deployments_today),
            std::tuple(0, 3, 2, 1));
  EXPECT_EQ(std::tuple(figures.open_invoices, figures.open_amount, figures.paid_amount), std::tuple(3, 7, 8.5));
  EXPECT_EQ(figures.invoices_by_status.at("geplant"), 2);
  ASSERT_EQ(figures.recent.size(), 9u);
  EXPECT_EQ(std::tuple(figures.recent.front().action, figures.recent.back().action), std::tuple("a12", "a3"));
}
