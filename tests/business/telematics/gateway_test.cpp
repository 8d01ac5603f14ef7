#include <gtest/gtest.h>

#include "business/telematics/elnw.h"
#include "business/telematics/epa_fhir.h"
#include "business/telematics/konnektor_http.h"
#include "business/telematics/medication_service.h"
#include "business/telematics/ti_texts.h"
#include "support/certificates.h"
#include "support/data_folder.h"
#include "support/http_server.h"
#include "support/telematics.h"

namespace {

using namespace business;
using namespace business::konnektor_http;
using base::json::Json;
using support::as_json;
using support::refusal;

struct Gateway : testing::Test {
  Gateway() {
    unsetenv("KX_TI_GATEWAY_URL");
    unsetenv("KX_KIM_CERT_PEM");
    support::store_insured("X]]>Y & Z");
  }
  KonnektorHttpAdapter adapter(std::chrono::milliseconds timeout = std::chrono::seconds(100)) const {
    return KonnektorHttpAdapter({.institution_id = "ik", .workplace_id = "wp", .kim_endpoint = server.url() + "//"},
                                timeout);
  }
  std::string last_body() const {
    const std::string request = server.requests().back();
    return request.substr(request.find(' ', 5) + 1);
  }
  std::string logged() {
    return support::value(database,
                          "SELECT group_concat(printf('%s|%s|%s|%s|%d', request_type, patient_id, request_data, "
                          "response_data, success), ' ') FROM ti_request_log");
  }
  // The MIME text of the envelope that was posted last, as an independent reader of XML finds it.
  std::string posted_mime() const {
    const std::string file = folder.path() / "envelope.xml";
    base::take(base::files::write(file, last_body()));
    const auto read = support::shell("xmllint --xpath 'string(//*[local-name()=\"KIMData\"])' " + file);
    EXPECT_EQ(read.code, 0);
    return read.output;
  }
  static std::string signature_in(const std::string& mime) {
    const std::size_t begin = mime.rfind("\n\n") + 2;
    return mime.substr(begin, mime.find('\n', begin) - begin);
  }

