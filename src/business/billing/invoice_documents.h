#pragma once

#include <filesystem>
#include <string>

#include "base/progress.h"
#include "models/invoice.h"

// What the billing page's document buttons do: each writes into the data folder and says how it went. All of it may run
// on a worker. A single invoice comes with its items.
namespace business::invoice_documents {

using models::invoice::Invoice;

struct Outcome {
  std::string title;
  std::string text;
  // What is left for the desktop to do; each may be empty.
  std::filesystem::path to_open;
  std::string mail_link;
  std::string for_clipboard;
};

Outcome save_letter(const Invoice& invoice);
Outcome open_letter(const Invoice& invoice);
Outcome open_reminder(const Invoice& invoice);
Outcome mail_letter(const Invoice& invoice);
Outcome open_e_invoice(const Invoice& invoice);

// Every invoice of the category, of whatever month, without the cancelled ones.
Outcome export_pdfs(const std::string& category, const base::Progress& progress = {});
Outcome export_datev(const std::string& category);

}  // namespace business::invoice_documents
