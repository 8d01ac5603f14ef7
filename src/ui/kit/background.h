#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <type_traits>
#include <utility>

#include "base/progress.h"
#include "base/result.h"
#include "ui/kit/status_line.h"

// Work that may take long, as every request over the network does, beside the main loop.
namespace ui::background {

// What a person sees meanwhile. It is all taken back before the result is handed over.
struct Busy {
  kit::Items locked = {};
  kit::StatusLine* status = nullptr;  // says the text, and shows the progress
  kit::Text text = {};
  sigc::slot<void(std::size_t done, std::size_t total)> progress = {};  // for whoever shows it otherwise
};

namespace detail {

void start(Gtk::Widget& owner, const Busy& busy, std::function<void(const base::Progress&)> work,
           std::function<void()> finish);

template <class Work>
auto call(Work& work, const base::Progress& progress) {
  if constexpr (std::is_invocable_v<Work&>)
    return work();
  else
    return work(progress);
}

}  // namespace detail

// Does the work on a thread of its own and hands its Result to `then`, in the main loop. The work may take a
// `const base::Progress&`; it owns copies of what it needs, and touches neither widgets nor the AppState. `then`
// belongs to a page or window, the owner: if that was closed meanwhile, the work is told to stop and nothing is called.
//
//   background::run(*this, {{export_}, &status_, "Exportiere …"},
//                   [folder](const base::Progress& progress) { return export_all(folder, progress); },
//                   on(&ExportPage::show_outcome));
template <class Work, class Then>
void run(Gtk::Widget& owner, const Busy& busy, Work work, Then then) {
  using Outcome = decltype(detail::call(work, base::Progress()));
  const auto outcome = std::make_shared<std::optional<Outcome>>();
  detail::start(
      owner, busy,
      [outcome, work = std::move(work)](const base::Progress& progress) mutable {
        try {
          outcome->emplace(detail::call(work, progress));
        } catch (const base::Failure& failure) {
          outcome->emplace(tl::unexpected(failure.error()));
        } catch (const std::exception& thrown) {
          outcome->emplace(base::fail(thrown.what()));
        }
      },
      [outcome, then = std::move(then)]() mutable { then(std::move(**outcome)); });
}

template <class Work, class Then>
void run(Gtk::Widget& owner, Work work, Then then) {
  run(owner, Busy(), std::move(work), std::move(then));
}

// Whether no work is going on.
bool idle();

// For the end of the program: gives up what waits for a network, and lets everything else come to its end.
void end();

}  // namespace ui::background
