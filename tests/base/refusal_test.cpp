#include "base/refusal.h"

#include <gtest/gtest.h>

TEST(Refusal, IsToldFromEveryOtherAnswer) {
  const std::pair<const char*, const char*> refusals[] = {
      {R"({"success":false,"id":"7","message":"Postfach voll"})", "Postfach voll"},
      {R"({"ok":false})", "ohne Begründung"},
      {R"({"valid":false})", "ohne Begründung"},
      {"false", "ohne Begründung"},
      {R"({"error":"voll"})", "voll"},
      {R"({"error":{"message":"voll"}})", "voll"},
      {R"({"errors":[{"message":"voll"}]})", "voll"},
      {R"({"errors":["voll"]})", "voll"},
      {R"({"errors":{"to":"?"},"message":"voll"})", "voll"},
      {R"({"status":"error","message":"voll"})", "voll"},
      {R"({"status":"Rejected","id":"7","reason":"voll"})", "voll"},
      {R"({"status":500,"title":"Internal Server Error","detail":"voll"})", "voll"},
      {R"({"resourceType":"OperationOutcome","issue":[{"severity":"warning","code":"a"},{"severity":"fatal","code":"b"}]})",
       "b"},
      {"\n<!DOCTYPE html><title>Anmelden</title>", "eine Webseite statt einer Quittung"},
      {R"(<?xml version="1.0"?><HTML lang="de">)", "eine Webseite statt einer Quittung"},
      {" ERROR: mailbox full\n", "ERROR: mailbox full"},
      {R"("Fehler 7")", "Fehler 7"},
      {"{\"error\":\"ung\xFCltig\"}", "ung\uFFFDltig"},
      {"\uFEFFFehler 7", "Fehler 7"},
      {"<error>voll</error>", "<error>voll</error>"},
      {"<?xml version='1.0'?>\n<Error code='7'/>", "<?xml version='1.0'?>\n<Error code='7'/>"},
      {"<s:Body><s:Fault>voll</s:Fault></s:Body>", "<s:Body><s:Fault>voll</s:Fault></s:Body>"}};
  for (const auto& [answer, reason] : refusals) EXPECT_EQ(base::refusal_in(answer), reason) << answer;
  for (const char* answer :
       {"", " ", "{}", "[]", "7", "m-1", "<receipt><default></default></receipt>", "<?xml version='1.0'?>",
        "<?xml version='1.0'?><r><error>0</error></r>", R"({"success":"false"})", R"({"id":"1","error":null})",
        R"({"error":false})", R"({"error":""})", R"({"error":[]})", R"({"error":0})", R"({"errors":[]})",
        R"({"status":"queued"})", R"({"status":200})",
        R"({"resourceType":"OperationOutcome","issue":[{"severity":"information"}]})"})
    EXPECT_EQ(base::refusal_in(answer), std::nullopt) << answer;
}
