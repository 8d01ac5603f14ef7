#pragma once

#include "db/database.h"
#include "models/invoice.h"

// How an invoice moves the budgets. What has been booked stands in the ledger and nowhere else, so every booking asks
// it first. Used by the budget store, inside `attempt` and a transaction.
namespace db::budget_ledger {

void debit(SQLite::Database& connection, const models::invoice::Invoice& invoice);
void credit(SQLite::Database& connection, const models::invoice::Invoice& invoice);

}  // namespace db::budget_ledger
