#include "ui/kit/exceptions.h"

#include <gtest/gtest.h>

#include "support/screen.h"
#include "ui/kit/early_layout.h"
#include "ui/kit/kit.h"

using namespace ui::kit;

namespace {

class EntryForm : public FormWindow {
 public:
  explicit EntryForm(Gtk::Widget* owner) : FormWindow(owner, "Neuer Eintrag") { add_fields({{"Name:", name_}}); }

 private:
  Result<> store() override { throw std::out_of_range("zu weit"); }

  TextField name_;
};

}  // namespace

TEST(Exceptions, EndNeitherTheProgramNorAnOpenForm) {
  support::Screen screen;
  ui::exceptions::show_escaped();
  Gtk::Window window;
  const auto failing = [](const char* words) { return [words] { throw std::runtime_error(words); }; };
  Check tick("Erledigt");
  tick.on_change(failing("<b>abgehakt"));
  window.set_child(column({tick, button("Los", failing("<b>gedrückt"))}));
  window.present();

  for (const auto& [handler, words] : {std::pair("Los", "<b>gedrückt"), {"Erledigt", "<b>abgehakt"}}) {
    screen.click(handler);
    EXPECT_TRUE(screen.shows(std::string("Es meldet: ") + words)) << handler;
    screen.click("OK");
    EXPECT_FALSE(screen.shows(words));
  }

  bool next_had_its_turn = false;
  ui::early_layout::once_laid_out(failing("angeordnet"));
  ui::early_layout::once_laid_out([&] { next_had_its_turn = true; });
  ui::early_layout::lay_out(GTK_WIDGET(window.gobj()));  // as a key does, which only GTK hears of
  EXPECT_TRUE(next_had_its_turn);
  EXPECT_TRUE(screen.shows("Es meldet: angeordnet"));
  screen.click("OK");

  ui::windows::open<EntryForm>(&window);
  screen.type("Name:", "Ida");
  screen.click("Speichern");
  EXPECT_TRUE(screen.shows("Es meldet: zu weit"));
  screen.click("OK");
  EXPECT_EQ(screen.typed("Name:"), "Ida");
}

TEST(Exceptions, ThatKeepComingAreShownOnce) {
  support::Screen screen;
  ui::exceptions::show_escaped();
  Gtk::Window window;
  window.present();
  int thrown = 0;
  sigc::connection timer = Glib::signal_timeout().connect(
      [&] {
        ui::exceptions::watch_over([&] { throw std::runtime_error(++thrown % 2 == 0 ? "eins" : "zwei"); });
        return true;
      },
      100);
  EXPECT_TRUE(screen.until([&] { return thrown > 3; }));
  EXPECT_EQ(screen.windows().size(), 2);
  screen.click("OK");
  EXPECT_TRUE(screen.until([&] { return thrown > 9; }));
  EXPECT_FALSE(screen.shows("Es meldet"));
  timer.disconnect();
}
