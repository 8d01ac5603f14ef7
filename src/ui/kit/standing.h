#pragma once

#include <sigc++/sigc++.h>

// Somebody else can take away what a window relies on: the account that works in it, or the records that it shows.
namespace ui::standing {

enum class Step { open_page, store };

// Asked before a page is opened, before a form stores, before what a question confirmed is done, and before a page's
// own button writes to accounts, patients, invoices or settings, imports or sends. Where it says no, the person has
// been told why, and nothing more is to be done.
bool allows(Step step);

// The main window answers, as long as there is one.
void set_rule(sigc::slot<bool(Step)> rule);

}  // namespace ui::standing