  support::DataFolder folder;
  SQLite::Database database = folder.database();
  support::HttpServer server;
};

TEST_F(Gateway, IsNamedByTheVariableBeforeTheConfiguration) {
  server.answer("GET /other/health", "[]");
  setenv("KX_TI_GATEWAY_URL", (" " + server.url() + "/other// ").c_str(), 1);
  EXPECT_EQ(ti_texts::connection_test(adapter()), "Verbindungstest OK (Gematik-HTTP).");
  EXPECT_EQ(logged(), "connection_test||health; institution=ik; workplace=wp|OK|1");

  setenv("KX_TI_GATEWAY_URL", "  ", 1);
  EXPECT_EQ(refusal(adapter().test_connection()), "TI-Gateway HTTP 404 Not Found: health");
  EXPECT_EQ(refusal(KonnektorHttpAdapter({}).test_connection()),
            "TI-Gateway nicht konfiguriert: KX_TI_GATEWAY_URL setzen (oder TiConfig.kim_endpoint)");
}

TEST_F(Gateway, SaysWhatIsWrongWithAnAnswer) {
  const std::tuple<int, std::string, std::string> cases[] = {
      {500, "[]", "TI-Gateway HTTP 500 Internal Server Error: eau"},
      {204, "", "TI-Gateway Antwort ungültig (eau): "},
      {200, "<html>\xff", "TI-Gateway Antwort ungültig (eau): "},
      {200, "{}", "TI-Gateway Antwort ungültig (eau): invalid type"},
      {200, "[{}]", "TI-Gateway Antwort ungültig (eau): missing field `patient_insurance_id`"},
      {200, std::string(500'000, '['), "TI-Gateway Antwort ungültig (eau): recursion"}};
  for (const auto& [status, body, error] : cases) {
    server.answer("GET /eau?patientId=1", body, status);
    EXPECT_EQ(refusal(adapter().query_eau(1)).substr(0, error.size()), error);
  }
  server.answer_endlessly("GET /eau?patientId=1", std::string(4096, ' '));
  EXPECT_EQ(refusal(adapter().query_eau(1)), "TI-Gateway Antwort ungültig (eau): Antwort größer als 1048576 Bytes");

  server.answer("GET /health", R"({"status":"error"})");
  EXPECT_EQ(refusal(adapter().test_connection()), "TI-Gateway meldet Fehlerstatus");
  EXPECT_EQ(adapter().get_status(), Status::error);
  const auto silence = server.hold_back();
  EXPECT_TRUE(
      refusal(adapter(std::chrono::milliseconds(50)).query_eau(1)).starts_with("TI-Gateway nicht erreichbar: "));
  EXPECT_EQ(logged(), "NULL");
}

TEST_F(Gateway, FallsBackOnInsuranceDataThatItKept) {
  database.exec("ALTER TABLE vsdm_cache RENAME COLUMN status TO Status");
  EXPECT_EQ(refusal(adapter().query_vsdm(9)), "Patient nicht gefunden.");
  EXPECT_EQ(refusal(adapter().query_vsdm(1)), "TI-Gateway HTTP 404 Not Found: vsdm");
  const VsdmData data{.insurance_id = "A123456789", .status = "Rentner"};
  server.answer("GET /vsdm?patientId=1", as_json(data));
  EXPECT_EQ(adapter().query_vsdm(1), data);

  // The simulation shares the cache, and leaves real data in it.
  EXPECT_EQ(load_adapter().value()->query_vsdm(1).value().status, "Mitglied (Simulation)");
  database.exec("UPDATE vsdm_cache SET queried_at = '2024-03-05 14:07:59'");
  server.answer("GET /vsdm?patientId=1", "", 503);
  const VsdmData cached = adapter().query_vsdm(1).value();
  EXPECT_EQ(cached.status, "Rentner");
  EXPECT_TRUE(ti_texts::report(cached).starts_with("VSDM-Ergebnis (Stand: 05.03.2024 14:07)\n\n"));
  EXPECT_EQ(logged(), "VSDM|1|1|CACHE|0 VSDM|1|1|OK|1 VSDM|1|1|OK|1 VSDM|1|1|CACHE|1");

  database.exec("UPDATE vsdm_cache SET queried_at = 'gestern'");
  EXPECT_EQ(adapter().query_vsdm(1).value().queried_at, base::dates::DateTime());
}

TEST_F(Gateway, ShowsNobodyTheDataOfAnotherWithoutANumber) {
  support::store_insured("Zwei", " ");
  support::store_insured("Drei", " ");
  server.answer("GET /vsdm?patientId=2", as_json(VsdmData{.insurance_id = " "}));
  ASSERT_TRUE(adapter().query_vsdm(2));
  EXPECT_EQ(support::value(database, "SELECT count(*) FROM vsdm_cache"), "0");
  database.exec("INSERT INTO vsdm_cache (insurance_id, queried_at) VALUES (' ', '')");
  EXPECT_FALSE(adapter().query_vsdm(3));

  EXPECT_EQ(ti_texts::warning(1, {"a123 456789", "", "B1", "C1"}),
            "ACHTUNG: Die Antwort nennt eine andere Versichertennummer (B1) als die des Patienten (A123456789).\n\n");
  EXPECT_EQ(ti_texts::warning(1, {"a123 456789", ""}) + ti_texts::warning(2, {"B1"}), "");
}

TEST_F(Gateway, PostsACareReportThatOthersCanReadAndVerify) {
  EXPECT_EQ(refusal(adapter().send_kim_nursing_report("ich", "du", 1)), "KIM-Signatur fehlt: KX_KIM_CERT_PEM setzen");
  const support::KimCertificate signer(folder.path() / "kim");
  support::store_service(1, "2024-03-02", "Waschen", 30);
  support::store_service(1, "2024-03-01", "Essen", 15);
  database.exec("INSERT INTO app_settings (key, value) VALUES ('company_name', 'Pflege Nord')");
  server.answer("POST /kim/messages", R"({"messageId":"m-1"})");

  setenv("TZ", "Yesterday+24", 1);  // the wall's calendar dates a letter, and not that of Greenwich
  tzset();
  EXPECT_EQ(adapter().send_kim_nursing_report("ich", "du", 1), "m-1");
  EXPECT_NE(last_body().find(" vom " + base::dates::shown(base::dates::today()) + "<"), std::string::npos);
  unsetenv("TZ");
  tzset();
  const std::string report =
      "Pflegebericht für Eva X]]>Y & Z\nVersicherten-ID: A123456789\nPflegegrad: 3\nKrankenkasse: AOK\n\n"
      "Erbrachte Leistungen:\n  2024-03-01 — Essen (15 min)\n  2024-03-02 — Waschen (30 min)\n\n"
      "Mit freundlichen Grüßen\nPflege Nord";
  const std::string mime = posted_mime();
  EXPECT_NE(mime.find("8bit\n\n" + report + "\n--kiep-urnkiepmsg"), mime.npos) << mime;
  EXPECT_NE(mime.find("X-Content-Digest: sha-256=" + base::crypto::sha256_hex(report) + "\n\n"), mime.npos);
  EXPECT_EQ(signer.verified(signature_in(mime)), report);
  EXPECT_NE(last_body().find("<kiep:Receiver><kiep:Address><kiev:TelematikID>du<"), mime.npos);
  EXPECT_TRUE(logged().starts_with("KIM||messageId=urn:kiep:msg:"));

  server.answer("POST /kim/messages", "{}");
  EXPECT_TRUE(adapter().send_kim_message("ich", "du", "", "").value().starts_with("urn:kiep:msg:"));
}

TEST_F(Gateway, CallsNothingSentThatCannotHaveArrived) {
  const support::KimCertificate signer(folder.path() / "kim");
  support::store_insured("Groß\vKlein");
  EXPECT_EQ(refusal(adapter().send_kim_nursing_report("ich", "du", 2)),
            "Der Text enthält nach 'Groß' ein unsichtbares Steuerzeichen (U+000B). Bitte entfernen.");
  EXPECT_TRUE(server.requests().empty());

  for (const auto& [answer, reason] : {std::pair(R"({"status":"error","id":"m-1"})", "TI-Gateway meldet Fehlerstatus"),
                                       {"ERROR: voll", "TI-Gateway meldet Fehler: ERROR: voll"}}) {
    for (const char* path : {"POST /kim/messages", "POST /epa/documents"}) server.answer(path, answer);
    EXPECT_EQ(refusal(adapter().send_kim_message("ich", "du", "", "a\tb\r\n")), reason);
    EXPECT_EQ(refusal(adapter().upload_epa_document("1", "Brief", "", {})), reason);
  }
  EXPECT_EQ(logged(), "NULL");
}

TEST_F(Gateway, SendsNothingWhereServicesCannotBeRead) {
  const support::KimCertificate signer(folder.path() / "kim");
  support::store_service(1, "2024-03-02", "Waschen", 30);
  database.exec("UPDATE care_services SET service_date = 'bald'");
  EXPECT_TRUE(refusal(adapter().send_kim_nursing_report("ich", "du", 1)).starts_with("Leistungen: "));
  EXPECT_TRUE(refusal(adapter().upload_epa_care_bundle(1)).starts_with("Leistungen: "));
  EXPECT_TRUE(server.requests().empty());
}

TEST_F(Gateway, TakesASignedProofOfServiceWhichIsThenStored) {
  const elnw::PatientConfirmation confirmation{.name = " Eva ", .confirmed = true};
  auto proof = elnw::Elnw::create(1, "2026-03-01", "2026-03-31", "Waschen <täglich>");
  const auto issue = [&] { return refusal(elnw::issue(adapter(), proof, confirmation, "kasse")); };
  const auto stored = [] { return db::with_store(&elnw::ElnwDb::list_by_patient, 1).value(); };
  EXPECT_EQ(issue(), "Signatur: KIM-QES-Zertifikat nicht konfiguriert (KX_KIM_CERT_PEM / KX_KIM_KEY_PEM)");
  const support::KimCertificate signer(folder.path() / "kim");
  const std::string expired = folder.path() / "expired.crt";
  // Newer versions refuse an end before the start, so this one ends at once.
  support::shell("openssl x509 -days 0 -in " + signer.certificate + " -signkey " + signer.key + " -out " + expired +
                 " && sleep 1");
  setenv("KX_KIM_CERT_PEM", expired.c_str(), 1);
  EXPECT_TRUE(issue().starts_with("Signatur: KIM-QES: QES ABGELAUFEN am ")) << issue();
  const std::string report = refusal(adapter().send_kim_nursing_report("ich", "du", 1));
  EXPECT_TRUE(report.starts_with("KIM-QES: QES ABGELAUFEN am ")) << report;
  setenv("KX_KIM_CERT_PEM", signer.certificate.c_str(), 1);
  EXPECT_EQ(issue(), "Telematik-ID des Pflegedienstes in der TI-Konfiguration fehlt.");
  base::take(TiEngine::save_config({.telematik_id = "3-1"}));
  EXPECT_EQ(issue(), "KIM-Versand: TI-Gateway HTTP 404 Not Found: kim/messages");
  EXPECT_TRUE(stored().empty());

  server.answer("POST /kim/messages", " m-7\n");
  EXPECT_EQ(issue(), "(no error)");
  elnw::Elnw sent = stored().at(0);
  EXPECT_EQ(sent.patient_name, "Eva");
  EXPECT_EQ(sent.signer_certificate, "Pflege & Co");
  EXPECT_EQ(std::exchange(sent.kim_message_id, ""), "m-7");
  EXPECT_EQ(signer.verified(sent.signature_value), base::crypto::sha256_hex(elnw::canonical_text(sent)));
  EXPECT_EQ(signer.verified(signature_in(posted_mime())), elnw::to_xml(sent));

  EXPECT_EQ(issue(), "(no error)");
  EXPECT_EQ(stored().size(), 2U) << "a proof with the id of a stored one must not replace it";
}

TEST_F(Gateway, TakesNoIncompleteProofOfService) {
  const support::KimCertificate signer(folder.path() / "kim");
  base::take(TiEngine::save_config({.telematik_id = "3-1"}));
  server.answer("POST /kim/messages", "m-7");
  const elnw::PatientConfirmation confirmation{.name = "Eva", .confirmed = true};
  constexpr char no_period[] = "Bitte Beginn und Ende des Zeitraums angeben.";
  constexpr char no_order[] = "Das Ende des Zeitraums liegt vor dem Beginn.";
  const std::tuple<int, const char*, const char*, const char*, const char*> cases[] = {
      {9999, "2026-03-01", "2026-03-31", "Waschen", "Patient nicht gefunden."},
      {1, " ", "2026-03-31", "Waschen", no_period},
      {1, "2026-03-01", "", "Waschen", no_period},
      {1, "2026-03-01", "2026-03-31", "\n", "Bitte die erbrachten Leistungen angeben."},
      {1, "2026-03-31", "1.3.2026", "Waschen", no_order},
      {1, "01.03.2026", " 2026-03-01 ", "Waschen", "(no error)"},
      {1, "März", "Februar", "Waschen", "(no error)"}};
  for (const auto& [patient, from, to, services, expected] : cases) {
    auto proof = elnw::Elnw::create(patient, from, to, services);
    EXPECT_EQ(refusal(elnw::issue(adapter(), proof, confirmation, "kasse")), expected)
        << patient << from << to << services;
  }
  EXPECT_EQ(server.requests().size(), 2U);
}

TEST_F(Gateway, GetsTheSameEnvelopeAgainWhereItsAnswerCameTooLate) {
  const support::KimCertificate signer(folder.path() / "kim");
  base::take(TiEngine::save_config({.telematik_id = "3-1"}));
  server.answer("POST /kim/messages", "m-7");
  const KonnektorHttpAdapter gateway = adapter(std::chrono::seconds(1));
  auto proof = elnw::Elnw::create(1, "2026-03-01", "2026-03-31", "Waschen");
  const auto issue = [&] { return refusal(elnw::issue(gateway, proof, {.name = "Eva", .confirmed = true}, "kasse")); };
  {
    const auto silence = server.hold_back();
    EXPECT_TRUE(issue().starts_with("KIM-Versand: Die Sendung kann angekommen sein (TI-Gateway: "));
  }
  EXPECT_EQ(issue(), "(no error)");
  EXPECT_EQ(db::with_store(&elnw::ElnwDb::get, proof.id).value()->kim_message_id, "m-7");
  proof = elnw::Elnw::create(1, "2026-03-01", "2026-03-31", "Waschen");
  EXPECT_EQ(issue(), "(no error)");
  const auto sent = server.requests();
  ASSERT_EQ(sent.size(), 3U);
  EXPECT_EQ(sent[0], sent[1]);
  EXPECT_NE(sent[1], sent[2]);
  EXPECT_TRUE(refusal(KonnektorHttpAdapter({.kim_endpoint = "http://127.0.0.1:1"}).upload_epa_document("1", "", "", {}))
                  .starts_with("TI-Gateway nicht erreichbar: "));
}

TEST_F(Gateway, ReadsItsInboxLeniently) {
  server.answer("GET /kim/messages", R"([{"id":"1","isRead":"yes","subject":5}, 7,
      {"senderTelematikId":"a","recipientTelematikId":"b","subject":"s","body":"t","sentAt":"z","isRead":true}])");
  std::string read;
  for (const auto messages = adapter().receive_kim_messages().value(); const KimMessage& one : messages)
    read += fmt::format("[{}{}{}{}{}{} {}]", one.id, one.sender_telematik_id, one.recipient_telematik_id, one.subject,
                        one.body, one.sent_at, one.is_read);
  EXPECT_EQ(read, "[1 false][ false][abstz true]");
  for (const Json& nonsense : {Json::object(), Json(std::vector(100'001, 0))}) {
    server.answer("GET /kim/messages", nonsense.dump());
    EXPECT_TRUE(refusal(adapter().receive_kim_messages()).starts_with("TI-Gateway Antwort ungültig (kim/messages): "));
  }
}

TEST_F(Gateway, UploadsInBase64AndListsInNumbers) {
  server.answer("POST /epa/documents", R"({"documentId":"D1"})");
  EXPECT_EQ(adapter().upload_epa_document("A 1", "Brief", "\xff?", {{"z", "1"}, {"a", "2"}}), "D1");
  EXPECT_EQ(last_body(),
            R"({"contentBase64":"/z8=","documentType":"Brief","metadata":{"a":"2","z":"1"},"patientId":"A 1"})");
  EXPECT_EQ(refusal(adapter().upload_epa_document("1", "Brief", std::string(26'214'401, 'x'), {})),
            "ePA-Dokument zu groß: 26214401 Bytes (max. 25 MB)");
  EXPECT_EQ(logged(), "ePA||Brief|D1|1");
  for (const char* nameless : {R"({"errorCode":"7"})", "true", "null"}) {
    server.answer("POST /epa/documents", nameless);
    EXPECT_EQ(adapter().upload_epa_document("1", "", "", {}), "") << nameless;
  }
  server.answer("POST /epa/documents", "", 201);
  EXPECT_TRUE(refusal(adapter().upload_epa_document("1", "", "", {})).starts_with("Die Sendung kann angekommen sein"));

  const std::string head = R"([{"id":"D1","patient_id":"A 1","document_type":"Brief","uploaded_at":"heute")";
  server.answer("GET /epa/documents?patientId=A+1%26", head + R"(,"content":[255,0,63],"metadata":{"a":"2"}}])");
  const EpaDocument listed = adapter().query_epa_documents("A 1&").value().at(0);
  EXPECT_EQ(listed.content, std::string("\xff\0?", 3));
  EXPECT_EQ(listed.metadata, (Metadata{{"a", "2"}}));
  for (const char* rest :
       {R"(,"content":"/z8=","metadata":{}}])", R"(,"content":[]}])", R"(,"content":[],"metadata":{"a":2}}])"}) {
    server.answer("GET /epa/documents?patientId=1", head + rest);
    EXPECT_TRUE(
        refusal(adapter().query_epa_documents("1")).starts_with("TI-Gateway Antwort ungültig (epa/documents): "));
  }
}

TEST_F(Gateway, GetsTheCareBundle) {
  support::store_service(1, "2024-03-02", "Waschen", 30);
  server.answer("POST /epa/documents", "{}");
  EXPECT_EQ(adapter().upload_epa_care_bundle(1), "");
  const Json upload = Json::parse(last_body());
  EXPECT_EQ(upload["documentType"], "Pflegebericht");
  EXPECT_EQ(upload["metadata"].dump(),
            R"({"mimeType":"application/fhir+json","patientId":"1","profile":"http://hl7.org/fhir/R4/Bundle.html"})");
  const std::string content = base::crypto::base64_decode(upload["contentBase64"].get<std::string>()).value();
  const std::string now = Json::parse(content)["timestamp"];
  EXPECT_TRUE(now.size() == 25 && now.ends_with("+00:00")) << now;
  EXPECT_EQ(base::text::replace_all(content, now, "T"), Json::parse(R"({"entry":[
      {"resource":{"birthDate":"1950-03-07","id":"p-1",
        "identifier":[{"system":"http://fhir.de/sid/gkv/kvid-10","value":"A123456789"}],
        "name":[{"family":"X]]>Y & Z","given":["Eva"]}],"resourceType":"Patient"}},
      {"resource":{"code":{"coding":[{"code":"PG","display":"Pflegegrad","system":"http://fhir.de/CodeSystem/bfarm/ops"}]},
        "effectiveDateTime":"T","id":"pg-1","resourceType":"Observation","status":"final",
        "subject":{"reference":"Patient/p-1"},"valueString":"3"}},
      {"resource":{"activity":[{"detail":{
          "code":{"coding":[{"code":"Privat","system":"urn:kx:billing-category"}],"text":"Waschen"},
          "performedDateTime":"2024-03-02","quantity":{"unit":"min","value":30},"status":"completed"}}],
        "created":"T","id":"cp-1","intent":"record","resourceType":"CarePlan","status":"completed",
        "subject":{"reference":"Patient/p-1"}}}],
      "resourceType":"Bundle","timestamp":"T","type":"collection"})")
                                                            .dump(2));
}

TEST_F(Gateway, GetsAPlanMadeOfItsPrescriptions) {
  using namespace medication_service;
  const ERezeptRecord prescription{
      .doctor_name = "Dr. A", .medication = "02567012 — Ibuprofen", .dosage = "1|0\r\n1", .issued_date = "2026-01-01"};
  ERezeptRecord withdrawn = prescription;
  withdrawn.medication = "Marcumar";
  withdrawn.status = "Cancelled";
  ERezeptRecord deleted = withdrawn;
  deleted.status = "GELÖSCHT";
  server.answer("GET /erezept?patientId=1", as_json(std::vector{withdrawn, deleted, prescription}));
  server.answer("POST /epa/documents", R"({"id":"D2"})");
  const std::string lines = write_entries(load_prescribed(adapter(), 1).value());
  EXPECT_EQ(lines, "02567012 | Ibuprofen | 1/0 1 | active | 2026-01-01 |  | Dr. A");

  EXPECT_EQ(upload_plan(adapter(), "1", parse_entries(lines).value()), "D2");
  const Json upload = Json::parse(last_body());
  EXPECT_EQ(upload["documentType"], "eMP");
  const std::string plan = base::crypto::base64_decode(upload["contentBase64"].get<std::string>()).value();
  EXPECT_EQ(write_entries(parse_epa_document(plan).value()), lines);
}

TEST_F(Gateway, MayNotPassOffAnotherPatientsMedication) {
  using namespace medication_service;
  support::store_insured("Köhler", "B 987654321");
  const std::tuple<const char*, const char*, const char*> cases[] = {
      {"b987654321", "", "(no error)"},
      {"B987654321", "E. M. Neu", "(no error)"},
      {"", "", "(no error)"},
      {"", "KOEHLER-Meier, Dr. Eva", "(no error)"},
      {"", "Hans Köhler",
       "Nicht übernommen: Ein eRezept nennt einen anderen Patienten (Hans Köhler, nicht Eva Köhler)."},
      {"77.812", "Eva Köhler", "(no error)"},  // a private contract's number
      {"77.812", "Hans Köhler",
       "Nicht übernommen: Ein eRezept nennt einen anderen Patienten (Hans Köhler, nicht Eva Köhler)."},
      {"77.812", "",
       "Nicht übernommen: Die eRezepte gehören zu einer anderen Versichertennummer (77.812, nicht B987654321)."},
      {"A123456789", "Eva Köhler",
       "Nicht übernommen: Die eRezepte gehören zu einer anderen Versichertennummer (A123456789, nicht B987654321)."}};
  for (const auto& [number, name, expected] : cases) {
    const ERezeptRecord tea{.patient_insurance_id = number, .patient_name = name, .medication = "Tee"};
    server.answer("GET /erezept?patientId=2", as_json(std::vector{tea}));
    EXPECT_EQ(refusal(load_prescribed(adapter(), 2)), expected) << name;
  }

  const auto plan = [](const char* owner, const char* medicine, const char* uploaded_at) {
    const std::string content = build_bundle(owner, {{medicine}}, Kind::plan).value().dump();
    return Json{{"id", ""},
                {"patient_id", owner},
                {"document_type", "eMP"},
                {"uploaded_at", uploaded_at},
                {"content", std::vector<int>(content.begin(), content.end())},
                {"metadata", Json::object()}};
  };
  const auto listed = [&](const char* number, const std::vector<Json>& plans) {
    server.answer(fmt::format("GET /epa/documents?patientId={}", number), Json(plans).dump());
  };
  const auto latest = [&](const char* number) {
    const auto entries = load_latest(adapter(), number);
    return entries ? entries->at(0).name : entries.error().text;
  };
  listed("2", {plan("1", "Marcumar", "2026-03-07")});
  EXPECT_EQ(latest("2"), "Nicht übernommen: Das Dokument gehört zu einem anderen Patienten (Nr. 1).");
  const Json unknown = plan("C123456789", "Marcumar", "2026-03-07");
  Json misfiled = plan("2", "Marcumar", "2026-03-07");
  const std::string content = R"({"resourceType":"Bundle","entry":[{"resource":{"resourceType":"Patient","identifier":[
      {"system":"http://fhir.de/sid/gkv/kvid-10","value":"C123456789"}]}},{"resource":{"resourceType":"MedicationStatement"}}]})";
  misfiled["content"] = std::vector<int>(content.begin(), content.end());
  for (const Json& strange : {unknown, misfiled}) {
    listed("2", {strange});
    EXPECT_EQ(latest("2"),
              "Nicht übernommen: Das Dokument gehört zu einer anderen Versichertennummer (C123456789, nicht "
              "B 987654321).");
  }
  listed("2", {plan("2", "neu", "2026-03-07T11:00:00+02:00"), plan("2", "alt", "2026-03-07T09:00:00Z"),
               plan("2", "uralt", "2024-03-07"), plan("2", "zeitlos", "?")});
  EXPECT_EQ(latest("2"), "alt") << "of equal ones the last";
  listed("B+987654321", {plan("B 987654321", "neuer", "2026-03-07 09:00:01")});
  for (const char* number : {"2", "b 987654321"}) EXPECT_EQ(latest(number), "neuer") << number;
  listed("B987654321", {plan("2", "neuester", "2026-03-08")});
  server.answer("GET /epa/documents?patientId=B+987654321", "", 400);
  EXPECT_EQ(latest("2"), "neuester") << "whatever the gateway says about blanks";

  server.answer("POST /epa/documents", "{}");
  base::take(upload_list(adapter(), "b 987654321", {{"Tee"}}));
  EXPECT_EQ(Json::parse(last_body())["patientId"], "2");
}

TEST(GatewayAnswer, HasItsIdInOneOfSeveralPlaces) {
  const std::pair<const char*, const char*> cases[] = {{R"({"messageId":"b","id":"a"})", "a"},
                                                       {R"({"id":5,"KIM-ID":"k"})", "k"},
                                                       {" abc\n", "abc"},
                                                       {"17", "17"},
                                                       {"[\"a\"]", ""},
                                                       {"{broken", ""},
                                                       {"", ""}};
  for (const auto& [answer, id] : cases) EXPECT_EQ(extract_id(answer), id) << answer;
}

TEST(EpaDocument, IsNeitherEmptyNorLargerThan25MB) {
  EXPECT_EQ(refusal(epa_fhir::validate_size("")), "ePA-Dokument ist leer");
  std::string content(26'214'400, 'x');
  EXPECT_TRUE(epa_fhir::validate_size(content));
  EXPECT_EQ(refusal(epa_fhir::validate_size(content += 'x')), "ePA-Dokument überschreitet 25 MB (26214401 Bytes)");
}

}  // namespace
