#pragma once

#include <fmt/format.h>

#include "db/database.h"
#include "db/with_store.h"
#include "ui/kit/background.h"
#include "ui/kit/card_list.h"
#include "ui/kit/fields.h"
#include "ui/kit/layout.h"
#include "ui/kit/page.h"
#include "ui/kit/record_list.h"
#include "ui/kit/status_line.h"
#include "ui/kit/windows.h"

// All that a page is made of. Its source file says `using namespace ui::kit`.
namespace ui::kit {

using base::fail, base::prefixed, base::Result, base::take;
using db::attempt, db::with_store;
using windows::ask, windows::ask_to_delete, windows::choose_file, windows::show_message, windows::show_not_deleted;
using windows::Dialog, windows::FileRequest, windows::FormWindow;

// Whether it went well, without the id or the number of rows: what a form's `store` returns.
template <class Value>
Result<> stored(const Result<Value>& outcome) {
  if (!outcome) return tl::unexpected(outcome.error());
  return {};
}

// The same for a number of written rows: a change that met no row is not stored.
inline Result<> written(const Result<int>& rows) {
  if (rows == 0) return fail(db::deleted_meanwhile);
  return stored(rows);
}

}  // namespace ui::kit
