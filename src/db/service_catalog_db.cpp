#include "db/service_catalog_db.h"

#include <set>

#include <fmt/format.h>

#include "base/text.h"
#include "db/billed.h"
#include "db/care_service_db.h"
#include "db/restore_lock.h"
#include "db/rows.h"

namespace db::service_catalog_db {
namespace {

using base::text::same_letters;  // whether a type keeps its name; another blank may separate it from its services
using base::text::same_words;    // as `add_care_service` compares names
using models::billing_category::BillingCategory;

constexpr char schema[] = R"(
CREATE TABLE IF NOT EXISTS service_types (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    name TEXT NOT NULL,
    description TEXT NOT NULL DEFAULT '',
    default_duration_minutes INTEGER NOT NULL DEFAULT 30,
    category TEXT NOT NULL DEFAULT 'SGB V',
    lk_code TEXT,
    active INTEGER NOT NULL DEFAULT 1,
    created_at TEXT NOT NULL DEFAULT (datetime('now')),
    updated_at TEXT NOT NULL DEFAULT (datetime('now'))
);
CREATE TABLE IF NOT EXISTS price_list (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    service_type_id INTEGER NOT NULL REFERENCES service_types(id) ON DELETE CASCADE,
    billing_category TEXT NOT NULL DEFAULT 'SGB V',
    rate_per_minute REAL NOT NULL DEFAULT 0.0,
    flat_rate_per_visit REAL,
    valid_from TEXT NOT NULL,
    valid_until TEXT,
    notes TEXT NOT NULL DEFAULT '',
    created_at TEXT NOT NULL DEFAULT (datetime('now')),
    updated_at TEXT NOT NULL DEFAULT (datetime('now'))
);)";

// Of several types with one name, the first in this order prices its services: the oldest active one, or else the
// inactive one that was entered last.
constexpr char by_rank[] = "ORDER BY active DESC, iif(active, id, -id) ";

// The services of a name that stand on no invoice.
const std::string unbilled_of_name = std::string("service_type = :name AND NOT ") + billed::service_is_billed;

constexpr char select_prices[] =
    "SELECT price_list.*, ifnull(service_types.name, '') AS service_type_name FROM price_list "
    "LEFT JOIN service_types ON service_types.id = service_type_id ";

}  // namespace

Result<ServiceCatalogDb> ServiceCatalogDb::open(const std::filesystem::path& file) {
  return attempt([&] {
    ServiceCatalogDb store(take(open_connection(file)));
    use_write_ahead_log(*store.connection_);
    store.connection_->exec(schema);
    add_missing_column(*store.connection_, "service_types", "lk_code TEXT");
    return store;
  });
}

Result<std::vector<ServiceType>> ServiceCatalogDb::get_all_service_types() const {
  return attempt(
      [&] { return read_all<ServiceType>(query(*connection_, "SELECT * FROM service_types ORDER BY name, id")); });
}

Result<std::vector<ServiceType>> ServiceCatalogDb::get_active_service_types() const {
  return attempt([&] {
    return read_all<ServiceType>(query(*connection_, "SELECT * FROM service_types WHERE active = 1 ORDER BY name, id"));
  });
}

Result<std::vector<ServiceType>> ServiceCatalogDb::get_pricing_service_types() const {
  return attempt([&] {
    auto types = read_all<ServiceType>(query(*connection_, std::string("SELECT * FROM service_types ") + by_rank));
    std::set<std::string> names;
    std::erase_if(types, [&](const ServiceType& type) { return !names.insert(type.name).second; });
    return types;
  });
}

Result<std::optional<ServiceType>> ServiceCatalogDb::get_service_type_by_id(std::int64_t id) const {
  return attempt(
      [&] { return read_first<ServiceType>(query(*connection_, "SELECT * FROM service_types WHERE id = ?1", id)); });
}

Result<Recategorised> ServiceCatalogDb::insert_service_type(const ServiceType& type) {
  return attempt([&] {
    const auto held = take(restore_lock::keep_restores_out());
    Transaction whole(*connection_);
    expect_free_name(type, {});
    Recategorised moved;
    take_along_unknown(type, moved);
    execute_with(*connection_,
                 insert_into("service_types", columns_of<ServiceType>({"id", "created_at", "updated_at"})), type);
    moved.type_id = connection_->getLastInsertRowid();
    whole.commit();
    return moved;
  });
}

Result<Recategorised> ServiceCatalogDb::update_service_type(const ServiceType& type, const ServiceType& read) {
  return attempt([&] {
    const auto held = take(restore_lock::keep_restores_out());
    Transaction whole(*connection_);
    const auto before = take(get_service_type_by_id(type.id));
    expect_unchanged(before, read);
    expect_free_name(type, before);
    Recategorised moved{.type_id = type.id};
    if (!same_letters(before->name, type.name) || (type.active && !before->active)) take_along_unknown(type, moved);
    if (prices_its_name(*before)) hand_over_unbilled(*before, type, moved);
    execute_with(*connection_,
                 "UPDATE service_types SET name = :name, description = :description, "
                 "default_duration_minutes = :default_duration_minutes, category = :category, "
                 "lk_code = :lk_code, active = :active, updated_at = datetime('now') WHERE id = :id",
                 type);
    whole.commit();
    return moved;
  });
}

