#include "ui/kit/presses.h"

#include <gtest/gtest.h>

#include "support/hand.h"
#include "support/planning.h"
#include "support/screen.h"
#include "ui/kit/enter.h"
#include "ui/kit/kit.h"
#include "ui/kit/labels.h"
#include "ui/kit/sorted_list.h"

using namespace ui::kit;
using namespace std::chrono_literals;
using support::Hand;
using support::Screen;

namespace {

// Each press adds its button's letter. A press on one of the rows also removes it, and the next row takes its place and
// the keyboard.
struct Form : Dialog {
  Form() : Dialog(nullptr, "Formular") {
    refill("abc");
    Gtk::Button& turning = ui::presses::counting(button("Woche", note("w")));
    add({rows, row({button("Weiter", note("n")), button("+", note("+")), turning, tick}), row({number, name}),
         row({button("Fragen", [this] { ask(this, {"Wirklich?"}, note("!")); })})});
  }

  sigc::slot<void()> note(const std::string& letter) {
    return [this, letter] { pressed += letter; };
  }

  void refill(const std::string& left) {
    Items buttons;
    for (const char letter : left)
      buttons.emplace_back(button(std::string(1, letter), [this, left, letter] {
        pressed += letter;
        std::string rest = left;
        refill(rest.erase(rest.find(letter), 1));
      }));
    replace_in(rows, buttons);
    if (!buttons.empty() && get_mapped()) ui::utils::focus_in_place(*buttons.front().widget);
  }

  std::string pressed;
  Gtk::Box& rows = column({});
  Check tick{"Aktiv"};
  SpinField number{0, 100, 1};
  TextField name{"Name"};
};

struct Case {
  const char* what;
  std::function<void(Hand&, Form&)> act;
  std::string pressed;
};

}  // namespace

TEST(Presses, WorkAButtonAsOftenAsAPersonMeant) {
  Screen screen;
  Hand hand;
  const Case cases[] = {
      {"a double click", [](Hand& h, Form&) { h.double_click("Weiter"); }, "n"},
      {"two clicks", [](Hand& h, Form&) { h.click("Weiter"), h.click("Weiter"); }, "nn"},
      {"a double click that removes its row", [](Hand& h, Form&) { h.double_click("a"); }, "a"},
      {"two quick clicks on two rows", [](Hand& h, Form&) { h.click("c"), h.click("a"); }, "ca"},
      {"a double click on a button that counts", [](Hand& h, Form&) { h.double_click("+"); }, "++"},
      {"a double click on a button that turns pages", [](Hand& h, Form&) { h.double_click("Woche"); }, "ww"},
      {"a double click on a tick",
       [](Hand& h, Form& form) { h.double_click("Aktiv"), form.pressed += form.tick.value() ? "on" : "off"; }, "on"},
      {"a double click on GTK's own +",
       [](Hand& h, Form& form) {
         h.double_click(*form.number.get_last_child()), form.pressed += form.number.get_text();
       },
       "2"},
      {"Enter held down", [](Hand& h, Form& form) { form.refill("abc"), h.key("Return", 1500ms); }, "a"},
      {"Enter held down on a button that counts",
       [](Hand& h, Form&) { Screen::find("+")->grab_focus(), h.key("Return", 1500ms); }, "+"},
      {"Enter twice on a button that counts",
       [](Hand& h, Form&) { Screen::find("+")->grab_focus(), h.key("Return"), h.key("Return"); }, "++"},
      {"Enter twice", [](Hand& h, Form& form) { form.refill("abc"), h.key("Return"), h.key("Return"); }, "a"},
      {"Enter, and later again",
       [](Hand& h, Form& form) { form.refill("abc"), h.key("Return"), h.pause(), h.key("Return"); }, "ab"},
      {"Enter, Tab, Enter",
       [](Hand& h, Form& form) { form.refill("abc"), h.key("Return"), h.key("Tab"), h.key("Return"); }, "ac"},
      {"a blank in a text, and Enter where the keyboard went by itself",
       [](Hand& h, Form& form) { h.click("Name"), h.type("a "), form.refill("abc"), h.key("Return"); }, ""},
  };
  for (const Case& each : cases) {
    auto& form = ui::windows::open<Form>();
    hand.pause();
    each.act(hand, form);
    EXPECT_EQ(form.pressed, each.pressed) << each.what;
    form.close();
  }
}

