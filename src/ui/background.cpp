#include "ui/background.h"

#include <thread>

namespace ui::background::detail {

void start(std::function<void()> work, sigc::slot<void()> finish) {
  struct Job {
    std::function<void()> work;
    sigc::slot<void()> finish;  // lives and ends on the main thread, as its owner does
    GApplication* application;
  };
  auto* job = new Job{std::move(work), std::move(finish), g_application_get_default()};
  // The program waits for its threads: what they use would otherwise be gone before them.
  if (job->application) g_application_hold(job->application);
  std::thread([job] {
    job->work();
    Glib::signal_idle().connect_once([job] {
      const std::unique_ptr<Job> done(job);
      done->finish();
      if (done->application) g_application_release(done->application);
    });
  }).detach();
}

}  // namespace ui::background::detail
