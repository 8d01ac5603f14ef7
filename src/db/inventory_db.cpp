#include "db/inventory_db.h"

#include "db/rows.h"

namespace db::inventory_db {
namespace {

constexpr char schema[] = R"(CREATE TABLE IF NOT EXISTS inventory_items (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    name TEXT NOT NULL,
    category TEXT NOT NULL DEFAULT 'Sonstiges',
    serial_number TEXT DEFAULT '',
    location TEXT DEFAULT '',
    assigned_to TEXT DEFAULT '',
    purchase_date TEXT,
    value_eur REAL NOT NULL DEFAULT 0.0,
    status TEXT NOT NULL DEFAULT 'vorhanden',
    note TEXT DEFAULT '',
    created_at TEXT NOT NULL,
    updated_at TEXT NOT NULL
);)";

// An item needs its id and its name. Whatever else cannot be read keeps its default, and does not hide the item.
InventoryItem read_item(const SQLite::Statement& row) {
  InventoryItem item{.id = value_at<std::int64_t>(row, 0), .name = value_at<std::string>(row, 1)};
  item.created_at = item.updated_at = base::dates::now();
  base::for_each_field<InventoryItem>([&](const auto& field) {
    auto& member = item.*field.member;
    using Value = std::remove_reference_t<decltype(member)>;
    if (auto value = readable_value_at<Value>(row, column_named(row, field.name))) member = std::move(*value);
  });
  return item;
}

}  // namespace

Result<InventoryDb> InventoryDb::open(const std::filesystem::path& file) {
  return attempt([&] {
    InventoryDb store(take(open_connection(file)));
    store.connection_->exec(schema);
    return store;
  });
}

Result<std::int64_t> InventoryDb::insert(const InventoryItem& item) {
  return attempt([&] {
    execute_with(*connection_, insert_into("inventory_items", columns_of<InventoryItem>({"id"})), item);
    return connection_->getLastInsertRowid();
  });
}

Result<> InventoryDb::set_status(std::int64_t id, const std::string& status) {
  return attempt([&] {
    execute(*connection_, "UPDATE inventory_items SET status = ?2, updated_at = ?3 WHERE id = ?1", id, status,
            base::dates::now());
  });
}

Result<> InventoryDb::remove(std::int64_t id) {
  return attempt([&] { execute(*connection_, "DELETE FROM inventory_items WHERE id = ?1", id); });
}

Result<std::vector<InventoryItem>> InventoryDb::get_all() const {
  return attempt([&] {
    return read_rows(
        query(
            *connection_,
            "SELECT * FROM inventory_items ORDER BY CASE status WHEN 'vermisst' THEN 0 ELSE 1 END, category, name, id"),
        read_item);
  });
}

}  // namespace db::inventory_db