TEST(Presses, OfKeysThatNoFieldTakesOnlyRingTheBell) {
  Screen screen;
  Hand hand;
  auto& form = ui::windows::open<Form>();
  Choice<int> choice({{1, "Eins"}, {2, "Zwei"}});
  form.add({choice});
  screen.settle();
  const auto go_to = [](Gtk::Widget& widget) { widget.grab_focus(); };
  Gtk::Widget& counting = *Screen::find("+");
  go_to(counting);
  hand.type("0511-ä");
  EXPECT_EQ(hand.bells(), 6);
  hand.pause();
  for (const char* key : {"Return", "Tab", "shift+Tab", "space"}) hand.key(key);
  EXPECT_EQ(hand.bells(), 8);
  hand.pause();
  hand.key("Return");
  EXPECT_EQ(hand.bells(), 9);
  EXPECT_EQ(form.pressed, "") << "neither after a pause, nor right behind another key, nor by whoever looks up and "
                                 "presses once more";
  hand.key("Tab");
  hand.pause();
  hand.key("Return");
  EXPECT_EQ(form.pressed, "n") << "by whoever looks where the Tab led";
  for (int tab = 0; tab < 2; ++tab) {
    hand.key("shift+Tab");
    EXPECT_TRUE(GTK_IS_BUTTON(form.get_focus()->gobj())) << "where the keyboard rested, Tab does not stop";
  }

  hand.type("x");
  hand.click("Weiter");
  hand.key("Tab");
  hand.key("Return");
  EXPECT_EQ(form.pressed, "nn+");
  hand.type("x");
  go_to(form.name);
  hand.type("y z");
  go_to(counting);
  hand.key("Return");
  EXPECT_EQ(form.pressed, "nn++");
  EXPECT_EQ(form.name.typed(), "y z");

  go_to(*choice.get_first_child());
  hand.type("z");
  hand.key("ctrl+x");
  EXPECT_EQ(hand.bells(), 11);
}

TEST(StatusLine, RingsTheBellOnlyWhereItRefusesWhatSomebodyPressed) {
  Screen screen;
  Hand hand;
  StatusLine status;
  const auto refuse = [&] { status.failed("Name fehlt."); };
  Button store("Speichern", refuse), check("Prüfen", [&] { status.alert("Nicht verbunden."); });
  ui::windows::open<Dialog>(nullptr, "Formular").add({status, store, check});
  const int before = hand.bells();
  hand.click("Speichern");
  EXPECT_EQ(hand.bells(), before + 1);
  hand.click("Prüfen");
  Glib::signal_timeout().connect_once(refuse, 1);
  EXPECT_TRUE(screen.until([&] { return screen.shows("Name fehlt."); }));
  EXPECT_EQ(hand.bells(), before + 1);
}

TEST(Presses, WorkAButtonBeforeTheNextKeyIsHeard) {
  Screen screen;
  Hand hand;
  auto& form = ui::windows::open<Form>();
  Gtk::Button& opener = button("Benennen", [&] { form.name.grab_focus(); });
  form.add({opener});
  screen.settle();
  opener.grab_focus();
  hand.key("Return+i");  // which comes before Enter is let go
  hand.type("da");
  EXPECT_EQ(form.name.typed(), "ida");

  Switch active;
  bool stored = false;
  Gtk::Button& store = button("Speichern", [&] { stored = active.value(); });
  form.add({as_form(active, store), store});
  active.grab_focus();
  hand.key("space+Return");
  EXPECT_TRUE(stored);
}

TEST(Presses, OfADoubleClickThatClosesAWindowMissTheOneBehind) {
  Screen screen;
  Hand hand;
  int pressed = 0;
  auto& sheet = ui::windows::open<Gtk::Window>();
  sheet.set_default_size(800, 600);
  Gtk::Button& dose = button("○", [&] { ++pressed; });
  Gtk::Label& line = text("Zeile");  // which a press would choose
  const auto press = Gtk::GestureClick::create();
  press->signal_pressed().connect([&](int, double, double) { ++pressed; });
  line.add_controller(press);
  for (Gtk::Widget* behind : {static_cast<Gtk::Widget*>(&dose), static_cast<Gtk::Widget*>(&line)}) {
    sheet.set_child(tall(filling(*behind)));
    auto& form = ui::windows::open<Dialog>(&sheet, "Formular");
    form.add_buttons({form.close_button()});
    hand.double_click("Schließen");
    ASSERT_EQ(screen.windows().size(), 1u);
    EXPECT_EQ(std::exchange(pressed, 0), 0);
    hand.click(*behind);
    EXPECT_EQ(std::exchange(pressed, 0), 1);
  }
}

TEST(Presses, OfADoubleClickWorkAMenuOnce) {
  Screen screen;
  Hand hand;
  auto& form = ui::windows::open<Form>();
  Gtk::Popover menu;
  menu.set_child(button("Löschen", form.note("l")));
  Gtk::Button& more = button("Mehr", {});
  ui::utils::attach_popover(more, menu);
  Choice<int> choice({{1, "Eins"}, {2, "Zwei"}});
  form.add({more, choice});
  hand.double_click(choice);
  EXPECT_TRUE(screen.until([&] { return choice.get_last_child()->get_mapped(); }));
  hand.key("Escape");
  hand.double_click("Mehr");
  EXPECT_TRUE(screen.until([&] { return menu.get_mapped(); }));
  hand.double_click("Löschen");
  EXPECT_EQ(form.pressed, "l");
  hand.pause();
  hand.key("Return");
  EXPECT_EQ(form.pressed, "ll");
  form.close();
  Screen::settle();
}

