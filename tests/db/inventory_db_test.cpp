#include "db/inventory_db.h"

#include <gtest/gtest.h>

#include "support/data_folder.h"

using base::take;
using db::inventory_db::InventoryDb;

TEST(InventoryDb, ListsWhatIsMissingFirstAndForgivesOddRows) {
  const support::DataFolder folder;
  InventoryDb inventory = take(InventoryDb::open());
  folder.database().exec("ALTER TABLE inventory_items RENAME COLUMN value_eur TO Value_EUR");
  const auto bought = base::dates::parse_date("2024-02-29");
  const std::int64_t key = take(inventory.insert({.name = "Haustür", .category = "Schlüssel"}));
  take(inventory.insert({.name = "Laptop", .category = "IT", .purchase_date = bought, .value_eur = 899.5}));
  folder.database().exec(R"(INSERT INTO inventory_items (name, note, purchase_date, value_eur, created_at, updated_at)
      VALUES ('Alt', NULL, '1.2.2020', 'viel', '', ''))");
  take(inventory.set_status(key, "vermisst"));

  const auto items = take(inventory.get_all());
  ASSERT_EQ(items.size(), 3u);
  EXPECT_EQ(items[0].name, "Haustür");
  EXPECT_EQ(std::tuple(items[1].purchase_date, items[1].value_eur), std::tuple(bought, 899.5));
  EXPECT_EQ(std::tuple(items[2].category, items[2].purchase_date.has_value(), items[2].value_eur),
            std::tuple("Sonstiges", false, 0));
  EXPECT_EQ(items[2].status, "vorhanden");

  take(inventory.remove(key));
  EXPECT_EQ(take(inventory.get_all()).at(0).name, "Laptop");
}

TEST(InventoryValue, TakesPointsAsThousandsMarksOnlyBeforeAComma) {
  using models::inventory::parse_value;
  for (const auto& [typed, value] : {std::pair("1.299,50", 1299.5), {"12.5", 12.5}, {" ", 0}, {"-3", -3}})
    EXPECT_EQ(take(parse_value(typed)), value) << typed;
  for (const char* typed : {"viel", "1.299", "1,299.50", "inf"}) EXPECT_FALSE(parse_value(typed)) << typed;
}
