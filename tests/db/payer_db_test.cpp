#include "db/payer_db.h"

#include <gtest/gtest.h>

#include "support/invoices.h"

using base::take;
using db::payer_db::PayerDb;
using models::payer::Payer;

TEST(PayerDb, KeepsEveryFieldAndAuditsEveryWrite) {
  support::Practice practice;
  PayerDb store = take(PayerDb::open());
  Payer payer{.active = false, .created_at = *base::dates::parse_datetime("2024-05-01 10:15:00")};
  base::for_each_field<Payer>([&](const auto& field) {
    auto& value = payer.*field.member;
    if constexpr (std::is_assignable_v<decltype(value), std::string>) value = std::string(field.name);
  });
  ASSERT_TRUE(store.save(payer));
  payer.id = 1;
  EXPECT_EQ(store.get_all(), std::vector{payer});

  payer.name = "AOK";
  payer.created_at = base::dates::now();
  ASSERT_TRUE(store.save(payer, *take(store.get_by_id(1))));
  EXPECT_EQ(practice.rows("SELECT name, created_at FROM payers"), "AOK|2024-05-01 10:15:00");
  EXPECT_EQ(store.remove(1), 1);
  EXPECT_EQ(store.update(payer), 0);
  EXPECT_EQ(practice.rows("SELECT action, entity_id, new_value FROM audit_log"),
            "create|1|name\nupdate|1|AOK\ndelete|1|\nupdate|1|AOK");
}

TEST(PayerDb, ReadsAnOlderTableInByteOrder) {
  const support::DataFolder folder;
  folder.database().exec(R"(
    CREATE TABLE payers (id INTEGER PRIMARY KEY, name, ik_number, art, address, postal_code, city, contact_person,
      contact_email, contact_phone, agreement_terms, active, created_at DEFAULT '2024-05-01 10:15:00',
      updated_at DEFAULT '2024-05-01 10:15:00');
    INSERT INTO payers (name, ik_number, art, active)
    VALUES ('Ärztekammer', '', NULL, NULL), ('alpha', '', 'privat', 2), ('Zeta', '', 'beihilfe', 1))");
  std::string read;
  for (const Payer& payer : take(db::with_store(&PayerDb::get_all)))
    read += fmt::format("{} {} {}; ", payer.name, payer.art, payer.active);
  EXPECT_EQ(read, "Zeta beihilfe true; alpha privat false; Ärztekammer gesetzlich true; ");
}