TEST(SortedList, TurnsItsOrderRoundByASecondClickButNotByADoubleClick) {
  Screen screen;
  Hand hand;
  struct Row {
    std::string name;
  };
  SortedList<Row> list;
  list.add_text("NAME", &Row::name);
  list.sortable_by(&Row::name);
  list.fill({{"B"}, {"A"}}, "");
  ui::windows::open<Dialog>(nullptr, "Liste").add({list});
  Gtk::Label& title = *screen.all<Gtk::Label>().front();
  hand.double_click(title);
  EXPECT_EQ(title.get_text(), "NAME ▲");
  hand.click(title);
  EXPECT_EQ(title.get_text(), "NAME ▼");
}

TEST(Message, OfAFinishedJobWaitsForThoseWhoType) {
  Screen screen;
  Hand hand;
  auto& form = ui::windows::open<Form>();
  hand.click("Name");
  hand.type("54 ge");
  Glib::signal_timeout().connect_once([&] { show_message(&form, "Export fertig"); }, 1);
  hand.type("messen bitte ");
  EXPECT_EQ(form.name.typed(), "54 gemessen bitte ");
  EXPECT_TRUE(screen.until([&] { return screen.shows("Export fertig"); }));
  hand.click("OK");
  hand.click("Fragen");
  EXPECT_TRUE(screen.shows("Wirklich?")) << "at once, as it comes of a press";
  hand.click("Cancel");
  form.name.grab_focus();
  hand.key("Tab");
  hand.key("Return");
  EXPECT_TRUE(screen.until([&] { return screen.shows("Wirklich?"); }, 700ms));
}

TEST(Question, IsNotAnsweredByAClickThatWasOnItsWayToTheWindowBehind) {
  Screen screen;
  Hand hand;
  auto& form = ui::windows::open<Form>();
  ask(&form, {"Wirklich?"}, form.note("!"));
  hand.click("OK");
  EXPECT_EQ(form.pressed, "");
  hand.click("OK");  // which the hand does a while later
  EXPECT_EQ(form.pressed, "!");
}

TEST(Question, AmidClicksIsAnsweredByTheFirstOneAfterAPause) {
  Screen screen;
  Hand hand;
  auto& form = ui::windows::open<Form>();
  ui::windows::ask_which(&form, "Welche?", "", {{"eine", form.note("1")}, {"andere", form.note("2")}},
                         ui::windows::Amid::clicks);
  for (const auto begin = std::chrono::steady_clock::now(); std::chrono::steady_clock::now() < begin + 2s;)
    for (const char* answer : {"eine", "andere"}) hand.click(answer);
  EXPECT_EQ(form.pressed, "");
  screen.until([] { return false; }, 1500ms);
  hand.click("eine");
  EXPECT_EQ(form.pressed, "1");
}

TEST(VisitList, SwapsTwoVisitsOnlyWhereARowWasDragged) {
  Screen screen;
  support::Service service;
  Hand hand;
  service.plan(1, 1, "2027-01-05", "08:00", "08:30");
  service.plan(2, 2, "2027-01-05", "09:00", "09:30");
  screen.log_in("admin");
  screen.open("deployment");
  ASSERT_TRUE(screen.until([&] { return screen.shows("Krause"); }));
  const auto times = [&] { return service.value("SELECT group_concat(start_time) FROM deployments"); };
  const auto row_of = [&](int nth) { return screen.find("Bearbeiten", nth)->get_ancestor(GTK_TYPE_BOX)->get_parent(); };
  Gtk::Widget& second = *row_of(2);
  hand.drag(*screen.find("Bearbeiten"), second);
  hand.drag("geplant", second);
  EXPECT_EQ(times(), "08:00,09:00");
  hand.key("Escape");
  hand.drag(*row_of(1), *row_of(2));
  EXPECT_TRUE(screen.until([&] { return screen.shows("Zeiten getauscht: "); }));
  EXPECT_EQ(times(), "09:00,08:00");
}

TEST(Labels, GoWithTheKeyboardInThem) {
  Screen screen;
  Hand hand;
  struct Refusing : FormWindow {
    Refusing() : FormWindow(nullptr, "Neu") {}
    Result<> store() override { return fail("Name fehlt."); }
  };
  ui::windows::open<Refusing>();
  hand.click("Speichern");
  Gtk::Label* line = nullptr;
  for (Gtk::Label* label : screen.all<Gtk::Label>())
    if (label->get_text() == "Name fehlt.") line = label;
  ASSERT_TRUE(line);
  hand.click(*line);
  hand.click(*line);
  hand.key("Escape");
  EXPECT_TRUE(screen.windows().empty());
}

TEST(Presses, DoNotScrollToTheFarEndOfAWideList) {
  support::Screen screen;
  support::Hand hand;
  CardList<std::string> list([](const std::string& name) -> Item { return row({text(name), spacer()}); });
  list.make_selectable();
  list.set_size_request(2000, 100);
  Gtk::ScrolledWindow& view = scrolled(list);
  auto& window = ui::windows::open<Gtk::Window>();
  window.set_child(view);
  window.set_default_size(400, 300);
  list.fill(std::vector<std::string>{"Krüger", "Weiß"}, "");
  screen.settle();
  hand.click(*screen.all<Gtk::Label>().back());
  EXPECT_TRUE(list.selected());
  EXPECT_EQ(view.get_hadjustment()->get_value(), 0);
  view.unset_child();
  window.close();
}
