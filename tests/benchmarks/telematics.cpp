#include "base/files.h"
#include "benchmarks/benchmark.h"
#include "business/telematics/epa_fhir.h"
#include "business/telematics/kim_registry.h"
#include "business/telematics/konnektor_http.h"
#include "support/http_server.h"

namespace benchmark {
namespace {

constexpr int number_of_payers = 10'000;

void fill(SQLite::Database& database) {
  database.exec(numbers(number_of_payers) + R"(INSERT INTO kim_addresses (telematik_id, name, organization, ik_number)
    SELECT 'IK:' || (100000000 + n), 'Pflegekasse ' || n, 'Pflegekasse ' || n, 100000000 + n FROM numbers)");
  db::execute(database, numbers(number_of_patients * number_of_months) + R"(
    INSERT INTO elnw_nachweise (id, patient_id, period_from, service_summary, signature_value, signed_at)
    SELECT printf('eLNW-%017d', n), 1 + n % ?1, date('2024-01-01', (n / ?1) || ' months'), 'Kleine Körperpflege',
      hex(zeroblob(900)), '2024-01-01T08:00:00+00:00' FROM numbers)",
              number_of_patients);
}

void list_largest_document() {
  std::string content;
  for (std::size_t byte = 0; byte < business::epa_fhir::largest_document; ++byte) content += "255, ";
  content.resize(content.size() - 2);
  support::HttpServer gateway;
  gateway.answer(
      "GET /epa/documents?patientId=1",
      R"([{"id":"","patient_id":"","document_type":"","uploaded_at":"","metadata":{},"content":[)" + content + "]}]");
  const business::konnektor_http::KonnektorHttpAdapter adapter({.kim_endpoint = gateway.url()});
  time("telematics: listing a document of 25 MB", [&] { base::take(adapter.query_epa_documents("1")); });
}

void measure(support::Screen& screen) {
  screen.open("ti");
  screen.click("eLNW");
  screen.type("Patienten-ID", "77");
  press("telematics", "Nachweise anzeigen");

  std::string payers;
  for (int number = 0; number < number_of_payers; ++number)
    payers += fmt::format("{};Pflegekasse {}\n", 100'000'000 + number, number);
  base::take(base::files::write(screen.folder.path() / "payers", payers));
  time("telematics: importing 10,000 payers",
       [&] { base::take(business::kim_registry::import_payers(screen.folder.path() / "payers")); });
  list_largest_document();
}

const bool added = add({.name = "telematics", .fill = fill, .measure = measure});

}  // namespace
}  // namespace benchmark