// However the name was typed: no type has made it the catalogue's yet.
void ServiceCatalogDb::take_along_unknown(const ServiceType& type, Recategorised& moved) {
  const auto names = read_rows(query(*connection_,
                                     "SELECT DISTINCT service_type FROM care_services "
                                     "EXCEPT SELECT name FROM service_types WHERE id <> ?1",
                                     type.id),
                               [](const auto& row) { return value_at<std::string>(row, 0); });
  for (const std::string& typed : names)
    if (same_words(typed, type.name))
      hand_over_unbilled({.name = typed, .category = as_str(BillingCategory::Privat)}, type, moved);
}

void ServiceCatalogDb::hand_over_unbilled(const ServiceType& before, const ServiceType& after, Recategorised& moved) {
  const std::string category = models::service_catalog::category_of_services(before.category);
  // One for everybody who pays says nothing about them.
  if (after.category != models::service_catalog::every_category && after.category != category) {
    SQLite::Statement changed =
        query(*connection_,
              fmt::format("UPDATE care_services SET billing_category = ?1, updated_at = ?2 "
                          "WHERE ifnull(billing_category, 'Privat') IN (?3, ?4) AND {} RETURNING service_date",
                          unbilled_of_name),
              after.category, base::dates::now(), category,
              category == as_str(BillingCategory::Privat) ? care_service_db::private_before : category, before.name);
    for (; changed.executeStep(); ++moved.number)
      if (const auto day = value_at<std::string>(changed, 0); moved.number == 0 || day < moved.first_day)
        moved.first_day = day;
  }
  if (before.name != after.name)
    execute(*connection_,
            fmt::format("UPDATE care_services SET service_type = ?1, updated_at = ?2 WHERE {}", unbilled_of_name),
            after.name, base::dates::now(), before.name);
}

Result<int> ServiceCatalogDb::delete_service_type(std::int64_t id) {
  return attempt([&] {
    Transaction whole(*connection_);
    const auto type = take(get_service_type_by_id(id));
    if (!type) return 0;
    if (const auto number = count_unbilled(*type); number > 0)
      throw base::Failure(
          {fmt::format("Zu dieser Leistungsart gehören noch {} nicht abgerechnete Leistung(en). "
                       "Deaktivieren Sie sie stattdessen.",
                       number)});
    const int deleted = execute(*connection_, "DELETE FROM service_types WHERE id = ?1", id);
    whole.commit();
    return deleted;
  });
}

bool ServiceCatalogDb::prices_its_name(const ServiceType& type) const {
  SQLite::Statement first =
      query(*connection_, fmt::format("SELECT id FROM service_types WHERE name = ?1 {} LIMIT 1", by_rank), type.name);
  return first.executeStep() && value_at<std::int64_t>(first, 0) == type.id;
}

// Of the services that the type prices.
std::int64_t ServiceCatalogDb::count_unbilled(const ServiceType& type) const {
  if (!prices_its_name(type)) return 0;
  SQLite::Statement unbilled =
      query(*connection_, fmt::format("SELECT count(*) FROM care_services WHERE {}", unbilled_of_name), type.name);
  unbilled.executeStep();
  return value_at<std::int64_t>(unbilled, 0);
}

void ServiceCatalogDb::expect_free_name(const ServiceType& type, const std::optional<ServiceType>& before) const {
  const bool appears = !before || (type.active && !before->active);
  for (const ServiceType& other : take(get_all_service_types())) {
    if (other.id == type.id || !same_words(other.name, type.name)) continue;
    if (other.active) {
      if (type.active && (appears || !same_letters(before->name, type.name)))
        throw base::Failure({fmt::format("Es gibt schon eine aktive Leistungsart '{}'.", other.name)});
    } else if (appears || before->name != type.name) {
      if (const auto number = count_unbilled(other); number > 0)
        throw base::Failure(
            {fmt::format("Zur inaktiven Leistungsart '{}' gehören noch {} nicht abgerechnete Leistung(en). "
                         "Aktivieren Sie stattdessen diese wieder.",
                         other.name, number)});
    }
  }
}

Result<std::vector<PriceListItem>> ServiceCatalogDb::get_all_prices() const {
  return attempt([&] {
    return read_all<PriceListItem>(
        query(*connection_, std::string(select_prices) + "ORDER BY valid_from DESC, service_type_name, price_list.id"));
  });
}

Result<std::int64_t> ServiceCatalogDb::insert_price(const PriceListItem& price) {
  return attempt([&] {
    execute_with(
        *connection_,
        insert_into("price_list", columns_of<PriceListItem>({"id", "service_type_name", "created_at", "updated_at"})),
        price);
    return connection_->getLastInsertRowid();
  });
}

Result<int> ServiceCatalogDb::delete_price(std::int64_t id) {
  return attempt([&] { return execute(*connection_, "DELETE FROM price_list WHERE id = ?1", id); });
}

Result<std::optional<PriceListItem>> ServiceCatalogDb::get_active_price_by_service_name(
    const std::string& name, const std::string& billing_category, base::dates::Date day) const {
  return attempt([&] {
    return read_first<PriceListItem>(query(
        *connection_,
        fmt::format("{} WHERE service_type_id = (SELECT id FROM service_types WHERE name = ?1 {} LIMIT 1) "
                    "AND billing_category = ?2 AND valid_from <= ?3 AND (valid_until IS NULL OR valid_until >= ?3) "
                    "ORDER BY valid_from DESC, price_list.id DESC",
                    select_prices, by_rank),
        name, billing_category, day));
  });
}

}  // namespace db::service_catalog_db
