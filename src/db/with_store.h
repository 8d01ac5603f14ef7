#pragma once

#include <type_traits>
#include <utility>

#include "base/result.h"

// The one way from a page to a store: open it, do one thing, close it. It works on a worker as on the main thread. A
// job with many rows opens its stores itself, once.
namespace db {

// with_store<PayerDb>([&](PayerDb& payers) { return payers.…; })
template <class Store, class Work>
auto with_store(Work&& work) -> std::invoke_result_t<Work, Store&> {
  auto store = Store::open();
  if (!store) return tl::unexpected<base::Error>(std::move(store.error()));
  return std::forward<Work>(work)(*store);
}

// with_store(&PayerDb::insert, payer)
template <class Method, class Store, class... Arguments>
auto with_store(Method Store::*method, Arguments&&... arguments) {
  return with_store<Store>([&](Store& store) { return (store.*method)(std::forward<Arguments>(arguments)...); });
}

}  // namespace db
