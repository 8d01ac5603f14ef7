#include <gtest/gtest.h>

#include "support/hand.h"
#include "support/screen.h"
#include "ui/kit/kit.h"
#include "ui/kit/new_day.h"

using namespace ui::kit;
using support::Hand;

namespace {

// So low that it scrolls.
struct FilledForm : Dialog {
  FilledForm() : Dialog(nullptr, "Werte", {300, 400}) {
    limit.set(20000);
    start.set("09:30");
    name.set("½ Tablette");
    add({captioned("Limit:", limit), captioned("Beginn:", start), captioned("Puls:", pulse),
         captioned("Temperatur:", temperature), captioned("Name:", name), make<NoteField>(20)});
    set_focus(limit);
  }

  AmountField limit;
  TimeField start;
  SpinField pulse{0, 300}, temperature{0, 45, 0.1, 1};
  TextField name;
};

Gtk::Widget& plus(SpinField& field) { return *field.get_last_child(); }
Gtk::Widget& minus(SpinField& field) { return *field.get_last_child()->get_prev_sibling(); }

}  // namespace

TEST(FieldsByHand, HoldWhatSomebodyMeant) {
  support::Screen screen;
  Hand hand;
  struct Case {
    const char* habit;
    std::function<void(FilledForm&)> work;
    std::function<std::string(FilledForm&)> outcome;
    const char* meant;
  };
  const auto limit = [](FilledForm& form) { return form.limit.typed(); };
  const auto start = [](FilledForm& form) { return form.start.typed(); };
  const auto pulse = [](FilledForm& form) { return form.pulse.get_text().raw(); };
  const auto temperature = [](FilledForm& form) { return form.temperature.get_text().raw(); };
  const auto name = [](FilledForm& form) { return form.name.typed(); };
  const std::vector<Case> cases = {
      {"click where the keyboard already is",
       [&](FilledForm&) {
         hand.click("Limit:");
         hand.type("25000");
       },
       limit, "25000"},
      {"click again to go on",
       [&](FilledForm&) {
         hand.click("Limit:");
         hand.type("25");
         hand.click("Limit:");
         hand.type("0");
       },
       limit, "250"},
      {"click into a number with buttons",
       [&](FilledForm&) {
         hand.click("Temperatur:");
         hand.type("39,5");
       },
       temperature, "39,5"},
      {"double click, of which GTK marks a part",
       [&](FilledForm&) {
         hand.double_click("Beginn:");
         hand.type("8:00");
         hand.double_click("Beginn:");
         hand.type("10:15");
       },
       start, "10:15"},
      {"greyed minus",
       [&](FilledForm& form) {
         hand.click(minus(form.pulse));
         hand.type("80");
       },
       pulse, "80"},
      {"plus, and again",
       [&](FilledForm& form) {
         hand.click(plus(form.pulse));
         hand.click(plus(form.pulse));
         EXPECT_EQ(pulse(form), "2");
         hand.type("30");
       },
       pulse, "30"},
      {"plus, then the text",
       [&](FilledForm& form) {
         hand.click(plus(form.pulse));
         hand.click("Puls:");
         hand.type("30");
       },
       pulse, "30"},
      {"too much, and on with Tab",
       [&](FilledForm&) {
         hand.click("Puls:");
         hand.type("880");
         hand.key("Tab");
       },
       pulse, "880"},
      {"wheel over a number",
       [&](FilledForm&) {
         hand.click("Puls:");
         hand.type("72");
         hand.wheel("Puls:", 2);
         EXPECT_GT(screen.all<Gtk::ScrolledWindow>().front()->get_vadjustment()->get_value(), 0);
       },
       pulse, "72"},
      {"undo in a form just opened",
       [&](FilledForm& form) {
         for (const char* field : {"Puls:", "Name:"}) {
           hand.click(field);
           hand.key("ctrl+z");
         }
         EXPECT_EQ(pulse(form), "0");
       },
       name, "½ Tablette"},
      {"undo of what was typed",
       [&](FilledForm&) {
         hand.click("Name:");
         hand.type("n");
         hand.key("ctrl+z");
       },
       name, "½ Tablette"},
      {"paste with line breaks",
       [&](FilledForm& form) {
         form.get_clipboard()->set_text("Anna\r\nMuster\n");
         hand.click("Name:");
         hand.key("ctrl+a");
         hand.key("ctrl+v");
       },
       name, "Anna Muster "},
  };
  for (const auto& [habit, work, outcome, meant] : cases) {
    auto& form = ui::windows::open<FilledForm>();
    screen.settle();
    work(form);
    EXPECT_EQ(outcome(form), meant) << habit;
    form.close();
    screen.settle();
  }
}

TEST(CurrentMonth, FollowsTheCalendarUnlessSomebodyHasChangedAField) {
  support::Screen screen;
  TextField month, year;
  CurrentMonth current(month, year);
  const auto shown_on = [&](base::dates::Date day) {
    current.follow(day);
    return month.typed() + "/" + year.typed();
  };
  EXPECT_EQ(shown_on(date::year(2032) / 12 / 31), "12/2032");
  EXPECT_EQ(shown_on(date::year(2033) / 1 / 1), "1/2033");
  year.set("2032");
  EXPECT_EQ(shown_on(date::year(2033) / 2 / 1), "1/2032");
}
