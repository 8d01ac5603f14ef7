#include "ui/kit/background.h"

#include <list>
#include <thread>

#include "base/http.h"

namespace ui::background {
namespace {

struct Job {
  sigc::slot<void()> finish;  // lives and ends on the main thread, as its owner does
  std::jthread thread;
};

std::list<Job> jobs;  // only the main thread knows them

}  // namespace

void detail::start(std::function<void()> work, sigc::slot<void()> finish) {
  const auto job = jobs.insert(jobs.end(), {std::move(finish), {}});
  job->thread = std::jthread([job, work = std::move(work)](const std::stop_token& stop) {
    base::http::end_requests_on(stop);
    work();
    Glib::signal_idle().connect_once([job] {
      const sigc::slot<void()> finished = std::move(job->finish);
      jobs.erase(job);
      finished();
    });
  });
}

void end() {
  for (Job& job : jobs) job.thread.request_stop();
  while (!jobs.empty()) Glib::MainContext::get_default()->iteration(true);
}

}  // namespace ui::background
