#include "ui/kit/background.h"

#include <malloc.h>

#include <atomic>
#include <chrono>
#include <list>
#include <thread>

#include "base/http.h"
#include "db/restore_stamp.h"
#include "ui/kit/keyboard.h"
#include "ui/kit/labels.h"

namespace ui::background {
namespace {

// Its slots live and end on the main thread, as the widgets in them do.
struct Job {
  sigc::slot<bool()> wanted;
  sigc::signal<void(std::size_t, std::size_t)> progressed;
  sigc::signal<void()> ended;
  std::function<void()> finish;
  sigc::connection watch;
  std::atomic<std::size_t> done = 0, total = 0;
  std::stop_source unwanted;
  std::jthread thread;
};

std::list<Job> jobs;  // only the main thread knows them

// A closed window is destroyed a moment later.
bool is_open(Gtk::Widget& owner) {
  const auto* window = dynamic_cast<Gtk::Window*>(owner.get_root());
  return !window || window->get_visible();
}

// What is locked loses the keyboard, also a button in a locked row. From nowhere, the next Tab would lead to the menu,
// so the keyboard rests on what is around until the job ends or somebody leads it on.
void rest_beside(Gtk::Widget& locked, Job& job) {
  Gtk::Root& root = *locked.get_root();
  Gtk::Widget* focus = root.get_focus();
  Gtk::Widget& around = *locked.get_parent();
  root.unset_focus();  // a locked text field would not hear of it, and blink on
  utils::rest_beside(locked);
  job.ended.connect(sigc::track_object(
      [focus, &around] {
        const Gtk::Widget* now = focus->get_root() ? focus->get_root()->get_focus() : focus;
        if (!now || now == &around) focus->grab_focus();
      },
      *focus));
}

void show_busy(const Busy& busy, Job& job) {
  for (const kit::Item& item : busy.locked) {
    Gtk::Widget& widget = *item.widget;
    job.ended.connect(sigc::track_object([&widget] { widget.set_sensitive(); }, widget));
    if (keyboard::is_in(widget)) rest_beside(widget, job);
    widget.set_sensitive(false);
  }
  if (!busy.progress.empty()) job.progressed.connect(busy.progress);
  if (!busy.status) return;
  busy.status->busy(busy.text);
  job.progressed.connect(sigc::mem_fun(*busy.status, &kit::StatusLine::progress));
  job.ended.connect(sigc::mem_fun(*busy.status, &kit::StatusLine::clear));
}

bool watch(Job& job) {
  if (!job.wanted())
    job.unwanted.request_stop();
  else if (job.total > 0)
    job.progressed.emit(job.done, job.total);
  return true;
}

void conclude(std::list<Job>::iterator job) {
  job->watch.disconnect();
  job->ended.emit();
  const auto finish = job->wanted() ? std::move(job->finish) : nullptr;
  jobs.erase(job);
  if (finish) finish();
}

}  // namespace

void detail::start(Gtk::Widget& owner, const Busy& busy, std::function<void(const base::Progress&)> work,
                   std::function<void()> finish) {
  const auto job = jobs.emplace(jobs.end());
  job->wanted = sigc::track_object([&owner] { return is_open(owner); }, owner);
  job->finish = std::move(finish);
  show_busy(busy, *job);
  job->watch = Glib::signal_timeout().connect([job] { return watch(*job); }, 100);
  const auto stamp = db::restore_stamp::remembered();
  job->thread = std::jthread([job, stamp, work = std::move(work)](const std::stop_token& program_ends) {
    db::restore_stamp::remember(stamp);
    base::http::end_requests_on(program_ends);
    const auto note = [job](std::size_t done, std::size_t total) { job->done = done, job->total = total; };
    const auto start = std::chrono::steady_clock::now();
    work({note, job->unwanted.get_token()});
    // Else the program keeps the most that a job ever needed. Short ones need little, and the window would feel it.
    if (std::chrono::steady_clock::now() - start > std::chrono::seconds(1)) malloc_trim(0);
    // As urgent as a timer, or a busy one would keep the result waiting.
    Glib::signal_idle().connect_once([job] { conclude(job); }, Glib::PRIORITY_DEFAULT);
  });
}

bool idle() { return jobs.empty(); }

void end() {
  for (Job& job : jobs) {
    job.unwanted.request_stop();
    job.thread.request_stop();
  }
  while (!idle()) Glib::MainContext::get_default()->iteration(true);
}

}  // namespace ui::background
