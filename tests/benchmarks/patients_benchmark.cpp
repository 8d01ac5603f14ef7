#include <algorithm>

#include <fmt/format.h>

#include "support/patients.h"
#include "support/screen.h"
#include "ui/pages/patients/page.h"

// How long a person waits for the list of patients: from the key press until the new picture is on the screen. Nobody
// notices a tenth of a second. Scrolling is smooth at 17 ms a picture, which is the rhythm of the screen.
namespace {

constexpr int number_of_patients = 5000;

void fill(db::patient_db::PatientDb& store) {
  const std::string last_names[] = {"Müller", "Schmidt", "Schäfer", "O'Brien", "Groß", "Klein", "Yılmaz", "Zimmermann"};
  const std::string first_names[] = {"Anna", "Ingrid", "Käthe", "Karl-Heinz", "Otto"};
  store.with_conn([](SQLite::Database& connection) { connection.exec("PRAGMA synchronous = OFF"); });
  for (int number = 0; number < number_of_patients; ++number) {
    auto patient = support::full_patient(last_names[number % 8] + "-" + last_names[number / 8 % 8]);
    patient.first_name = first_names[number % 5];
    patient.phone = fmt::format("030 {:07}", number);
    base::take(store.insert(patient));
  }
}

// The milliseconds until what the work changed is painted.
double painted_after(Gtk::Window& window, const std::function<void()>& work) {
  bool painted = false;
  const auto clock = window.get_frame_clock();
  const auto watch =
      g_signal_connect_swapped(clock->gobj(), "after-paint", G_CALLBACK(+[](bool* done) { *done = true; }), &painted);
  const auto start = std::chrono::steady_clock::now();
  work();
  while (!painted) {
    window.queue_draw();
    Glib::MainContext::get_default()->iteration(true);
  }
  g_signal_handler_disconnect(clock->gobj(), watch);
  return std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start).count();
}

void print(const std::string& what, std::vector<double> times) {
  std::sort(times.begin(), times.end());
  fmt::print("{:24}{:6.1f} ms, the slowest {:.1f} ms\n", what, times[times.size() / 2], times.back());
}

}  // namespace

int main() {
  support::Screen screen;
  auto store = base::take(db::patient_db::PatientDb::open());
  fill(store);

  Gtk::Window window;
  auto& stack = *Gtk::make_managed<Gtk::Stack>();
  stack.add(*Gtk::make_managed<Gtk::Box>(), "dashboard");
  stack.add(*ui::patients::create_patients_page(window, screen.state), "patients");
  screen.state.set_stack(stack);
  window.set_default_size(1280, 800);
  window.set_child(stack);
  window.present();
  screen.settle();

  fmt::print("{} patients\n", number_of_patients);
  print("opening the page", {painted_after(window, [&] { screen.state.navigate("patients"); })});
  screen.settle();
  Gtk::Entry& search = *screen.all<Gtk::Entry>().front();
  for (const char* text : {"M", "Mü", "Groß-Klein", ""}) {
    std::vector<double> times;
    for (int count = 0; count < 9; ++count) {
      search.set_text("Schmidt");
      screen.settle();
      times.push_back(painted_after(window, [&] { search.set_text(text); }));
    }
    print(fmt::format("search for \"{}\"", text), times);
  }

  const auto scroll = screen.all<Gtk::ScrolledWindow>().back()->get_vadjustment();
  for (const double step : {20.0, 700.0}) {
    std::vector<double> pictures;
    for (int count = 0; count < 150; ++count)
      pictures.push_back(painted_after(window, [&] { scroll->set_value(scroll->get_value() + step); }));
    print(fmt::format("scrolling by {} pixels", step), pictures);
  }
}
