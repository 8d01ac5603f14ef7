#include <gtest/gtest.h>

#include "support/hand.h"
#include "support/screen.h"
#include "support/timers.h"
#include "ui/kit/keep_up.h"
#include "ui/kit/kit.h"
#include "ui/kit/new_day.h"

using namespace ui::kit;
using namespace std::chrono_literals;

namespace {

struct Dose {
  int id;
  std::string name;
  bool given = false;
  bool operator==(const Dose&) const = default;
};

// A sheet of doses that others change, too.
class Sheet : public View {
 public:
  Sheet() {
    add({list_});
    refill_each_day(*this);
  }
  void refill() override { list_.fill(stored, "Nichts."); }
  void change_to(std::vector<Dose> doses) {
    stored = std::move(doses);
    keep_up_.show_change([this] { refill(); });
  }

  std::vector<Dose> stored;
  std::string pressed;

 private:
  Item card(const Dose& dose) {
    Gtk::Button& circle = button(dose.given ? "✓" : "○", on(&Sheet::press, dose.name));
    circle.set_sensitive(!dose.given);
    return row({wide(text(dose.name)), make<Choice<int>>(Choices<int>{{1, "wie geplant"}, {2, "später"}}),
                row({circle}), button("Löschen", on(&Sheet::press, "not " + dose.name))});
  }
  void press(const std::string& what) { pressed = what; }
  void look_again() {
    if (stored != list_.records()) keep_up_.show_news([this] { refill(); });
  }

  CardList<Dose> list_{on(&Sheet::card)};
  KeepUp keep_up_{list_, on(&Sheet::look_again)};
};

struct KeepUpTest : testing::Test {
  KeepUpTest() {
    sheet.stored = {{2, "Insulin"}, {3, "Ramipril"}};
    window.set_child(sheet);
    window.set_default_size(600, 400);
    sheet.refill();
    screen.settle();
  }
  ~KeepUpTest() override {
    window.unset_child();
    window.close();
    unsetenv("TZ");
    tzset();
  }
  void store_elsewhere(std::vector<Dose> doses) {
    sheet.stored = std::move(doses);
    support::let_pass(10s);
    screen.settle();
  }

  support::Screen screen;
  support::Hand hand;
  Sheet sheet;
  Gtk::Window& window = ui::windows::open<Gtk::Window>();
};

}  // namespace

TEST_F(KeepUpTest, NeitherAKeyNorAClickMeetsAnotherRowThanTheOneThatWasMeant) {
  screen.find("○", 2)->grab_focus();
  store_elsewhere({{1, "ASS"}, {2, "Insulin"}, {3, "Ramipril"}});
  EXPECT_TRUE(screen.shows("ASS"));
  hand.click("○");
  EXPECT_EQ(sheet.pressed, "") << "it was meant for the row that had just been there";
  hand.key("space");
  EXPECT_EQ(sheet.pressed, "Ramipril");
  screen.until([] { return false; }, 2s);
  hand.click("○");
  EXPECT_EQ(sheet.pressed, "ASS");
}

TEST_F(KeepUpTest, AClickWaitsLessForOnesOwnChangeThanForNews) {
  const std::vector<Dose> all = {{1, "ASS"}, {2, "Insulin"}, {3, "Ramipril"}};
  for (const auto& [left, pressed] : std::vector<std::pair<std::vector<Dose>, std::string>>{
           {{all[1], all[2]}, "Insulin"}, {{all[2]}, "not ASS"}}) {  // the second time, somebody else took one, too
    sheet.stored = all;
    sheet.refill();
    hand.click("Löschen");
    sheet.change_to(left);
    screen.until([] { return false; }, 800ms);
    hand.click("○");
    EXPECT_EQ(sheet.pressed, pressed);
  }
}

TEST_F(KeepUpTest, WhatWasDoneMeanwhileIsNotPressedAndLeadsOn) {
  screen.find("○")->grab_focus();
  store_elsewhere({{2, "Insulin", true}, {3, "Ramipril"}});
  hand.key("space");
  EXPECT_EQ(sheet.pressed, "");
  hand.key("Tab");
  hand.key("space");
  EXPECT_EQ(sheet.pressed, "not Insulin") << "the next button of that row";
  hand.click("○");
  EXPECT_EQ(sheet.pressed, "Ramipril") << "no row has moved";
}

TEST_F(KeepUpTest, AnOpenDropDownIsLeftAlone) {
  hand.click("wie geplant");
  setenv("TZ", "Yesterday+24", 1);  // nor does another day take its rows
  tzset();
  store_elsewhere({{3, "Ramipril"}});
  EXPECT_TRUE(screen.shows("Insulin"));
  hand.key("Escape");
  store_elsewhere({{3, "Ramipril"}});
  EXPECT_FALSE(screen.shows("Insulin"));
}
