#include "base/crypto.h"
#include "benchmarks/benchmark.h"
#include "gkv/berichte.h"

namespace benchmark {
namespace {

constexpr int number_of_channels = 20'000;

// Ten insurers share the patients. The newest invoices have a channel each.
void fill_channels(SQLite::Database& database) {
  database.exec(numbers(10) + R"(INSERT INTO payers (name, ik_number, created_at, updated_at)
    SELECT 'Pflegekasse ' || n, 180000000 + n, '2024-01-01 08:00:00', '2024-01-01 08:00:00' FROM numbers;
    UPDATE patients SET insurance_company_id = 180000000 + id % 10)");
  db::execute(database, R"(INSERT INTO dta_keys (payer_id, payer_name, public_key_pem, created_at)
    SELECT id, name, ?1, created_at FROM payers WHERE ik_number LIKE '18000000_')",
              base::take(base::take(base::crypto::RsaPrivateKey::generate()).public_key().pkcs1_pem()));
  database.exec(R"(INSERT INTO tbl_annahmestelle (betriebsnummer, name, dta_key_id, erstellt_am, aktualisiert_am)
    SELECT 10000000 + id, payer_name, id, created_at, created_at FROM dta_keys)");
  db::execute(database, R"(INSERT INTO tbl_invoice_channel (rechnung_id, annahmestelle_id, kanal_code, datei_folge_nr)
    SELECT id, 1 + id % 10, 'smtp', printf('%03d', 1 + id % 999) FROM invoices
    WHERE category = 'SGB V' ORDER BY id DESC LIMIT ?1)",
              number_of_channels);
}

void transmit_and_export(support::Screen& screen) {
  screen.open("kassenanbindung");
  screen.finish_work();
  time("statutory: one transmission",
       [] { base::take(gkv::berichte::uebermitteln(1, gkv::uebermittlung::Zweitversand::verweigert)); });

  screen.open("dta");
  const auto month = base::dates::today() - date::months(1);
  screen.type("Monat (1-12):", std::to_string(static_cast<unsigned>(month.month())));
  screen.type("Jahr:", std::to_string(static_cast<int>(month.year())));
  press("dta", "Prüfen");
  press("dta", "DTA exportieren");
  screen.click("OK");
}

const bool statutory = add({"statutory", 90, fill_channels, transmit_and_export});

}  // namespace
}  // namespace benchmark
