#include <gtest/gtest.h>

#include "base/csv.h"
#include "base/json.h"
#include "models/audit.h"

using base::json::Json;
using models::audit::AuditLog;

namespace {

AuditLog entry() {
  AuditLog entry;
  entry.id = 7;
  entry.action = "update";
  entry.entity_type = "payer";
  entry.entity_id = 3;
  entry.changed_by = "user";
  entry.new_value = "Groß, Klein & \"Co\"";
  entry.created_at = *base::dates::parse_datetime("2024-03-07 09:05:00");
  return entry;
}

std::string why_not(const std::string& text) { return base::json::parse_as<AuditLog>(text).error().text; }

}  // namespace

TEST(Record, IsWrittenInFieldOrderAndReadBack) {
  const Json json = base::json::write(entry());
  EXPECT_EQ(json.dump(),
            R"({"id":7,"action":"update","entity_type":"payer","entity_id":3,"changed_by":"user","old_value":null,)"
            R"("new_value":"Groß, Klein & \"Co\"","created_at":"2024-03-07T09:05:00"})");
  const auto back = base::json::read<AuditLog>(json);
  ASSERT_TRUE(back) << back.error().text;
  EXPECT_EQ(base::json::write(*back), json);
  EXPECT_FALSE(back->old_value);

  const auto from_list = base::json::read<AuditLog>(
      Json::parse(R"([7,"update","payer",3,"user",null,"x","2024-03-07T09:05:00.250",null,"s1"])"));
  ASSERT_TRUE(from_list) << from_list.error().text;
  EXPECT_EQ(from_list->session_id, "s1");
}

TEST(Record, IsReadStrictly) {
  const std::string rest =
      R"("entity_type":"payer","entity_id":3,"changed_by":"u","created_at":"2024-03-07T09:05:00"})";
  EXPECT_TRUE(base::json::read<AuditLog>(*base::json::parse(R"({"id":1,"note":{"x":[]},"action":"a",)" + rest)));
  EXPECT_EQ(why_not(R"({"action":"a",)" + rest), "missing field `id`");
  EXPECT_EQ(why_not(R"({"id":1,"id":2,"action":"a",)" + rest), "duplicate field `id`");
  EXPECT_EQ(why_not("[1,2]"), "invalid length 2, expected struct AuditLog with 10 elements");
  for (const char* id : {"\"5\"", "null", "5.0", "9223372036854775808"})
    EXPECT_TRUE(why_not(R"({"id":)" + std::string(id) + R"(,"action":"a",)" + rest).starts_with("id: ")) << id;
  EXPECT_FALSE(base::json::parse("{\"id\":"));
}

TEST(Csv, QuotesOnlyWhereNeededAndLeavesOutEmptyColumns) {
  EXPECT_EQ(base::csv::write(std::vector<AuditLog>()), "");
  const std::string header = "id,action,entity_type,entity_id,changed_by,old_value,new_value,created_at";
  const std::string row = "7,update,payer,3,user,,\"Groß, Klein & \"\"Co\"\"\",2024-03-07T09:05:00";
  EXPECT_EQ(base::csv::write(std::vector{entry()}), header + "\n" + row + "\n");

  AuditLog with_agent = entry();
  with_agent.agent = "a1";
  EXPECT_EQ(base::csv::write(std::vector{entry(), with_agent}),
            header + ",agent,session_id\n" + row + ",,\n" + row + ",a1,\n");
}
